/*
 * Runs `findSales` as an owner over a shop with one sale and compares the ids of the receipts it
 * returns.
 */
import { expect, test } from 'vitest'
import { shop } from '../testing/shop.ts'
import { findSales } from './find-sales.ts'

test('findSales finds a receipt by its number as it is printed', () => {
  const state = shop({ sales: [{ id: 'a', type: 'SALE', number: 'A1-12' }] } as never)
  const found = findSales(state, { storeId: 'main', role: 'owner', actorId: '', text: '#a1-12 ' })
  expect(found.map(({ id }) => id)).toEqual(['a'])
})
