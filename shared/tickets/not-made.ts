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
import { stationPicture, ticketSlips } from './station-picture.ts'
import { stationKnows, struckOut } from './struck-out.ts'

/** Dishes that a station cancelled while their guests wait for them, until somebody deals with it. */

export interface NotMade extends Party {
  slip: KitchenOrder
  lines: SlipLine[]
}

/** Guests wait no longer: a station that cancels an older order only clears its board, and who has paid has left by then. */
export const HUNGRY_MS = 90 * 60_000

/** Whether a station said that it doesn't make an order, and nobody has dealt with that. A pass only hands out what others make. */
const isTurnedDown = ({ status, answered, kind, lines, createdAt, closedAt = createdAt }: KitchenOrder): boolean =>
  status === 'cancelled' &&
  !answered &&
  kind !== 'expo' &&
  lines.some(({ quantity }) => quantity > 0) &&
  Date.parse(closedAt) - Date.parse(createdAt) < HUNGRY_MS

/** Whether a slip only takes off what its station had cancelled itself. */
export function stationKnowsAll(state: State, slip: KitchenOrder): boolean {
  if (!slip.ticketId || !slip.lines.length) return false
  const off = struckOut([...ticketSlips(state, slip.ticketId), slip])
  return slip.lines.every((line) => stationKnows(off, line))
}

/** How much of a dish somebody took off an order, of which its station has yet to hear. */
function untold(state: State, ticketId: string, stationId: string, key: string): number {
  const lines = findById(state.tickets, ticketId)?.lines ?? []
  const ordered = slipDishes(state, lines).find((dish) => dish.key === dishOfKey(key))?.quantity ?? 0
  const made = stationPicture(state, ticketId, stationId).lines.find((line) => line.key === key)?.quantity ?? 0
  return Math.max(0, roundQuantity(made - ordered))
}

/** How much of a dish a sale gave back, also where it was one of a set. */
function givenBack(state: State, saleId: string, itemId: string): number {
  const refunds = refundedSoFar(state, saleId)
  const sale = refunds.length ? rowById(state.sales, saleId) : undefined
  if (sale?.type !== 'SALE') return 0
  const inOne = (line: SaleLine) =>
    line.itemId === itemId
      ? 1
      : sum(line.menu?.parts ?? [], (part) => (part.itemId === itemId ? partCount(part, line) : 0))
  return sum(sale.lines, (line) => inOne(line) * refundedQuantity(refundsOfLine(refunds, line.id)))
}

export function notMade(state: State, storeId: string, at: string): NotMade[] {
  const here = state.kitchenOrders.filter((slip) => slip.storeId === storeId)
  return notMadeAmong(state, here, at)
}

/** The same for some slips, in the order in which they were written. */
export function notMadeAmong(state: State, slips: readonly KitchenOrder[], at: string): NotMade[] {
  const refused = slips.filter(isTurnedDown)
  if (!refused.length) return []
  const off = struckOut(slips)
  const goneSince = new Map<string, number>()
  /** How many of a dish its guests still wait for. What they took off, or got their money back for, is subtracted once. */
  function stillWaited({ guests, hasPaid }: Party, stationId: string, { key, itemId, quantity }: SlipLine): number {
    const dish = hasPaid ? `${guests} ${itemId}` : `${guests} ${stationId} ${key}`
    const gone =
      goneSince.get(dish) ?? (hasPaid ? givenBack(state, guests, itemId) : untold(state, guests, stationId, key))
    goneSince.set(dish, Math.max(0, roundQuantity(gone - quantity)))
    return Math.max(0, roundQuantity(quantity - gone))
  }

  return refused.flatMap((slip) => {
    const hasLeft = Date.parse(at) - Date.parse(slip.closedAt ?? at) >= HUNGRY_MS
    const rows = new Map<string, NotMade>()
    for (const { line, ...party } of waitingParties(state, { ...slip, lines: linesWithout(slip.lines, off.of) })) {
      const { guests, hasPaid } = party
      const quantity = hasPaid && hasLeft ? 0 : stillWaited(party, slip.stationId, line)
      if (quantity <= 0) continue
      const row = rows.get(guests) ?? { slip, lines: [], guests, hasPaid }
      row.lines.push({ ...line, quantity })
      rows.set(guests, row)
    }
    return [...rows.values()]
  })
}
