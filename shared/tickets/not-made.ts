import { partCount } from '../catalogue/menu-parts.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById, linesWithout, roundQuantity } from '../core/validate.ts'
import { refundedQuantity, refundedSoFar, refundsOfLine } from '../receipts/refund-status.ts'
import type { SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { KitchenOrder, SlipLine } from './rows.ts'
import { type Party, waitingParties } from './slip-now.ts'
import { dishOfKey, slipDishes } from './slips.ts'
import { stationDishes, ticketSlips } from './station-picture.ts'
import { findStruckOut, stationCancelled } from './struck-out.ts'

/** Dishes that a station cancelled while guests are waiting for them, until somebody deals with it. */

export interface DishesNotMade extends Party {
  slip: KitchenOrder
  lines: SlipLine[]
}

/** After this, guests have left: a station that cancels an older slip is only clearing its screen. */
export const MAX_WAIT_MS = 90 * 60_000

/**
 * True if the station cancelled the slip within `MAX_WAIT_MS` and nobody has dealt with it. Excludes the pass (`expo`),
 * which only hands out what others make.
 */
const isUnanswered = ({ status, answered, kind, lines, createdAt, closedAt = createdAt }: KitchenOrder): boolean =>
  status === 'cancelled' &&
  !answered &&
  kind !== 'expo' &&
  lines.some(({ quantity }) => quantity > 0) &&
  Date.parse(closedAt) - Date.parse(createdAt) < MAX_WAIT_MS

/** True if a slip only removes dishes that its station had cancelled itself. */
export function stationCancelledAll(state: State, slip: KitchenOrder): boolean {
  if (!slip.ticketId || !slip.lines.length) return false
  const struck = findStruckOut([...ticketSlips(state, slip.ticketId), slip])
  return slip.lines.every((line) => stationCancelled(struck, line))
}

/** Quantity of a dish that was removed from the order since the station's last slip. */
function removedSinceSlip(state: State, ticketId: string, stationId: string, key: string): number {
  const lines = findById(state.tickets, ticketId)?.lines ?? []
  const ordered = slipDishes(state, lines).find((dish) => dish.key === dishOfKey(key))?.quantity ?? 0
  const made = stationDishes(state, ticketId, stationId).lines.find((line) => line.key === key)?.quantity ?? 0
  return Math.max(0, roundQuantity(made - ordered))
}

/** Refunded quantity of an item, including those in set menus. */
function refundedQuantityOf(state: State, saleId: string, itemId: string): number {
  const refunds = refundedSoFar(state, saleId)
  const sale = refunds.length ? rowById(state.sales, saleId) : undefined
  if (sale?.type !== 'SALE') return 0
  const perLine = (line: SaleLine) =>
    line.itemId === itemId
      ? 1
      : sum(line.menu?.parts ?? [], (part) => (part.itemId === itemId ? partCount(part, line) : 0))
  return sum(sale.lines, (line) => perLine(line) * refundedQuantity(refundsOfLine(refunds, line.id)))
}

/** Dishes of a shop that their station cancelled, and that guests still wait for. */
export function dishesNotMade(state: State, storeId: string, at: string): DishesNotMade[] {
  const slips = state.kitchenOrders.filter((slip) => slip.storeId === storeId)
  return dishesNotMadeOn(state, slips, at)
}

/**
 * Dishes on these slips that their station cancelled, and that guests still wait for. `slips` must be in the order in
 * which they were written.
 */
export function dishesNotMadeOn(state: State, slips: readonly KitchenOrder[], at: string): DishesNotMade[] {
  const cancelled = slips.filter(isUnanswered)
  if (!cancelled.length) return []
  const struck = findStruckOut(slips)
  const removedOrRefunded = new Map<string, number>()
  /**
   * Returns how many dishes of a line the guests still want. Subtracts what was removed or refunded, once over all
   * slips.
   */
  function countWanted({ guestsId, hasPaid }: Party, stationId: string, { key, itemId, quantity }: SlipLine): number {
    const dish = hasPaid ? `${guestsId} ${itemId}` : `${guestsId} ${stationId} ${key}`
    const gone =
      removedOrRefunded.get(dish) ??
      (hasPaid ? refundedQuantityOf(state, guestsId, itemId) : removedSinceSlip(state, guestsId, stationId, key))
    removedOrRefunded.set(dish, Math.max(0, roundQuantity(gone - quantity)))
    return Math.max(0, roundQuantity(quantity - gone))
  }

  return cancelled.flatMap((slip) => {
    const haveLeft = Date.parse(at) - Date.parse(slip.closedAt ?? at) >= MAX_WAIT_MS
    const rows = new Map<string, DishesNotMade>()
    for (const { line, ...party } of waitingParties(state, {
      ...slip,
      lines: linesWithout(slip.lines, struck.quantityOf),
    })) {
      const { guestsId, hasPaid } = party
      const quantity = hasPaid && haveLeft ? 0 : countWanted(party, slip.stationId, line)
      if (quantity <= 0) continue
      const row = rows.get(guestsId) ?? { slip, lines: [], guestsId, hasPaid }
      row.lines.push({ ...line, quantity })
      rows.set(guestsId, row)
    }
    return [...rows.values()]
  })
}
