/*
 * Checks two choices the people forms make from the state and the user's role: the role a new
 * member starts with, and the fields a cashier sees. The forms are built without a page, from a
 * test shop and a stub for `accessRows`.
 */
import { expect, test } from 'vitest'
import { CASHIER_CUSTOMER_FIELDS } from '../../shared/access/predicates.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { createPeopleForms } from './people-forms.ts'

test('the form for a new member preselects an active role based on the cashier role', () => {
  const evening = command('entity.upsert', { id: 'evening', name: 'Evening', base: 'cashier' }, { entity: 'roles' })
  const usual = (active: boolean) => command('entity.upsert', { id: 'cashier', active }, { entity: 'roles' })
  const startsWith = (active: boolean) => {
    const state = run(shop({ staff: [] }), evening, usual(active))
    const { staff } = createPeopleForms({ state, roleId: () => 'owner' }, { accessRows: () => [] })
    return staff().fields.find(({ name }) => name === 'role')?.start
  }
  // With the usual role switched off, the search goes on to Evening, which has the same base.
  expect([true, false].map(startsWith)).toEqual(['cashier', 'evening'])
})

test('the customer form shows cashiers only the fields that they may save', () => {
  const { customers } = createPeopleForms({ state: shop(), roleId: () => 'cashier' }, { accessRows: () => [] })
  const names = customers().fields.map(({ name }) => name)
  // Compares the leftovers with an empty list, so a failure names the surplus fields.
  expect(names.filter((name) => !CASHIER_CUSTOMER_FIELDS.includes(name))).toEqual([])
})
