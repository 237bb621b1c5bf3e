import { ticketsWith } from '../catalogue/as-ordered.ts'
import { findById } from '../core/validate.ts'
import { billOf } from '../sale/held-parts.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from '../tickets/rows.ts'
import { wasOpen } from '../tickets/ticket-guards.ts'
import { firstId } from '../tickets/ticket-record.ts'
import { findEngagement } from '../value/orders.ts'

/**
 * What guests pay that any till can open: a ticket, with a table or only a name, or what a customer ordered ahead. Payments name
 * it by its id, whichever of them it is.
 */

/** What money remembers of the order that it was taken for. */
export interface PaidOrder {
  /** What people call it. */
  table?: string
  /** The lines that stood on it. */
  dishes?: readonly string[]
}

const dishesOf = (lines: readonly BasketLine[]): string[] => lines.flatMap(({ id }) => id ?? [])

export function paidOrder(state: State, id: string | undefined): PaidOrder {
  const ticket = findById(state.tickets, id)
  const table = ticket?.name ?? findEngagement(state, id)?.customerName
  return { ...(table && { table }), ...(ticket && { dishes: dishesOf(ticket.lines) }) }
}

/** The tickets that these guests owe by now: their own, or that which it joined, and what was divided off their dishes since. */
export function owedTickets(state: State, id: string, dishes?: readonly string[]): Ticket[] {
  const own = billOf(state, id)
  const isTheirs = (ticket: Ticket) =>
    dishesOf(ticket.lines).some((dish) => dishes?.includes(dish) || dishes?.includes(firstId(ticket, dish)))
  return ticketsWith(state, id).filter((ticket) => ticket === own || !dishes || isTheirs(ticket))
}

export const isOrderOpen = (state: State, id: string, dishes?: readonly string[]): boolean =>
  owedTickets(state, id, dishes).length > 0 || findById(state.engagements, id) !== undefined

/** It was paid or closed. One that its till has yet to send was never open here. */
export const isOrderClosed = (state: State, id: string, dishes?: readonly string[]): boolean =>
  !isOrderOpen(state, id, dishes) && (wasOpen(state, id) || findEngagement(state, id) !== null)
