import { Fault } from './errors.ts'

/** Text that every spreadsheet opens as a table, and that none runs as a formula; and the same text read again. */

type Cell = string | number | boolean | null | undefined
type Rows = ReadonlyArray<readonly Cell[]>

/** By which a spreadsheet knows its letters. */
export const BYTE_ORDER_MARK = '\uFEFF'

/** A spreadsheet runs what begins so, blanks or not. What looks guarded already gets one more, to be read back whole. */
const FORMULA = /^'*\s*[=+\-@\t\r]/

/** Where commas are decimal marks, spreadsheets end a cell at these, within quotes too: what follows begins one. */
const LATER_FORMULA = /(?<=[;\t\r\n])'*[^\S\t\r\n]*[=+\-@]/g
const GUARDED_LATER = /(?<=[;\t\r\n])'(?='*[^\S\t\r\n]*[=+\-@])/g

/** The text with apostrophes that keep every spreadsheet from running any of it. */
export const guarded = (text: string): string => (FORMULA.test(text) ? "'" : '') + text.replace(LATER_FORMULA, "'$&")

/** The text without them. */
export function unguarded(text: string): string {
  const before = text.replace(GUARDED_LATER, '')
  return before.startsWith("'") && FORMULA.test(before.slice(1)) ? before.slice(1) : before
}

function quoted(value: Cell): string {
  const text = String(value ?? '')
  return `"${(typeof value === 'number' ? text : guarded(text)).replaceAll('"', '""')}"`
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

export type CsvFault = 'csv.unexpectedQuote' | 'csv.charAfterQuote' | 'csv.unclosedQuote'

/** The separator of the first line: spreadsheets write a semicolon where the comma is the decimal mark. */
function separatorOf(text: string): string {
  let inQuotes = false
  for (const character of text) {
    if (character === '"') inQuotes = !inQuotes
    else if (inQuotes) continue
    else if (character === ',' || character === ';' || character === '\t') return character
    else if (character === '\n' || character === '\r') break
  }
  return ','
}

/** The records of a text as lists of fields; those without any content are left out. */
export function parseCSV(source: string): string[][] {
  const text = source.startsWith(BYTE_ORDER_MARK) ? source.slice(1) : source
  const separator = separatorOf(text)
  const records: string[][] = []
  let record: string[] = []
  let field = ''
  let inQuotes = false
  let closed = false
  const fault = (key: CsvFault) => new Fault(key, { line: records.length + 1 })
  const endField = () => {
    record.push(field)
    field = ''
    closed = false
  }
  const endRecord = () => {
    endField()
    if (record.some((cell) => cell !== '')) records.push(record)
    record = []
  }

  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index)
    if (inQuotes) {
      if (character !== '"') field += character
      else if (text.charAt(index + 1) === '"') field += text.charAt(++index)
      else [inQuotes, closed] = [false, true]
    } else if (character === '"') {
      if (field || closed) throw fault('csv.unexpectedQuote')
      inQuotes = true
    } else if (character === separator) {
      endField()
    } else if (character === '\n' || character === '\r') {
      if (character === '\r' && text.charAt(index + 1) === '\n') index++
      endRecord()
    } else if (!closed) {
      field += character
    } else if (character.trim()) {
      throw fault('csv.charAfterQuote')
    }
  }
  if (inQuotes) throw new Fault<CsvFault>('csv.unclosedQuote')
  if (field || closed || record.length) endRecord()
  return records
}
