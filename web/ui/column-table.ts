import { formatNumber, t } from '../i18n.ts'
import { attributes, type Content, classes, html, type Markup } from './html.ts'

/** Tables for someone who reads figures all day: made from columns, with bars, and cards on a phone. */

export interface Column<Row> {
  label: string
  value(row: Row): string | number | null | undefined
  type: 'text' | 'number' | 'money'
  /** The figure that a phone writes at the end of a card's first line. */
  main?: boolean
  /** A card names this text, which doesn't speak for itself. */
  named?: boolean
  help?: string
  /** What a cell shows where its figure alone doesn't say enough. */
  shown?(row: Row): Content
}

interface ColumnTable<Row> {
  /** Read aloud before the table. */
  caption: string
  columns: readonly Column<Row>[]
  rows: readonly Row[]
  money(amount: number): string
  /** Draws a bar by this figure, against the highest one. */
  bar?: ((row: Row) => number) | undefined
  /** A last cell for what can be done with a row, and the words for it. */
  action?: { label: string; cell(row: Row): Content } | undefined
  /** By which a row is found again. */
  id?(row: Row): string
}

const isFigure = <Row>({ type }: Column<Row>) => type !== 'text'

function headCell<Row>(column: Column<Row>, at: number): Markup {
  const own = attributes({ class: at > 0 && isFigure(column) ? 'amount' : null, title: column.help })
  return html`<th scope="col" ${own}>${column.label}</th>`
}

function shareCell(part: number, highest: number): Markup {
  const look = part < 0 ? 'is-negative' : part === highest && 'is-highest'
  const share = Math.round((Math.abs(part) / highest) * 100) / 100
  return html`<td class="share"><i class="${classes('share-line', look)}" style="--share:${share}"></i></td>`
}

export function columnTable<Row>({ caption, columns, rows, money, bar, action, id }: ColumnTable<Row>): Markup {
  const highest = bar ? Math.max(1, ...rows.map((row) => Math.abs(bar(row)))) : 1

  function textOf(row: Row, { value, type }: Column<Row>): string {
    const given = value(row)
    if (type === 'text') return String(given ?? '')
    return type === 'money' ? money(Number(given ?? 0)) : formatNumber(Number(given ?? 0))
  }

  const cell = (row: Row) => (column: Column<Row>, at: number) => {
    const text = textOf(row, column)
    if (at === 0) return html`<th scope="row" data-cell="title">${text}</th>`
    const figure = isFigure(column)
    const own = attributes({
      class: classes(
        figure && 'amount',
        figure && !Number(column.value(row)) && 'nil',
        !text.includes(' ') && 'one-word',
      ),
      'data-cell': column.main ? 'amount' : 'meta',
      'data-label': !column.main && (figure || column.named) ? column.label : null,
    })
    return html`<td ${own}>${column.shown?.(row) ?? text}</td>`
  }

  const head = html`<tr>${columns.map(headCell)}${bar && html`<th scope="col" class="share">${t('reports.col.share')}</th>`}${
    action && html`<th scope="col"><span class="visually-hidden">${action.label}</span></th>`
  }</tr>`
  const body = rows.map(
    (row) =>
      html`<tr ${attributes({ 'data-id': id?.(row) })}>${columns.map(cell(row))}${bar && shareCell(bar(row), highest)}${
        action && html`<td data-cell="action">${action.cell(row)}</td>`
      }</tr>`,
  )
  // Without a button in it, the keys reach what a narrow screen scrolls by the table itself.
  const reached = !action && attributes({ tabindex: 0, role: 'group', 'aria-label': caption })
  return html`<div class="table-wrap as-cards dense" ${reached}><table><caption class="visually-hidden">${caption}</caption><thead>${head}</thead><tbody>${body}</tbody></table></div>`
}

/** Figures of one card side by side: what a panel is about, before its table. */
export interface Figure {
  label: Content
  value: Content
  note?: Content
}

export const figures = (rows: readonly Figure[]): Markup =>
  html`<dl class="figures">${rows.map(
    ({ label, value, note }) =>
      html`<div><dt>${label}</dt><dd><b class="amount">${value}</b>${note && html`<small>${note}</small>`}</dd></div>`,
  )}</dl>`
