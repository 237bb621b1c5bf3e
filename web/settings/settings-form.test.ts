/*
 * Tests how form fields become a set of changed settings, and how typed text becomes cash amounts.
 * `formOf` replaces a real form with plain objects that have just the properties the code reads,
 * so no DOM is needed.
 */
import { expect, test } from 'vitest'
import { defaultSettings } from '../../shared/schemas/settings.ts'
import { setLanguage } from '../i18n.ts'
import { changedSettings, readDenominations } from './settings-form.ts'

// The last test matches the English text of the error.
setLanguage('en')

const formOf = (...fields: object[]) =>
  ({ elements: fields.map((field) => ({ type: 'text', dataset: {}, ...field })) }) as unknown as HTMLFormElement

test('changedSettings returns only the fields that differ from the stored settings', () => {
  const settings = { ...defaultSettings(), businessName: 'Warung Senja', loyaltyRate: 1 }
  const form = formOf(
    { name: 'businessName', value: ' Warung Senja ' },
    { name: 'phone', value: '0812' },
    { name: 'loyaltyRate', value: '' },
    { name: 'paperWidth', value: '80' },
    { name: 'costing', value: 'standard' },
    { name: 'requireShift', type: 'checkbox', checked: false, dataset: { settingsApply: '' } },
    { name: 'serviceChargeRate', value: '10' },
  )
  // The trimmed name equals the stored one, the emptied rate reads as 0, and the switch is skipped
  // because of its `settingsApply` mark.
  expect(changedSettings(form, settings)).toEqual({ phone: '0812', loyaltyRate: 0 })
})

// A comma may group digits or separate amounts. Rows with null expect an error.
test.each([
  ['100.000, 50.000; 20000', [100_000, 50_000, 20_000]],
  ['5,000, 10,000 500', [5_000, 10_000, 500]],
  ['5 000, 10 000', [5_000, 10_000]],
  ['500,200,100', [500, 200, 100]],
  ['1.000,500', [1_000, 500]],
  ['0, 500', null],
  ['', null],
  ['500 ribu', null],
  ['1e3', null],
])('readDenominations reads whole amounts, and refuses other text: "%s"', (text, amounts) => {
  const read = () => readDenominations(text)
  if (amounts) expect(read()).toEqual(amounts)
  else expect(read).toThrow('positive whole amounts')
})
