import { sum } from '../core/money.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'

/** The table and the number of guests of a ticket. A table is occupied while an open ticket names it. */

type Seated = Pick<Ticket, 'ext'>

const MAX_COVERS = 99

export function seatOf(ticket: Seated): PlainObject | null {
  const seat = (ticket.ext as PlainObject | null | undefined)?.restaurant
  return isPlainObject(seat) ? seat : null
}

/** Id of the ticket's table. */
export function tableOf(ticket: Seated): string | null {
  const id = seatOf(ticket)?.tableId
  return typeof id === 'string' && id ? id : null
}

export const coversOf = (ticket: Seated): number => Number(seatOf(ticket)?.covers) || 0

export function setSeat(ticket: Seated, change: { tableId?: string; covers?: number }): void {
  const restaurant = { ...seatOf(ticket), ...change }
  ticket.ext = { ...ticket.ext, restaurant }
}

/** Sets the number of guests to 0. After a split, all guests stay counted on the original ticket. */
export function clearCovers(ticket: Seated): void {
  if (coversOf(ticket)) setSeat(ticket, { covers: 0 })
}

/** Adds up the guests. The target keeps its table, or takes the first that another ticket has, and its name. */
export function joinGuests({ restaurantTables }: State, target: Ticket, tickets: readonly Ticket[]): void {
  const covers = Math.min(MAX_COVERS, sum(tickets, coversOf))
  const seatedTicket = tableOf(target) ? null : tickets.find(tableOf)
  const tableId = tableOf(seatedTicket ?? target) ?? ''
  if (seatedTicket) target.name = findById(restaurantTables, tableId)?.name ?? seatedTicket.name ?? ''
  if (seatedTicket || covers) setSeat(target, { tableId, covers })
}
