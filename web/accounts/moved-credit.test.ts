/*
 * Follows one hotel bill through sale, closing, refunds and payment on a real shop state, and
 * checks what its receipt shows before and after a credit arises. The commands must run in this
 * order, as each one works on the balances that the earlier ones left. A small client object runs
 * further commands on the same `state` variable, so the button's effect can be read back from it.
 */
import { expect, test } from 'vitest'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import type { State } from '../../shared/state/model.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { findAccount } from '../../shared/value/account.ts'
import type { Client } from '../client/client.ts'
import { html } from '../ui/html.ts'
import { createMovedCredit } from './moved-credit.ts'

test('a refund that leaves a credit on a closed room offers to reopen the room for its check-out', async () => {
  const tab = { id: 'tab', name: 'Tab', type: 'account', active: true }
  const payments = [{ methodId: 'tab', amount: 50_000, accountId: 'room' }]
  const start = shop()
  const refund = { saleId: 's', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }
  const money = [{ methodId: 'cash', amount: 25_000 }]
  // The room owes 50,000 for two coffees until its closing moves the debt to the agency. The first
  // refund takes 25,000 off the agency's debt, so the room has no credit yet.
  let state = run(
    { ...start, paymentMethods: [...start.paymentMethods, tab] } as unknown as State,
    command('account.open', { id: 'room', kind: 'folio', label: 'Room 7' }),
    command('account.open', { id: 'agency', kind: 'agent', label: 'PT Wisata' }),
    command('sale.complete', { id: 's', lines: [{ itemId: 'coffee', quantity: 2 }], payments }),
    command('account.close', { id: 'room', carryTo: { accountId: 'agency' }, reason: 'On their bill' }),
    command('sale.refund', refund),
  )
  const client = {
    // A getter, because `state` is replaced after each command and the note has to read the newest
    // balances.
    get state() {
      return state
    },
    role: () => 'manager',
    money: String,
    render() {},
    command: async (type: string, data: object) => {
      state = run(state, command(type, data as State['settings']))
    },
  } as unknown as Client
  const checkOuts: string[] = []
  const { receiptNote, actions } = createMovedCredit(client, (id) => checkOuts.push(id))
  const sale = state.sales[0] as unknown as ReceiptRecord
  expect(html`${receiptNote(sale)}`.text).toBe('')

  // The agency pays at another till, and then the other coffee comes back.
  state = run(
    state,
    command('account.settle', { accountId: 'agency', amount: 25_000, payments: money }),
    command('sale.refund', { ...refund, payments: [{ ...payments[0], amount: 25_000 }] }),
  )
  // The agency owes nothing after paying its 25,000, so the second refund leaves the room at
  // -25,000.
  expect(html`${receiptNote(sale)}`.text).toContain('data-action="folio-credit-reopen" data-id="room"')
  await actions['folio-credit-reopen']({ dataset: { id: 'room' } } as unknown as HTMLElement)
  expect([checkOuts, findAccount(state, 'room')?.status]).toEqual([['room'], 'open'])
})
