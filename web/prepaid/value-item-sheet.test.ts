/*
 * Saves a stored gift card item through its sheet, with fakes for the modal and the value fields,
 * and compares the data of the resulting command.
 */
import { expect, test, vi } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import type { SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { createValueItemSheet, type ValueFieldSet } from './value-item-sheet.ts'

test('saving a prepaid item sends only what was edited, so that a colleague’s changes stay', async () => {
  const value = { type: 'stored', amountMode: 'fixed' } as const
  const card = item('card', 100_000, { name: 'Gift card', kind: 'value', trackStock: false, sku: 'G1', value })
  const command = vi.fn()
  let saved: unknown
  const showModal = (_title: string, _body: unknown, submit: SubmitHandler) => {
    // Submits as soon as the sheet opens. The promise is kept because the sheet doesn't return it.
    saved = submit(fakeForm({ name: 'Big gift card' }))
  }
  const client = { state: shop({ items: [card] }), command, showModal, can: () => true, roleId: () => 'owner' }
  // These cells repeat what is stored, with 100,000 as text, so the name is the one edit and
  // `price`, `sku` and `value` must stay out of the command.
  const cells = { type: 'stored', free: false, price: '100000', units: '', target: '', validity: '', min: '', max: '' }
  const fields = { valueFieldsHtml: () => '', readValue: () => cells } as unknown as ValueFieldSet
  createValueItemSheet({ ...client, closeModal() {}, render() {}, toast() {} } as never, fields)('card')
  await saved
  expect(command.mock.calls.map(([, data]) => data)).toEqual([{ id: 'card', name: 'Big gift card', known: {} }])
})
