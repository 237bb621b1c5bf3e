/*
 * Tests how the ledger applies stock changes and reads stock back. Each test builds a small shop
 * with the stores `main` and `depot`, sends changes through `applyStockChanges`, and checks the
 * returned movements, the stored quantities or the text of the refusal. The helpers supply an item
 * "A" and changes for it at `main`, so that a test names only what matters to it.
 */
import { expect, test } from 'vitest'
import type { Engagement } from '../orders/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { command, item, refusal, shop } from '../testing/shop.ts'
import { applyStockChanges, availableStock, getStock, reservedQuantity, stockOf } from './ledger.ts'
import type { StockChange } from './rows.ts'

/**
 * Blue is inactive, yet stock can still be counted for it, as the pooled stock test shows.
 */
const variants = [
  { id: 'red', name: 'Red', price: 1000 },
  { id: 'blue', name: 'Blue', price: 1000, active: false },
]

function shopWith(...items: Item[]): State {
  return shop({ items, stores: ['main', 'depot'].map((id) => ({ id, name: id })) })
}

function change(delta: number, overrides: Partial<StockChange> = {}): StockChange {
  return { itemId: 'A', storeId: 'main', type: 'sale', delta, ...overrides } as StockChange
}

const trackedItem = (overrides: Partial<Item> = {}) => item('A', 1000, { trackStock: true, ...overrides })

// Either change would fit the 3 pieces alone. The second is refused because it is checked against
// the 1 that the first leaves.
test('no stock change of a command is written if one of them is refused', () => {
  const state = shopWith(trackedItem({ stockByStore: { main: 3 } }))
  const before = JSON.stringify(state)
  expect(refusal(() => applyStockChanges(state, [change(-2), change(-2)], command('sale.complete')))).toBe(
    'INSUFFICIENT_STOCK: stock change #2: "A" at main has 1, needs 2',
  )
  expect(JSON.stringify(state)).toBe(before)

  // The refused attempt left nothing behind, so the same state now goes from 3 to 1 to 0, and the
  // movement ids start at 1.
  const rows = applyStockChanges(
    state,
    [change(-2), change(-1, { reason: 'sale s1' })],
    command('x', {}, { id: 'c' }),
    {
      refId: 's1',
      refType: 'sale',
    },
  )
  expect(rows.map((row) => [row.id, row.before, row.after])).toEqual([
    ['c:sm1', 3, 1],
    ['c:sm2', 1, 0],
  ])
  // Comparing the joined keys also fixes their order, and shows that optional fields such as
  // `countedAt` are absent rather than undefined.
  expect(Object.keys(rows[1] ?? {}).join()).toBe(
    'id,type,itemId,itemName,variantId,storeId,quantity,before,after,reason,refType,refId,actor,deviceId,at',
  )
  expect(rows[1]).toMatchObject({ quantity: -1, variantId: null, reason: 'sale s1', refType: 'sale', refId: 's1' })
  expect(state.items[0]?.stockByStore).toEqual({ main: 0 })
})

// Each case gives the item's overrides, the change and the full message. In the last one, adding 2
// to -5 leaves -3, which is still below zero, so even an increase is refused, with its need shown
// as -2.
test.each<[string, Partial<Item>, StockChange, string]>([
  ['its item is unknown', {}, change(1, { itemId: 'B' }), 'UNKNOWN_ITEM: stock change #1: unknown item "B"'],
  [
    'its item does not track stock',
    { trackStock: false },
    change(1),
    'STOCK_NOT_TRACKED: stock change #1: item "A" does not track stock',
  ],
  ['its store is unknown', {}, change(1, { storeId: 'x' }), 'UNKNOWN_STORE: stock change #1: unknown store "x"'],
  ['its variant is missing', { variants }, change(1), 'VARIANT_REQUIRED: item "A" tracks stock per variant'],
  [
    'its variant is unknown',
    { variants },
    change(1, { variantId: 'green' }),
    'UNKNOWN_VARIANT: item "A" has no variant "green"',
  ],
  [
    'its variant has too little stock',
    { variants, stockByStore: { main: { red: 0.5 } } },
    change(-0.7, { variantId: 'red' }),
    'INSUFFICIENT_STOCK: stock change #1: "A" (red) at main has 0.5, needs 0.7',
  ],
  [
    'the stock is still negative after it',
    { stockByStore: { main: -5 } },
    change(2),
    'INSUFFICIENT_STOCK: stock change #1: "A" at main has -5, needs -2',
  ],
])('a stock change is refused if %s', (_name, more, wanted, message) => {
  expect(refusal(() => applyStockChanges(shopWith(trackedItem(more)), [wanted], command('x')))).toBe(message)
})

// Main holds a plain number, so the change to red takes from the shared 4 and its movement has no
// variant. Depot has no entry yet, so the count starts a quantity for blue alone.
test('the stock of variants stays pooled in one store while another counts each variant', () => {
  const state = shopWith(trackedItem({ variants, stockByStore: { main: 4 } }))
  const [pooled, counted] = applyStockChanges(
    state,
    [
      change(-1, { variantId: 'red' }),
      { itemId: 'A', storeId: 'depot', variantId: 'blue', type: 'inventory_count', absolute: true, quantity: 2.5 },
    ],
    command('x'),
  )
  expect(pooled).toMatchObject({ variantId: null, before: 4, after: 3 })
  expect(counted).toMatchObject({ variantId: 'blue', quantity: 2.5, before: 0, after: 2.5 })
  expect(state.items[0]?.stockByStore).toEqual({ main: 3, depot: { blue: 2.5 } })
  // A pooled store answers 3 whichever variant is asked for. At depot, red has no quantity and
  // gives 0, and naming no variant gives the sum.
  expect([
    getStock(state, 'A', 'main', 'red'),
    getStock(state, 'A', 'depot', 'red'),
    getStock(state, 'A', 'depot'),
  ]).toEqual([3, 0, 2.5])
})

// The first write to any store moves the old number under `main`. Without that, a change at depot
// would lose the 7.
test('the single stock number of an old item counts for the main store', () => {
  const state = shopWith(trackedItem({ stock: 7 }))
  const [old] = state.items as [Item]
  expect([stockOf(old), stockOf(old, 'depot')]).toEqual([7, 0])
  applyStockChanges(state, [change(2, { storeId: 'depot' })], command('x'))
  expect(state.items[0]).toMatchObject({ stockByStore: { main: 7, depot: 2 } })
  expect(state.items[0]).not.toHaveProperty('stock')
  // The write replaces the item's row and doesn't alter the one read before it.
  expect(old.stock).toBe(7)
})

// Same stock and change as in the refused case above: only the setting differs.
test('stock can be negative if the shop allows it', () => {
  const state = shopWith(trackedItem({ stockByStore: { main: -5 } }))
  state.settings.allowNegativeStock = true
  applyStockChanges(state, [change(2)], command('x'))
  expect(getStock(state, 'A')).toBe(-3)
})

// The cancelled order reserves nothing, and an order without reservations is accepted. For the
// whole item, 10 - 3 leaves 7. For red, the reservation without a variant isn't counted, so 5 - 2
// leaves 3.
test('available stock is reduced by what open orders reserve', () => {
  const state = shopWith(trackedItem({ variants, stockByStore: { main: { red: 5, blue: 5 } } }))
  const row = (variantId: string | null, quantity: number) => ({ itemId: 'A', storeId: 'main', variantId, quantity })
  state.engagements = [
    { id: 'e1', status: 'to_make', reservations: [row('red', 2), row(null, 1)] },
    { id: 'e2', status: 'cancelled', reservations: [row('red', 1)] },
    { id: 'e3', status: 'ready' },
  ] as Engagement[]
  expect([reservedQuantity(state, 'A'), reservedQuantity(state, 'A', 'main', 'red')]).toEqual([3, 2])
  expect([availableStock(state, 'A'), availableStock(state, 'A', 'main', 'red')]).toEqual([7, 3])
  expect(refusal(() => getStock(state, 'no id'))).toContain('INVALID_ID')
  // A name that every object inherits must count as an unknown item, with no stock.
  expect(getStock(state, 'toString')).toBe(0)
})
