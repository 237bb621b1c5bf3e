/*
 * Checks which stores `managedStores` returns for different actors in one shop, whose inactive
 * store 'old' may appear for none of them.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { managedStores } from './managed-stores.ts'

test.each([
  ['the owner’s key', 'owner', ['main', 'beach']],
  ['a manager of all stores', 'mia', ['main', 'beach']],
  ['a manager of one store', 'noa', ['beach']],
  ['a manager who is a cashier in another store', 'eka', ['main']],
])('managedStores lists the active stores of %s', (_who, actor, ids) => {
  // None of these staff rows has the id 'owner', so no member is found and only the inactive store
  // is dropped. A store without `active` counts as active.
  const state = shop({
    stores: [
      { id: 'main', name: 'Sanur' },
      { id: 'beach', name: 'Beach' },
      { id: 'old', name: 'Old', active: false },
    ],
    staff: [
      { id: 'mia', name: 'Mia', role: 'manager', active: true },
      { id: 'noa', name: 'Noa', role: 'manager', active: true, storeIds: ['beach'] },
      { id: 'eka', name: 'Eka', role: 'manager', active: true, storeRoles: { beach: 'cashier' } },
    ],
  })
  expect(managedStores({ state, actor: () => actor }).map(({ id }) => id)).toEqual(ids)
})
