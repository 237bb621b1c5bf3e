/*
 * Opens the customer picker with partial clients and a fake page. One test submits the sheet
 * untouched, the other lets a background sync bring in a customer while the sheet is open.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { attachCustomer } from '../client/basket.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createCustomerPicker } from './customer-picker.ts'

test('the customer picker keeps a customer whom this device doesn’t know if nobody else is chosen', () => {
  const [page, document] = [createPageMemory(), pageWith()]
  // This id isn't among the customers of `shop()`, so no row for it can be checked. The picker has
  // to keep it from `page.customerId`.
  attachCustomer(page, 'rina')
  const client = {
    state: shop(),
    page,
    can: () => true,
    // Ends the background sync before it calls `sync`, which this client lacks.
    networkDown: () => true,
    closeModal: () => undefined,
    render: () => undefined,
    // Submits as soon as the sheet opens, as if the cashier confirmed without touching a row.
    showModal: (_title: string, _body: unknown, submit: SubmitHandler) => submit(document.createElement('form')),
  } as unknown as Client
  const buyers: string[] = []
  const deps = { document, total: () => 0, sellTo: (id: string) => void buyers.push(id) }
  createCustomerPicker(client, deps as unknown as Parameters<typeof createCustomerPicker>[1]).chooseCustomer()
  expect(buyers).toEqual(['rina'])
})

test('the customer picker lists a customer whom another till has just added', async () => {
  const document = pageWith(
    html`<div id="modal-root"><input id="customer-search"><div data-customer-list></div><div data-customer-foot></div></div>`,
  )
  const client = {
    state: shop(),
    page: createPageMemory(),
    can: () => true,
    networkDown: () => false,
    async sync() {
      // The picker redraws only if the `customers` array is another one than at opening, so the
      // state is replaced.
      client.state = shop({ customers: [{ id: 'rina', name: 'Rina' }] })
    },
    showModal: () => undefined,
  }
  const deps = { document, hasAllCustomers: () => true } as unknown as Parameters<typeof createCustomerPicker>[1]
  createCustomerPicker(client as unknown as Client, deps).chooseCustomer()
  // `chooseCustomer` doesn't wait for its sync, so the row appears some time after it returns.
  await expect.poll(() => document.body.textContent).toContain('Rina')
})
