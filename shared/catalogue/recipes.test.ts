/*
 * Follows a recipe from saving through sale and refund to the stock that is left for it. The tests
 * share the small kitchen below, which is built anew for each call, so no test sees another's
 * changes. Some cases save or sell through commands, others call the functions of recipes.ts
 * directly and check quantities to three decimals.
 */
import { expect, test } from 'vitest'
import type { FrozenComponent } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { savedRow } from '../testing/entities.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import {
  availablePortions,
  componentCostTotal,
  componentKey,
  componentStockChanges,
  freezeComponents,
  freezeOptionComponents,
  itemAvailability,
  refundComponents,
  stockLevel,
} from './recipes.ts'

const stocked = (quantity: number) => ({ trackStock: true, stockByStore: { main: quantity } })

function kitchen(): State {
  // Beans are stocked in kg, so a factor of 0.001 turns 200 g into 0.2.
  const gram = { id: 'g', name: 'g', factor: 0.001, sellable: false, purchasable: false, active: true }
  const milks = [
    { id: 'oat', name: 'Oat', price: 0, cost: 40_000 },
    { id: 'soy', name: 'Soy', price: 0, active: false },
  ]
  // The latte draws on three kinds of ingredient: beans with plain stock, milk with stock per
  // variant, and water, which sets no limit and gets no stock change. Tests pick items by their
  // position in this list, such as items[3] for the latte, so new ones belong at the end.
  return shop({
    items: [
      item('beans', 0, { ...stocked(0.9), cost: 200_000, unit: 'kg', units: [gram] }),
      item('milk', 0, { variants: milks, trackStock: true, stockByStore: { main: { oat: 1 } } }),
      item('water', 0),
      item('latte', 30_000, {
        components: [
          { itemId: 'beans', quantity: 0.3 },
          { itemId: 'milk', quantity: 0.25, variantId: 'oat' },
          { itemId: 'water', quantity: 0.1 },
        ],
      }),
      item('cookie', 12_000, stocked(1)),
      item('gone', 0, { active: false }),
    ],
  })
}

const recipe = (...components: object[]) =>
  savedRow(kitchen(), 'items', { id: 'mocha', name: 'Mocha', price: 1, components })

test('a recipe’s quantity can be given in another unit of the ingredient', () => {
  const component = { itemId: 'beans', unitId: 'g', unitQuantity: 200 }
  expect(recipe(component)?.components).toEqual([{ itemId: 'beans', quantity: 0.2, unitId: 'g', unitQuantity: 200 }])
  // Giving the quantity in kg together with the unit has to store the same row as giving it in
  // grams.
  expect(recipe({ itemId: 'beans', unitId: 'g', quantity: 0.2 })?.components).toEqual(recipe(component)?.components)
})

// 0.25 kg is refused beside 200 g because the two quantities contradict each other. The variant
// cases cover milk without a variant, its inactive variant 'soy', and a variant of water, which
// has none. The duplicate key "water:" ends in a colon because the part for the variant is empty.
test.each<[detail: string, components: object[]]>([
  ['COMPOSITE_SELF_REFERENCE: An item cannot contain itself', [{ itemId: 'mocha', quantity: 1 }]],
  ['UNKNOWN_COMPONENT: data.components[0] must reference an active ingredient', [{ itemId: 'gone', quantity: 1 }]],
  ['COMPOSITE_NESTING_UNSUPPORTED', [{ itemId: 'latte', quantity: 1 }]],
  [
    'INVALID_QUANTITY: data.components[0].quantity 0.25 is not 200 g',
    [{ itemId: 'beans', quantity: 0.25, unitId: 'g', unitQuantity: 200 }],
  ],
  ['INVALID_QUANTITY: data.components[0].unitQuantity needs unitId', [{ itemId: 'beans', unitQuantity: 1 }]],
  ['INVALID_ID: data.components[0].variantId', [{ itemId: 'milk', quantity: 1 }]],
  ['UNKNOWN_COMPONENT_VARIANT', [{ itemId: 'milk', quantity: 1, variantId: 'soy' }]],
  ['UNKNOWN_COMPONENT_VARIANT', [{ itemId: 'water', quantity: 1, variantId: 'soy' }]],
  [
    'DUPLICATE: data.components contains duplicate ingredient "water:"',
    [
      { itemId: 'water', quantity: 1 },
      { itemId: 'water', quantity: 2 },
    ],
  ],
])('saving a recipe is refused with %s for %j', (detail, components) => {
  expect(refusal(() => recipe(...components))).toContain(detail)
})

test('a sale stores the ingredients and the cost of its dishes, and reduces tracked stock', () => {
  const state = kitchen()
  const frozen = freezeComponents(state, state.items[3]!, 2, 'main')
  expect(frozen[1]).toEqual({
    itemId: 'milk',
    itemName: 'milk',
    variantId: 'oat',
    variantName: 'Oat',
    quantity: 0.25,
    totalQuantity: 0.5,
    unitCost: 40_000,
    tracked: true,
  })
  // One latte costs 0.3 × 200,000 + 0.25 × 40,000 = 70,000, as water costs nothing, and two cost
  // 140,000.
  expect(componentCostTotal(frozen, 2)).toBe(140_000)
  // Water is part of the frozen recipe but isn't tracked, so it gets no stock change. Beans change
  // by -(0.3 × 2) = -0.6.
  const changes = componentStockChanges(frozen, 'main', -1, 'sale_component', 'sale s1')
  expect(changes.map((change) => [change.itemId, 'delta' in change && change.delta])).toEqual([
    ['beans', -0.6],
    ['milk', -0.5],
  ])
  // 0.3 × 0.001 = 0.0003 rounds to 0 at three decimals, and a tracked ingredient may not be used
  // without its stock changing.
  expect(refusal(() => freezeComponents(state, state.items[3]!, 0.001, 'main'))).toContain(
    'COMPONENT_QUANTITY_TOO_SMALL',
  )
})

test('a dish can be sold and refunded after its ingredient got variants', () => {
  // The recipe names no variant although orange now has one, so there is no telling which stock to
  // reduce.
  const juice = item('juice', 9_000, { components: [{ itemId: 'orange', quantity: 2 }] })
  const orange = item('orange', 0, { variants: [{ id: 'big', name: 'Big', price: 0 }], trackStock: true })
  const sale = command('sale.complete', {
    lines: [{ itemId: 'juice', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 9_000 }],
  })
  const sold = run(shop({ items: [juice, orange] }), sale)
  const back = command('sale.refund', { saleId: sold.sales[0]?.id, lines: [{ lineId: 1, quantity: 1 }], reason: 'No' })
  // The sale and its refund both go through, and neither of them moves any stock.
  expect(run(sold, back)).toMatchObject({ sales: [{ total: 9_000 }, { total: 9_000 }], stockMovements: [] })
})

test('a sale adds up an ingredient that two options use', () => {
  const shot = { ingredient: { itemId: 'beans', quantity: 0.5 } }
  // The two shots add up to 0.5 + 0.5 = 1 per unit, so 3 for three units, and the option without
  // an ingredient is skipped. A null store means that reference costs are used.
  const frozen = freezeOptionComponents(kitchen(), [shot, {}, shot], 3, null)
  expect(frozen.map(({ quantity, totalQuantity }) => [quantity, totalQuantity])).toEqual([[1, 3]])
})

// The steps are running totals of refunded dishes, not the size of each refund. After one dish
// 0.333 is due, and after two 0.667, of which 0.667 - 0.333 = 0.334 is still to be returned. The
// third dish returns the rest, 0.333.
test.each([
  [
    [1, 2, 3],
    [0.333, 0.334, 0.333],
  ],
  [
    [2, 3],
    [0.667, 0.333],
  ],
])('refunding 3 dishes in steps up to %j returns exactly the ingredient that they used', (steps, expected) => {
  // The cast is enough here because refundComponents reads only the key fields and totalQuantity.
  const sold = [{ itemId: 'beans', variantId: null, totalQuantity: 1 } as FrozenComponent]
  const returned = new Map<string, number>()
  const given = steps.map((cumulative) => {
    const [part] = refundComponents(sold, { quantity: 3 }, returned, cumulative)
    // Each step adds to what was returned, since the next one subtracts it; without this,
    // ingredients would be returned twice.
    returned.set(componentKey(part!), (returned.get(componentKey(part!)) ?? 0) + part!.totalQuantity)
    return part!.totalQuantity
  })
  expect(given).toEqual(expected)
})

test('availablePortions is limited by the stock of an item or of its ingredients', () => {
  const state = kitchen()
  const [, , water, latte, cookie] = state.items
  // The beans are enough for 0.9 / 0.3 = 3 lattes and the oat milk for 1 / 0.25 = 4, so the beans
  // decide.
  expect([latte, water, cookie, null].map((row) => availablePortions(state, row))).toEqual([3, null, 1, null])
  // The cookie has no threshold of its own, so the shop's default of 5 applies and a stock of 1 is
  // low.
  expect(stockLevel(state, cookie!)).toEqual({ quantity: 1, threshold: 5, low: true, out: false })
  const relaxed = { ...cookie!, lowStockThreshold: 0 }
  expect(stockLevel(state, relaxed)).toMatchObject({ low: false, out: false })
  // With a threshold of 0 the item is low only once it has run out.
  expect(stockLevel(state, { ...relaxed, stockByStore: { main: 0 } })).toMatchObject({ low: true, out: true })
})

test('itemAvailability checks the item’s stores, and its hours if a time is given', () => {
  const breakfast = { availability: { storeIds: ['main'], startTime: '07:00', endTime: '11:00' } }
  expect(itemAvailability(breakfast, { storeId: 'annex' })).toEqual({ available: false, reason: 'store' })
  expect(itemAvailability(breakfast)).toEqual({ available: true })
  const at = (time: string) => itemAvailability(breakfast, { at: `2026-03-02T${time}:00.000Z` })
  // The default offset is 480 minutes, so 04:00 UTC is 12:00 in the shop, after the end at 11:00,
  // and 02:00 UTC is 10:00, within the hours.
  expect([at('04:00'), at('02:00')]).toEqual([{ available: false, reason: 'hours' }, { available: true }])
})
