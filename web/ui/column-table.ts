import { formatNumber, t } from '../i18n.ts'
import { attributes, type Content, classes, html, type Markup } from './html.ts'

/** Tables of figures, drawn from a list of columns: with bars, and as cards on a phone. */

export interface Column<Row> {
  label: string
  value(row: Row): string | number | null | undefined
  type: 'text' | 'number' | 'money'
  /** Ends the first line of a card on a phone. */
  main?: boolean
  /** Cards show the label too, because the text alone isn't clear. */
  named?: boolean
  help?: string
  /** Replaces the plain value in the cell. */
  shown?(row: Row): Content
}

interface ColumnTable<Row> {
  /** Read aloud before the table. */
  caption: string
  columns: readonly Column<Row>[]
  rows: readonly Row[]
  money(amount: number): string
  /** Adds a column of bars, relative to the highest value. */
  bar?: ((row: Row) => number) | undefined
  /** A last column for a button, with its header. */
  action?: { label: string; cell(row: Row): Content } | undefined
  /** Written to `data-id`. */
  id?(row: Row): string
}

const isFigureColumn = <Row>({ type }: Column<Row>) => type !== 'text'

function headCell<Row>(column: Column<Row>, index: number): Markup {
  const attrs = attributes({ class: index > 0 && isFigureColumn(column) ? 'amount' : null, title: column.help })
  return html`<th scope="col" ${attrs}>${column.label}</th>`
}

function shareCell(value: number, highest: number): Markup {
  const className = value < 0 ? 'is-negative' : value === highest && 'is-highest'
  const share = Math.round((Math.abs(value) / highest) * 100) / 100
  return html`<td class="share"><i class="${classes('share-line', className)}" style="--share:${share}"></i></td>`
}

export function columnTable<Row>({ caption, columns, rows, money, bar, action, id }: ColumnTable<Row>): Markup {
  const highest = bar ? Math.max(1, ...rows.map((row) => Math.abs(bar(row)))) : 1

  function cellText(row: Row, { value, type }: Column<Row>): string {
    const cellValue = value(row)
    if (type === 'text') return String(cellValue ?? '')
    return type === 'money' ? money(Number(cellValue ?? 0)) : formatNumber(Number(cellValue ?? 0))
  }

  const cell = (row: Row) => (column: Column<Row>, index: number) => {
    const text = cellText(row, column)
    if (index === 0) return html`<th scope="row" data-cell="title">${text}</th>`
    const isNumeric = isFigureColumn(column)
    const attrs = attributes({
      class: classes(
        isNumeric && 'amount',
        isNumeric && !Number(column.value(row)) && 'nil',
        !text.includes(' ') && 'one-word',
      ),
      'data-cell': column.main ? 'amount' : 'meta',
      'data-label': !column.main && (isNumeric || column.named) ? column.label : null,
    })
    return html`<td ${attrs}>${column.shown?.(row) ?? text}</td>`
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
  // Without a focusable cell, the keyboard can scroll the table only if it takes the focus itself.
  const focusAttributes = !action && attributes({ tabindex: 0, role: 'group', 'aria-label': caption })
  return html`<div class="table-wrap as-cards dense" ${focusAttributes}><table><caption class="visually-hidden">${caption}</caption><thead>${head}</thead><tbody>${body}</tbody></table></div>`
}

/** A key figure above a table. */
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
