import { rowById } from '../core/row-index.ts'
import { findById, finiteOr0, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { AvailabilityRow, State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { availabilityRowsFor, countedQuantity, type ItemQuantity } from './availability-rows.ts'
import { businessDay } from './business-clock.ts'
import { isMenu, lineChoices } from './menus.ts'

/** Null if no pause is in effect. At the returned instant, the item is on sale again. */
export function pauseEnd({ pausedUntil, pausedAt }: AvailabilityRow, at: string): string | null {
  return pausedUntil && pausedUntil > at && (!pausedAt || pausedAt <= at) ? pausedUntil : null
}

/** Null if no pause is in effect. */
export function latestPauseEnd(rows: readonly AvailabilityRow[], at: string): string | null {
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
  return latestPauseEnd(availabilityRowsFor(state, storeId, itemId, variantId), at)
}

/** @public */
export function isPaused(state: State, storeId: string, itemId: string, variantId: string | null, at: string): boolean {
  return pausedUntil(state, storeId, itemId, variantId, at) !== null
}

/** Quantities of the items on basket lines, in base units. Includes both set menus and their dishes. */
export function orderedQuantities({ items }: Pick<State, 'items'>, lines: readonly BasketLine[]): ItemQuantity[] {
  return lines.flatMap((line) => {
    const quantity = finiteOr0(line.quantity)
    const item = rowById(items, line.itemId)
    const factor = findById(item?.units, line.unitId)?.factor ?? 1
    const lineQuantity = { itemId: line.itemId, variantId: line.variantId ?? null, quantity: quantity * factor }
    if (!item?.menu || !isMenu(item)) return lineQuantity
    const picks = lineChoices(item, line).map(
      (pick): ItemQuantity => ({
        itemId: pick.itemId,
        variantId: pick.variantId ?? null,
        quantity: (pick.quantity ?? 1) * quantity,
      }),
    )
    return [lineQuantity, ...picks]
  })
}

/** Quantity of an item on the open tickets of a store, including set menus. */
export function ticketQuantity(state: State, storeId: string, itemId: string, variantId: string | null = null): number {
  const lines = state.tickets.flatMap((ticket) => ((ticket.storeId ?? MAIN_STORE) === storeId ? ticket.lines : []))
  return roundQuantity(countedQuantity({ itemId, variantId }, orderedQuantities(state, lines)))
}

interface PortionsLeft {
  /** After sales, open tickets and reserved quantities. */
  left: number
  initial: number
  sold: number
  /** Ordered since the count. Negative if an earlier order was cancelled. */
  inTickets: number
}

/**
 * The fewest portions left by the rows' counts of the business day. Null if there is no limit. With `openTickets`, what
 * was ordered and isn't paid yet counts as gone.
 */
export function tightestCount(
  state: State,
  rows: readonly AvailabilityRow[],
  at: unknown,
  openTickets: boolean,
  reserved: readonly ItemQuantity[] = [],
): PortionsLeft | null {
  let tightest: PortionsLeft | null = null
  for (const { storeId, itemId, variantId, portions } of rows) {
    if (!portions || portions.day !== businessDay(state, storeId, at)) continue
    const { initial, sold, ordered = 0 } = portions
    const inTickets = openTickets ? roundQuantity(ticketQuantity(state, storeId, itemId, variantId) - ordered) : 0
    const remaining = roundQuantity(initial - sold - inTickets - countedQuantity({ itemId, variantId }, reserved))
    if (!tightest || remaining < tightest.left) tightest = { left: remaining, initial, sold, inTickets }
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
  return tightestCount(state, availabilityRowsFor(state, storeId, itemId, variantId), at, openTickets)
}
