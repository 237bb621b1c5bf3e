import type { BillRow } from '../documents/rows.ts'
import { computeBasket } from '../sale/basket.ts'
import type { PricedBasket } from '../sale/rows.ts'
import { PRICED_WINDOW } from '../sale/sale-terms.ts'
import type { State } from '../state/model.ts'
import { billRelease, latestBill, ticketBills } from './bills.ts'
import type { Ticket } from './rows.ts'
import { pricedTicket, ticketKeys } from './ticket-record.ts'

/**
 * The time whose prices a ticket has: that of the bill which its guests hold, as long as a sale is taken with them. A happy hour may
 * have ended since.
 */
export function pricedSince(state: State, { id, revision = 0 }: Pick<Ticket, 'id' | 'revision'>, at: string): string {
  const last = latestBill(state, id)
  if (!last || billRelease(state, last.id)) return at
  const oldest = Date.parse(at) - PRICED_WINDOW
  const isTrue = (bill: BillRow) => bill.revision === revision && Date.parse(bill.at) > oldest
  return ticketBills(state, id).find(isTrue)?.at ?? at
}

/** An open ticket priced by its own terms, and never by those of a basket on screen. */
export function priceTicket(state: State, ticket: Ticket, storeId: string, at: string): PricedBasket {
  const payload = { ...pricedTicket(ticket), storeId: ticket.storeId || storeId }
  return computeBasket(state, payload, { allowedKeys: ticketKeys, at: pricedSince(state, ticket, at) })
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
