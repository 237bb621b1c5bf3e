/*
 * Checks that `matching` trims the search text before comparing it, using a shop set up with one
 * item and a query ending in a space.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { ALL_ITEMS, createTileCatalogue } from './tile-catalogue.ts'

test('the till finds an item if a tablet’s keyboard adds a space after its name', () => {
  const state = shop({ items: [{ id: 'latte', name: 'Latte' }] } as never)
  const found = createTileCatalogue().matching(state, { category: ALL_ITEMS, search: 'latte ', frozenCount: null })
  expect(found.map(({ id }) => id)).toEqual(['latte'])
})
