/*
 * Tests `parseDiscount` and `lineTaxClass` against small shops built in memory. The first table
 * compares accepted discounts with their stored form, the second compares refusals with their full
 * message, and the last test follows the order in which a line's tax class is looked up.
 */
import { describe, expect, it } from 'vitest'
import { refusal, shop } from '../testing/shop.ts'
import { lineTaxClass, parseDiscount } from './discounts.ts'
import type { DiscountSpec, SaleLine, TaxDetail } from './rows.ts'

/**
 * One preset in use and one switched off, so that both outcomes of a lookup by id can be tested.
 */
const state = shop({
  discounts: [
    { id: 'regulars', name: 'Regulars', type: 'percent', value: 10 },
    { id: 'old', name: 'Old', type: 'fixed', value: 500, active: false },
  ],
})
/**
 * The default base of 10,000 is what the refusals below rely on: 10,001 is just one too many.
 */
const parse = (spec: unknown, base = 10_000) => parseDiscount(spec, base, state, 'data.discount')

describe('a discount', () => {
  // Percentages round to whole units: 12.5 % of 10,001 is 1,250.125 and gives 1,250, while 10 % of
  // 12,345 is 1,234.5 and gives 1,235. The preset wins over the type and value sent with its id,
  // and a note is kept for a comp but not for a discount.
  it.each<[DiscountSpec | null, number, string]>([
    [null, 10_000, 'null'],
    [0, 10_000, 'null'],
    [{ type: 'percent', value: 0, name: 'Staff' }, 10_000, 'null'],
    [{ type: 'fixed', value: 0 }, 10_000, 'null'],
    [2_000, 10_000, '{"type":"fixed","value":2000,"amount":2000}'],
    [{ type: 'percent', value: 12.5 }, 10_001, '{"type":"percent","value":12.5,"amount":1250}'],
    [{ type: 'percent', value: 10 }, 12_345, '{"type":"percent","value":10,"amount":1235}'],
    [
      { type: 'fixed', value: 5_000, reasonId: 'discount-staff', name: 'Staff', note: 'Ana' },
      5_000,
      '{"type":"fixed","value":5000,"amount":5000,"name":"Staff","reasonId":"discount-staff"}',
    ],
    [
      { id: 'regulars', type: 'fixed', value: 1 },
      20_000,
      '{"type":"percent","value":10,"amount":2000,"id":"regulars","name":"Regulars"}',
    ],
    [
      { comp: true, name: ' Staff meal ', reasonId: 'comp-staff-meal', note: 'late shift' },
      0,
      '{"type":"percent","value":100,"amount":0,"comp":true,"name":"Staff meal","reasonId":"comp-staff-meal","note":"late shift"}',
    ],
  ])('%j on %i is stored as %s', (spec, base, expected) => {
    // Comparing the JSON text also pins the order of the keys.
    expect(JSON.stringify(parse(spec, base))).toBe(expected)
  })

  it.each<[unknown, string]>([
    ['10%', 'INVALID_DISCOUNT: data.discount must be an amount, { type, value } or { id }'],
    [10_001, 'DISCOUNT_EXCEEDS_AMOUNT: data.discount (10001) exceeds the discountable amount (10000)'],
    [-1, 'INVALID_MONEY: data.discount must be >= 0'],
    [{ type: 'percent', value: 12.555 }, 'INVALID_NUMBER: data.discount.value allows at most 2 decimals'],
    [{ type: 'half', value: 1 }, 'INVALID_ENUM: data.discount.type must be one of percent, fixed'],
    [{ type: 'fixed', value: 1, off: 1 }, 'UNKNOWN_FIELD: data.discount.off is not a known field'],
    [{ id: 'old' }, 'UNKNOWN_DISCOUNT: data.discount.id references an unknown or inactive discount'],
    [{ comp: true, id: 'regulars' }, 'INVALID_DISCOUNT: data.discount: a comp is not a preset discount'],
    [{ comp: true, value: 50, name: 'x' }, 'INVALID_DISCOUNT: data.discount: a comp is a 100 % discount'],
    [{ comp: true }, 'REASON_REQUIRED: data.discount.reason: a comp reason is required'],
    [
      { type: 'fixed', value: 1, reasonId: 'comp-staff-meal' },
      'INVALID_REASON: data.discount.reasonId "comp-staff-meal" is a comp reason, not discount',
    ],
  ])('%j is refused', (spec, expected) => {
    expect(refusal(() => parse(spec))).toBe(expected)
  })
})

it('a sold line has the tax class of its order tax, else of its item, or of its category if the item is deleted', () => {
  const sold = shop({
    categories: [{ id: 'rooms', name: 'Rooms', taxClass: 'hotel' }],
    taxes: [
      { id: 'karaoke', name: 'PBJT', rate: 40, kind: 'order', taxClass: 'entertainment' },
      { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1' },
    ],
  })
  const classOf = (itemId: string, categoryId: string | null, ...taxIds: string[]) => {
    // Every detail is marked as an order tax, so the class depends on the tax that its id finds in
    // the shop.
    const taxDetails = taxIds.map((taxId): TaxDetail => {
      return { taxId, name: taxId, rate: 10, included: false, kind: 'order', amount: 1 }
    })
    return lineTaxClass(sold, { itemId, categoryId, taxDetails } as SaleLine)
  }
  expect(classOf('coffee', null, 'karaoke', 'pb1')).toBe('entertainment')
  // `pb1` has no class of its own, so the default for order taxes applies, and not the class of
  // the item.
  expect(classOf('coffee', null, 'pb1')).toBe('food_beverage')
  // The item still exists, so the category on the line is ignored. Only the deleted item below
  // falls back to it.
  expect(classOf('coffee', 'rooms')).toBe('unclassified')
  expect(classOf('deleted', 'rooms')).toBe('hotel')
})
