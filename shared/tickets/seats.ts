import { sum } from '../core/money.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'

/** Where the guests of an order sit, and how many they are. A table is taken by the open orders that name it. */

type Seated = Pick<Ticket, 'ext'>

const MAX_COVERS = 99

export function seatOf(ticket: Seated): PlainObject | null {
  const seat = (ticket.ext as PlainObject | null | undefined)?.restaurant
  return isPlainObject(seat) ? seat : null
}

export function tableOf(ticket: Seated): string | null {
  const id = seatOf(ticket)?.tableId
  return typeof id === 'string' && id ? id : null
}

export const coversOf = (ticket: Seated): number => Number(seatOf(ticket)?.covers) || 0

export function seat(ticket: Seated, change: { tableId?: string; covers?: number }): void {
  const restaurant = { ...seatOf(ticket), ...change }
  ticket.ext = { ...ticket.ext, restaurant }
}

/** A bill that was split off counts no guests: all of that table stay counted on the first bill. */
export function countNoGuests(ticket: Seated): void {
  if (coversOf(ticket)) seat(ticket, { covers: 0 })
}

/** Guests who join others sit with them; whoever had no table yet sits down at theirs. */
export function joinGuests({ restaurantTables }: State, whole: Ticket, tickets: readonly Ticket[]): void {
  const covers = Math.min(MAX_COVERS, sum(tickets, coversOf))
  const host = tableOf(whole) ? null : tickets.find(tableOf)
  const tableId = tableOf(host ?? whole) ?? ''
  if (host) whole.name = findById(restaurantTables, tableId)?.name ?? host.name ?? ''
  if (host || covers) seat(whole, { tableId, covers })
}
