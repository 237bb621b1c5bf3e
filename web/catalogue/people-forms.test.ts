import { expect, test } from 'vitest'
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
