import { t } from '../i18n.ts'
import { attributes, type Content, html, type Markup } from './html.ts'
import { uiIcon } from './icons.ts'
import { Button, type ButtonOptions, type Buttons, initialsOf, textButton } from './kit.ts'
import { type LiveMarkup, live, longList } from './live.ts'
import { empty } from './states.ts'

/** Tables whose rows open something. On a phone each row is a card that can be tapped anywhere. */

export interface ListColumn<Row> {
  label: string
  cell(row: Row): Content
  /** Position on a card, whose first line has the title and the amount. */
  card?: 'title' | 'amount' | 'action'
  /** Cards show the label too, because the text alone isn't clear. */
  named?: boolean
  /** Hidden if the table is narrow. */
  optional?: boolean
  className?: string
  /** A name whose initials precede the title of a card. */
  initials?(row: Row): string | undefined
}

/** Null if the name doesn't begin with a letter. */
export const initialsAttribute = (name: string | undefined): string | null =>
  /^\p{L}/u.test(name ?? '') ? initialsOf(name) : null

/** The only button of a row. On a phone the whole card acts as this button. */
export const rowButton = (label: string, action: string, options: ButtonOptions = {}): Markup =>
  textButton(html`<span class="row-action-label">${label}</span>`, action, { small: true, ...options })

/** Only read aloud. */
export const actionsHeader = (): Markup => html`<th><span class="visually-hidden">${t('common.actions')}</span></th>`

export function rowCells<Row>(columns: readonly ListColumn<Row>[], row: Row): Markup {
  const draw = ({ label, cell, card, named, optional, className, initials }: ListColumn<Row>) => {
    const attrs = attributes({
      class: className,
      'data-cell': card ?? 'meta',
      'data-label': named ? label : null,
      'data-optional': optional,
      'data-initial': initialsAttribute(initials?.(row)),
    })
    return html`<td ${attrs}>${cell(row)}</td>`
  }
  return html`${columns.map(draw)}`
}

/** Pass `draw` to reuse rows, or to mix in other kinds. */
export function table<Row>(
  columns: readonly ListColumn<Row>[],
  rows: readonly Row[],
  draw = (row: Row): Markup => html`<tr>${rowCells(columns, row)}</tr>`,
): LiveMarkup {
  const head = columns.map(({ label, card, optional }) => {
    if (!label) return actionsHeader()
    const attrs = attributes({ class: card === 'amount' && 'amount', 'data-optional': optional })
    return html`<th ${attrs}>${label}</th>`
  })
  return live(
    'div',
    { class: 'table-wrap as-cards' },
    live('table', {}, html`<thead><tr>${head}</tr></thead>`, longList('tbody', {}, rows, draw)),
    rows.length === 0 && empty(t('list.emptyDefault'), t('list.noResultsHint')),
  )
}

const flattenButtons = (buttons: Buttons): Button[] =>
  buttons instanceof Button ? [buttons] : buttons ? buttons.flatMap(flattenButtons) : []

/** Draws only the buttons, because the top bar shows the title. A phone folds all but the primary one. */
export function pageHeading(_title: string, _subtitle: string, actions: Buttons): Markup | '' {
  const buttons = flattenButtons(actions)
  if (!buttons.length) return ''
  const hasSecondary = buttons.some(({ isPrimary }) => !isPrimary)
  const hasNoPrimary = !buttons.some(({ isPrimary }) => isPrimary)
  const moreButton = html`<button type="button" class="ghost page-more" data-action="page-more" aria-expanded="false" aria-label="${t('shell.moreActions')}">${uiIcon('more-vert')}</button>`
  return html`<div class="page-heading${hasSecondary && ' with-more'}${hasNoPrimary && ' only-more'}">${buttons}${hasSecondary && moreButton}</div>`
}
