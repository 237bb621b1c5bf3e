import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, run, shop } from '../testing/shop.ts'

const seated = { updatedAt: '2026-03-01T00:00:00.000Z', kind: 'dine_in', serviceChargeRate: 10 }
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
  ['told only how it is eaten', open('ticket.save'), 'bar'],
  ['of two waiters', open('ticket.lines.add'), 'bar'],
  ['that names its type', open('ticket.save', { orderTypeId: 'table' }), 'table'],
  ['for which nothing is offered', open('ticket.save', { diningOption: 'delivery' }), undefined],
  ['of a till that had not heard of the types', open('ticket.save', {}, { at: '2026-02-28T00:00:00.000Z' }), undefined],
])('an order %s is sold as %s', (_name, opening, type) => {
  expect(run(shop({ orderTypes }), opening).tickets[0]?.orderTypeId).toBe(type)
})

test('guests of before the shop had types keep their price, and others may join them', () => {
  const old = run(shop(), open('ticket.save', { name: 'Old' }))
  const dineIn = [{ ...seated, id: 'dine_in', key: 'dine_in' }] as unknown as typeof orderTypes
  const more = run({ ...old, orderTypes: dineIn }, open('ticket.lines.add'), open('ticket.save', { id: 'b' }))
  expect(more.tickets.map(({ orderTypeId }) => orderTypeId)).toEqual([undefined, 'dine_in'])
  const [joined, ...others] = run(more, command('ticket.merge', { ids: ['a', 'b'], targetId: 'a' })).tickets
  expect([joined?.orderTypeId, joined?.lines.length, others]).toEqual([undefined, 3, []])
})

test('whoever paid at the bar takes the table of the guests who join them', () => {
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
