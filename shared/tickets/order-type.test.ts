/*
 * These tests run ticket commands against an in-memory shop and check which order type, table and
 * name the tickets end up with. A command that opens a ticket without an order type gets one from
 * its dining option, unless an order type changed after the command's time.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, run, shop } from '../testing/shop.ts'

const seated = { updatedAt: '2026-03-01T00:00:00.000Z', kind: 'dine_in', serviceChargeRate: 10 }
/**
 * Only `bar` can win by default: `closed` is inactive, `terrace` belongs to another store, and
 * `table` sorts after `bar`.
 */
const orderTypes = [
  { ...seated, id: 'closed', active: false },
  { ...seated, id: 'terrace', storeIds: ['beach'] },
  { ...seated, id: 'table', sortOrder: 2 },
  { ...seated, id: 'bar', sortOrder: 1 },
] as unknown as NonNullable<State['orderTypes']>
const lines = [{ itemId: 'coffee', quantity: 1 }]
const open = (type: string, data: object = {}, more: object = {}) =>
  command(type, { id: 'a', diningOption: 'dine_in', lines, ...data }, more)

test.each([
  ['with only a dining option', open('ticket.save'), 'bar'],
  ['opened by adding lines', open('ticket.lines.add'), 'bar'],
  ['with an order type', open('ticket.save', { orderTypeId: 'table' }), 'table'],
  ['with a dining option that no order type has', open('ticket.save', { diningOption: 'delivery' }), undefined],
  ['from before the order types existed', open('ticket.save', {}, { at: '2026-02-28T00:00:00.000Z' }), undefined],
])('a new ticket %s gets the order type $2', (_name, opening, type) => {
  expect(run(shop({ orderTypes }), opening).tickets[0]?.orderTypeId).toBe(type)
})

test('a ticket from before the shop had order types stays without one, also after a merge', () => {
  const old = run(shop(), open('ticket.save', { name: 'Old' }))
  const dineIn = [{ ...seated, id: 'dine_in', key: 'dine_in' }] as unknown as typeof orderTypes
  // Ticket `a` is already open, so adding a line leaves its type unset, while the new ticket `b`
  // gets `dine_in`.
  const more = run({ ...old, orderTypes: dineIn }, open('ticket.lines.add'), open('ticket.save', { id: 'b' }))
  expect(more.tickets.map(({ orderTypeId }) => orderTypeId)).toEqual([undefined, 'dine_in'])
  // The merge isn't a mismatch: without a type, `a` counts as the one its dining option names,
  // which is also `b`'s. Three lines remain: two of `a` and one of `b`.
  const [joined, ...others] = run(more, command('ticket.merge', { ids: ['a', 'b'], targetId: 'a' })).tickets
  expect([joined?.orderTypeId, joined?.lines.length, others]).toEqual([undefined, 3, []])
})

test('a ticket with a payment gets the table and name of the ticket that is merged into it', () => {
  const restaurant = { tableId: 't2', covers: 3 }
  const state = run(
    shop(),
    open('ticket.save', { name: 'Bar 1' }),
    open('ticket.save', { id: 'b', name: 'Table 2', ext: { restaurant } }),
    command('ticket.pay', { ticketId: 'a', methodId: 'cash', amount: 5_000 }),
    command('ticket.merge', { ids: ['a', 'b'], targetId: 'a' }),
  )
  expect(state.tickets).toMatchObject([{ id: 'a', name: 'Table 2', ext: { restaurant } }])
})
