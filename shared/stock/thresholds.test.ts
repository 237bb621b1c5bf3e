/*
 * Checks how a threshold is chosen and what status, alerts and slots follow from it. The tests
 * share one state with a shop threshold of 10, which decides wherever an item sets none, so
 * changing it alters most of the expected results.
 */
import { expect, test } from 'vitest'
import type { Item } from '../schemas/items.ts'
import { item, shop } from '../testing/shop.ts'
import { stockAlerts, stockSlots, stockStatus, stockThreshold } from './thresholds.ts'

const state = shop()
state.settings.lowStockThreshold = 10
const goods = (overrides: Partial<Item>) => item('A', 1, { trackStock: true, ...overrides })

test('the low-stock threshold is the item’s, else the shop’s, else 5', () => {
  // Zero is a threshold in its own right, whereas null falls through to `reorderPoint`.
  expect(stockThreshold(state, goods({ lowStockThreshold: 0 }))).toEqual({ threshold: 0, source: 'item' })
  expect(stockThreshold(state, goods({ lowStockThreshold: null, reorderPoint: 2 }))).toEqual({
    threshold: 2,
    source: 'item',
  })
  expect(stockThreshold(state, goods({}))).toEqual({ threshold: 10, source: 'shop' })
  // A copy, so that the other tests keep the shop's 10.
  const bare = { ...state, settings: {} as typeof state.settings }
  expect(stockThreshold(bare, goods({}))).toEqual({ threshold: 5, source: 'default' })
})

// The threshold itself is still low: 10 is `low`, 10.5 is `ok`. With a threshold of 0, goods are
// `ok` until none are left, and then `out`.
test.each<[Partial<Item>, string | null]>([
  [{ stockByStore: { main: 10 } }, 'low'],
  [{ stockByStore: { main: 10.5 } }, 'ok'],
  [{ stockByStore: { main: -1 } }, 'out'],
  [{ lowStockThreshold: 0, stockByStore: { main: 3 } }, 'ok'],
  [{ lowStockThreshold: 0 }, 'out'],
  [{ trackStock: false }, null],
  [{ components: [{ itemId: 'B', quantity: 1 }] }, null],
])('the stock status of an item with %j is %s', (more, status) => {
  expect(stockStatus(state, goods(more))).toBe(status)
})

test('a store has no stock alert for an item that it neither sells nor stocks nor uses', () => {
  // Sold only at `beach` and stocked only in `depot`, so `main` has no reason for an alert.
  const hat = goods({ availability: { storeIds: ['beach'] }, stockByStore: { depot: 2 } })
  const drink = item('drink', 1, { components: [{ itemId: hat.id, quantity: 1 }] })
  const alarms = (items: Item[]) =>
    ['main', 'beach', 'depot'].map((storeId) => stockAlerts({ ...state, items }, hat, storeId).length)
  expect(alarms([hat])).toEqual([0, 1, 1])
  expect(alarms([hat, { ...drink, availability: { storeIds: ['beach'] } }])).toEqual([0, 1, 1])
  // Without `availability` the drink is sold in `main` too, which therefore needs hats as an
  // ingredient.
  expect(alarms([hat, drink])).toEqual([1, 1, 1])
  // Its status is still `out`.
  expect(stockStatus(state, hat)).toBe('out')
})

test('each active variant has its own stock status, except where variants are pooled', () => {
  const variants = [
    { id: 'red', name: 'Red', price: 1 },
    { id: 'blue', name: 'Blue', price: 1 },
    { id: 'gone', name: 'Gone', price: 1, active: false },
  ]
  const kept = goods({ variants, stockByStore: { main: { red: 0, blue: 50, gone: 1 }, depot: 50 } })
  // One variant that is out decides for the whole item, even with 50 blue ones beside it.
  expect(stockStatus(state, kept)).toBe('out')
  expect(stockStatus(state, kept, 'main', 'blue')).toBe('ok')
  // `gone` has 1 left, below the threshold of 10, but is inactive and raises no alert.
  expect(stockAlerts(state, kept).map((slot) => slot.variantName)).toEqual(['Red'])
  expect(stockSlots(state, kept, 'depot').map((slot) => slot.variantId)).toEqual([null])
  // `depot` doesn't count by variant, so red gets the status of the pooled 50.
  expect(stockStatus(state, kept, 'depot', 'red')).toBe('ok')
})

test('variants that are no longer sold are listed while some are left, and cause no alert', () => {
  const variants = ['M', 'L', 'XL'].map((name) => ({ id: name, name, price: 1, active: name === 'M' }))
  const dress = goods({ variants, stockByStore: { main: { M: 20, L: 1, XL: 0 } } })
  // `L` is listed for its last piece; `XL` has none and disappears.
  expect(stockSlots(state, dress).map((slot) => `${slot.variantName} ${slot.quantity}`)).toEqual(['M 20', 'L 1'])
  expect(stockAlerts(state, dress)).toEqual([])
})
