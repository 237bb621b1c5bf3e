import { expect, test } from 'vitest'
import { shop } from '../testing/shop.ts'
import { readPull } from './exchange.ts'

test('a till finds empty what a shop from before some lists were kept does not tell', () => {
  const { promotions, modifierGroups, voids, audit, kitchenOrders, receiptRequests, staffConfig, ...older } = shop()
  expect(readPull({ state: older }).state).toEqual(shop())
})
