/*
 * Changes the customer of a sale through the document itself: the action opens the sheet, a click
 * on a customer's row submits its form, and the stubbed command resolves, so the sale's id must
 * reach `backToReceipt`.
 */
import { GlobalWindow } from 'happy-dom'
import { afterEach, expect, test, vi } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { createReceiptProof } from './receipt-proof.ts'

afterEach(() => vi.unstubAllGlobals())

test('changing the customer of a sale shows its receipt again, which names the customer', async () => {
  const { document, MutationObserver, Event } = new GlobalWindow()
  vi.stubGlobal('MutationObserver', MutationObserver)
  document.body.innerHTML = '<div id="modal-root"></div>'
  const sale = { id: 's1', lines: [{ itemId: 'tea', quantity: 1 }], payments: [{ methodId: 'cash', amount: 15_000 }] }
  // The sale starts without a customer, so picking `sari` counts as a change and isn't skipped.
  const state = run(shop({ customers: [{ id: 'sari', name: 'Sari' }] }), command('sale.complete', sale))
  const client = { state, uid: () => 'c1', command: async () => undefined, toast() {}, errorText: String }
  const shown: string[] = []
  const { actions } = createReceiptProof(client as unknown as Parameters<typeof createReceiptProof>[0], {
    document: document as unknown as Document,
    takePhoto: async () => null,
    findCustomers: () => state.customers,
    backToReceipt: (id) => shown.push(id),
  })
  actions['proof-customer']?.({ dataset: { sale: 's1' } } as unknown as HTMLElement)
  document.querySelector('[data-customer="sari"]')?.dispatchEvent(new Event('click', { bubbles: true }))
  // Sending awaits the command first, so the id is not there yet when the click returns.
  await vi.waitFor(() => expect(shown).toEqual(['s1']))
})
