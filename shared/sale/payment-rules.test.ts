/*
 * Pins down the payment arithmetic of the till with worked amounts: suggested cash, rounding,
 * shares of a bill, surcharges and the limits of an order type. The cases call the rules directly
 * with plain rows and need no state or setup. Many amounts lie just beside a limit, so a changed
 * comparison or rounding direction shows up as a difference of a few units.
 */
import { describe, expect, test } from 'vitest'
import {
  cashNotes,
  completesOnTap,
  lineLeft,
  partCommands,
  paymentTotals,
  quickAmounts,
  rowDueAmount,
  splitEqual,
  typeAllowsMethod,
  typeNeedsRef,
  withoutSurcharge,
} from './payment-rules.ts'

const HUNDREDS = { step: 100, mode: 'nearest' }
const cash = (amount: number) => ({ type: 'cash', amount })
const card = (amount: number) => ({ type: 'card', amount })

test('quick cash amounts are sums that a customer may hand over in notes', () => {
  // The steps of 10,000 and 50,000 both lead to 350,000, which is listed once.
  expect(quickAmounts(344_000)).toEqual([345_000, 350_000, 360_000, 400_000])
  // For 12,000 there are four candidates, and the second, 20,000, is dropped to keep three.
  // Exactly 100,000 gives none, since only sums above the amount due count.
  const notes = [344_000, 12_000, 47_500, 150_000, 100_000, 0].map(cashNotes)
  expect(notes).toEqual([[345_000, 350_000, 400_000], [15_000, 50_000, 100_000], [50_000, 100_000], [200_000], [], []])
})

describe('cash rounding', () => {
  // The last number is the rounding added to the total. Half a step goes up: 12,350 becomes
  // 12,400. A total of 40 would round to 0 and is left as it is. With 50,000 on a card, only the
  // other 50,050 is rounded, and a card payment above the total leaves no cash share.
  test.each([
    [12_350, [cash(0)], HUNDREDS, 50],
    [12_349, [cash(0)], HUNDREDS, -49],
    [12_301, [cash(0)], { step: 100, mode: 'up' }, 99],
    [40, [cash(0)], HUNDREDS, 0],
    [12_345, [card(12_345)], HUNDREDS, 0],
    [100_050, [card(50_000), cash(0)], HUNDREDS, 50],
    [12_345, [card(20_000), cash(0)], HUNDREDS, 0],
    [12_345, [cash(0)], null, 0],
  ])('on %i paid by %j with the rule %j is %i', (total, rows, rounding, rounded) => {
    expect(paymentTotals({ total, rows, rounding }).rounding).toBe(rounded)
  })

  test('applies to the amount left for a cash payment, but not for a card', () => {
    const due = (total: number, rows: Parameters<typeof rowDueAmount>[0]['rows'], index: number) =>
      rowDueAmount({ total, rows, index, rounding: HUNDREDS })
    expect(due(12_345, [cash(0)], 0)).toBe(12_300)
    expect(due(100_050, [card(50_000), cash(0)], 1)).toBe(50_100)
    // The cash rows are rounded together: 12,345 becomes 12,300, less the 5,000 of the other row.
    expect(due(12_345, [cash(5_000), cash(0)], 1)).toBe(7_300)
    expect(due(40, [cash(0)], 0)).toBe(40)
    // The row in question is a card, so the 40,050 left after the cash stays exact.
    expect(due(100_050, [card(0), cash(60_000)], 0)).toBe(40_050)
  })
})

test('one tap completes a sale only if nothing is left to choose or to check', () => {
  const tap = { enabled: true, rows: 1, trigger: 'exact', type: 'cash', hasCustomer: false } as const
  expect(completesOnTap(tap)).toBe(true)
  expect(completesOnTap({ ...tap, trigger: 'method', type: 'card' })).toBe(true)
  expect(completesOnTap({ ...tap, type: 'account', hasCustomer: true })).toBe(true)
  // Each entry changes one field of a tap that would complete the sale. With the trigger `method`
  // the type is still cash, for which an amount must be chosen.
  const refused = [
    { enabled: false },
    { rows: 2 },
    { trigger: 'method' },
    { type: 'qris' },
    { type: 'account' },
  ] as const
  // Lists the changes that wrongly pass, so that a failure names them.
  expect(refused.filter((change) => completesOnTap({ ...tap, ...change }))).toEqual([])
})

test('equal shares of a bill add up to its total', () => {
  // Each share is rounded down to 33,333, and the last takes the other 33,335.
  expect(splitEqual(100_001, 3)).toEqual([33_333, 33_333, 33_335])
  expect(splitEqual(7, 8)).toEqual([0, 0, 0, 0, 0, 0, 0, 7])
  expect(() => splitEqual(10.5, 2)).toThrow('splitEqual: total must be a whole amount')
  expect(() => splitEqual(10, 9)).toThrow(RangeError)
  const left = lineLeft(
    [
      { id: 1, quantity: 1.5 },
      { id: 2, quantity: 1 },
    ],
    [
      { lineId: 1, quantity: 0.3 },
      { lineId: 2, quantity: 3 },
    ],
  )
  expect([...left]).toEqual([
    [1, 1.2],
    [2, 0],
  ])
})

test('cash paid on an open ticket is cut to the amount due, and a card payment above it is left out', () => {
  const where = { ticketId: 't1', storeId: 'main', shiftId: null }
  const rows = [
    { methodId: 'edc', ...card(60_000) },
    { methodId: 'cash', ...cash(70_000), payer: 'x'.repeat(50) },
    { methodId: 'cash', ...cash(10_000) },
  ]
  // The card row exceeds the 50,000 due and is skipped without reducing it. The first cash row
  // then covers it all, so the last row gets no part.
  expect(partCommands(rows, 50_000, where)).toEqual([
    { ...where, methodId: 'cash', amount: 50_000, tendered: 70_000, payer: 'x'.repeat(40) },
  ])
  // Now the card fits and leaves 40,000, which the cash of 70,000 covers.
  expect(partCommands(rows, 100_000, where).map((part) => [part.amount, part.tendered])).toEqual([
    [60_000, undefined],
    [40_000, 70_000],
  ])
})

test('an amount without its card surcharge is rounded down', () => {
  const edc = { type: 'card', surchargePercent: 2 }
  // 29.925 and its fee of 599 are 30.524.
  expect([26_649, 30_523].map((paid) => withoutSurcharge(edc, paid))).toEqual([26_126, 29_924])
})

test('an order type limits the payment methods, and may require a reference', () => {
  const platform = { kind: 'platform' } as const
  const listed = { kind: 'takeaway', paymentMethodIds: ['qris'], requires: ['externalRef'] } as const
  // The constant lists are readonly, so they are copied into ordinary arrays.
  const type = { ...listed, paymentMethodIds: [...listed.paymentMethodIds], requires: [...listed.requires] }
  const methods = [
    { id: 'cash', type: 'cash' },
    { id: 'qris', type: 'qris' },
    { id: 'later', type: 'account' },
  ]
  const allowed = (rules: Parameters<typeof typeAllowsMethod>[0]) =>
    methods.filter((method) => typeAllowsMethod(rules, method)).map((method) => method.id)
  // Without a type all methods pass. A platform takes only the account, even with no list of
  // methods.
  expect([allowed(null), allowed(platform), allowed(type)]).toEqual([['cash', 'qris', 'later'], ['later'], ['qris']])
  // A platform needs the reference by its kind alone, the takeaway type because it lists
  // `externalRef`.
  expect([null, platform, type, { kind: 'dine_in' } as const].map(typeNeedsRef)).toEqual([false, true, true, false])
})
