import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { Envelope, Ordering } from '../envelope.ts'

/** One basket may be open in several windows of a device; it is sold, or saved as a ticket, once. */

/** More than a window can miss while it sleeps for a weekend; twice as many are cut back to them. */
const KEPT = 5_000

export interface OpenBasket {
  basket: readonly BasketLine[]
  /** What the ticket held when it was opened: lines that come back with it, and that it guards itself. */
  ticketLines?: readonly BasketLine[] | null
  /** The order that it changes, or none yet. */
  ordering?: Ordering | null
}

/** The lines of a basket that were sold or saved already. */
export function endedIn({ endedLines = [] }: Envelope, { basket, ticketLines }: OpenBasket): BasketLine[] {
  const ended = new Set(endedLines)
  for (const line of ticketLines ?? []) ended.delete(line.id ?? '')
  return basket.filter((line) => ended.has(line.id ?? ''))
}

export function withEnded({ endedLines = [] }: Envelope, { basket }: OpenBasket): string[] {
  const known = endedLines.length > 2 * KEPT ? endedLines.slice(-KEPT) : endedLines
  return [...known, ...basket.flatMap((line) => line.id ?? [])]
}
