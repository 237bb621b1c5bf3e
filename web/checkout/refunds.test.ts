/*
 * Runs the void and refund sheets against a fake till whose state is replaced when it syncs. Each
 * test passes the state that the sheet is opened on and the one that arrives by sync, so a
 * difference between them stands for what another till did in the meantime. Commands are applied
 * to real state, and the tests check the resulting sale or the refusal.
 */
import { expect, test } from 'vitest'
import { refundedAmount } from '../../shared/access/approval-needs.ts'
import type { State } from '../../shared/state/model.ts'
import { command, NOON, openShift, run, shop } from '../../shared/testing/shop.ts'
import type { SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { html } from '../ui/html.ts'
import { createRefundUI, type RefundClient, type RefundDeps } from './refunds.ts'

const settings = { ...shop().settings, requireShift: true, personalShifts: true }
const payments = [{ methodId: 'cash', amount: 25_000 }]
const lines = [{ itemId: 'coffee', quantity: 1 }]
const sold = run(
  shop({ settings, shifts: [openShift('of-ana')] }),
  command('sale.complete', { id: 's1', lines, payments, shiftId: 'of-ana' }),
)

const deps = {
  canVoid: () => true,
  reasonChoices: () => html``,
  readReason: () => ({ reason: 'Twice' }),
  showReceipt() {},
  autoDrawer: async () => undefined,
} satisfies Partial<RefundDeps>

/** What a manager approves, for each refund that was sent. */
const approvedAmounts: unknown[] = []

type Sheet = 'voidSale' | 'refundSale'

/** Submits a sheet of the sale on this till, which gets `remoteState` by its next sync. */
async function stateAfter(sheet: Sheet, remoteState: State, localState: State, values: Parameters<typeof fakeForm>[0]) {
  // Replaced when the sheet opens its modal. The handler is then called with the form values, as a
  // submit would do.
  let submitSheet: SubmitHandler = () => undefined
  const client = {
    state: localState,
    page: { activeStore: 'main' },
    money: String,
    now: () => NOON,
    // Only a refund finds an open shift on this till. A void has to manage without one.
    currentShift: () => (sheet === 'refundSale' ? localState.shifts[0] : undefined),
    networkDown: () => false,
    showModal: (_title: string, _body: unknown, submit: SubmitHandler) => {
      submitSheet = submit
    },
    closeModal() {},
    render() {},
    toast() {},
    // Replaces the state on the same client object, so the sheet's code sees the new one after its
    // sync while the sheet still holds the old one.
    sync: async () => void Object.assign(client, { state: remoteState }),
    async command(type: string, data: object) {
      const made = command(type, { ...data })
      // Measured before the command is applied, on the state that an approval would see.
      approvedAmounts.push(refundedAmount(client.state, made))
      // Has to happen before returning, since the refund flow looks up the new row by the returned
      // id.
      Object.assign(client, { state: run(client.state, made) })
      return made
    },
  }
  createRefundUI(client as unknown as RefundClient, deps as unknown as RefundDeps)[sheet]('s1')
  await submitSheet(fakeForm(values))
  return client.state
}

const stateAfterVoid = (remoteState = sold, localState = sold) => stateAfter('voidSale', remoteState, localState, {})

test('a void by a manager without a shift counts in the shift of the sale', async () => {
  expect((await stateAfterVoid()).sales.at(-1)).toMatchObject({ void: true, shiftId: 'of-ana' })
})

test('voiding a sale that another till has just refunded is refused', async () => {
  // Only the remote state has this refund, so the sheet still opens on an unrefunded sale.
  const refund = command('sale.refund', { saleId: 's1', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' })
  await expect(stateAfterVoid(run(sold, refund))).rejects.toMatchObject({ code: 'VOID_NOT_ALLOWED' })
})

test('a void pays back in cash as shown, although another till has just corrected the sale to QRIS', async () => {
  const byCard = { payments: [{ methodId: 'qris', amount: 25_000, verified: true }], reason: 'Wrong button' }
  const { sales } = await stateAfterVoid(run(sold, command('sale.repay', { saleId: 's1', ...byCard })))
  // The sheet was opened on the cash payment, and its plan is sent unchanged after the sync.
  expect(sales.at(-1)?.payments).toMatchObject([{ methodId: 'cash', amount: 25_000 }])
})

test('voiding a sale on account is refused if its debt has just been settled, reopened or written off', async () => {
  const method = { id: 'tab', name: 'Tab', type: 'account', active: true } as const
  const start = shop({ customers: [{ id: 'budi', name: 'Budi' }] })
  const open = { ...start, paymentMethods: [...start.paymentMethods, method] }
  const charged = { id: 's1', lines, customerId: 'budi', payments: [{ methodId: 'tab', amount: 25_000 }] }
  const owing = run(open, command('sale.complete', charged))
  const paid = run(owing, command('account.settle', { id: 'p1', customerId: 'budi', amount: 25_000, payments }))
  const owingAgain = run(paid, command('account.unsettle', { saleId: 'p1', amount: 25_000, reason: 'Wrong name' }))
  // The debt is still open on both sides, so the void goes back to the account.
  expect((await stateAfterVoid(owing, owing)).sales.at(-1)?.payments).toMatchObject([
    { methodId: 'tab', amount: 25_000 },
  ])
  await expect(stateAfterVoid(paid, owing)).rejects.toThrow('paid in the meantime')
  // Here the sheet already knew of the settlement when it opened, so nothing is refused and the
  // money goes back in cash.
  expect((await stateAfterVoid(paid, paid)).sales.at(-1)?.payments).toMatchObject([
    { methodId: 'cash', amount: 25_000 },
  ])
  await expect(stateAfterVoid(owingAgain, paid)).rejects.toThrow('taken back in the meantime')
  // Writing off 5,000 of the 25,000 is enough for a refusal.
  const lost = command('account.writeoff', { accountId: 'cust:budi', amount: 5_000, reason: 'Moved away' })
  await expect(stateAfterVoid(run(owing, lost), owing)).rejects.toThrow('written off in the meantime')
})

const tipsOn = { ...sold, stores: sold.stores.map((store) => ({ ...store, tipsEnabled: true })) }
const tipped = run(tipsOn, command('sale.tip', { saleId: 's1', methodId: 'cash', amount: 5_000, shiftId: 'of-ana' }))

test('refunding a whole sale gives back its tip if this is chosen', async () => {
  const refundedTip = async (refundTip: boolean) => {
    // The one coffee is all that is left of the sale, which the tip needs to go back.
    const values = { 'refund-0': '1', refundMethod: 'cash', refundTip }
    return (await stateAfter('refundSale', tipped, tipped, values)).sales.at(-1)?.tip
  }
  expect([await refundedTip(true), await refundedTip(false)]).toEqual([5_000, undefined])
})

test('the approval of a void includes its tip', async () => {
  expect((await stateAfterVoid(tipped, tipped)).sales.at(-1)?.tip).toBe(5_000)
  // 25,000 for the coffee and 5,000 for the tip. The list is shared by all tests, so the last
  // entry is the void just sent.
  expect(approvedAmounts.at(-1)).toBe(30_000)
})
