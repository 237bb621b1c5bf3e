/*
 * Checks that active staff who share a name are told apart by the names of their shops.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { activeStaff } from './active-staff.ts'

test('members with the same name are listed with their shops', () => {
  const stores = [
    { id: 'kuta', name: 'Kuta' },
    { id: 'ubud', name: 'Ubud' },
  ]
  // The inactive Made is dropped before names are compared, so the other one counts as unique and
  // keeps a plain name.
  const staff = [
    { id: '1', name: 'Wayan', storeIds: ['kuta'] },
    { id: '2', name: 'Wayan', storeIds: ['ubud'] },
    { id: '3', name: 'Made', storeIds: ['ubud'] },
    { id: '4', name: 'Made', active: false },
  ]
  const state = shop({ stores, staff } as never)
  expect(activeStaff({ state }).map(({ name }) => name)).toEqual(['Wayan, Kuta', 'Wayan, Ubud', 'Made'])
})
