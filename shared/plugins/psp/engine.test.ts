/*
 * Tests the payment provider plugin through the shop's own commands: which payment methods may be
 * saved, how large one QRIS payment may be, and what a closing shift expects. The tests share the
 * `doku` method, and those that sell also share the `villa` item and the `pay` command. Each
 * builds its own state, so their order doesn't matter.
 */
import { expect, test } from 'vitest'
import type { Shift } from '../../cash/rows.ts'
import type { State } from '../../state/model.ts'
import { savedRow } from '../../testing/entities.ts'
import { command, refusal, run, shop } from '../../testing/shop.ts'
import { pspCloseExpectation } from './engine.ts'

const on = { plugins: { psp: { enabled: true } } } as unknown as State['settings']
const doku = { id: 'doku', name: 'QRIS auto', type: 'qris', provider: 'psp.doku', ext: { psp: { account: 'main' } } }
const withDoku = () => {
  const state = shop({ settings: on })
  return { ...state, paymentMethods: [...state.paymentMethods, doku] } as State
}

// Each change is spread over the valid `doku`, so a refusal comes from that change alone. The last
// row has no provider, and then neither the QRIS type nor an account is required.
test.each<[change: object, detail: string]>([
  [{ type: 'card' }, 'PSP_TYPE_MISMATCH: data.type: psp.doku settles QRIS payments only'],
  [{ ext: null }, 'PSP_ACCOUNT_REQUIRED: data.ext.psp.account: psp.doku needs its connected account'],
  [{ ext: { psp: { account: 'x'.repeat(41) } } }, 'INVALID_STRING: data.ext.psp.account'],
  [{}, 'passed'],
  [{ provider: null, type: 'card', ext: null }, 'passed'],
])('saving a payment method with %j: %s', (change, detail) => {
  expect(refusal(() => savedRow(shop({ settings: on }), 'paymentMethods', { ...doku, ...change }))).toContain(detail)
})

/**
 * The amount serves as both price and payment, so the sale is paid exactly. It also forms the
 * attempt id, so payments within one run need different amounts to stay distinct.
 */
const pay = (amount: number, more = {}) =>
  command('sale.complete', {
    lines: [{ itemId: 'villa', quantity: 1, price: amount }],
    payments: [{ methodId: 'doku', amount, attemptId: `attempt-${amount}` }],
    ...more,
  })
const villa = { id: 'villa', name: 'Villa', price: 0, variablePrice: true, active: true, trackStock: false }

test('a QRIS payment above the national limit is refused if the plugin is on', () => {
  const state = { ...withDoku(), items: [villa] } as unknown as State
  // The limit itself is still accepted; one more is refused.
  expect(refusal(() => run(state, pay(10_000_000)))).toContain('passed')
  expect(refusal(() => run(state, pay(10_000_001)))).toBe(
    'PSP_AMOUNT_LIMIT: data.payments[0].amount: one QRIS payment is at most 10000000',
  )
  // Keeps the same method and item and drops only the plugin settings, which shows that the limit
  // comes from the plugin.
  const off = { ...state, settings: { ...state.settings, plugins: {} } }
  expect(refusal(() => run(off, pay(10_000_001)))).toContain('passed')
})

test('closing a shift expects the payments that the provider confirmed in it', () => {
  const opened = run(
    { ...withDoku(), items: [villa] } as unknown as State,
    command('shift.open', { id: 'one', startingCash: 0 }),
  )
  const state = run(opened, pay(50_000), pay(30_000))
  const [shift] = state.shifts as [Shift]
  const row = { methodId: 'doku', name: 'QRIS auto', provider: 'psp.doku', count: false }
  expect(pspCloseExpectation(state, shift)).toEqual([{ ...row, expected: 80_000, confirmed: 80_000 }])
  // A shift id that no payment belongs to still gets a row for the method, with zeros in place of
  // 50,000 + 30,000 = 80,000.
  expect(pspCloseExpectation(state, { ...shift, id: 'two' })).toEqual([{ ...row, expected: 0, confirmed: 0 }])
})
