import { expect, test, vi } from 'vitest'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import type { SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { html } from '../ui/html.ts'
import { createPurchaseOrderForm } from './purchase-order-form.ts'

test('a purchase order is refused if it names no variant of goods that have some', async () => {
  let submit: SubmitHandler | undefined
  const command = vi.fn()
  const client = {
    state: stockRoom(),
    page: { activeStore: 'main' },
    actor: () => 'owner',
    can: () => true,
    command,
    showModal: (_title: string, _body: unknown, handler: SubmitHandler) => {
      submit = handler
    },
  }
  const lines = { lineList: () => html``, readLines: () => [{ itemId: 'shirt', quantity: 3 }] }
  createPurchaseOrderForm(client as never, lines as never).actions['new-purchase-order']()
  await expect(submit?.(fakeForm({ supplierId: 'agung', storeId: 'main' }))).rejects.toThrow('VARIANT_REQUIRED')
  expect(command).not.toHaveBeenCalled()
})
