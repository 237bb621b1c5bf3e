/*
 * Checks takeMoney and giveMoney against one shop with an open shift and five payment methods. The
 * intake cases check how payments split into amounts, change and surcharge, and the refusal cases
 * show which rule stops a payment.
 */
import { describe, expect, it, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, openShift, refusal, shop } from '../testing/shop.ts'
import { giveMoney, takeMoney } from './outside-sales.ts'

const method = (id: string, type: string, more: object = {}) => ({ id, name: id, type, active: true, ...more })
const state = shop({
  shifts: [openShift('ana')],
  paymentMethods: [
    method('cash', 'cash'),
    method('card', 'card', { surchargePercent: 2 }),
    method('qris', 'qris'),
    method('tab', 'account'),
    method('old', 'transfer', { active: false }),
  ] as State['paymentMethods'],
})
const pay = (...rows: Array<[methodId: string, amount: number]>) =>
  rows.map(([methodId, amount]) => ({ methodId, amount }))

describe('money taken outside a sale', () => {
  // No shift id is passed, so the expected 'ana' has to come from the shift lookup.
  const take = (...rows: Parameters<typeof pay>) =>
    takeMoney(state, 75_000, pay(...rows), command('deposit.take'), 'main', undefined)

  it('is stored with its change, the surcharge of a card and the open shift', () => {
    // The card covers 25,000 and leaves 50,000 for cash, so 100,000 handed over gives 50,000
    // change. The 2% card fee of 500 is not part of the tendered 125,000.
    expect(take(['card', 25_000], ['cash', 100_000])).toMatchObject({
      payments: [
        { amount: 25_000, surcharge: 500 },
        { amount: 50_000, tendered: 100_000 },
      ],
      tendered: 125_000,
      change: 50_000,
      surcharge: 500,
      shiftId: 'ana',
      staffId: 'ana',
    })
  })

  test.each<[string, Parameters<typeof pay>]>([
    ['OVERPAYMENT', [['card', 80_000]]],
    ['INSUFFICIENT_PAYMENT', [['cash', 74_999]]],
    ['VALUE_PAYMENT_METHOD', [['tab', 75_000]]],
    ['UNKNOWN_PAYMENT_METHOD', [['value:deposit', 75_000]]],
  ])('is refused with %s', (code, rows) => {
    expect(refusal(() => take(...rows))).toContain(code)
  })
})

// Prepaid value counts towards the 100 only because allowPrepaid is set. The 99 in cash passes the
// row checks and fails on the exact total.
test.each<[string, Parameters<typeof pay>]>([
  [
    'passed',
    [
      ['cash', 60],
      ['value:prepaid', 40],
    ],
  ],
  ['REFUND_PAYMENT_MISMATCH', [['cash', 99]]],
  ['REFUND_METHOD_NOT_REFUNDABLE', [['qris', 100]]],
  ['VALUE_PAYMENT_METHOD', [['tab', 100]]],
  ['PAYMENT_METHOD_INACTIVE', [['old', 100]]],
])('a refund outside a sale results in %s for %j', (outcome, rows) => {
  expect(refusal(() => giveMoney(state, 100, pay(...rows), { allowPrepaid: true }))).toContain(outcome)
})
