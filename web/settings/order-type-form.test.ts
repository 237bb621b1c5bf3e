/*
 * Checks how the order type form turns its fields back into a saved row, for switched-off payment
 * methods and for a type that vanished while its sheet was open. Each test passes openForm a fake
 * client whose showModal submits the rendered form at once, so opening, reading and saving run in
 * one go. The promise of the save lands in `saved` and has to be awaited before `command` is
 * inspected.
 */
import { expect, test, vi } from 'vitest'
import { DEFAULT_ORDER_TYPES, type OrderType } from '../../shared/schemas/order-types.ts'
import { upsert } from '../../shared/testing/entities.ts'
import { run, shop } from '../../shared/testing/shop.ts'
import { formWith } from '../ui/fake-page.ts'
import type { Content } from '../ui/html.ts'
import { createOrderTypeForm, type OrderTypeClient } from './order-type-form.ts'

// In the second case edc-bca is offered but not ticked. The form must count it: a list as long as
// the number of offered methods would be saved as empty, which stands for all.
test.each([
  ['accepts', ['cash', 'edc-bca']],
  ['refuses', ['cash', 'qris', 'edc-bri', 'edc-mandiri', 'transfer']],
])('saving an order type that %s a switched-off payment method keeps its methods', async (_answer, methodIds) => {
  const state = run(shop(), upsert('paymentMethods', { id: 'edc-bca', active: false }))
  const takeaway = { ...DEFAULT_ORDER_TYPES[1], paymentMethodIds: methodIds } as OrderType
  const command = vi.fn()
  let saved: unknown
  const client = {
    state,
    page: { activeStore: 'main' },
    roleId: () => 'owner',
    money: String,
    command,
    showModal(_title: string, body: Content, save: (form: HTMLFormElement) => unknown) {
      saved = save(formWith(body))
    },
    closeModal() {},
    render() {},
    toast() {},
  }
  createOrderTypeForm(client as unknown as OrderTypeClient, { newCustomer: vi.fn() }).openForm(takeaway)
  await saved
  expect(command).toHaveBeenCalledWith('entity.upsert', expect.objectContaining({ paymentMethodIds: methodIds }), {
    entity: 'orderTypes',
  })
})

test('saving an order type that a colleague deleted meanwhile doesn’t create it again', async () => {
  const grab: OrderType = { id: 'grab', name: 'Grab', key: '', kind: 'takeaway' }
  const command = vi.fn()
  let saved: unknown
  const client = {
    state: run(shop(), upsert('orderTypes', grab)),
    page: { activeStore: 'main' },
    roleId: () => 'owner',
    money: String,
    command,
    showModal(_title: string, body: Content, save: (form: HTMLFormElement) => unknown) {
      // The type disappears after openForm has looked it up, but before the save runs.
      client.state = shop()
      saved = save(formWith(body))
    },
    closeModal() {},
    render() {},
    toast() {},
  }
  createOrderTypeForm(client as unknown as OrderTypeClient, { newCustomer: vi.fn() }).openForm(grab, {
    ...grab,
    name: 'Gojek',
  })
  await saved
  // The shop refuses edits of a row that is gone.
  expect(command.mock.calls.map(([, data]) => data)).toEqual([{ id: 'grab', name: 'Gojek', known: {} }])
})
