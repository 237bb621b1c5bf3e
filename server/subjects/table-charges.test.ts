/*
 * Tests that a table isn't charged twice. The first three tests send payments through a till's
 * routes to a fake terminal, and move the clock by hand where waiting matters. The last one builds
 * a state from commands alone and asks `isSettledShare` directly. All amounts follow from two
 * coffees that make a bill of 50,000.
 */
import { expect, test } from 'vitest'
import { PAYMENT_PRESETS } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { coffeeSale, openTill } from '../testing.ts'
import { isSettledShare } from './table-charges.ts'

const TERMINAL = { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true } as const

async function openTable() {
  const testShop = await openTill({ paymentMethods: [...PAYMENT_PRESETS, TERMINAL] as State['paymentMethods'] })
  const { push, grant, till, owner } = testShop
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 2 }]
  await push(command('ticket.save', { id: 't1', lines }, { actor: 'ana', grant }))
  /** Starts a payment for the whole bill of 50,000 by default. */
  const charge = async (id: string, more: object) => {
    // `more` comes last, so a test can replace the amount or the ticket. With a `saleId` the
    // payment is for a whole sale, without one it is a share.
    const body = { staffId: 'ana', grant, methodId: 'terminal', amount: 50_000, ticketId: 't1', id, ...more }
    // Gives the error code of a refused payment, or the status 200 of an accepted one, so that a
    // test can compare one value.
    const [status, { code }] = await till('POST /api/payments/attempts', body)
    return code ?? status
  }
  const attemptState = async (id: string) => {
    const [, { attempt }] = await till(`GET /api/payments/attempts/${id}`)
    return (attempt as { state: string }).state
  }
  const payAsCustomer = (id: string) => owner(`POST /api/provider/transactions/${id}`, { deed: 'pay' })
  return { ...testShop, lines, charge, attemptState, payAsCustomer }
}

test('a ticket can’t be charged again while a till awaits its payment, or after the payment was confirmed', async () => {
  const { charge, attemptState, payAsCustomer, clock } = await openTable()
  expect(await charge('charge-1', { saleId: 's1' })).toBe(200)
  clock.now += 90_000
  expect(await attemptState('charge-1')).toBe('awaiting_customer')
  // The till last asked 90 seconds ago, and the payment still blocks the table. One minute later
  // it no longer does, and turns out to be cancelled.
  clock.now += 90_000
  expect(await charge('charge-2', { saleId: 's2' })).toBe('PAYMENT_TABLE_CHARGED')
  clock.now += 60_000
  expect(await charge('charge-2', { saleId: 's2' })).toBe(200)
  expect(await attemptState('charge-1')).toBe('cancelled')

  // The money has come, and its sale hasn't.
  await payAsCustomer('charge-2')
  // Even ten minutes don't free the table here, since a payment that was made keeps counting while
  // its sale is missing.
  clock.now += 600_000
  expect(await charge('charge-3', { saleId: 's3' })).toBe('PAYMENT_TABLE_CHARGED')
})

test('shares can be charged at several terminals at once, up to the amount due', async () => {
  const { charge } = await openTable()
  // Two shares make 50,000, which doesn't exceed what is due. The third would make 75,000 and is
  // refused.
  const shares = ['of-guest-1', 'of-guest-2', 'of-guest-3'].map((id) => charge(id, { amount: 25_000 }))
  expect(await Promise.all(shares)).toEqual([200, 200, 'PAYMENT_TABLE_CHARGED'])
})

test('a payment for a closed ticket is refused, but allowed for one that the server doesn’t know yet', async () => {
  const { charge, attemptState, push, grant, lines } = await openTable()
  await charge('charge-1', { saleId: 's1' })
  // Cash for the whole bill closes the ticket while the terminal still waits, which must cancel
  // the waiting payment.
  const payments = [{ methodId: 'cash', amount: 50_000 }]
  expect(await push(coffeeSale({ grant }, { ticketId: 't1', lines, payments }))).toEqual([200])
  expect(await attemptState('charge-1')).toBe('cancelled')
  expect(await charge('charge-2', { saleId: 's2' })).toBe('TICKET_CLOSED')
  expect(await charge('charge-3', { saleId: 's3', ticketId: 'of-a-till-offline' })).toBe(200)
})

test('a sale includes a share of a merged ticket only if its till knew of the merge', () => {
  const saved = (id: string) =>
    command('ticket.save', { id, lines: [{ id: `l-${id}`, itemId: 'coffee', quantity: 1 }] })
  const joined = command('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' })
  // This share still names t2 although t2 was merged into t1 before, as a till would send it that
  // hasn't heard of the merge.
  const share = command('ticket.pay', { id: 'p2', ticketId: 't2', methodId: 'cash', amount: 10_000 })
  const state = run(shop(), saved('t1'), saved('t2'), joined, share)
  // Both sales are for t1 and differ only in the merged tickets that their till knew.
  const isCounted = (known: string[]) =>
    isSettledShare(state, 'p2', command('sale.complete', { ticketId: 't1', changedFrom: { lines: [], joined: known } }))
  expect([isCounted(['t2']), isCounted([])]).toEqual([true, false])
})
