import { ticketsWith } from '../catalogue/as-ordered.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { wasOpen } from '../tickets/ticket-guards.ts'
import { findEngagement } from '../value/orders.ts'

/**
 * What guests pay that any till can open: a ticket, with a table or only a name, or what a customer ordered ahead. Payments name
 * it by its id, whichever of them it is.
 */

export const isOrderOpen = (state: State, id: string): boolean =>
  ticketsWith(state, id).length > 0 || findById(state.engagements, id) !== undefined

/** It was paid or closed. One that its till has yet to send was never open here. */
export const isOrderClosed = (state: State, id: string): boolean =>
  !isOrderOpen(state, id) && (wasOpen(state, id) || findEngagement(state, id) !== null)

/** What people call it. */
export const orderName = (state: State, id: string | undefined): string | undefined =>
  findById(state.tickets, id)?.name ?? findEngagement(state, id)?.customerName
