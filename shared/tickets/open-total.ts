import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import type { BillRow } from '../documents/rows.ts'
import { ticketParts } from '../receipts/held-parts.ts'
import { computeBasket } from '../sale/basket.ts'
import type { PricedBasket } from '../sale/rows.ts'
import { PRICED_WINDOW } from '../sale/sale-terms.ts'
import type { State } from '../state/model.ts'
import { billHeld, ticketBills } from './bills.ts'
import type { Ticket } from './rows.ts'
import { ancestors, pricedTicket, ticketKeys } from './ticket-record.ts'

/** A sale is taken with prices of the last half hour. */
const holdsAt = (now: string) => {
  const oldest = Date.parse(now) - PRICED_WINDOW
  return ({ at }: { at: string }) => Date.parse(at) > oldest
}

/** The bills that guests hold: of their table, and of those that their dishes came from. Of a bill and its copies, the first. */
function billsInHand(state: State, ticket: Ticket, at: string): BillRow[] {
  return ancestors([ticket]).flatMap((id) => {
    const bills = ticketBills(state, id).filter(holdsAt(at))
    return bills.find(({ total }) => total === bills.at(-1)?.total) ?? []
  })
}

/**
 * The time whose prices guests pay, since a happy hour may have ended. It is that of their bill, while their dishes come to no more
 * than it says; without one, that of the first share, so that friends who pay one after another pay alike. `totalAt` prices their
 * dishes at a time.
 */
export function pricedSince(state: State, ticket: Ticket, at: string, totalAt: (at: string) => number): string {
  const bills = billsInHand(state, ticket, at)
  const said = sum(bills, ({ total }) => total)
  const since = bills.find((bill) => totalAt(bill.at) <= said)?.at
  const { id, updatedAt = '' } = ticket
  if (!since) return ticketParts(state, id).find((share) => share.at >= updatedAt && holdsAt(at)(share))?.at ?? at
  // Whoever gave their bill back, or has fewer dishes by now, also gets what is cheaper since.
  const isPaper = billHeld(state, id) && totalAt(since) === said
  return isPaper || totalAt(since) < totalAt(at) ? since : at
}

/** An open ticket priced by its own terms, and never by those of a basket on screen. */
export function priceTicket(state: State, ticket: Ticket, storeId: string, at: string): PricedBasket {
  const payload = { ...pricedTicket(ticket), storeId: ticket.storeId || storeId }
  const pricedAt = (time: string) => computeBasket(state, payload, { allowedKeys: ticketKeys, at: time })
  return pricedAt(pricedSince(state, ticket, at, (time) => pricedAt(time).total))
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

/**
 * What an order comes to at the lowest prices that it had when its guests ordered; 0 where nobody knows. `totalAt` prices it at a
 * time.
 */
export function whenOrdered({ audit }: Pick<State, 'audit'>, ticket: Ticket, totalAt: (at: string) => number): number {
  const saves = rowsWith(audit, 'refId', ticket.id).filter(({ type }) => /^ticket\.(save|lines\.add)$/.test(type))
  const times = new Set([...saves.map(({ at }) => at), ticket.updatedAt ?? []].flat())
  const totals = [...times].map(totalAt).filter(Boolean)
  return totals.length ? Math.min(...totals) : 0
}
