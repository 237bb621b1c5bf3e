/*
 * Checks which prices an open ticket is charged when a happy hour starts or ends between ordering
 * and paying. A beer costs 45,000, or 30,000 until 20:00, so each expected total shows which price
 * was used. Printed bills and paid shares hold earlier prices for 25 minutes, which is the age
 * that a sale accepts less five minutes to pay.
 */
import { expect, test } from 'vitest'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { openTotal } from './open-total.ts'

/**
 * Times are written in the shop's local time, and `at` turns them into UTC: 20:00 becomes 12:00.
 */
const on = (time: string) => `2026-03-02T${time}:00+08:00`
const at = (time: string) => ({ at: new Date(on(time)).toISOString() })

const happyHour = { id: 'hh', name: 'Happy hour', type: 'price', value: 30_000, itemIds: ['beer'], endTime: '20:00' }
const bar = run(shop({ items: [item('beer', 45_000)] }), command('entity.upsert', happyHour, { entity: 'promotions' }))
const totals = (state: State, time: string) =>
  state.tickets.map((ticket) => openTotal(state, ticket, 'main', at(time).at))

/**
 * `more` goes on the line, not on the ticket.
 */
const beers = (quantity: number, more = {}) => {
  return { id: 't1', name: 'Agus', lines: [{ id: 'l1', itemId: 'beer', quantity, ...more }] }
}
const billed = run(
  bar,
  command('ticket.save', beers(2), at('18:30')),
  command('ticket.bill', { ticketId: 't1', revision: 1, total: 60_000 }, at('19:55')),
)

test('a printed bill keeps its happy hour prices for 25 minutes, unless dishes are added', () => {
  // Reads every outcome at 20:04, when a beer costs 45,000 again and the bill of 19:55 is nine
  // minutes old.
  const since = (...commands: Command[]) => totals(run(billed, ...commands), '20:04')
  const saved = (order: object) => command('ticket.save', { ...order, expectedRevision: 1 }, at('20:01'))
  const released = command('ticket.unbill', { ticketId: 't1' }, at('20:01'))
  const half = { id: 't1', newId: 't2', expectedRevision: 1, lines: [{ lineId: 'l1', quantity: 1 }] }
  const joined = command('ticket.merge', { ids: ['t1', 't3'], targetId: 't1' }, at('20:02'))
  const friends = command('ticket.save', { ...beers(2), id: 't3' }, at('19:50'))
  const theirs = command('ticket.bill', { ticketId: 't3', revision: 1, total: 60_000 }, at('19:50'))

  expect(since()).toEqual([60_000])
  expect([totals(billed, '20:19'), totals(billed, '20:21')]).toEqual([[60_000], [90_000]])
  expect(since(saved(beers(2, { note: 'cold' })))).toEqual([60_000])
  // One beer costs 30,000 at the bill's time, which is within the billed 60,000 and below today's
  // 45,000.
  expect(since(saved(beers(1)))).toEqual([30_000])
  const divided = [released, command('ticket.split', half, at('20:02'))]
  expect(since(...divided)).toEqual([30_000, 30_000])
  // The new half is covered by the original's bill only until it is changed. Saved with two beers,
  // it costs 90,000, while the first half keeps 30,000.
  expect(since(...divided, command('ticket.save', { ...beers(2), id: 't2' }, at('20:03')))).toEqual([30_000, 90_000])
  // Both bills are released first, since billed tickets can't be merged. Together they cover
  // 60,000 + 60,000, which is four beers at the lower price.
  expect(since(friends, theirs, released, command('ticket.unbill', { ticketId: 't3' }), joined)).toEqual([120_000])
  // Three beers would cost 90,000 at the bill's time, more than the 60,000 on it, so current
  // prices apply to all three.
  expect(since(saved(beers(3)))).toEqual([135_000])
})

test('a bill printed again after the happy hour keeps its prices until 25 minutes after the happy hour', () => {
  const copied = run(billed, command('ticket.bill', { ticketId: 't1', revision: 1, total: 60_000 }, at('20:15')))
  // The first print is too old by now, so the time 25 minutes ago stands for it: 19:59 at 20:24,
  // still in the happy hour, but 20:00 at 20:25.
  expect([totals(copied, '20:24'), totals(copied, '20:25')]).toEqual([[60_000], [90_000]])
})

test('a ticket with a share paid in the happy hour keeps its prices for 25 minutes, unless dishes are added', () => {
  const share = command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 30_000 }, at('19:50'))
  const shared = run(bar, command('ticket.save', beers(2), at('18:30')), share)
  expect([totals(shared, '20:05'), totals(shared, '20:21')]).toEqual([[60_000], [90_000]])
  // A change after the share ends its hold on the prices, because only shares since the last
  // change count.
  const more = command('ticket.save', { ...beers(3), expectedRevision: 1 }, at('20:01'))
  expect(totals(run(shared, more), '20:05')).toEqual([135_000])
})

test('a ticket that was paid in full in shares keeps its total if it is closed hours later', () => {
  const share = (time: string) => command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 30_000 }, at(time))
  const saved = command('ticket.save', beers(2), at('18:30'))
  const paid = run(bar, saved, share('19:50'), share('20:05'))
  // At the last share, 20:05, the first one still set the price. The total of 60,000 is then
  // covered by 2 × 30,000, so the hour of closing no longer matters.
  expect(totals(paid, '23:00')).toEqual([60_000])
  const { lines } = beers(2)
  const close = (more: object) =>
    command('sale.complete', { lines, ticketId: 't1', payments: [], pricedAt: at('19:50').at, ...more }, at('23:00'))
  const closed = run(paid, close({}))
  expect(closed.tickets).toEqual([])
  // After this refusal, tills adapt the sale and send it again.
  expect(refusal(() => run(closed, close({ expectedPaid: 60_000 })))).toContain('TICKET_REVISION_CONFLICT')
  const rest = close({ payments: [{ methodId: 'cash', amount: 30_000 }] })
  // With only one share paid, the ticket isn't settled, and a price time of over three hours ago
  // is refused.
  expect(refusal(() => run(bar, saved, share('19:50'), rest))).toContain('PRICED_AT_OUT_OF_RANGE')
})

test('a bill printed before the happy hour keeps its higher prices unless it is released', () => {
  const early = run(
    run(bar, command('entity.upsert', { id: 'hh', startTime: '17:00' }, { entity: 'promotions' })),
    command('ticket.save', beers(2), at('16:30')),
    command('ticket.bill', { ticketId: 't1', revision: 1, total: 90_000 }, at('16:55')),
  )
  // Two beers would cost 60,000 by now, but the bill is still held and its total matches the
  // ticket.
  expect(totals(early, '17:05')).toEqual([90_000])
  const half = () => command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount: 45_000 }, at('17:05'))
  // Two shares of 45,000 fit only the billed 90,000. At the happy hour's 60,000 the second would
  // be too much.
  expect(run(early, half(), half()).ticketPayments).toHaveLength(2)
  // A third-party server would refuse the second one after its guest has left.
  expect(refusal(() => run({ ...early, thirdParty: true }, half(), half()))).toContain('TICKET_OVERPAID')
  expect(totals(run(early, command('ticket.unbill', { ticketId: 't1' })), '17:05')).toEqual([60_000])
})
