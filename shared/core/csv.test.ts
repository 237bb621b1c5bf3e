/*
 * Checks the exact text written, the round trip through `csv`, `parseCSV` and `unescapeFormulas`,
 * and the fault key for each kind of misplaced quote.
 */
import { expect, it } from 'vitest'
import { refusal } from '../testing/shop.ts'
import { csv, parseCSV, toCSV, unescapeFormulas } from './csv.ts'

it('a CSV file quotes texts, leaves numbers unquoted and escapes formulas', () => {
  const rows = [
    ['Kopi', 15_000, -200],
    ['-5', 'a"b', undefined],
    ['  @x', '\tx', ' x'],
  ]
  expect(toCSV(rows)).toBe('\uFEFF"Kopi",15000,-200\r\n"\'-5","a""b",""\r\n"\'  @x","\'\tx"," x"')
  expect(toCSV([['a;=1', 'a\n  +1;-2;b']])).toBe('\uFEFF"a;\'=1","a\n\'  +1;\'-2;b"')
  // The number -5 gets quotes but no apostrophe; only the text `-5` is escaped.
  expect(csv([[-5, '-5', null]])).toBe('\uFEFF"-5","\'-5",""')
  expect(toCSV([])).toBe('\uFEFF')
})

it('a text is unchanged after it was written to CSV and read back', () => {
  const texts = [
    '=1+1',
    "'=1+1",
    "''=x",
    "'Kopi",
    '-50% "Kopi"',
    'a;b,c',
    'one\ntwo\r\nthree',
    '  @x',
    "\n=x;''-1;'y",
    "'\n=x",
    '',
  ]
  // The second cell keeps the row of the empty text, which `parseCSV` would otherwise skip as
  // having no content.
  const read = parseCSV(csv([['name'], ...texts.map((text) => [text, 'x'])]))
  expect(read.slice(1).map(({ cells: [text = ''] }) => unescapeFormulas(text))).toEqual(texts)
})

it('CSV is parsed with the separator of its first line, and row numbers count empty rows', () => {
  // Row 3 holds only a separator and row 4 nothing: both are dropped but counted, so the last
  // record is row 5.
  expect(parseCSV('"a;b";c\n1,5;2\r;\r\n\n3;4')).toEqual([
    { row: 1, cells: ['a;b', 'c'] },
    { row: 2, cells: ['1,5', '2'] },
    { row: 5, cells: ['3', '4'] },
  ])
  expect(parseCSV('a\tb\n"1" \t,')).toEqual([
    { row: 1, cells: ['a', 'b'] },
    { row: 2, cells: ['1', ','] },
  ])
})

it.each([
  ['a\n b"', 'csv.unexpectedQuote'],
  ['a\n\n"b"c', 'csv.charAfterQuote'],
  ['a\n"b', 'csv.unclosedQuote'],
])('CSV with misplaced quotes is refused: %j', (text, key) => {
  expect(refusal(() => parseCSV(text))).toBe(key)
})
