/*
 * Renders the customer sheet to text for two roles and looks for the action that edits a credit
 * limit. The customer has no sales, so the balance is zero and the button can't depend on a debt.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { html } from '../ui/html.ts'
import { createCustomerSheet } from './customer-sheet.ts'

test('managers can limit the credit of a customer who has bought nothing yet', () => {
  // Without a payment method that charges an account, no role would get the button.
  const paymentMethods = [{ id: 'tab', name: 'Kasbon', type: 'account' as const }]
  const offersLimit = (role: string) => {
    let sheet = ''
    const client = {
      state: shop({ customers: [{ id: 'sari', name: 'Sari' }], paymentMethods }),
      page: {},
      role: () => role,
      money: String,
      now: () => '2026-03-02T04:00:00.000Z',
      // Every right is granted, so the difference between the two results comes from `role` alone.
      can: () => true,
      canView: () => true,
      showModal: (_: string, body: unknown) => {
        sheet = html`${body as string}`.text
      },
    }
    const deps = {
      document: { querySelector: () => null },
      statsOf: () => ({ count: 0, total: 0 }),
      ensureCustomer: async () => false,
      extraContent: () => null,
      historyContent: () => null,
    }
    createCustomerSheet(client as never, deps as never)('sari')
    return sheet.includes('folio-edit')
  }
  expect(['manager', 'cashier'].map(offersLimit)).toEqual([true, false])
})
