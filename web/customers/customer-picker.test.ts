import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { attachCustomer } from '../client/basket.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { pageWith } from '../ui/fake-page.ts'
import { createCustomerPicker } from './customer-picker.ts'

test('the customer picker keeps a customer whom this device doesn’t know if nobody else is chosen', () => {
  const [page, document] = [createPageMemory(), pageWith()]
  attachCustomer(page, 'rina')
  const client = {
    state: shop(),
    page,
    can: () => true,
    closeModal: () => undefined,
    render: () => undefined,
    showModal: (_title: string, _body: unknown, submit: SubmitHandler) => submit(document.createElement('form')),
  } as unknown as Client
  const buyers: string[] = []
  const deps = { document, total: () => 0, sellTo: (id: string) => void buyers.push(id) }
  createCustomerPicker(client, deps as unknown as Parameters<typeof createCustomerPicker>[1]).chooseCustomer()
  expect(buyers).toEqual(['rina'])
})
