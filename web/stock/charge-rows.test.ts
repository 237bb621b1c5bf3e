/*
 * Fills two rows of charges in a simulated page, the second added by the button's action, and
 * reads both back from the form.
 */
import { Window } from 'happy-dom'
import { expect, test } from 'vitest'
import { CHARGE_SCREEN, chargeFields, readCharges } from './charge-rows.ts'

test('a delivery can have several additional costs', () => {
  const { document } = new Window() as unknown as { document: Document }
  document.body.innerHTML = `<form>${chargeFields()}</form>`
  const form = document.querySelector('form') as HTMLFormElement
  const more = form.querySelector('[data-action="stock-charge"]') as HTMLElement
  CHARGE_SCREEN.actions['stock-charge'](more)
  for (const [at, label] of ['Freight', 'Duty'].entries()) {
    // Rows are numbered from 1 and entries() from 0: 'Duty', at 1, goes into charge-label-2, which
    // exists only because of the action above.
    const typed = (name: string) => form.querySelector(`[name="charge-${name}-${at + 1}"]`) as HTMLInputElement
    Object.assign(typed('label'), { value: label })
    Object.assign(typed('amount'), { value: '5000' })
  }
  expect(readCharges(form).charges).toEqual(['Freight', 'Duty'].map((label) => ({ label, amount: 5_000 })))
})
