import { getOrCreate } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { ticketPaid, ticketParts } from '../receipts/held-parts.ts'
import { computeBasket } from '../sale/basket.ts'
import type { PricedBasket } from '../sale/rows.ts'
import { PRICED_WINDOW_MS } from '../sale/sale-terms.ts'
import type { State } from '../state/model.ts'
import { billHeld, latestBill, ticketBills } from './bills.ts'
import type { Ticket, TicketPart } from './rows.ts'
import { ancestors, pricedTicket, ticketKeys } from './ticket-record.ts'

/** Sales accept prices up to `PRICED_WINDOW_MS` old. This leaves guests time to pay before theirs expire. */
const TIME_TO_PAY_MS = 5 * 60_000

const oldestPriceTime = (now: string) => new Date(Date.parse(now) - PRICED_WINDOW_MS + TIME_TO_PAY_MS).toISOString()

const currentPriceTest = (now: string) => {
  const oldest = Date.parse(oldestPriceTime(now))
  return ({ at }: { at: string }) => Date.parse(at) > oldest
}

/**
 * The tickets whose printed bills cover this one. A ticket that was just split off is covered by the original's bill.
 */
function billedTicketIds(state: State, ticket: Ticket): string[] {
  const { id, createdAt, updatedAt, joined = [] } = ticket
  const isNewAndUnbilled = updatedAt === createdAt && !latestBill(state, id)
  return isNewAndUnbilled ? ancestors([ticket]) : [id, ...joined]
}

/**
 * Totals of the latest printed bills, and the times at whose prices they were printed. Reprints repeat the total of the
 * first print. If that is too old for a sale, the oldest time that a sale accepts stands for it.
 */
const currentBills = (state: State, ticket: Ticket, now: string) =>
  billedTicketIds(state, ticket).flatMap((id) => {
    const last = latestBill(state, id)
    if (!last || !currentPriceTest(now)(last)) return []
    const same = ticketBills(state, id).filter(({ total }) => total === last.total)
    return {
      total: last.total,
      times: same.map((bill) => (currentPriceTest(now)(bill) ? bill.at : oldestPriceTime(now))),
    }
  })

/** The first share since the ticket's last change whose prices a sale still accepts. */
const firstShare = (state: State, { id, updatedAt = '' }: Ticket, at: string): TicketPart | undefined =>
  ticketParts(state, id).find((share) => share.at >= updatedAt && currentPriceTest(at)(share))

type TotalAt = (at: string) => number

/** Prices each time only once: `pricingTime` compares the totals of several, and one of them is charged. */
export function oncePerTime<Price>(priceAt: (at: string) => Price): (at: string) => Price {
  const prices = new Map<string, Price>()
  return (at) => getOrCreate(prices, at, () => priceAt(at))
}

/**
 * The time at whose prices an unpaid ticket is charged, since a happy hour may have ended. That is the time of the bill
 * as long as the ticket costs no more than it says, else that of the first share, so that friends who pay in turns pay
 * the same prices.
 */
export function unpaidPricingTime(state: State, ticket: Ticket, at: string, totalAt: TotalAt): string {
  const bills = currentBills(state, ticket, at)
  const billedTotal = sum(bills, ({ total }) => total)
  const billedTime = bills.flatMap(({ times }) => times).find((time) => totalAt(time) <= billedTotal)
  if (!billedTime) return firstShare(state, ticket, at)?.at ?? at
  const totalAtBill = totalAt(billedTime)
  // If the bill was released or dishes were removed, guests also get prices that fell since.
  const isBillCurrent = totalAtBill === billedTotal && billHeld(state, ticket.id)
  return isBillCurrent || totalAtBill < totalAt(at) ? billedTime : at
}

/** If its shares have paid all of a ticket, it keeps the prices that the last guest paid, however late it is closed. */
export function pricingTime(state: State, ticket: Ticket, at: string, totalAt: TotalAt): string {
  const lastShare = ticketParts(state, ticket.id).at(-1)
  const paidTime = lastShare && unpaidPricingTime(state, ticket, lastShare.at, totalAt)
  if (paidTime && totalAt(paidTime) <= ticketPaid(state, ticket.id)) return paidTime
  return unpaidPricingTime(state, ticket, at, totalAt)
}

/** Prices a ticket on its own terms, not on those of the basket on screen. */
export function priceTicket(state: State, ticket: Ticket, storeId: string, at: string): PricedBasket {
  const payload = { ...pricedTicket(ticket), storeId: ticket.storeId || storeId }
  const pricedAt = oncePerTime((time) =>
    computeBasket(state, payload, { allowedKeys: ticketKeys, at: time, isShown: true }),
  )
  return pricedAt(pricingTime(state, ticket, at, (time) => pricedAt(time).total))
}

/** Returns 0 if the ticket can't be priced. */
export function openTotal(state: State, ticket: Ticket, storeId: string, at: string): number {
  if (!ticket.lines.length) return 0
  try {
    return priceTicket(state, ticket, storeId, at).total
  } catch {
    return 0
  }
}
