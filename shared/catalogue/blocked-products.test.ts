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
  expect(saved({ active: false })).toEqual(['latte', 'flan', 'More soy'])
  expect(saved({ variants: variants.map((row) => ({ ...row, active: row.id !== 'soy' })) })).toEqual(['More soy'])
  expect(saved({ price: 2 })).toEqual([])
})
