import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { Envelope, Ordering } from '../envelope.ts'

/** A basket may be open in several windows of a device, but is sold or saved only once. */

/** More than a window can miss over a weekend. The list grows to twice this before it is cut. */
const KEPT_IDS = 5_000

export interface OpenBasket {
  basket: readonly BasketLine[]
  /**
   * The ticket's lines when it was opened. Saving the ticket ended them, but they may be sold: its revision guards
   * them.
   */
  ticketLines?: readonly BasketLine[] | null
  /** The customer's order that the basket belongs to. */
  ordering?: Ordering | null
}

/** Basket lines that were already sold or saved. */
export function endedLinesIn({ endedLines = [] }: Envelope, { basket, ticketLines }: OpenBasket): BasketLine[] {
  const ended = new Set(endedLines)
  for (const line of ticketLines ?? []) ended.delete(line.id ?? '')
  return basket.filter((line) => ended.has(line.id ?? ''))
}

/** The ids of ended lines, with those of this basket. */
export function endedLinesWith({ endedLines = [] }: Envelope, { basket }: OpenBasket): string[] {
  const recent = endedLines.length > 2 * KEPT_IDS ? endedLines.slice(-KEPT_IDS) : endedLines
  return [...recent, ...basket.flatMap((line) => line.id ?? [])]
}
