/*
 * Saves item data through `savedRow` into a small in-memory shop, and checks either the refusal
 * text or the row that comes out. `store()` builds a new shop on each call, so its cases don't see
 * each other's changes. The id in the data picks the stored item to edit. The first broken rule
 * ends the save, so data must satisfy the rules checked before the one under test.
 */
import { expect, test } from 'vitest'
import type { SaleRow } from '../receipts/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { savedRow } from '../testing/entities.ts'
import { item, refusal, shop } from '../testing/shop.ts'

const variant = (id: string) => ({ id, name: id, price: 10_000 })
/**
 * One carton is 24 bottles. It is purchasable, so its factor also becomes the pack size of the
 * water.
 */
const carton = { id: 'carton', name: 'Carton', factor: 24, sellable: true, purchasable: true, active: true }
const giftCard = { id: 'card', name: 'Gift card', price: 100_000, kind: 'value', trackStock: false }

/** A shop that stocks shirts in two sizes and water by the bottle, and has sold a blue one as part of a set. */
function store(): State {
  // Blue shirts have no stock left, so this receipt alone prevents their removal. The "old"
  // variant is on no receipt and can go.
  const line = { stockComponents: [{ itemId: 'shirt', variantId: 'blue' }] }
  return shop({
    items: [
      item('shirt', 90_000, {
        variants: ['red', 'blue', 'old'].map(variant),
        stockByStore: { main: { red: 2, blue: 0, old: 0 } },
      }),
      item('water', 4_000, {
        unit: 'Bottle',
        barcode: '111',
        units: [carton],
        stockByStore: { main: 48 },
        reorder: { main: { min: 24 } },
      }),
      item('bundle', 95_000, { components: [{ itemId: 'water', quantity: 1, unitId: 'carton', unitQuantity: 1 }] }),
      item('soap', 8_000, { barcode: '222', stockByStore: { main: 5 } }),
    ],
    sales: [{ id: 's1', type: 'SALE', lines: [line] } as unknown as SaleRow],
  })
}

/**
 * Sends a whole unit list for the water. The carton keeps its id, so it is compared with the
 * stored carton and isn't a new unit.
 */
const units = (overrides: object) => ({ id: 'water', units: [{ ...carton, ...overrides }] })

// The bundle's recipe is the only place in this shop that names the carton. Barcodes and SKUs
// share one set of codes: the carton can have neither the bottle's barcode 111 nor, as its SKU,
// the soap's barcode 222. A facial value of 100,000 equals the card's price and is refused, as it
// must be above it. A factor of 1 gets its own error, not that of a locked factor.
test.each<[detail: string, data: Record<string, unknown>]>([
  [
    'COMPOSITE_NESTING_UNSUPPORTED: An ingredient already',
    { id: 'water', components: [{ itemId: 'soap', quantity: 1 }] },
  ],
  ['COMPOSITE_FINISHED_STOCK', { id: 'soap', components: [{ itemId: 'water', quantity: 1 }] }],
  ['VARIANT_IN_RECEIPTS', { id: 'shirt', variants: ['red', 'old'].map(variant) }],
  [
    'VARIANT_HAS_STOCK: data.variants: variant "red" still holds stock at main',
    { id: 'shirt', variants: [variant('blue')] },
  ],
  ['STOCK_READONLY: data.stockByStore cannot be edited', { id: 'soap', stockByStore: { main: 6 } }],
  ['STOCK_READONLY', { id: 'soap', stock: 6 }],
  ['REORDER_READONLY: data.reorder cannot be edited', { id: 'water', reorder: { main: { min: 12 } } }],
  ['REORDER_READONLY: data.reorder is set by', { id: 'new', name: 'New', price: 1, reorder: {} }],
  ['INVALID_ITEM', { id: 'shirt', variablePrice: true }],
  ['INVALID_STOCK: data.stockByStore.main is per variant', { id: 'soap', stockByStore: { main: { red: 1 } } }],
  ['BASE_UNIT_LOCKED: data.unit', { id: 'water', unit: 'Can' }],
  ['UNIT_IN_USE: data.units: "Carton" has served', { id: 'water', units: [] }],
  ['UNIT_FACTOR_LOCKED: data.units: the factor of "Carton"', units({ factor: 12 })],
  ['BARCODE_TAKEN: data.units: the code "111"', units({ barcode: '111' })],
  ['BARCODE_TAKEN: data.units: the code "222"', units({ sku: '222' })],
  ['DUPLICATE: data.units[0].name "bottle" is used twice (base unit included)', units({ name: 'bottle' })],
  ['INVALID_UNIT_FACTOR: data.units[0].factor: the base unit is factor 1 already', units({ factor: 1 })],
  ['INVALID_UNIT_FACTOR: data.units[0].factor must be a number above 0', units({ factor: 0.0001 })],
  [
    'UNKNOWN_UNIT: data.variants[0].units: "box" is not a unit of the item',
    { id: 'water', variants: [{ ...variant('still'), units: [{ unitId: 'box' }] }] },
  ],
  ['VALUE_ITEM_INVALID: data: an item of kind "value" needs', { ...giftCard }],
  [
    'VALUE_ITEM_INVALID: data.value is for an item of kind',
    { ...giftCard, kind: 'product', value: { type: 'stored' } },
  ],
  ['VALUE_ITEM_INVALID: data.value.targets', { ...giftCard, value: { type: 'giftcard', targets: {} } }],
  ['VALUE_ITEM_INVALID: data: a free amount is', { ...giftCard, value: { type: 'stored', amountMode: 'free' } }],
  ['VALUE_ITEM_INVALID: data: a facial value is above', { ...giftCard, value: { type: 'stored', facial: 100_000 } }],
])('saving an item is refused with %s', (detail, data) => {
  expect(refusal(() => savedRow(store(), 'items', data))).toContain(detail)
})

test('editing an item keeps its stock, also if its variants change', () => {
  const stock = (data: { id: string }, state = store()) => savedRow(state, 'items', data)?.stockByStore
  expect(stock({ id: 'soap' })).toEqual({ main: 5 })
  // The "old" variant has a count of 0 and is dropped, while red and blue keep theirs in spite of
  // the new order.
  expect(stock({ id: 'shirt', variants: ['blue', 'red'].map(variant) } as Item)).toEqual({ main: { red: 2, blue: 0 } })
  const hats = item('hat', 1, { variants: [variant('s')], stockByStore: { main: { s: 0 } } })
  // Once the last variant is gone, the counts per variant become a single 0 again.
  expect(stock({ id: 'hat', variants: [] } as unknown as Item, shop({ items: [hats] }))).toEqual({ main: 0 })
  // A row with just the single number 7 gets it as the stock of the main store.
  expect(stock({ id: 'old' }, shop({ items: [item('old', 1, { stock: 7 })] }))).toEqual({ main: 7 })
})

test('an item with a recipe can be edited although it has stock of its own', () => {
  const components = [{ itemId: 'soap', quantity: 1 }]
  // The set already has a recipe, so its stock of 3 is no obstacle. A first recipe needs a stock
  // of 0, as the soap shows above.
  const state = shop({ items: [item('soap', 1), item('set', 1, { components, stockByStore: { main: 3 } })] })
  expect(savedRow(state, 'items', { id: 'set', price: 2, components })).toMatchObject({
    price: 2,
    stockByStore: { main: 3 },
  })
})

test('an item’s pack size comes from the unit that the shop buys', () => {
  // The 3 that was sent is replaced by the carton's factor. Reorder rules may be sent along if
  // they equal the stored ones.
  expect(savedRow(store(), 'items', { id: 'water', packSize: 3, reorder: { main: { min: 24 } } })).toMatchObject({
    packSize: 24,
    reorder: { main: { min: 24 } },
  })
  expect(savedRow(store(), 'items', units({ purchasable: false }))).not.toHaveProperty('packSize')
})

test('prepaid value of any amount gets a default minimum and maximum', () => {
  const value = { type: 'stored', amountMode: 'free', bearer: false }
  // A `bearer` of false is left out of the stored settings.
  expect(savedRow(store(), 'items', { ...giftCard, variablePrice: true, value })?.value).toEqual({
    type: 'stored',
    amountMode: 'free',
    min: 1,
    max: 100_000_000,
  })
})
