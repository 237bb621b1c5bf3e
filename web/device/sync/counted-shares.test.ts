/*
 * Runs one cash sale twice, on the state its till knew and on the state after others' commands,
 * and checks how the difference is dealt with. The first two tests go through `listed`, which
 * records the cash at the till, lets the sale be judged and returns the refusals. The last test
 * covers the step before that, where a slip already booked as a share is taken out of the waiting
 * sale.
 */
import { expect, test } from 'vitest'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import type { Envelope } from '../envelope.ts'
import { withCashOff, withCashTaken, withSlipsOnce } from './counted-shares.ts'

const lines = [{ id: 'l1', itemId: 'coffee', quantity: 1 }]
const open = run(shop(), command('ticket.save', { id: 't1', name: 'Table 1', lines }))
const share = command('ticket.pay', { id: 'p1', ticketId: 't1', methodId: 'qris', amount: 10_000 })
const payments = [{ methodId: 'cash', amount: 30_000 }]
const sale = command('sale.complete', { id: 's1', ticketId: 't1', lines, payments })

/** What is listed once the server has judged a sale that was made on `here`, with what others did before it. */
function listed(here: State, ...others: ClientCommand[]) {
  const sold = { state: run(here, sale), outbox: [sale], deviceId: 'till-1' } as unknown as Envelope
  const state = run(here, ...others, sale)
  // The till hears of the others before its sale is judged.
  const heard = { ...withCashTaken(sold, here, sale), state }
  // The sale is still in the outbox, so its cash can't be compared yet. Emptying the outbox below
  // is what makes it count as judged.
  expect(withCashOff(heard, NOON).rejected).toBeUndefined()
  const judged = withCashOff({ ...heard, outbox: [] }, NOON)
  // The first pass used up `cashTaken`, so another returns the very same envelope and lists
  // nothing twice.
  expect(withCashOff(judged, NOON)).toBe(judged)
  return judged.rejected
}

test('what guests paid here for a share that others had taken is listed to go back', () => {
  expect(listed(open, share)).toMatchObject([{ code: 'OVERPAYMENT', table: 'Table 1', part: { cash: 10_000 } }])
})

test('what a share had paid that went back elsewhere is missing in the drawer', () => {
  const back = command('ticket.refundPayment', { paymentId: 'p1', methodId: 'cash', reason: 'Entry error' })
  // The till took the bill less 10,000, but the server books the whole bill in cash because the
  // share is gone. Adding the lost share back makes the surplus 0, so no OVERPAYMENT joins this
  // entry.
  expect(listed(run(open, share), back)).toMatchObject([
    { code: 'PAYMENT_ALREADY_REFUNDED', table: 'Table 1', part: { cash: -10_000 } },
  ])
})

test('a card’s slip that another till has taken as a share meanwhile pays once', () => {
  const slip = { methodId: 'edc-bca', amount: 10_000, reference: '374422' }
  const there = run(open, command('ticket.pay', { ticketId: 't1', ...slip }, { deviceId: 'till-2' }))
  const outbox = [{ ...sale, data: { ...sale.data, payments: [slip, ...payments] } }]
  const waiting = { deviceId: 'till-1', outbox } as unknown as Envelope
  expect(withSlipsOnce(waiting, there).outbox).toEqual([sale])
  expect(withSlipsOnce(waiting, open).outbox).toEqual(outbox)
})
