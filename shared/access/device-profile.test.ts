/*
 * Checks the device limits against small hand-made states: who may send a command, how an unknown
 * profile is treated, and what a limited device receives. The table test puts each command to all
 * the profiles in turn, while the later tests call the page check and the projection directly.
 * They share one state with a single ticket T for the customer guest, and the last test extends it
 * with more lists. The import without names is there only for what loading that module does.
 */
import '../engine/commands.ts'
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { DEVICE_PROFILES, profileDecision, profilePageAllowed, profileProjection } from './device-profile.ts'

const TYPED = { lines: [{ itemId: 'coffee', quantity: 1, price: 5 }] }
const state = { tickets: [{ id: 'T', customerId: 'guest', lines: [{ itemId: 'coffee', quantity: 1 }] }] }

test.each([
  ['sale.complete', {}, 'till'],
  ['ticket.save', TYPED, 'till waiter'],
  ['ticket.delete', { id: 'T' }, 'till waiter'],
  ['ticket.bill', {}, 'till waiter'],
  ['kitchen.status', {}, 'till waiter kitchen'],
  ['staff.clock.in', {}, 'till waiter kitchen'],
  ['task.complete', {}, 'till'],
  ['production.reprint', {}, 'till'],
])('%s is accepted only from these devices: $2', (type, data, expected) => {
  // The filter keeps the order of DEVICE_PROFILES, so an expected text must list its names in that
  // order: "till waiter" can match, "waiter till" cannot.
  const allowed = DEVICE_PROFILES.filter((profile) => profileDecision(profile, { type, data, state }).ok)
  expect(allowed.join(' ')).toBe(expected)
})

test('an unknown device profile has the rights of a till', () => {
  expect(profileDecision('tablet', { type: 'sale.complete' }).ok).toBe(true)
  expect(profilePageAllowed(undefined, 'settings')).toBe(true)
  expect(profilePageAllowed('kitchen', 'settings')).toBe(false)
  // The check is for identity: a till gets the very same object back, not an equal copy.
  expect(profileProjection(state as State, 'tablet')).toBe(state)
})

test('a waiter device receives open tickets and shifts, but no past sales', () => {
  const slip = (id: string, ticketId: string, status: string) => ({ id, ticketId, status })
  const fullState = {
    ...state,
    items: [{ id: 'coffee' }],
    customers: ['guest', 'platform', 'sought', 'stranger'].map((id) => ({ id })),
    orderTypes: [{ id: 'delivery', settlementCustomerId: 'platform' }],
    sales: [{ id: 's' }],
    shifts: [
      { id: '1', status: 'open', staffId: 'ana', startingCash: 500 },
      { id: '2', status: 'closed' },
    ],
    kitchenOrders: [slip('a', 'paid', 'preparing'), slip('b', 'paid', 'served'), slip('c', 'T', 'served')],
    history: { from: '2026-01-01', days: 60, totalSales: 9 },
  } as unknown as State
  // Ticket T brings in guest, the order type brings in platform and the search brings in sought;
  // nothing refers to stranger, who is left out.
  const projection = profileProjection(fullState, 'waiter', ['sought'])
  expect(projection).toMatchObject({ items: fullState.items, tickets: fullState.tickets, sales: [] })
  expect(projection.customers.map(({ id }) => id)).toEqual(['guest', 'platform', 'sought'])
  expect(profileProjection(fullState, 'kitchen').customers).toEqual([])
  expect(projection.shifts).toEqual([{ id: '1', status: 'open', staffId: 'ana' }])
  // Slip a stays because it is still preparing, and c because ticket T is open although the slip
  // is served. Slip b has neither reason.
  expect(projection.kitchenOrders.map((row) => row.id)).toEqual(['a', 'c'])
  expect(projection.history).toMatchObject({
    from: '2026-01-01',
    days: 60,
    partial: true,
    totalSales: 0,
    profile: 'waiter',
  })
  // The input has no bills, and the projection must not add an empty list for them.
  expect(projection).not.toHaveProperty('bills')
})
