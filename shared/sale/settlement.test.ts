/*
 * Runs settlePayments on a small shop and checks the stored rows, the totals and the refusal
 * messages. Most cases go through `settle`, which builds a fresh state, derives the cash rounding
 * from the store and then settles. The default rounding step is 100, so a case that wants exact
 * sums has to set it to 0. The last test calls partAmount directly.
 */
import { describe, expect, it } from 'vitest'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { deepFreeze, refusal, shop } from '../testing/shop.ts'
import { storeCashRounding } from './cash-rounding.ts'
import type { PaymentInput, SaleLine } from './rows.ts'
import { type SettleOptions, settlePayments } from './settlement.ts'
import { partAmount } from './split-parts.ts'

/**
 * The only method defined here with a surcharge, needed to show that 3 percent of a payment stays
 * outside the total.
 */
const card = { id: 'card', name: 'Card', type: 'card' as const, active: true, surchargePercent: 3 }

/**
 * Store overrides are spread last, so a case can replace the rounding step or mode. The state is
 * frozen so that a settlement that writes to it fails the test.
 */
function state(store: Partial<Store> = {}): State {
  const base = shop({ stores: [{ id: 'main', name: 'Main', cashRounding: 100, tipsEnabled: true, ...store }] })
  return deepFreeze({ ...base, paymentMethods: [...base.paymentMethods, card] })
}

/**
 * The cast leaves out prices and names, because these cases only need the id and the sold quantity
 * to check split parts.
 */
const lines = [{ id: 1, quantity: 3 }] as SaleLine[]

/**
 * `payments` is unknown so that cases can pass malformed input such as null entries or no
 * payments.
 */
function settle(due: number, payments: unknown, store: Partial<Store> = {}, options: SettleOptions = {}) {
  const shopState = state(store)
  const rounding = storeCashRounding(shopState, 'main')
  return settlePayments(shopState, due, payments, 'data.payments', rounding, lines, 'main', options)
}

const cash = (amount: number, more: Partial<PaymentInput> = {}) => ({ methodId: 'cash', amount, ...more })
const transfer = (amount: number, more: Partial<PaymentInput> = {}) => ({ methodId: 'transfer', amount, ...more })

describe('settling payments', () => {
  it.each([
    ['cash above a total that rounds up', 10_050, [cash(20_000)], {}, { rounding: 50, change: 9_900, paid: 10_050 }],
    ['exact cash on a total that rounds down', 10_040, [cash(10_000)], {}, { rounding: -40, change: 0, paid: 10_040 }],
    [
      'only the cash share is rounded',
      10_050,
      [transfer(5_000), cash(6_000)],
      {},
      { rounding: 50, change: 900, paid: 10_050 },
    ],
    ['up', 10_001, [cash(10_100)], { cashRoundingMode: 'up' }, { rounding: 99, change: 0, due: 0 }],
    ['down', 10_099, [cash(10_000)], { cashRoundingMode: 'down' }, { rounding: -99, change: 0, due: 0 }],
    ['a share that would round to nothing', 40, [cash(40)], {}, { rounding: 0, change: 0, due: 0 }],
    ['part of the money', 10_050, [cash(5_000)], {}, { rounding: 50, due: 5_100, paid: 4_950, change: 0 }],
    ['no payment at all', 10_050, undefined, {}, { payments: [], rounding: 0, due: 10_050, paid: 0 }],
  ] as const)('rounds cash and computes change: %s', (_name, due, payments, store, result) => {
    // Compares only the listed keys, so each case names just the totals it is about.
    expect(settle(due, payments, store)).toMatchObject(result)
  })

  it('stores payments that add up to the amount due', () => {
    const { payments } = settle(10_050, [
      transfer(5_000, { reference: 'TRX 1', verified: false, part: { label: ' Ana ' } }),
      cash(6_000, { verified: true }),
    ])
    // Comparing the JSON text also fixes the key order and proves that unset keys are absent:
    // `verified: false` isn't stored. The cash row took 5,100 of the rounded 10,100 and gives its
    // rounding of 50 back, so 5,000 + 5,050 = 10,050.
    expect(JSON.stringify(payments)).toBe(
      '[{"methodId":"transfer","name":"Transfer","type":"transfer","amount":5000,"reference":"TRX 1","part":{"label":"Ana"}},' +
        '{"methodId":"cash","name":"Cash","type":"cash","amount":5050,"tendered":6000,"verified":true,"rounding":50}]',
    )
  })

  it('keeps a surcharge outside the total and takes a cash tip out of the change', () => {
    const paid = settle(
      20_000,
      [{ methodId: 'card', amount: 10_050 }, cash(12_000, { tip: 2_000 })],
      { cashRounding: 0 },
      { tips: true },
    )
    // 3 percent of 10,050 is 301.5, stored as 302. The guest hands over 22,050 for 20,000, and the
    // tip of 2,000 leaves 50 as change.
    expect(paid).toMatchObject({ surcharge: 302, paid: 20_000, change: 50, tip: 2_000, due: 0 })
  })

  it.each([
    ['nothing to pay', 0, [cash(1)], 'OVERPAYMENT: data.payments[0]: nothing left to pay'],
    [
      'cash before another method',
      10_050,
      [cash(6_000), transfer(5_000)],
      'OVERPAYMENT: data.payments[1]: Transfer payment of 5000 exceeds the 4100 due; only cash may be tendered above the total',
    ],
    ['a system method', 100, [{ methodId: 'value:deposit', amount: 100 }], 'UNKNOWN_PAYMENT_METHOD'],
    ['a due date on cash', 100, [cash(100, { dueAt: '2026-03-02T00:00:00Z' })], 'INVALID_PAYMENT'],
    ['less cash than it pays', 100, [cash(100, { tendered: 50 })], 'INSUFFICIENT_PAYMENT'],
    ['a note for a transfer', 100, [transfer(100, { tendered: 200 })], 'OVERPAYMENT'],
    ['a tip where none is taken', 100, [cash(200, { tip: 50 })], 'TIP_INVALID'],
    ['an attempt on a manual method', 100, [cash(100, { attemptId: 'attempt-1' })], 'PAYMENT_ATTEMPT_UNEXPECTED'],
    ['a payment that is no object', 100, [null], 'INVALID_TYPE'],
    ['a part that names nobody', 100, [cash(100, { part: { label: ' ' } })], 'SPLIT_PART_INVALID'],
  ] as const)('refuses wrong payments (%s): $3', (_name, due, payments, message) => {
    // The message only has to contain the expected text, so a case may give the error code alone.
    expect(refusal(() => settle(due, payments))).toContain(message)
  })
})

describe('split parts', () => {
  const part = (quantity: number) => cash(100, { part: { lineShares: [{ lineId: 1, quantity }] } })

  it('never take more of a line than was sold', () => {
    expect(settle(300, [part(1), part(2)], { cashRounding: 0 }).due).toBe(100)
    // The payments add up to exactly 300, so only the quantities 1 + 2 + 0.5 can cause the
    // refusal.
    expect(refusal(() => settle(300, [part(1), part(2), part(0.5)]))).toBe(
      'SPLIT_PART_INVALID: data.payments[2].part.lineShares[0]: the parts take 3.5 of line 1, sold 3',
    )
  })

  it('add up to the line they share', () => {
    const sale = { lines: [{ id: 1, quantity: 3, total: 10_000 }] }
    const one = { lineId: 1, quantity: 1 }
    // The running totals are 3,333, 6,667 and 10,000, so the middle guest pays one more and
    // nothing of the line is lost.
    expect([[], [one], [one, one]].map((earlier) => partAmount(sale, [one], earlier))).toEqual([3_333, 3_334, 3_333])
  })
})
