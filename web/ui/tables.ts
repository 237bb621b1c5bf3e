import { t } from '../i18n.ts'
import { attributes, type Content, classes, esc, html, Markup, plainText, raw } from './html.ts'
import { uiIcon } from './icons.ts'
import { initialsOf } from './kit.ts'
import { type LiveMarkup, live, longList } from './live.ts'
import { empty } from './states.ts'

type Header = string | Markup

export interface TableColumn {
  label: string
  kind: 'title' | 'select' | 'amount' | 'action' | 'meta'
  /** Its value speaks for itself on a card, without its label. */
  plain: boolean
  /** Left out where the table has little room. */
  optional: boolean
}

const amountLabels = () => [t('common.total'), t('catalog.price'), t('dashboard.sales'), t('common.amount')]

const plainLabels = () => [
  t('common.date'),
  t('common.customer'),
  t('sales.payment'),
  t('common.status'),
  t('common.category'),
  t('schema.team'),
  t('common.type'),
  t('common.note'),
  t('common.phone'),
  t('inventory.reasonCol'),
  t('settings.audit.operation'),
]

/** Reads off the headers how a phone lays each column out on a card. */
export function tableColumns(headers: readonly Header[]): TableColumn[] {
  const labels = headers.map(plainText)
  const amounts = amountLabels()
  const plain = plainLabels()
  const title = labels.findIndex(Boolean)
  const amount = labels.findLastIndex((label) => amounts.includes(label))
  const kindAt = (at: number): TableColumn['kind'] => {
    if (at === title) return 'title'
    if (at < title) return 'select'
    if (at === amount) return 'amount'
    return at === labels.length - 1 && !labels[at] ? 'action' : 'meta'
  }
  return labels.map((label, at) => ({
    label,
    kind: kindAt(at),
    plain: plain.includes(label),
    optional: label === t('common.category') && at !== title,
  }))
}

const cellAttributes = ({ kind, label, plain, optional }: TableColumn): Markup =>
  attributes({
    'data-cell': kind,
    'data-label': kind === 'meta' && label ? label : null,
    'data-plain': plain,
    'data-optional': optional,
  })

const ACTION_LABEL = /(<td[^>]*data-cell="action"[^>]*>\s*<button[^>]*>)([^<]+)(<\/button>\s*<\/td>)/
const TITLE_CELL = /<td([^>]*data-cell="title"[^>]*)>(.*?)<\/td>/s

/** Marks a row's only button, so that a card can be tapped anywhere, and gives a person or an item its initials. */
export function listCells(row: Markup): Markup {
  const labelled = row.text.replace(ACTION_LABEL, '$1<span class="row-action-label">$2</span>$3')
  if (!/data-action="(edit-entity|customer-detail)"/.test(labelled)) return raw(labelled)
  return raw(
    labelled.replace(TITLE_CELL, (cell, given: string, inside: string) => {
      const title = plainText(raw(inside.replace(/<small.*/s, '')))
      return /^\p{L}/u.test(title) ? `<td${given} data-initial="${esc(initialsOf(title))}">${inside}</td>` : cell
    }),
  )
}

function markCells(row: Markup, columns: readonly TableColumn[]): Markup {
  let at = 0
  return raw(
    row.text.replace(/<td\b/g, (cell) => {
      const column = columns[at++]
      return column ? `${cell} ${cellAttributes(column)}` : cell
    }),
  )
}

/** Rows that a caller kept are marked once. */
const marked = new WeakMap<Markup, { look: string; row: Markup }>()

function markedRow(row: Markup, columns: readonly TableColumn[], look: string): Markup {
  const known = marked.get(row)
  if (known?.look === look) return known.row
  const made = listCells(markCells(row, columns))
  marked.set(row, { look, row: made })
  return made
}

/** `<tr><td>…`, or what draws it once it comes into sight. */
type Row = Markup | (() => Markup)

/**
 * A table from its headers and its rows, which becomes a list of cards on a phone.
 * A caller that labels its own cells keeps its rows as they are.
 */
export function table(headers: readonly Header[], rows: readonly Row[]): LiveMarkup {
  const columns = tableColumns(headers)
  const look = JSON.stringify(columns)
  const ownLabels = rows.some((row) => row instanceof Markup && /<td[^>]*\sdata-label=/.test(row.text))
  const head = headers.map((header, at) => {
    const { kind, optional } = columns[at] as TableColumn
    return html`<th ${attributes({ class: kind === 'amount' && 'amount', 'data-optional': optional })}>${header}</th>`
  })
  const draw = (row: Row) => {
    const drawn = row instanceof Markup ? row : row()
    return ownLabels ? drawn : markedRow(drawn, columns, look)
  }
  return live(
    'div',
    { class: classes('table-wrap', !ownLabels && 'as-cards') },
    live('table', {}, html`<thead><tr>${head}</tr></thead>`, longList('tbody', {}, rows, draw)),
    rows.length === 0 && empty(t('list.emptyDefault'), t('list.noResultsHint')),
  )
}

/** A page's buttons. The top bar has its title already; a phone folds all but the primary one behind the dots. */
export function pageHeading(_title: string, _subtitle: string, actions: Content): Markup | '' {
  const buttons = html`${actions}`.text
  if (!buttons) return ''
  const kinds = [...buttons.matchAll(/<button[^>]*?class="([^"]*)"/g)].map(([, names = '']) => names)
  const hasMore = kinds.some((names) => !names.includes('primary'))
  const onlyMore = hasMore && !buttons.includes('class="primary"')
  const more = html`<button type="button" class="ghost page-more" data-action="page-more" aria-expanded="false" aria-label="${t('shell.moreActions')}">${uiIcon('more-vert')}</button>`
  return html`<div class="page-heading${hasMore && ' with-more'}${onlyMore && ' only-more'}">${actions}${hasMore && more}</div>`
}
