/*
 * Runs two actions that move no cash through their real sheets, a deposit refund to store credit
 * and a batch of gift cards charged to an account, with a shop that requires a shift while none is
 * open. The stub client keeps the latest submit handler from showModal, save calls it with form
 * values, and the command stub records the type and shift id. Each action therefore has to open
 * its sheet before save runs.
 */
import { expect, test, vi } from 'vitest'
import { command, item, run, shop } from '../../shared/testing/shop.ts'
import { PREPAID_METHOD_ID } from '../../shared/value/payments.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { createBatchSheet } from './batch-sheet.ts'
import { createCustomerValue } from './customer-value.ts'

test('refunds to store credit and gift cards charged to an account need no shift', async () => {
  const voucher = item('voucher', 50_000, { kind: 'value', value: { type: 'voucher', bearer: true } } as object)
  const tab = { id: 'tab', name: 'Tab', type: 'account', active: true } as const
  const { items, paymentMethods } = shop()
  const payments = [{ methodId: 'cash', amount: 50_000 }]
  const state = run(
    shop({
      items: [...items, voucher],
      paymentMethods: [...paymentMethods, tab],
      customers: [{ id: 'budi', name: 'Budi', points: 0 }],
    }),
    command('deposit.take', { id: 'd1', customerId: 'budi', amount: 50_000, payments }),
  )
  const sent: unknown[] = []
  let submit: SubmitHandler | null = null
  const client = {
    state: { ...state, settings: { ...state.settings, requireShift: true } },
    page: Object.assign(createPageMemory(), { customerId: 'budi' }),
    envelope: { demo: true },
    currentShift: () => undefined,
    can: () => true,
    role: () => 'owner',
    now: () => '2026-03-02T05:00:00.000Z',
    uid: () => 'new',
    money: String,
    command: async (type: string, { shiftId }: { shiftId: unknown }) => sent.push([type, shiftId]),
    showModal: (_title: string, _body: unknown, run: SubmitHandler) => {
      submit = run
    },
    closeModal() {},
    render() {},
    toast() {},
  } as unknown as Client
  const save = (values: Record<string, string>) => {
    // A function expression rather than an arrow, because an arrow can't be called with new. The
    // array it returns then takes the place of the new instance.
    vi.stubGlobal('FormData', function entries() {
      return Object.entries(values)
    })
    return submit?.({ querySelectorAll: () => [] } as unknown as HTMLFormElement)
  }
  const value = createCustomerValue(client, { reopenCustomer() {}, reopenCheckOut() {}, backToReceipt() {} })
  value.actions['deposit-refund']?.({ dataset: { id: 'd1' } } as unknown as HTMLElement)
  await save({ amount: '50000', methodId: PREPAID_METHOD_ID, reason: 'Moved' })
  const batch = createBatchSheet(client, { codes: new Map(), showFaces() {}, closeCards() {} })
  batch.actions['card-batch']?.({} as HTMLElement)
  await save({ batchItem: 'voucher', batchCount: '2', batchAccount: 'customer:budi' })
  // An undefined shift id would not equal null here, so both handlers have to pass null on
  // purpose.
  expect(sent).toEqual([
    ['deposit.refund', null],
    ['prepaid.batch', null],
  ])
})
