/*
 * Runs a repay from the opened sheet to the corrected sale. The client is a stub that records the
 * modal and the command; the test calls the recorded submit handler itself, then applies the
 * recorded command to the state to see which account and due time the payment gets.
 */
import { expect, test, vi } from 'vitest'
import { effectiveSale } from '../../shared/receipts/records.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import type { Customer } from '../../shared/schemas/people.ts'
import { command, item, NOON, run, shop } from '../../shared/testing/shop.ts'
import { createRepaySheet } from './repay-sheet.ts'

const LEAVES = '2027-01-03T04:00:00.000Z'

test('a cash sale that is corrected to a room account is due when the guest checks out', async () => {
  const room = { id: 'room', name: 'Room', type: 'account', active: true } as const
  const state = run(
    shop({
      customers: [{ id: 'sari', name: 'Sari' } as Customer],
      items: [item('tea', 15_000)],
      paymentMethods: [...shop().paymentMethods, room],
    }),
    command('account.open', { id: 'villa', kind: 'folio', label: 'Villa 3', customerId: 'sari', to: LEAVES }),
    command('sale.complete', {
      lines: [{ itemId: 'tea', quantity: 1 }],
      customerId: 'sari',
      payments: [{ methodId: 'cash', amount: 15_000 }],
    }),
  )
  const sent = vi.fn()
  const showModal = vi.fn()
  const client = {
    state,
    page: { activeStore: 'main' },
    now: () => NOON,
    money: String,
    command: sent,
    uid: () => 'new',
  }
  type Made = Parameters<typeof createRepaySheet>
  const repaySale = createRepaySheet(
    { ...client, showModal, closeModal() {}, render() {}, toast() {} } as unknown as Made[0],
    {
      canRepay: () => true,
      reasonChoices: () => '',
      readReason: () => ({ reason: 'Wrong button' }),
      showReceipt() {},
      document: { querySelector: () => null },
    } as unknown as Made[1],
  )
  repaySale(state.sales[0]?.id)
  // The form given to the handler below has no fields, so the chosen method comes from here. There
  // is no `repayPart`, which stands for the first payment. It is a plain function because an arrow
  // function can't be called with `new`.
  vi.stubGlobal('FormData', function entries() {
    return [['repayMethod', 'room']]
  })
  // The third argument of `showModal` is the sheet's submit handler.
  await showModal.mock.lastCall?.[2]({ querySelectorAll: () => [] })
  vi.unstubAllGlobals()
  const [type, data] = sent.mock.lastCall ?? []
  const repaid = run(state, command(type, data))
  expect(effectiveSale(repaid, repaid.sales[0] as SaleRow).payments).toMatchObject([
    { accountId: 'villa', dueAt: LEAVES, amount: 15_000 },
  ])
})
