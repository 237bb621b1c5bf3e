import { expect, test } from 'vitest'
import { command, NOON, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { openSession } from './open-session.ts'
import { setRowAmount } from './pay-amounts.ts'
import { splitEvenly } from './split-draft.ts'
import { createTicketShares } from './ticket-shares.ts'

const TERMINAL = { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true } as const
const gone = command('entity.delete', { id: 'transfer' }, { entity: 'paymentMethods' })

// The `since` commands run after the share is booked, so the method still exists when it is used
// and is gone by the time of the refund.
test.each([
  ['its payment method was deleted', { methodId: 'transfer' }, [gone]],
  ['a payment provider took it', { methodId: 'terminal', attemptId: 'attempt-1' }, []],
])('a share is refunded in cash if %s', async (_, paid, since) => {
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const share = command('ticket.pay', { ticketId: 't1', ...paid, amount: 10_000 })
  const start = shop({ paymentMethods: [...shop().paymentMethods, TERMINAL] })
  const client = {
    state: run(start, command('ticket.save', { id: 't1', lines }), share, ...since),
    money: String,
    currentShift: () => undefined,
    uid: () => 'back',
    async command(type: string, data: object) {
      client.state = run(client.state, command(type, { ...data }))
    },
    closeModal() {},
    render() {},
    toast() {},
  }
  let submitted: unknown
  let noticeText = ''
  const { refundPart } = createTicketShares(client as unknown as Client, {
    // Submits at once, as if the cashier had confirmed the sheet. Without a second argument the
    // `unseen` switch counts as off, so the share is refunded and not cancelled. `refundPart`
    // returns nothing, so the promise is kept here to be awaited before the state is checked.
    askReason: (_kind, { notice }, submit) => {
      noticeText = String(notice)
      submitted = submit({ reason: 'Pays for all' })
    },
    releaseClaim: async () => undefined,
  })
  refundPart(share.id)
  await submitted
  expect(noticeText).toMatch(/Cash.*10000/)
  expect(client.state.ticketPayments?.at(-1)).toMatchObject({ kind: 'refund', methodId: 'cash', amount: 10_000 })
})

test('taking more than a share reduces the other shares of a split bill', async () => {
  const basket = [{ id: 'l1', itemId: 'coffee', quantity: 3 }]
  const bank = { id: 'bank', name: 'Bank', type: 'transfer', active: true } as const
  const start = shop({ paymentMethods: [...shop().paymentMethods, bank] })
  // The page must show the same basket and ticket as the stored one, since `takeShares` throws if
  // there are unsaved changes.
  const client = {
    state: run(start, command('ticket.save', { id: 't1', lines: basket })),
    page: { ...createPageMemory(), basket, currentTicket: 't1' },
    currentShift: () => undefined,
    uid: () => 'paid',
    now: () => NOON,
    async command(type: string, data: object) {
      client.state = run(client.state, command(type, { ...data }))
    },
  }
  const till = client as unknown as Client
  const shares = createTicketShares(till, { askReason: () => undefined, releaseClaim: async () => undefined })
  const session = openSession(till, { payload: { lines: basket, ticketId: 't1' }, catalog: client.state, extras: [] })
  splitEvenly(session, 3)
  const [first] = session.rows
  if (!first) throw new Error('no payment')
  // Cash above a share would be booked as change. With a transfer, the extra 15,000 counts towards
  // the bill.
  first.methodId = 'bank'
  setRowAmount(session, first, 40_000)
  await shares.takeShares(session, [first])
  // Three coffees cost 75,000, or 25,000 a share. The booked row leaves the session and its 40,000
  // becomes held. Of the remaining 35,000, the second guest still owes 25,000 and the last only
  // 10,000.
  expect([session.held, ...session.rows.map(({ amount }) => amount)]).toEqual([40_000, 25_000, 10_000])
})
