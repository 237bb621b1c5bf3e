/*
 * Checks that a basket line with a frozen engagement line keeps its ordered price while tax and
 * cost come from the current state. The fixture cake and a deep-frozen shop go through
 * computeBasket, and the tests read the one resulting line. Changed terms must be refused, but a
 * new note is accepted.
 */
import { expect, test } from 'vitest'
import type { EngagementLine } from '../orders/rows.ts'
import { deepFreeze, item, NOON, refusal, shop } from '../testing/shop.ts'
import { computeBasket } from './basket.ts'
import type { BasketLine } from './rows.ts'

/** Ordered when the cake cost 90,000 with candles, less 10,000. */
const cake: EngagementLine = {
  id: 3,
  itemId: 'cake',
  name: 'Birthday cake',
  modifierIds: ['candles'],
  modifiers: [{ id: 'candles', name: 'Candles', price: 10_000 }],
  quantity: 2,
  basePrice: 80_000,
  unitPrice: 90_000,
  discountDetail: { type: 'fixed', value: 10_000, amount: 10_000, name: 'Regular' },
  note: 'Happy birthday Ayu',
  total: 170_000,
}

/**
 * The cake now costs 120,000, is inactive and lists no candles, so the old price and option can
 * only come from the order.
 */
const state = deepFreeze(
  shop({
    taxes: [{ id: 'vat', name: 'VAT', rate: 10 }],
    items: [
      item('flour', 0, { cost: 10, trackStock: true }),
      item('cake', 120_000, { active: false, taxIds: ['vat'], components: [{ itemId: 'flour', quantity: 500 }] }),
    ],
  }),
)

const pickUp = (more: Partial<BasketLine> = {}) => {
  const line = { itemId: 'cake', quantity: 2, ...more }
  return computeBasket(state, { lines: [line] }, { at: NOON, frozen: [cake] }).lines[0]
}

test('an ordered line is picked up at its old price, with the taxes and costs of today', () => {
  // 2 × 90,000 is 180,000; less 10,000 leaves 170,000, and 10% of that is 17,000. Each cake takes
  // 500 flour at 10, so two cost 10,000.
  expect(pickUp()).toMatchObject({
    name: 'Birthday cake',
    modifierIds: ['candles'],
    unitPrice: 90_000,
    subtotal: 180_000,
    discount: 10_000,
    tax: 17_000,
    total: 187_000,
    costTotal: 10_000,
    stockComponents: [{ itemId: 'flour', totalQuantity: 1_000 }],
    note: 'Happy birthday Ayu',
  })
  expect(pickUp({ note: 'For Ayu' })?.note).toBe('For Ayu')
})

test.each<Partial<BasketLine>>([{ quantity: 1 }, { modifierIds: [] }, { discount: 1 }, { price: 1 }])(
  'an ordered line can’t be changed when it is picked up: %j',
  (more) => {
    expect(refusal(() => pickUp(more))).toBe(
      'ENGAGEMENT_LINES_LOCKED: data.lines[0]: the line of the engagement is picked up as it was ordered',
    )
  },
)
