import { t } from '../i18n.ts'
import { attributes, type Content, html, type Markup } from './html.ts'
import { uiIcon } from './icons.ts'
import { Button, type ButtonOptions, type Buttons, initialsOf, textButton } from './kit.ts'
import { type LiveMarkup, live, longList } from './live.ts'
import { empty } from './states.ts'

/** Tables of rows that one opens: on a phone each row is a card, which is tapped anywhere. */

export interface ListColumn<Row> {
  label: string
  cell(row: Row): Content
  /** Its place on a card: the first line begins with the title and ends with the amount. */
  card?: 'title' | 'amount' | 'action'
  /** A card names this text, which doesn't speak for itself. */
  named?: boolean
  /** Left out where the table has little room. */
  optional?: boolean
  className?: string
  /** Whose initials stand before the title of a card. */
  initials?(row: Row): string | undefined
}

/** Of a person or an item; a name that begins with a number has none. */
export const initialsAttribute = (name: string | undefined): string | null =>
  /^\p{L}/u.test(name ?? '') ? initialsOf(name) : null

/** The one button of a row: on a phone the whole card is it. */
export const rowButton = (label: string, action: string, options: ButtonOptions = {}): Markup =>
  textButton(html`<span class="row-action-label">${label}</span>`, action, { small: true, ...options })

/** Over a column of buttons, which speak for themselves: only read aloud. */
export const buttonsHead = (): Markup => html`<th><span class="visually-hidden">${t('common.actions')}</span></th>`

export function cells<Row>(columns: readonly ListColumn<Row>[], row: Row): Markup {
  const draw = ({ label, cell, card, named, optional, className, initials }: ListColumn<Row>) => {
    const own = attributes({
      class: className,
      'data-cell': card ?? 'meta',
      'data-label': named ? label : null,
      'data-optional': optional,
      'data-initial': initialsAttribute(initials?.(row)),
    })
    return html`<td ${own}>${cell(row)}</td>`
  }
  return html`${columns.map(draw)}`
}

/** A caller that keeps its rows, or has some of another kind, draws them itself. */
export function table<Row>(
  columns: readonly ListColumn<Row>[],
  rows: readonly Row[],
  draw = (row: Row): Markup => html`<tr>${cells(columns, row)}</tr>`,
): LiveMarkup {
  const head = columns.map(({ label, card, optional }) => {
    if (!label) return buttonsHead()
    const own = attributes({ class: card === 'amount' && 'amount', 'data-optional': optional })
    return html`<th ${own}>${label}</th>`
  })
  return live(
    'div',
    { class: 'table-wrap as-cards' },
    live('table', {}, html`<thead><tr>${head}</tr></thead>`, longList('tbody', {}, rows, draw)),
    rows.length === 0 && empty(t('list.emptyDefault'), t('list.noResultsHint')),
  )
}

const listed = (buttons: Buttons): Button[] =>
  buttons instanceof Button ? [buttons] : buttons ? buttons.flatMap(listed) : []

/** A page's buttons. The top bar has its title already; a phone folds all but the primary one behind the dots. */
export function pageHeading(_title: string, _subtitle: string, actions: Buttons): Markup | '' {
  const buttons = listed(actions)
  if (!buttons.length) return ''
  const hasMore = buttons.some(({ isPrimary }) => !isPrimary)
  const onlyMore = !buttons.some(({ isPrimary }) => isPrimary)
  const more = html`<button type="button" class="ghost page-more" data-action="page-more" aria-expanded="false" aria-label="${t('shell.moreActions')}">${uiIcon('more-vert')}</button>`
  return html`<div class="page-heading${hasMore && ' with-more'}${onlyMore && ' only-more'}">${buttons}${hasMore && more}</div>`
}
