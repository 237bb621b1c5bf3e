/*
 * Checks how typed text becomes a plain number with a point for decimals, and which limit a number
 * breaks. The reading is tried on whole texts, character by character, and through the listeners
 * that a page would get. The same text can mean different numbers: "1.000" is 1000 as an amount
 * but 1.000 as a weight.
 */
import { afterEach, expect, test } from 'vitest'
import { getLanguage, setLanguage } from '../i18n.ts'
import { installNumberFields, numberFault, plainNumber } from './number-field.ts'

/**
 * The language is shared by the whole module, so the one found at the start is put back after each
 * test.
 */
const usual = getLanguage()
afterEach(() => setLanguage(usual))

test.each([
  // The typed text, then the number in a grouped field and in one with decimals.
  ['0,85', '0.85', '0.85'],
  ['0.85', '0.85', '0.85'],
  ['1.000', '1000', '1.000'],
  ['1,500', '1500', '1.500'],
  ['1.250.000', '1250000', '1250000'],
  ['25.000,50', '25000.50', '25000.50'],
  ['0.125', '0.125', '0.125'],
  ['Rp 12.500', '12500', '12.500'],
  // Still being typed.
  ['12,', '12.', '12.'],
  ['1.2.', '1.2', '1.2'],
  ['0..8', '0.8', '0.8'],
  ['-5', '-5', '-5'],
  ['—5', '-5', '-5'],
  ['', '', ''],
])('plainNumber reads "%s" as the amount %s or the weight %s', (typed, amount, weight) => {
  expect([plainNumber(typed, true), plainNumber(typed, false)]).toEqual([amount, weight])
})

test('an amount typed digit by digit is read like the whole text', () => {
  // Each result is the text that the next character is added to, as in a field rewritten at every
  // key.
  const type = (text: string) => [...text].reduce((field, digit) => plainNumber(field + digit, true), '')
  expect(['1.000', '1.250.000', '100,000'].map(type)).toEqual(['1000', '1250000', '100000'])
})

test.each([
  // The typed text, then the number in Indonesian, in English, for pieces, and for goods by weight.
  ['1.000', '1000', '1', '1000', '1'],
  ['1,000', '1', '1000', '1000', '1'],
  ['12,450', '12.45', '12450', '12.450', '12.45'],
  ['12.450', '12450', '12.45', '12450', '12.45'],
  ['0.125', '0.125', '0.125', '0.125', '0.125'],
  ['-1.250', '-1250', '-1.25', '-1250', '-1.25'],
  ['1.250.000', '1250000', '1250000', '1250000', '1250'],
  ['1.250,5', '1250.5', '1250.5', '1250.5', '1250.5'],
])(
  'a quantity typed as "%s" is read by the language and the unit of its field',
  (typed, indonesian, english, pieces, weight) => {
    // Stands in for the page and keeps the first listener of each type, so that the test can call
    // them itself.
    const heard: Record<string, (event: object) => void> = {}
    installNumberFields({
      addEventListener: (type: string, run: () => void) => Object.assign(heard, { [type]: heard[type] ?? run }),
    } as never)
    const booked = (language: 'id' | 'en', goods?: string, step = '0.001') => {
      setLanguage(language)
      const target = { dataset: { number: 'plain', goods }, step, value: '', setSelectionRange: () => undefined }
      // Follows the order of a browser: `beforeinput` still sees the old value, `input` the new
      // one, and `change` comes once at the end, before the result is read.
      for (const key of typed) {
        heard.beforeinput?.({ target })
        target.value += key
        heard.input?.({ target, isTrusted: true })
      }
      heard.change?.({ target })
      return target.value
    }
    // In the order of the columns: the first three have an empty `goods`, the third also a step of
    // 1, and the last has no `goods` at all.
    const read = [booked('id', ''), booked('en', ''), booked('id', '', '1'), booked('id')]
    expect(read).toEqual([indonesian, english, pieces, weight])
  },
)

test.each([
  ['', { min: '1' }, null],
  ['0', { min: '0.001', step: '0.001' }, 'min'],
  ['3', { max: '2' }, 'max'],
  ['1.5', {}, 'whole'],
  ['0.8505', { step: '0.001' }, 'invalid'],
  ['123456789.35', { step: '0.01' }, null],
  ['150', { step: '100' }, 'invalid'],
  ['-', {}, 'invalid'],
])('numberFault of "%s" with %j is %s', (value, limits, fault) => {
  // Limits that a case leaves out are empty strings, as on a real input. Without a step, 1.5 is
  // refused as not whole. A step of 0.01 has no exact binary form, yet 123456789.35 must pass.
  expect(numberFault({ value, min: '', max: '', step: '', ...limits } as HTMLInputElement)).toBe(fault)
})
