import type { State } from '../../shared/state/model.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { ticketTotal as priced, pricedTicket } from '../../shared/tickets/ticket-record.ts'

/** What an open ticket costs now, by its own terms and never by those of the basket on screen. 0 when it has no price. */
export function ticketTotal(state: State, ticket: Ticket, storeId: string, at: string): number {
  if (!ticket.lines.length) return 0
  try {
    return priced(state, { ...pricedTicket(ticket), storeId: ticket.storeId || storeId }, at)
  } catch {
    return 0
  }
}
