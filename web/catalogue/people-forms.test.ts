import { expect, test } from 'vitest'
import { CASHIER_CUSTOMER_FIELDS } from '../../shared/access/predicates.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { createPeopleForms } from './people-forms.ts'

test('a new member starts with a role that can sign in, also where the shop put its own in place of the usual one', () => {
  const evening = command('entity.upsert', { id: 'evening', name: 'Evening', base: 'cashier' }, { entity: 'roles' })
  const usual = (active: boolean) => command('entity.upsert', { id: 'cashier', active }, { entity: 'roles' })
  const startsWith = (active: boolean) => {
    const state = run(shop({ staff: [] }), evening, usual(active))
    const { staff } = createPeopleForms({ state, roleId: () => 'owner' }, { accessRows: () => [] })
    return staff().fields.find(({ name }) => name === 'role')?.start
  }
  expect([true, false].map(startsWith)).toEqual(['cashier', 'evening'])
})

test('what a cashier types about a customer is saved: other fields would be dropped without a word', () => {
  const { customers } = createPeopleForms({ state: shop(), roleId: () => 'cashier' }, { accessRows: () => [] })
  const names = customers().fields.map(({ name }) => name)
  expect(names.filter((name) => !CASHIER_CUSTOMER_FIELDS.includes(name))).toEqual([])
})
