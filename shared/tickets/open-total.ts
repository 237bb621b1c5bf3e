import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { pricedTicket, ticketTotal } from './ticket-record.ts'

/** What an open ticket costs now, by its own terms and never by those of a basket on screen; 0 when it has no price. */
export function openTotal(state: State, ticket: Ticket, storeId: string, at: string): number {
  if (!ticket.lines.length) return 0
  try {
    return ticketTotal(state, { ...pricedTicket(ticket), storeId: ticket.storeId || storeId }, at)
  } catch {
    return 0
  }
}
