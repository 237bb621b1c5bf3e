/*
 * Checks how plain numbers and currency codes are written for the reader, by language.
 */
import { expect, test } from 'vitest'
import { setLanguage } from '../i18n.ts'
import { currencySymbol, groupDigits, readableNumber } from './money-field.ts'

test.each([
  ['35000', 'id', '35.000'],
  ['35000', 'fr', '35\u00a0000'],
  ['-2500.75', 'id', '-2.500,75'],
  ['.5', 'id', '0,5'],
  ['12.', 'id', '12,'],
  ['007', 'id', '7'],
  ['12345678901234567890', 'en', '12.345.678.901.234.567.890'],
  [' 1e5 ', 'id', '1e5'],
  ['-', 'id', '-'],
  [null, 'id', ''],
])('groupDigits shows %j in %s as "%s"', (typed, language, shown) => {
  expect(groupDigits(typed, language)).toBe(shown)
})

test('a currency is shown by its sign, or by its code if it has none', () => {
  setLanguage('en')
  // An empty code falls back to IDR. "X" is malformed, so `Intl` throws and the code itself is
  // returned, while "ABC" is well-formed but has no sign, so `Intl` gives back its code.
  expect(['IDR', 'USD', 'EUR', '', 'X', 'ABC'].map(currencySymbol)).toEqual(['Rp', '$', '€', 'Rp', 'X', 'ABC'])
})

test('readableNumber uses the decimal sign of the language, and groups digits only if asked', () => {
  setLanguage('id')
  expect([readableNumber('1250.5', true), readableNumber('1250.5', false)]).toEqual(['1.250,5', '1250,5'])
})
