import { expect, test } from 'vitest'
import type { Customer } from '../../shared/schemas/people.ts'
import { shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createEntityForms } from './entity-forms.ts'

test('the form of a customer offers to delete them only to roles that may', () => {
  const state = shop({ customers: [{ id: 'sari', name: 'Sari' } as Customer] })
  const offersDelete = (role: string): boolean => {
    let body = ''
    const client = {
      state,
      roleId: () => role,
      uid: () => 'new',
      showModal(_title: string, content: unknown) {
        body = String(content)
      },
    }
    const forms = { customers: () => ({ label: 'Customer', plural: 'Customers', fields: [] }) }
    createEntityForms(client as unknown as Client, forms).editEntity('customers', 'sari')
    return body.includes('delete-entity')
  }
  expect(['owner', 'manager', 'cashier', 'waiter'].map(offersDelete)).toEqual([true, true, false, false])
})
