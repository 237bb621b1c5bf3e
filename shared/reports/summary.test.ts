/*
 * Checks the summary report from the outside: which filters it accepts, which day a receipt
 * belongs to, which damaged amounts it refuses, and how voids, comparisons and current stock
 * appear in it. Several tests put handwritten receipts straight into the state, so that they
 * control the amounts and dates exactly; the void test runs real commands, since it is about how a
 * sale and its void work together. Refusals are compared as text, where "passed" stands for a
 * report that was built without an error.
 */
import { describe, expect, it, test } from 'vitest'
import type { ReportFilters } from '../receipts/filters.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { command, openShift, refusal, run, shop } from '../testing/shop.ts'
import { compare } from './compare.ts'
import { report } from './summary.ts'

const NIGHT = '2026-03-01T17:30:00.000Z'

/** A receipt by hand, half past one in the morning of 2 March. */
const receipt = (id: string, overrides: object = {}) =>
  ({
    id,
    type: 'SALE',
    storeId: 'main',
    at: NIGHT,
    total: 10_000,
    lines: [],
    payments: [],
    ...overrides,
  }) as unknown as ReceiptRow

const shopWith = (sales: ReceiptRow[], overrides: Partial<State> = {}) => shop({ sales, ...overrides })
const totalOf = (state: State, filters: ReportFilters) => report(state, filters).totalSales

// The filters are typed unknown so that wrong types can be passed. The case from 2 March to NIGHT
// passes because NIGHT, though 1 March in UTC, is already 2 March in the shop's time zone.
test.each<[filters: unknown, expected: string]>([
  [null, 'INVALID_FILTER: Report filters must be an object'],
  [{ storeId: 'gone' }, 'UNKNOWN_STORE: Unknown report store'],
  [{ timeZone: 'Mars/Olympus' }, 'INVALID_TIMEZONE: Invalid report timezone'],
  [{ from: '2026-02-30' }, 'INVALID_FILTER: from is not a calendar date'],
  [{ to: 20260301 }, 'INVALID_FILTER: to must be a date'],
  [{ from: 'yesterday' }, 'INVALID_FILTER: from must be an ISO date'],
  [{ from: '2026-03-02', to: '2026-03-01' }, 'INVALID_FILTER: Report end precedes its start'],
  [{ from: '2026-03-02', to: NIGHT }, 'passed'],
  [{ compare: 'month' }, 'INVALID_FILTER: Unknown comparison'],
  [{ compare: 'week', from: NIGHT, to: NIGHT }, 'INVALID_FILTER: Comparison requires business-day dates'],
])('a report with filters %o gives "%s"', (filters, expected) => {
  expect(refusal(() => report(shop(), filters as ReportFilters))).toContain(expected)
})

test('the report kinds "receivables" and "prepaid" return their own reports', () => {
  const at = '2026-03-02T04:00:00.000Z'
  expect(report(shop(), { kind: 'receivables', at })).toMatchObject({ kind: 'receivables', at, rows: [] })
  expect(report(shop(), { kind: 'prepaid', at })).toMatchObject({ kind: 'prepaid', at, upcoming: [] })
})

describe('business days', () => {
  const stores = [
    { id: 'main', name: 'Bar', dayStartsAt: '04:00' },
    { id: 'annex', name: 'Shop' },
  ]
  const state = shopWith([receipt('bar'), receipt('shop', { storeId: 'annex', total: 500 })], { stores })
  const [first, second] = ['2026-03-01', '2026-03-02']

  it('start at the time that each store has set', () => {
    // At half past one the bar's day of 1 March still runs until 04:00, while the annex changed
    // day at midnight.
    expect([first, second].map((day) => totalOf(state, { from: day, to: day }))).toEqual([10_000, 500])
    expect(report(state)).toMatchObject({ dayStartsAt: null, dayStartsMixed: true })
    expect(report(state, { storeId: 'main' })).toMatchObject({ dayStartsAt: '04:00' })
    expect(report(state, { storeId: 'annex' })).not.toHaveProperty('dayStartsAt')
  })

  it('may start at another time for one report', () => {
    // A start given in the filters replaces that of both stores: at 06:00 both receipts fall on 1
    // March, at 00:00 both on 2 March, and 10,000 + 500 are counted together.
    expect(totalOf(state, { from: first, to: first, dayStartsAt: '06:00' })).toBe(10_500)
    expect(totalOf(state, { from: second, to: second, dayStartsAt: '00:00' })).toBe(10_500)
  })

  it('can be replaced by exact times, both included', () => {
    expect(totalOf(state, { from: NIGHT, to: NIGHT })).toBe(10_500)
    // One millisecond after the receipts, so neither is counted.
    expect(totalOf(state, { from: '2026-03-01T17:30:00.001Z' })).toBe(0)
  })
})

describe('damaged receipts', () => {
  // In the tax case, 12,000 and 5,000 would each fit in 15,000, but their sum of 17,000 does not.
  // The unknown type is refused even with a date long before the window, unless it is cancelled.
  // Rounding may be negative, unlike a total.
  test.each<[receipt: object, expected: string]>([
    [{ total: -5 }, 'INVALID_REPORT_AMOUNT: sale.total must be a nonnegative integer'],
    [{ total: 12.5 }, 'INVALID_REPORT_AMOUNT: sale.total'],
    [{ tax: 12_000, serviceCharge: 5_000, total: 15_000 }, 'INVALID_REPORT_AMOUNT: Tax exceeds receipt total'],
    [{ type: 'SETTLEMENT', at: '2020-01-01T00:00:00.000Z' }, 'INVALID_REPORT_TYPE: Unknown financial document type'],
    [{ type: 'SETTLEMENT', status: 'cancelled' }, 'passed'],
    [{ at: undefined }, 'INVALID_REPORT_DATE: Sale has an invalid date'],
    [{ at: undefined, createdAt: NIGHT }, 'passed'],
    [{ payments: [{ methodId: 'cash', amount: 10_000, rounding: -200 }] }, 'passed'],
    [{ lines: [{ itemId: 'coffee', quantity: -1 }] }, 'INVALID_REPORT_QUANTITY: Invalid receipt quantity'],
  ])('with %o give "%s"', (damaged, expected) => {
    const state = shopWith([receipt('one', damaged)])
    expect(refusal(() => report(state, { from: '2026-03-01' }))).toContain(expected)
  })

  it('are refused if their total is too large to be exact', () => {
    // One such amount is still an exact integer, but the sum of two is not sure to be, and must
    // give an error instead of a rounded total.
    const huge = { total: Number.MAX_SAFE_INTEGER }
    expect(refusal(() => report(shopWith([receipt('one', huge), receipt('two', huge)])))).toContain('REPORT_OVERFLOW')
  })
})

it('a void counts on its own day, and removes its sale from the earlier day', () => {
  const sell = command('sale.complete', {
    id: 'sold',
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 25_000 }],
  })
  const lines = [{ lineId: 1, quantity: 1 }]
  const data = { saleId: 'sold', lines, void: true, reason: 'Mistake' }
  const open = shop({ shifts: [openShift('night')] })
  // The sale is made on 1 March and its void comes after midnight, so the two fall on different
  // business days.
  const state = run(open, { ...sell, at: '2026-03-01T15:00:00.000Z' }, command('sale.refund', data, { at: NIGHT }))
  expect(report(state, { from: '2026-03-01', to: '2026-03-01' })).toMatchObject({ totalSales: 0, voids: 0 })
  // The void shows as 25,000 under voids and not as a refund, and leaves sales at 0 rather than
  // below it.
  const today = { totalSales: 0, transactions: 0, refunds: 0, voids: 25_000, voidTransactions: 1, payments: [] }
  expect(report(state, { from: '2026-03-02', to: '2026-03-02' })).toMatchObject(today)
})

it('a comparison of two periods has totals but no lists, and no percentage of zero', () => {
  const state = shopWith([receipt('one', { at: '2026-03-09T04:00:00.000Z' })])
  const { comparison, previous } = report(state, { from: '2026-03-09', to: '2026-03-09', compare: 'week' })
  expect(previous).toMatchObject({ from: '2026-03-02', to: '2026-03-02' })
  // Growth from 0 to 10,000 has no percentage and gives null; 0 against 0 gives 0.
  expect(comparison).toMatchObject({
    totalSales: { current: 10_000, previous: 0, delta: 10_000, percent: null },
    refunds: { percent: 0 },
  })
  expect(comparison).not.toHaveProperty('payments')
  expect(compare({ totals: { net: 50 } }, { totals: { net: 200 } })).toMatchObject({ net: { percent: -75 } })
})

it('the summary report has the current stock for any period, without items made from a recipe', () => {
  const stores = [
    { id: 'main', name: 'Main' },
    { id: 'annex', name: 'Annex' },
  ]
  const shirt = { id: 'shirt', name: 'Shirt', price: 90_000, cost: 40_000, categoryId: null, lowStockThreshold: 2 }
  const variants = [
    { id: 's', name: 'S' },
    { id: 'm', name: 'M', cost: 50_000 },
  ]
  const coffee = { id: 'coffee', name: 'Coffee', price: 25_000, cost: 0, categoryId: null }
  // In the main store the variants are counted apart; the annex has one number for the shirt, so
  // its row has variantId null.
  const items = [
    { ...shirt, variants, stockByStore: { main: { s: 5, m: 2 }, annex: 0 } },
    { ...coffee, components: [{ itemId: 'shirt', quantity: 1 }] },
  ] as unknown as State['items']
  const { stockValue, stockQuantity, lowStock } = report(shop({ stores, items }), {
    from: '2020-01-01',
    to: '2020-01-01',
  })
  // 5 × 40,000 for s, which has no cost of its own, plus 2 × 50,000 for m; coffee adds nothing,
  // being made from a recipe.
  expect([stockValue, stockQuantity]).toEqual([300_000, 7])
  // The threshold of 2 is inclusive: m with 2 is low, s with 5 is not.
  expect(lowStock.map(({ storeId, variantId, quantity }) => [storeId, variantId, quantity])).toEqual([
    ['main', 'm', 2],
    ['annex', null, 0],
  ])
})
