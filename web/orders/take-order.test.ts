import { expect, test } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import { orderedLine } from './take-order.ts'

test('two cartons are ordered as the bottles in them', () => {
  const carton = { id: 'carton', name: 'Carton', factor: 24, active: true, purchasable: true, sellable: true }
  const state = shop({ items: [item('water', 5_000, { units: [carton] })] })
  const line = { id: 'web-1', itemId: 'water', quantity: 2, unitId: 'carton', modifierIds: [], negotiatedPrice: 1 }
  expect(orderedLine(state, line)).toEqual({ itemId: 'water', quantity: 48 })
})
