/*
 * Runs commands on a small shop and checks which events `eventsFor` finds between the states
 * before and after the last one. One test looks closely at the payloads of a paid ticket, and a
 * table of cases covers the event types by name. Names are compared as complete lists, so a
 * missing, extra or misplaced event fails.
 */
import { expect, test } from 'vitest'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { upsert } from '../testing/entities.ts'
import { command, item, NOON, run, shop } from '../testing/shop.ts'
import { eventsFor } from './events.ts'

const stocked = { trackStock: true, stockByStore: { main: 10 } }
/**
 * The latte has no stock of its own. Selling one uses 0.1 of the beans, so its sale must show up
 * as a change of the beans.
 */
const start = shop({
  items: [
    item('beans', 0, stocked),
    item('latte', 30_000, { components: [{ itemId: 'beans', quantity: 0.1 }] }),
    item('mug', 80_000, stocked),
  ],
  customers: [
    { id: 'budi', name: 'Budi' },
    { id: 'ana', name: 'Ana' },
  ],
})
/**
 * Two separate latte lines use the same beans, which tests that their movements become one event.
 */
const lines = [
  { itemId: 'latte', quantity: 1 },
  { itemId: 'latte', quantity: 2, note: 'hot' },
  { itemId: 'mug', quantity: 1 },
]

/** Events of the last command. */
function lastEvents(state: State, ...records: Command[]) {
  // `records` is a rest parameter and thus a new array, so `pop` doesn't change the arrays of the
  // test table.
  const last = records.pop() as Command
  const before = run(state, ...records)
  return eventsFor(before, run(before, last), last)
}
const names = (events: ReturnType<typeof eventsFor>) => events.map((event) => `${event.type} ${event.resourceId}`)

const ticket = command('ticket.save', { id: 't1', name: 'Table 1', lines })
/**
 * The amount is the exact total: 3 × 30,000 + 80,000.
 */
const sale = command('sale.complete', {
  id: 's1',
  ticketId: 't1',
  customerId: 'budi',
  lines,
  payments: [{ methodId: 'cash', amount: 170_000 }],
})

test('paying a ticket creates events for the receipt, the stock, the ticket and the customer', () => {
  const events = lastEvents(start, ticket, sale)
  expect(names(events)).toEqual([
    'sale.completed s1',
    'stock.changed beans',
    'stock.changed mug',
    'ticket.closed t1',
    'customer.updated budi',
  ])
  expect(events[0]).toMatchObject({ storeId: 'main', occurredAt: NOON, payload: { id: 's1', total: 170_000 } })
  // The quantity is the sum of both latte lines, 0.1 + 0.2 taken from 10. `after` is the stock
  // after the last movement.
  expect(events[1]?.payload).toEqual({
    itemId: 'beans',
    variantId: null,
    storeId: 'main',
    quantity: -0.3,
    after: 9.7,
    updatedAt: NOON,
  })
  // Paying removes the ticket from the state. The event names the command that did so, and the
  // receipt, because the sale refers to this ticket.
  expect(events[3]?.payload).toMatchObject({ closedBy: 'sale.complete', saleId: 's1' })
})

/**
 * The lines were sold without ids, and the refund finds them by their numbers from 1.
 */
const allLines = lines.map((line, index) => ({ lineId: index + 1, quantity: line.quantity }))
const refund = (data: object) => command('sale.refund', { id: 'r1', saleId: 's1', reason: 'Wrong', ...data })
/**
 * Pays only part of the ticket, which therefore stays open: `ticket.paid` is expected, but no
 * `ticket.closed`.
 */
const pay = command('ticket.pay', { id: 'p1', ticketId: 't1', methodId: 'cash', amount: 20_000 })
const refundPayment = command('ticket.refundPayment', { paymentId: 'p1', reason: 'Changed their mind' })
const open = command('shift.open', { id: 'one', startingCash: 0 })

// Only the last record of a row is tested. Those before it prepare the state, and their events
// don't appear in the list.
test.each<[name: string, records: Command[], events: string[]]>([
  ['ticket.opened for a new ticket', [ticket], ['ticket.opened t1']],
  ['ticket.paid for a share', [ticket, pay], ['ticket.paid t1']],
  ['ticket.paymentRefunded for a refunded share', [ticket, pay, refundPayment], ['ticket.paymentRefunded t1']],
  [
    'sale.refunded for a partial refund',
    [ticket, sale, refund({ lines: allLines.slice(2) })],
    ['sale.refunded r1', 'stock.changed mug', 'customer.updated budi'],
  ],
  [
    'sale.voided for a void',
    [ticket, sale, refund({ lines: allLines, void: true })],
    ['sale.voided r1', 'stock.changed beans', 'stock.changed mug', 'customer.updated budi'],
  ],
  ['item.updated for a new item', [upsert('items', { id: 'tea', name: 'Tea', price: 1 })], ['item.updated tea']],
  [
    'item.deleted for a deleted item',
    [command('entity.delete', { id: 'latte' }, { entity: 'items' })],
    ['item.deleted latte'],
  ],
  [
    'customer.deleted for a deleted customer',
    [command('entity.delete', { id: 'ana' }, { entity: 'customers' })],
    ['customer.deleted ana'],
  ],
  ['nothing for a new tax', [upsert('taxes', { id: 'vat', name: 'VAT', rate: 11 })], []],
  ['nothing for a changed setting', [command('settings.update', { businessName: 'Warung' })], []],
  [
    'stock.changed for a stock adjustment',
    [command('stock.adjust', { itemId: 'mug', quantity: 2, reason: 'Count' })],
    ['stock.changed mug'],
  ],
  ['shift.opened for an opened shift', [open], ['shift.opened one']],
  [
    'shift.closed for a closed shift',
    [open, command('shift.close', { id: 'one', actualCash: 0 })],
    ['shift.closed one'],
  ],
])('eventsFor returns %s', (_name, records, events) => {
  expect(names(lastEvents(start, ...records))).toEqual(events)
})
