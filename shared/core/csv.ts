import { Fault } from './errors.ts'

/** Reads and writes CSV that spreadsheets open as a table without running any cell as a formula. */

export type Cell = string | number | boolean | null | undefined
type Rows = ReadonlyArray<readonly Cell[]>

/** Makes spreadsheets read the file as UTF-8. */
export const BYTE_ORDER_MARK = '\uFEFF'

/**
 * Spreadsheets run a cell that begins like this, even after blanks. Text that already looks escaped is escaped once
 * more, so that it reads back unchanged.
 */
const FORMULA = /^'*\s*[=+\-@\t\r]/

/**
 * If the comma is the decimal mark, spreadsheets split cells at these characters even within quotes: a formula may
 * follow each of them.
 */
const INNER_FORMULA = /(?<=[;\t\r\n])'*[^\S\t\r\n]*[=+\-@]/g
const ESCAPED_INNER_FORMULA = /(?<=[;\t\r\n])'(?='*[^\S\t\r\n]*[=+\-@])/g

/** Puts an apostrophe before everything that a spreadsheet would run. */
export const escapeFormulas = (text: string): string =>
  (FORMULA.test(text) ? "'" : '') + text.replace(INNER_FORMULA, "'$&")

/** Reverses `escapeFormulas`. */
export function unescapeFormulas(text: string): string {
  const unescaped = text.replace(ESCAPED_INNER_FORMULA, '')
  return unescaped.startsWith("'") && FORMULA.test(unescaped.slice(1)) ? unescaped.slice(1) : unescaped
}

function quoteCell(value: Cell): string {
  const text = String(value ?? '')
  return `"${(typeof value === 'number' ? text : escapeFormulas(text)).replaceAll('"', '""')}"`
}

/** Numbers are written without quotes, so that spreadsheets can add them up. */
export function csvCell(value: Cell): string {
  return typeof value === 'number' && Number.isFinite(value) ? String(value) : quoteCell(value)
}

/** A row after the first one, for tables that are written row by row. */
export const csvLine = (row: readonly Cell[]): string => `\r\n${row.map(csvCell).join(',')}`

const joinRows = (rows: Rows, cell: (value: Cell) => string) =>
  BYTE_ORDER_MARK + rows.map((row) => row.map(cell).join(',')).join('\r\n')

export const toCSV = (rows: Rows): string => joinRows(rows, csvCell)

/** The text of `toCSV` by row, for long files. */
export function* csvParts(rows: Rows): Generator<string> {
  for (const [index, row] of rows.entries()) yield (index ? '\r\n' : BYTE_ORDER_MARK) + row.map(csvCell).join(',')
}

/** Like `toCSV`, with quotes around numbers too. */
export const csv = (rows: Rows): string => joinRows(rows, quoteCell)

export type CsvFault = 'csv.unexpectedQuote' | 'csv.charAfterQuote' | 'csv.unclosedQuote'

/** Finds the separator in the first line: spreadsheets write a semicolon if the comma is the decimal mark. */
function detectSeparator(text: string): string {
  let inQuotes = false
  for (const character of text) {
    if (character === '"') inQuotes = !inQuotes
    else if (inQuotes) continue
    else if (character === ',' || character === ';' || character === '\t') return character
    else if (character === '\n' || character === '\r') break
  }
  return ','
}

export interface CsvRecord {
  /** The number that spreadsheets show beside it: empty rows count too. */
  row: number
  cells: string[]
}

/** Skips records without any content. */
export function parseCSV(source: string): CsvRecord[] {
  const text = source.startsWith(BYTE_ORDER_MARK) ? source.slice(1) : source
  const separator = detectSeparator(text)
  const records: CsvRecord[] = []
  let row = 1
  let cells: string[] = []
  let field = ''
  let inQuotes = false
  let wasQuoted = false
  const faultAtLine = (key: CsvFault) => new Fault(key, { line: row })
  const endField = () => {
    cells.push(field)
    field = ''
    wasQuoted = false
  }
  const endRecord = () => {
    endField()
    if (cells.some((cell) => cell !== '')) records.push({ row, cells })
    row += 1
    cells = []
  }

  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index)
    if (inQuotes) {
      if (character !== '"') field += character
      else if (text.charAt(index + 1) === '"') field += text.charAt(++index)
      else [inQuotes, wasQuoted] = [false, true]
    } else if (character === '"') {
      if (field || wasQuoted) throw faultAtLine('csv.unexpectedQuote')
      inQuotes = true
    } else if (character === separator) {
      endField()
    } else if (character === '\n' || character === '\r') {
      if (character === '\r' && text.charAt(index + 1) === '\n') index++
      endRecord()
    } else if (!wasQuoted) {
      field += character
    } else if (character.trim()) {
      throw faultAtLine('csv.charAfterQuote')
    }
  }
  if (inQuotes) throw new Fault<CsvFault>('csv.unclosedQuote')
  if (field || wasQuoted || cells.length) endRecord()
  return records
}
