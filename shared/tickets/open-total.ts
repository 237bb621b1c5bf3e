import { computeBasket } from '../sale/basket.ts'
import type { PricedBasket } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { pricedTicket, ticketKeys } from './ticket-record.ts'

/** An open ticket priced now, by its own terms and never by those of a basket on screen. */
export function priceTicket(state: State, ticket: Ticket, storeId: string, at: string): PricedBasket {
  const payload = { ...pricedTicket(ticket), storeId: ticket.storeId || storeId }
  return computeBasket(state, payload, { allowedKeys: ticketKeys, at })
}

/** What an open ticket costs now; 0 when it has no price. */
export function openTotal(state: State, ticket: Ticket, storeId: string, at: string): number {
  if (!ticket.lines.length) return 0
  try {
    return priceTicket(state, ticket, storeId, at).total
  } catch {
    return 0
  }
}
