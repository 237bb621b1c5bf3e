import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { ticketsByKey } from '../../shared/tickets/places.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'

/** The names that a shop gives its tickets, and who sits there. */

export const ticketNames = (state: State, storeId: string): readonly string[] =>
  findById(state.stores, storeId)?.ticketNames ?? []

/** The open tickets of a store by the name they bear, but for the one on screen. */
export function occupiedTickets(state: State, storeId: string, exceptId: string | null): Map<string, Ticket[]> {
  return ticketsByKey(
    state.tickets.filter((ticket) => (ticket.storeId || storeId) === storeId && ticket.id !== exceptId),
  )
}
