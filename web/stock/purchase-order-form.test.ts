/*
 * Opens the purchase order sheet with a hand-made client and looks at what it hands to
 * `showModal`. `openOrderSheet` keeps the submit handler and the body's text, so a test can submit
 * the form or read its HTML without a browser page.
 */
import { expect, test, vi } from 'vitest'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import type { SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { html, type Markup } from '../ui/html.ts'
import { createPurchaseOrderForm } from './purchase-order-form.ts'

/** Opens the sheet from a page that shows this store. */
function openOrderSheet(id: string) {
  let submit: SubmitHandler | undefined
  let content = ''
  const command = vi.fn()
  const client = {
    state: stockRoom(),
    page: { activeStore: 'main' },
    actor: () => 'owner',
    can: () => true,
    command,
    showModal: (_title: string, body: Markup, handler: SubmitHandler) => {
      submit = handler
      content = body.text
    },
  }
  // The written line names an item but no variant, which is what the first test needs to be
  // refused.
  const lines = { lineList: () => html``, readLines: () => [{ itemId: 'shirt', quantity: 3 }] }
  createPurchaseOrderForm(client as never, lines as never).actions['new-purchase-order']({ dataset: { id } } as never)
  return { submit, content, command }
}

test('a purchase order is refused if it names no variant of goods that have some', async () => {
  // An empty id stands for a button without a store, so the sheet falls back to the active one.
  const { submit, command } = openOrderSheet('')
  await expect(submit?.(fakeForm({ supplierId: 'agung', storeId: 'main' }))).rejects.toThrow('VARIANT_REQUIRED')
  expect(command).not.toHaveBeenCalled()
})

test('a new purchase order is for the store that the restock page shows, also if another one is active', () => {
  expect(openOrderSheet('ubud').content).toMatch(/<option value="ubud" selected/)
})
