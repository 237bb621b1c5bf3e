import { rowById } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { AvailabilityRow, State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { countedIn, rulingRows, type Unit } from './availability-rows.ts'
import { businessDay } from './business-clock.ts'
import { isMenu, lineChoices } from './menus.ts'

/** The end of a row's pause, when one is in effect; at that very instant the item is on sale again. */
export function pauseEnd({ pausedUntil, pausedAt }: AvailabilityRow, at: string): string | null {
  return pausedUntil && pausedUntil > at && (!pausedAt || pausedAt <= at) ? pausedUntil : null
}

/** The latest end among the pauses in effect. */
export function latestPause(rows: readonly AvailabilityRow[], at: string): string | null {
  return rows.reduce<string | null>((latest, row) => {
    const end = pauseEnd(row, at)
    return end && (!latest || end > latest) ? end : latest
  }, null)
}

export function pausedUntil(
  state: State,
  storeId: string,
  itemId: string,
  variantId: string | null,
  at: string,
): string | null {
  return latestPause(rulingRows(state, storeId, itemId, variantId), at)
}

/** @public */
export function isPaused(state: State, storeId: string, itemId: string, variantId: string | null, at: string): boolean {
  return pausedUntil(state, storeId, itemId, variantId, at) !== null
}

/** What ordered lines hold, in base units: each item, and each pick of a set menu. */
export function orderedUnits({ items }: Pick<State, 'items'>, lines: readonly BasketLine[]): Unit[] {
  return lines.flatMap((line) => {
    const quantity = Number.isFinite(line.quantity) ? line.quantity : 0
    const item = rowById(items, line.itemId)
    const factor = findById(item?.units, line.unitId)?.factor ?? 1
    const own = { itemId: line.itemId, variantId: line.variantId ?? null, quantity: quantity * factor }
    if (!item?.menu || !isMenu(item)) return own
    const picks = lineChoices(item, line).map(
      (pick): Unit => ({
        itemId: pick.itemId,
        variantId: pick.variantId ?? null,
        quantity: (pick.quantity ?? 1) * quantity,
      }),
    )
    return [own, ...picks]
  })
}

/** What the open tickets of a store hold of an item, also as a pick of a set menu. */
export function ticketQuantity(state: State, storeId: string, itemId: string, variantId: string | null = null): number {
  const lines = state.tickets.flatMap((ticket) => ((ticket.storeId ?? MAIN_STORE) === storeId ? ticket.lines : []))
  return roundQuantity(countedIn({ itemId, variantId }, orderedUnits(state, lines)))
}

interface PortionsLeft {
  /** Also without what was `taken`. */
  left: number
  initial: number
  sold: number
  /** Ordered since the count; below 0 where an earlier order was taken back. */
  inTickets: number
}

/** The tightest count of the day among the rows that rule an item; null when nothing limits it. */
export function tightestCount(
  state: State,
  rows: readonly AvailabilityRow[],
  at: unknown,
  openTickets: boolean,
  taken: readonly Unit[] = [],
): PortionsLeft | null {
  let tightest: PortionsLeft | null = null
  for (const { storeId, itemId, variantId, portions } of rows) {
    if (!portions || portions.day !== businessDay(state, storeId, at)) continue
    const { initial, sold, ordered = 0 } = portions
    const inTickets = openTickets ? roundQuantity(ticketQuantity(state, storeId, itemId, variantId) - ordered) : 0
    const left = roundQuantity(initial - sold - inTickets - countedIn({ itemId, variantId }, taken))
    if (!tightest || left < tightest.left) tightest = { left, initial, sold, inTickets }
  }
  return tightest
}

export function portionsLeft(
  state: State,
  storeId: string,
  itemId: string,
  variantId: string | null,
  at: unknown,
  { openTickets = false }: { openTickets?: boolean } = {},
): PortionsLeft | null {
  return tightestCount(state, rulingRows(state, storeId, itemId, variantId), at, openTickets)
}
