/*
 * Connects the customers page and the customer sheet with the buttons that open them. Both get the
 * same purchase function, so their figures come from one memo. The actions take the customer's id
 * from the button's dataset, and a newly saved customer goes straight to the sheet.
 */
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { type CustomerDeps, createCustomerSheet } from './customer-sheet.ts'
import { createCustomersPage, createStats } from './customers-page.ts'

/** The customers page, and the sheet of a customer. */

interface CustomersDeps extends Omit<CustomerDeps, 'statsOf'> {
  /** Opens the form for a new customer, filled with the search text. */
  newCustomer(searchText: string, onSaved: (id: string) => unknown): unknown
  sellTo(customerId: string): void
}

export function createCustomerPages(client: Client, deps: CustomersDeps) {
  const statsOf = createStats(client)
  const customerDetail = createCustomerSheet(client, { ...deps, statsOf })
  const actions: ActionTable = {
    'customer-detail': ({ dataset }) => customerDetail(dataset.id ?? ''),
    'add-customer': () => deps.newCustomer(client.page.search, customerDetail),
    'use-customer': ({ dataset }) => {
      // The customer is handed over before the sheet closes and the till opens.
      deps.sellTo(dataset.id ?? '')
      client.closeModal()
      client.navigate('pos')
    },
  }
  return { pages: { customers: createCustomersPage(client, statsOf) }, actions } satisfies Screen
}
