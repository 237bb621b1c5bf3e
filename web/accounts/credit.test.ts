/*
 * Plays two tills that prepare a payout of the same credit. Real commands build the starting
 * state, a small client applies further commands to its own copy, and the payouts are collected so
 * that the test decides when each charge runs. The first charge has to use up the credit and the
 * second has to fail.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, openShift, run, shop } from '../../shared/testing/shop.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import type { CashPayout } from '../client/cash-payout.ts'
import type { Client } from '../client/client.ts'
import { createCredit } from './credit.ts'

const dinner = { id: 's', lines: [{ itemId: 'coffee', quantity: 1 }] }
const toVilla = (amount: number) => [{ methodId: 'room', amount, accountId: 'villa' }]

/** A villa whose dinner was paid, and came back to its account at a till that hadn't heard of it. */
function stateWithCredit(): State {
  const start = shop({ shifts: [openShift('day')] })
  const room = { id: 'room', name: 'Room', type: 'account', active: true } as const
  const price = start.items.find(({ id }) => id === 'coffee')?.price ?? 0
  // The order creates the credit: the sale raises the villa's balance to `price`, the cash
  // settlement brings it to 0, and the refund to the room takes it to `-price`.
  return run(
    { ...start, paymentMethods: [...start.paymentMethods, room] },
    command('account.open', { id: 'villa', kind: 'folio', label: 'Villa' }),
    command('sale.complete', { ...dinner, payments: toVilla(price) }),
    command('account.settle', { accountId: 'villa', amount: price, payments: [{ methodId: 'cash', amount: price }] }),
    command('sale.refund', {
      saleId: 's',
      lines: [{ lineId: 1, quantity: 1 }],
      payments: toVilla(price),
      reason: 'Cold',
    }),
  )
}

test('a credit balance can be paid out only once, and its account can be closed afterwards', async () => {
  const client = {
    state: stateWithCredit(),
    page: { activeStore: 'main' },
    money: String,
    uid: () => 'sheet',
    role: () => 'manager',
    can: () => true,
    networkDown: () => true,
    async command(type: string, data: object) {
      client.state = run(client.state, command(type, { ...data }))
    },
  }
  const sheets: CashPayout[] = []
  const { creditRows, actions } = createCredit(client as unknown as Client, {
    payOut: (given) => sheets.push(given),
    continueCheckOut() {},
  })
  const button = { dataset: { id: 'villa' } } as unknown as HTMLElement
  // Both payouts are prepared before either is charged, so each one holds the full credit as its
  // amount.
  for (const _till of ['one', 'other']) actions['tf-credit-pay']?.(button)
  const [first, second] = sheets
  expect(first?.amount).toBe(-receivableBalance(client.state, 'villa'))
  expect(first?.amount).toBeGreaterThan(0)
  await first?.beforePayout?.(first.amount)
  // The first charge has brought the balance to 0, which is less than the second amount. The
  // refusal comes from that comparison and not from the reference, which is the same for both
  // here.
  await expect(second?.beforePayout?.(second.amount)).rejects.toThrow('Hand nothing out')
  expect(creditRows('villa')).toEqual([])
  await client.command('account.close', { id: 'villa' })
  expect(client.state.accounts?.[0]?.status).toBe('closed')
})
