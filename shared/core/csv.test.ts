import { expect, it } from 'vitest'
import { csv, toCSV } from './csv.ts'

it('quotes text, keeps numbers bare and disarms formulas', () => {
  const rows = [
    ['Kopi', 15_000, -200],
    ['-5', 'a"b', undefined],
    ['  @x', '\tx', ' x'],
  ]
  expect(toCSV(rows)).toBe('\uFEFF"Kopi",15000,-200\r\n"\'-5","a""b",""\r\n"\'  @x","\'\tx"," x"')
  expect(csv([[-5, '-5', null]])).toBe('\uFEFF"-5","\'-5",""')
  expect(toCSV([])).toBe('\uFEFF')
})
