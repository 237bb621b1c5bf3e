/*
 * Checks which names are reported when an edited item is compared with its stored version. Each
 * `saved` helper lays a few changed fields over the stored item and leaves the state as it is, so
 * the cases don't affect each other. A price change serves as the control that blocks nothing.
 */
import { expect, test } from 'vitest'
import type { Item } from '../schemas/items.ts'
import { item, shop } from '../testing/shop.ts'
import { namesBlockedBy } from './blocked-products.ts'

test('switching off an ingredient or its variant lists the items and options that need it', () => {
  const variants = ['oat', 'soy'].map((id) => ({ id, name: id, price: 1 }))
  const milk = item('milk', 1, { variants })
  const needs = (id: string, variantId?: string) =>
    item(id, 1, { components: [{ itemId: 'milk', quantity: 1, ...(variantId && { variantId }) }] })
  const group = { id: 'g', name: 'Milk', min: 0, max: 1 }
  const options = [
    { id: 'o', name: 'More soy', price: 0, ingredient: { itemId: 'milk', variantId: 'soy', quantity: 1 } },
  ]
  const state = shop({
    items: [milk, needs('latte', 'oat'), needs('old', 'oat'), needs('flan')].map((row) =>
      row.id === 'old' ? { ...row, active: false } : row,
    ),
    modifierGroups: [{ ...group, options }],
  })
  const saved = (next: Partial<Item>) => namesBlockedBy(state, { ...milk, ...next })
  // `old` needs the milk too but is already inactive. Products come first in item order, then
  // options.
  expect(saved({ active: false })).toEqual(['latte', 'flan', 'More soy'])
  // `flan` names no variant, so switching off soy doesn't block it.
  expect(saved({ variants: variants.map((row) => ({ ...row, active: row.id !== 'soy' })) })).toEqual(['More soy'])
  expect(saved({ price: 2 })).toEqual([])
})

test('set menus are listed if a step has too few choices left, also since its item gets variants', () => {
  const [hat, scarf] = [item('hat', 1), item('scarf', 1)]
  const menu = (id: string, min: number, ...itemIds: string[]) => {
    const choices = itemIds.map((itemId) => ({ itemId, supplement: 0 }))
    const steps = [{ id: 's', name: 'Extra', min, max: 2, choices }]
    return item(id, 1, { trackStock: false, menu: { allocation: 'list', steps } })
  }
  const menus = [menu('two hats', 2, 'hat'), menu('hat or scarf', 1, 'hat', 'scarf'), menu('both', 2, 'hat', 'scarf')]
  const state = shop({ items: [hat, scarf, ...menus] })
  const saved = (next: Partial<Item>) => namesBlockedBy(state, { ...hat, ...next })
  // An only choice may fill the whole quantity, so `two hats` needs one choice on sale, not two,
  // and now has none. `both` needs two and keeps one.
  expect(saved({ active: false })).toEqual(['two hats', 'both'])
  // The stored choices name no variant, so they no longer say which hat to sell.
  expect(saved({ variants: [{ id: 'red', name: 'Red', price: 1 }] })).toEqual(['two hats', 'both'])
  expect(saved({ price: 2 })).toEqual([])
})
