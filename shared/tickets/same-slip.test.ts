/*
 * Replays commands of two tills on one shop state and checks how a card slip entered twice is
 * recognised. The first test merges two tickets, lets a till sell the merged one, and then asks
 * about a new payment on the ticket that remains. The others book shares directly on one open
 * ticket and look at what similarSlip picks. The payments differ only in number, amount or till.
 */
import { expect, test } from 'vitest'
import { PAYMENT_PRESETS } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { command, run, shop } from '../testing/shop.ts'
import { isPaidAtOtherTill, isSlipAtOtherTill, similarSlip } from './same-slip.ts'

/**
 * The reference needs six digits that aren't all equal, or isSlipNumber rejects it and no slip
 * counts as the same.
 */
const slip = { methodId: 'edc-bca', amount: 25_000, reference: '481516' }
const coffee = { itemId: 'coffee', quantity: 1 }

// The last column holds the results of isSlipAtOtherTill, which ignores the amount, and
// isPaidAtOtherTill, which compares it: 20,000 against the booked 25,000 gives true, false.
test.each([
  ['with the same slip number and amount as one at another till is already paid', {}, 'till-1', [true, true]],
  [
    'with the same slip number as one at another till, but another amount, isn’t paid yet',
    { amount: 20_000 },
    'till-1',
    [true, false],
  ],
  ['with a word instead of a slip number isn’t found at another till', { reference: 'BCA' }, 'till-1', [false, false]],
  ['with the same slip number as one at the same till is a new payment', {}, 'till-2', [false, false]],
])('a card payment %s', (_name, share, deviceId, known) => {
  const start = run(
    shop({ paymentMethods: PAYMENT_PRESETS as State['paymentMethods'] }),
    command('ticket.save', { id: 't1', lines: [{ ...coffee, id: 'a' }] }),
    command('ticket.save', { id: 't2', lines: [{ ...coffee, id: 'b' }] }),
  )
  // Read before the merge, since the sale must carry the version that its till last saw.
  const { version } = start.tickets[1] as { version?: string }
  const seen = { ticketId: 't2', lines: [{ ...coffee, id: 'b' }], expectedVersion: version }
  // That till has not heard that its table joined another.
  const sale = { ...seen, id: 's', changedFrom: { lines: seen.lines }, payments: [slip] }
  const joined = command('ticket.merge', { ids: ['t1', 't2'], targetId: 't1' })
  const state = run(start, joined, command('sale.complete', sale, { deviceId: 'till-2' }))
  // Names t1, though the sale was for t2: the receipt must be found through the merge.
  const again = command('ticket.pay', { ...slip, ...share, ticketId: 't1' }, { deviceId })
  expect([isSlipAtOtherTill(state, again), isPaidAtOtherTill(state, again)]).toEqual(known)
})

test('similarSlip prefers the payment with the same slip number, and returns its booked amount', () => {
  const share = (reference: string, amount: number) =>
    command('ticket.pay', { ...slip, ticketId: 't1', reference, amount }, { deviceId: 'till-2' })
  const order = command('ticket.save', { id: 't1', lines: [{ ...coffee, id: 'a' }] })
  const start = shop({ paymentMethods: PAYMENT_PRESETS as State['paymentMethods'] })
  const state = run(start, order, share('BCA', 8_000), share('481516', 4_000))
  const booked = { methodId: 'edc-bca', amount: 4_000 }
  // An equal number wins over the first pair, so 4,000 is returned, neither the 8,000 share nor
  // the 25,000 now entered.
  expect(similarSlip(state, command('ticket.pay', { ...slip, ticketId: 't1' }))).toMatchObject({
    there: '481516',
    booked,
  })
})

test('similarSlip also returns a payment that was refunded at another till', () => {
  const pay = command('ticket.pay', { ...slip, id: 'p', ticketId: 't1' }, { deviceId: 'till-2' })
  const back = command('ticket.refundPayment', { paymentId: 'p', reason: 'Changed their mind' }, { deviceId: 'till-2' })
  const start = shop({ paymentMethods: PAYMENT_PRESETS as State['paymentMethods'] })
  const state = run(start, command('ticket.save', { id: 't1', lines: [{ ...coffee, id: 'a' }] }), pay, back)
  // No number matches here, so similarSlip falls back to the first payment by the same method.
  const again = { ...slip, ticketId: 't1', reference: 'BCA' }
  expect(similarSlip(state, command('ticket.pay', again))).toMatchObject({ there: '481516' })
  // Refunded payments of the command's own till are left out.
  expect(similarSlip(state, command('ticket.pay', again, { deviceId: 'till-2' }))).toBeNull()
})
