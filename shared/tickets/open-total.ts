import { sum } from '../core/money.ts'
import { ticketParts } from '../receipts/held-parts.ts'
import { computeBasket } from '../sale/basket.ts'
import type { PricedBasket } from '../sale/rows.ts'
import { PRICED_WINDOW } from '../sale/sale-terms.ts'
import type { State } from '../state/model.ts'
import { billHeld, latestBill, ticketBills } from './bills.ts'
import type { Ticket, TicketPart } from './rows.ts'
import { ancestors, pricedTicket, ticketKeys } from './ticket-record.ts'

/** A sale is taken with prices of the last half hour, and guests need some minutes to pay. */
const TIME_TO_PAY = 5 * 60_000

const oldestAt = (now: string) => new Date(Date.parse(now) - PRICED_WINDOW + TIME_TO_PAY).toISOString()

const holdsAt = (now: string) => {
  const oldest = Date.parse(oldestAt(now))
  return ({ at }: { at: string }) => Date.parse(at) > oldest
}

/** The tables whose bills list what is on a ticket. What was only split off stands on the bill that was there before. */
function billedAt(state: State, ticket: Ticket): string[] {
  const { id, createdAt, updatedAt, joined = [] } = ticket
  const isSplitOff = updatedAt === createdAt && !latestBill(state, id)
  return isSplitOff ? ancestors([ticket]) : [id, ...joined]
}

/** What guests read on paper lately, and when it was so much. A copy says what the first one did, which may be too old for a sale. */
const billsInHand = (state: State, ticket: Ticket, now: string) =>
  billedAt(state, ticket).flatMap((id) => {
    const last = latestBill(state, id)
    if (!last || !holdsAt(now)(last)) return []
    const same = ticketBills(state, id).filter(({ total }) => total === last.total)
    return { total: last.total, times: same.map((bill) => (holdsAt(now)(bill) ? bill.at : oldestAt(now))) }
  })

/** The first share that was paid since an order last changed. */
const firstShare = (state: State, { id, updatedAt = '' }: Ticket, at: string): TicketPart | undefined =>
  ticketParts(state, id).find((share) => share.at >= updatedAt && holdsAt(at)(share))

/**
 * The time whose prices guests pay, since a happy hour may have ended. It is that of their bill, while their dishes come to no more
 * than it says; without one, that of the first share, so that friends who pay one after another pay alike. `totalAt` prices their
 * dishes at a time.
 */
export function pricedSince(state: State, ticket: Ticket, at: string, totalAt: (at: string) => number): string {
  const bills = billsInHand(state, ticket, at)
  const said = sum(bills, ({ total }) => total)
  const billedTime = bills.flatMap(({ times }) => times).find((time) => totalAt(time) <= said)
  if (!billedTime) return firstShare(state, ticket, at)?.at ?? at
  const billed = totalAt(billedTime)
  // Whoever gave their bill back, or has fewer dishes by now, also gets what is cheaper since.
  const isTrue = billed === said && billHeld(state, ticket.id)
  return isTrue || billed < totalAt(at) ? billedTime : at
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
