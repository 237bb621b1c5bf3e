import { ticketsWithDishesOf } from '../catalogue/past-orders.ts'
import { findById } from '../core/validate.ts'
import { findOpenTicket } from '../receipts/held-parts.ts'
import type { State } from '../state/model.ts'
import { findEngagement } from '../value/orders.ts'
import { nameOfTable } from './paid-anyway.ts'
import type { Ticket } from './rows.ts'
import { wasOpen } from './ticket-guards.ts'

/** A payment's `ticketId` names an open ticket or a customer's order for another day. */

/** Details of its order that a payment records. */
export interface PaidOrder {
  /** Name of the ticket, or of the customer who ordered. */
  table?: string
  /** Tickets that had been split off by then: their guests pay apart. */
  apart?: readonly string[]
}

export function paidOrder(state: State, id = '', at: string): PaidOrder {
  const table = nameOfTable(state, id, at) ?? findEngagement(state, id)?.customerName
  const ownTicket = findOpenTicket(state, id)
  const others = owedTickets(state, id).filter((ticket) => ticket !== ownTicket)
  return {
    ...(table && { table }),
    ...(ownTicket && others.length > 0 && { apart: others.map((ticket) => ticket.id) }),
  }
}

/**
 * The ticket, or the one that it joined, and those that were split off from it, except those in `apart`, whose guests
 * pay apart.
 */
export const owedTickets = (state: State, id: string | undefined, apart: readonly string[] = []): Ticket[] =>
  ticketsWithDishesOf(state, id).filter((ticket) => ticket === findOpenTicket(state, id) || !apart.includes(ticket.id))

const isOrderOpen = (state: State, id: string, apart?: readonly string[]): boolean =>
  owedTickets(state, id, apart).length > 0 || findById(state.engagements, id) !== undefined

/** False for an order that was never open here, since its till has yet to send it. */
export const isOrderClosed = (state: State, id: string, apart?: readonly string[]): boolean =>
  !isOrderOpen(state, id, apart) && (wasOpen(state, id) || findEngagement(state, id) !== null)
