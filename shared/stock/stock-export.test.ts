/*
 * Checks the figures of one export row: stock, unit cost and stock value.
 */
import { expect, test } from 'vitest'
import { item, shop } from '../testing/shop.ts'
import { stockExportRows } from './stock-export.ts'

const variants = [
  { id: 'red', name: 'Red', price: 1, cost: 100 },
  { id: 'blue', name: 'Blue', price: 1 },
]

// Blue has no cost of its own and falls back to the item's 40: 2 × 100 + 3 × 40 = 320. Pooled
// stock doesn't tell colours apart, so 5 × 40 = 200.
test.each([
  ['each variant at its own cost', { red: 2, blue: 3 }, [5, 40, 320]],
  ['pooled variants at the cost of their item', 5, [5, 40, 200]],
])('the stock export values %s, and has no costs for users who may not see them', (_name, stock, figures) => {
  const shirt = item('shirt', 90, {
    name: 'Shirt',
    trackStock: true,
    cost: 40,
    variants,
    stockByStore: { main: stock },
  })
  const meal = item('meal', 90, { components: [{ itemId: 'shirt', quantity: 1 }] })
  const state = shop({ items: [shirt, meal] })
  // The meal is a recipe and gets no row.
  expect(stockExportRows(state, 'main', true).slice(1)).toEqual([
    [expect.any(String), 'Shirt', expect.any(String), ...figures],
  ])
  expect(stockExportRows(state, 'main', false)[1]?.slice(-2)).toEqual(['', ''])
})
