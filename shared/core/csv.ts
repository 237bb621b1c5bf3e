/** Text that every spreadsheet opens as a table, and that none runs as a formula. */

type Cell = string | number | boolean | null | undefined
type Rows = ReadonlyArray<readonly Cell[]>

const BYTE_ORDER_MARK = '\uFEFF'

/** A spreadsheet runs what begins so, blanks or not. */
const FORMULA = /^\s*[=+\-@\t\r]/

function quoted(value: Cell): string {
  const text = String(value ?? '')
  const guarded = typeof value !== 'number' && FORMULA.test(text) ? `'${text}` : text
  return `"${guarded.replaceAll('"', '""')}"`
}

/** A number stays bare, so that the spreadsheet can add it up. */
export function csvCell(value: Cell): string {
  return typeof value === 'number' && Number.isFinite(value) ? String(value) : quoted(value)
}

const table = (rows: Rows, cell: (value: Cell) => string) =>
  BYTE_ORDER_MARK + rows.map((row) => row.map(cell).join(',')).join('\r\n')

export const toCSV = (rows: Rows): string => table(rows, csvCell)

/** The same with every cell in quotes, numbers too. */
export const csv = (rows: Rows): string => table(rows, quoted)
