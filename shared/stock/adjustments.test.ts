/*
 * Runs stock commands against a small shop and checks the movements, stock and costs that result,
 * or the code of the refusal. The two builders fill in a valid command, so each case states only
 * what differs from it. Each case builds its own shop, so no stock carries over from one to
 * another.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { getStock } from './ledger.ts'

/**
 * Stock exists in main alone: one cup, counted in whole pieces, and 5 of rice, which is sold by
 * weight and so may have fractions.
 */
function stockedShop(): State {
  return shop({
    items: [
      item('cup', 1000, { trackStock: true, stockByStore: { main: 1 } }),
      item('rice', 1000, { trackStock: true, soldByWeight: true, stockByStore: { main: 5 } }),
    ],
    stores: [
      { id: 'main', name: 'Main' },
      { id: 'depot', name: 'Depot' },
      { id: 'closed', name: 'Closed', active: false },
    ],
  })
}

/**
 * The data is spread last, so a case can replace the cup or the reason. The quantity has no
 * default.
 */
const adjust = (data: Record<string, unknown>) => command('stock.adjust', { itemId: 'cup', reason: 'Recount', ...data })
const transfer = (lines: unknown, overrides: Record<string, unknown> = {}) =>
  command('stock.transfer', { fromStoreId: 'main', toStoreId: 'depot', lines, ...overrides })

test('a stock adjustment changes the stock, and records its reason in a movement', () => {
  const after = run(
    stockedShop(),
    adjust({ quantity: 2, storeId: 'closed', reason: ' Broken ', reasonId: 'adjustment-breakage' }),
    adjust({ itemId: 'rice', quantity: -1.5, reason: 'x'.repeat(150) }),
  )
  expect(after.stockMovements[0]).toMatchObject({
    type: 'adjustment',
    storeId: 'closed',
    quantity: 2,
    reason: ' Broken ',
    refType: 'stock.adjust',
    reasonId: 'adjustment-breakage',
  })
  expect(after.stockMovements[1]).not.toHaveProperty('reasonId')
  // 5 - 1.5 = 3.5. The command names no store, so the main one is used.
  expect(getStock(after, 'rice')).toBe(3.5)
})

// Taking 2 cups fails because main has only 1. A quantity of 1.5 fails for cups, which aren't sold
// by weight.
test.each<[Record<string, unknown>, string]>([
  [{ quantity: 0 }, 'INVALID_QUANTITY'],
  [{ quantity: 1.5 }, 'INVALID_QUANTITY'],
  [{ itemId: 'rice', quantity: 1.2345 }, 'INVALID_QUANTITY'],
  [{ quantity: -2 }, 'INSUFFICIENT_STOCK'],
  [{ quantity: 1, itemId: 'x' }, 'UNKNOWN_ITEM: Unknown item'],
  [{ quantity: 1, reason: null }, 'INVALID_TYPE'],
  [{ quantity: 1, reason: 'x'.repeat(150), reasonId: 'adjustment-breakage' }, 'INVALID_STRING'],
  [{ quantity: 1, reasonId: 'void-long-wait' }, 'INVALID_REASON'],
  [{ quantity: 1, cost: 5 }, 'UNKNOWN_FIELD'],
])('the stock adjustment %j is refused', (data, code) => {
  expect(refusal(() => run(stockedShop(), adjust(data)))).toContain(code)
})

test('a stock transfer moves all its lines at their average cost', () => {
  const state = stockedShop()
  state.settings.costing = 'average'
  // The key _ is the cost slot of goods without a variant.
  state.stockCosts = { rice: { main: { _: 12_500.5 } } }
  const after = run(
    state,
    transfer(
      [
        { itemId: 'rice', quantity: 2 },
        { itemId: 'cup', quantity: 1 },
      ],
      { note: 'Van' },
    ),
  )
  // Each line gives its outgoing row first, then the incoming one. The cup has no cost anywhere,
  // so it moves at 0.
  expect(after.stockMovements.map((row) => [row.type, row.storeId, row.quantity, row.reason, row.unitCost])).toEqual([
    ['transfer_out', 'main', -2, 'Van', 12_500.5],
    ['transfer_in', 'depot', 2, 'Van', 12_500.5],
    ['transfer_out', 'main', -1, 'Van', 0],
    ['transfer_in', 'depot', 1, 'Van', 0],
  ])
  // Depot had no rice, so its average starts at the arriving cost. The cup's zero cost isn't
  // recorded.
  expect(after.stockCosts).toEqual({ rice: { main: { _: 12_500.5 }, depot: { _: 12_500.5 } } })
})

// Stores are checked before lines, so the empty lists in the two store cases never get as far as
// INVALID_ARRAY.
test.each<[string, unknown, Record<string, unknown>, string]>([
  [
    'more than is in stock',
    [
      { itemId: 'rice', quantity: 1 },
      { itemId: 'cup', quantity: 2 },
    ],
    {},
    'INSUFFICIENT_STOCK',
  ],
  ['the same store as its target', [], { toStoreId: 'main' }, 'SAME_STORE'],
  ['a closed store as its target', [], { toStoreId: 'closed' }, 'UNKNOWN_STORE: Unknown or inactive store'],
  ['an empty list of items', [], {}, 'INVALID_ARRAY'],
  ['a negative quantity', [{ itemId: 'cup', quantity: -1 }], {}, 'INVALID_QUANTITY: quantity must not be negative'],
])('a stock transfer refuses %s', (_name, lines, more, code) => {
  expect(refusal(() => run(stockedShop(), transfer(lines, more)))).toContain(code)
})
