import { expect, test } from 'vitest'
import { setLanguage } from '../i18n.ts'
import { currencySymbol, groupDigits, syncMoneyField } from './money-field.ts'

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
])('%j in %s reads "%s"', (typed, language, shown) => {
  expect(groupDigits(typed, language)).toBe(shown)
})

test('a currency shows its own sign, or its code when it is none', () => {
  setLanguage('en')
  expect(['IDR', 'USD', 'EUR', '', 'X', 'ABC'].map(currencySymbol)).toEqual(['Rp', '$', '€', 'Rp', 'X', 'ABC'])
})

/** The little of a page that the mirror touches. */
function moneyInput(value: string, badInput = false) {
  const classes = new Set<string>()
  const toggle = (name: string, on: boolean) => (on ? classes.add(name) : classes.delete(name))
  const mirror = { textContent: 'old' }
  const input = {
    value,
    validity: { badInput },
    parentElement: { querySelector: () => mirror },
    closest: () => ({ classList: { toggle } }),
  }
  return { input: input as unknown as HTMLInputElement, mirror, classes }
}

test('an entry that is no number shows as typed instead of an old amount', () => {
  setLanguage('id')
  const wrong = moneyInput('', true)
  syncMoneyField(wrong.input)
  expect([wrong.mirror.textContent, wrong.classes.has('tf-raw')]).toEqual(['', true])
  const right = moneyInput('50000')
  syncMoneyField(right.input)
  expect([right.mirror.textContent, right.classes.has('tf-raw')]).toEqual(['50.000', false])
})
