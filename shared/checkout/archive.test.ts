/*
 * Checks that a receipt imported with `sale.archive` becomes a row that can be printed, exported,
 * reported and refunded, and that inconsistent data is refused. Two builders make the commands:
 * one gives a valid sale of 49,500, the other a refund of that sale, so that a test states just
 * what differs. `run` applies commands in order and returns the resulting state, while `refusal`
 * gives the text of the error. The rule on closed months is tested apart, by calling its guard
 * directly with a callback.
 */
import { describe, expect, test } from 'vitest'
import { documentModel } from '../documents/document.ts'
import type { ReceiptSource } from '../documents/source.ts'
import { salesLineExportRows } from '../reports/sales-export.ts'
import { report } from '../reports/summary.ts'
import type { State } from '../state/model.ts'
import { upsert } from '../testing/entities.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { assertArchiveOpen } from './archive.ts'

const SOLD = '2025-11-20T05:00:00.000Z'
/**
 * 10% of the discounted line: 50,000 - 5,000 = 45,000, which gives 4,500 on top and a total of
 * 49,500.
 */
const pb1 = { name: 'PB1', rate: 10, included: false, amount: 4_500 }
const noodles = { name: 'Mie', quantity: 2, unitPrice: 25_000, subtotal: 50_000, discount: 5_000, taxes: [pb1] }
const cash = (amount: number) => [{ methodId: 'cash', amount }]

/**
 * `data` is spread last, so a test replaces whole fields. One that changes `lines` must usually
 * change `payments` too, as they have to match the new total exactly.
 */
const archive = (data: object = {}) =>
  command('sale.archive', {
    id: 'old-1',
    storeId: 'main',
    at: SOLD,
    lines: [noodles],
    payments: cash(49_500),
    source: { system: 'previous', ref: 'INV-7' },
    ...data,
  })
/**
 * The line is worth 0, so that an empty list of payments matches its total and a test can look at
 * quantities alone.
 */
const refund = (id: string, lineId: unknown, quantity: number, more: object = {}) =>
  archive({
    id,
    type: 'REFUND',
    originalSaleId: 'old-1',
    lines: [{ name: 'Mie', lineId, quantity, unitPrice: 0, subtotal: 0 }],
    payments: [],
    ...more,
  })

test('an archived receipt gets correct totals, and leaves its customer unchanged', () => {
  const before = shop({ customers: [{ id: 'made', name: 'Made', points: 3 }] })
  const state = run(before, archive({ customerId: 'made', staffName: 'Wayan', loyaltyEarned: 4 }))
  expect(state.sales[0]).toMatchObject({
    number: 'INV-7',
    archived: true,
    at: SOLD,
    itemCount: 2,
    discount: 5_000,
    taxable: 45_000,
    tax: 4_500,
    total: 49_500,
    taxSummary: [{ taxId: 'archived:PB1', amount: 4_500 }],
    customerName: 'Made',
    shiftId: null,
  })
  // The command carries `loyaltyEarned: 4`, yet the customer keeps the 3 points: the number is
  // stored on the receipt alone.
  expect(state.customers).toEqual(before.customers)
})

test('a regional tax on an archived receipt is reported as regional tax', () => {
  const taxes = [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'order' as const }]
  // The `taxId` links the archived tax to the shop's own row, and its kind is copied from there.
  // Without that link, the name PB1 alone would not give the tax a kind.
  const state = run(shop({ taxes }), archive({ lines: [{ ...noodles, taxes: [{ ...pb1, taxId: 'pb1' }] }] }))
  expect(state.sales[0]?.lines[0]?.taxDetails).toMatchObject([{ taxId: 'pb1', kind: 'order' }])
  expect(report(state)).toMatchObject({ pb1: 4_500, otherTax: 0 })
})

test('archived sales and refunds can be printed and exported, and count in reports', () => {
  const state = run(
    shop(),
    archive(),
    refund('old-2', 1, 1, { lines: [{ ...noodles, lineId: 1, quantity: 1 }], payments: cash(49_500) }),
  )
  for (const sale of state.sales) {
    expect(documentModel('receipt', sale as unknown as ReceiptSource).lines[0]).toMatchObject({ name: 'Mie' })
  }
  expect(salesLineExportRows(state.sales)).toHaveLength(3)
  // The refund repeats the amounts of the sale, so 49,500 - 49,500 leaves total sales of 0.
  expect(report(state, { from: '2025-11-01', to: '2025-11-30' })).toMatchObject({ refunds: 49_500, totalSales: 0 })
})

test('an archived line gets the category of its item if that still exists, and leaves the stock unchanged', () => {
  // Without discount and taxes a line is worth 50,000, so the two lines need a payment of 100,000.
  // The item has no variant `hot`, which is why the id is dropped below, whereas the id of a
  // deleted item is kept.
  const line = { ...noodles, discount: 0, taxes: [], variantId: 'hot' }
  const state = run(
    shop(),
    upsert('categories', { id: 'drinks', name: 'Drinks' }),
    upsert('items', { id: 'tea', categoryId: 'drinks', trackStock: true }),
    archive({
      lines: [
        { ...line, itemId: 'tea' },
        { ...line, itemId: 'gone' },
      ],
      payments: cash(100_000),
    }),
  )
  expect(state.sales[0]?.lines).toMatchObject([
    { itemId: 'tea', categoryId: 'drinks', variantId: null },
    { itemId: 'gone', categoryId: null, soldByWeight: false },
  ])
  expect(state.stockMovements).toEqual([])
})

test('reports group archived lines without an item by name', () => {
  const rice = { ...noodles, name: 'Nasi', discount: 0, taxes: [] }
  // Noodles at 49,500 and two lines of rice at 50,000 make 149,500. The rice lines are merged by
  // name into a quantity of 4.
  const { topItems } = report(run(shop(), archive({ lines: [noodles, rice, rice], payments: cash(149_500) })))
  expect(topItems.map(({ name, quantity }) => [name, quantity])).toEqual([
    ['Nasi', 4],
    ['Mie', 2],
  ])
})

test('an archived line of half a kilo can be refunded', () => {
  // The subtotal stays 50,000 for the half kilo, so refunding all of the 0.5 returns the full
  // 49,500.
  const half = { ...noodles, quantity: 0.5 }
  const back = { saleId: 'old-1', lines: [{ lineId: 1, quantity: 0.5 }], reason: 'cold' }
  const state = run(shop(), archive({ lines: [half] }), command('sale.refund', back))
  expect(state.sales[1]).toMatchObject({ type: 'REFUND', total: 49_500 })
})

test('a new receipt may have the number of an archived one', () => {
  // The archived receipt got its number from `source.ref`, which must not block the same number
  // for a new sale.
  const sale = { number: 'INV-7', lines: [{ itemId: 'tea', quantity: 1 }], payments: cash(15_000) }
  expect(run(shop(), archive(), command('sale.complete', sale)).sales).toHaveLength(2)
})

describe('an archived refund', () => {
  const sold = run(shop(), archive({ lines: [{ ...noodles, quantity: 3 }] }))

  test('can’t exceed the quantity sold, earlier refunds included', () => {
    // One of the 3 sold is worth 49,500 / 3 = 16,500.
    const native = command('sale.refund', {
      saleId: 'old-1',
      lines: [{ lineId: 1, quantity: 1 }],
      payments: cash(16_500),
      reason: 'cold',
    })
    // The line id is text here and a number elsewhere: both must count against the same sold line.
    const state = run(sold, native, refund('r1', '1', 1))
    // 1 + 1 + 1 reaches the 3 sold exactly, which is allowed. The next check starts again from the
    // same `state`, so the id `r2` is still free, and 1 + 1 + 1.5 = 3.5 is refused.
    expect(run(state, refund('r2', 1, 1)).sales).toHaveLength(4)
    expect(refusal(() => run(state, refund('r2', 1, 1.5)))).toBe(
      'REFUND_EXCEEDS_SOLD: archived refund line 1 exceeds the 3 sold',
    )
  })

  test('is refused if two of its lines together exceed the quantity sold', () => {
    // Each line alone is within the 3 sold, but together they make 4.
    const line = { name: 'Mie', lineId: 1, quantity: 2, unitPrice: 0, subtotal: 0 }
    expect(refusal(() => run(sold, refund('r1', 1, 2, { lines: [line, line] })))).toContain('REFUND_EXCEEDS_SOLD')
  })

  test('must refer to a line of a sale in the same store', () => {
    expect(refusal(() => run(sold, refund('r1', 9, 1)))).toBe(
      'UNKNOWN_LINE: data.lines[0].lineId "9" is not on sale "old-1"',
    )
    const two = run(sold, upsert('stores', { id: 'beach', name: 'Beach' }))
    expect(refusal(() => run(two, refund('r1', 1, 1, { storeId: 'beach' })))).toContain('UNKNOWN_SALE')
  })
})

test.each<[what: string, data: object, detail: string]>([
  ['an unknown field', { total: 1 }, 'UNKNOWN_FIELD'],
  [
    'payments that differ from its total',
    { payments: cash(50_000) },
    'ARCHIVE_PAYMENT_MISMATCH: payments must total exactly 49500',
  ],
  [
    'a payment on account',
    { payments: [{ methodId: 'tab', amount: 49_500 }] },
    'INVALID_ARCHIVE: An archived receipt cannot open',
  ],
  ['a surcharge on cash', { payments: [{ methodId: 'cash', amount: 49_500, surcharge: 1 }] }, 'INVALID_SURCHARGE'],
  [
    'a discount above the amount of its line',
    { lines: [{ ...noodles, discount: 50_001 }] },
    'INVALID_ARCHIVE: data.lines[0].discount',
  ],
  [
    'included taxes above the amount of their line',
    { lines: [{ ...noodles, taxes: [{ ...pb1, included: true, amount: 46_000 }] }] },
    'INVALID_ARCHIVE: data.lines[0]: included taxes exceed the line amount',
  ],
  ['a quantity of four decimals', { lines: [{ ...noodles, quantity: 0.0001 }] }, 'INVALID_QUANTITY'],
  ['an unknown store', { storeId: 'beach' }, 'UNKNOWN_STORE'],
  ['an unknown customer', { customerId: 'x' }, 'UNKNOWN_REFERENCE: data.customerId references unknown customer "x"'],
])('an archived receipt is refused with %s', (_what, data, detail) => {
  // Gives the case of a payment on account a method that exists, so that it is refused for its
  // type and not as an unknown method.
  const state: State = run(shop(), upsert('paymentMethods', { id: 'tab', name: 'Tab', type: 'account' }))
  expect(refusal(() => run(state, archive(data)))).toContain(detail)
})

test('the same receipt can’t be archived twice', () => {
  expect(refusal(() => run(shop(), archive(), archive()))).toContain('SALE_EXISTS')
})

test('a receipt can’t be archived in a month that is closed for taxes, in the shop’s time zone', () => {
  const guard = (at: unknown) => () =>
    assertArchiveOpen(shop(), { storeId: 'main', at }, (_store, month) => month === '2026-03')
  // At UTC+8 this is 23:59 on 31 March, still in the closed month. The next time is 00:30 on 1
  // April there, although it is still March in UTC.
  expect(refusal(guard('2026-03-31T15:59:00.000Z'))).toContain('FISCAL_PERIOD_CLOSED: 2026-03 is closed for store main')
  expect(guard('2026-03-31T16:30:00.000Z')).not.toThrow()
  // The guard lets an unreadable date pass, because the command itself refuses it.
  expect(guard('yesterday')).not.toThrow()
})
