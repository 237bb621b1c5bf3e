import { ticketsWith } from '../catalogue/as-ordered.ts'
import { findById } from '../core/validate.ts'
import { billOf } from '../receipts/held-parts.ts'
import type { State } from '../state/model.ts'
import { findEngagement } from '../value/orders.ts'
import type { Ticket } from './rows.ts'
import { wasOpen } from './ticket-guards.ts'

/**
 * What guests pay that any till can open: a ticket, with a table or only a name, or what a customer ordered ahead. Payments name
 * it by its id, whichever of them it is.
 */

/** What money remembers of the order that it was taken for. */
export interface PaidOrder {
  /** What people call it. */
  table?: string
  /** Tickets that had been divided off it by then: their guests pay apart. */
  apart?: readonly string[]
}

export function paidOrder(state: State, id: string | undefined): PaidOrder {
  const table = findById(state.tickets, id)?.name ?? findEngagement(state, id)?.customerName
  const own = billOf(state, id)
  const others = owedTickets(state, id).filter((ticket) => ticket !== own)
  return { ...(table && { table }), ...(own && others.length > 0 && { apart: others.map((ticket) => ticket.id) }) }
}

/** The tickets that these guests owe by now: their own, or that which it joined, and what was divided off it since. */
export const owedTickets = (state: State, id: string | undefined, apart: readonly string[] = []): Ticket[] =>
  ticketsWith(state, id).filter((ticket) => ticket === billOf(state, id) || !apart.includes(ticket.id))

const isOrderOpen = (state: State, id: string, apart?: readonly string[]): boolean =>
  owedTickets(state, id, apart).length > 0 || findById(state.engagements, id) !== undefined

/** It was paid or closed. One that its till has yet to send was never open here. */
export const isOrderClosed = (state: State, id: string, apart?: readonly string[]): boolean =>
  !isOrderOpen(state, id, apart) && (wasOpen(state, id) || findEngagement(state, id) !== null)
