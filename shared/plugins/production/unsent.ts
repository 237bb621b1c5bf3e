import { rowsNaming } from '../../core/row-index.ts'
import { roundQuantity } from '../../core/validate.ts'
import type { BasketLine } from '../../sale/rows.ts'
import { soldWith } from '../../state/dish-destinations.ts'
import type { State } from '../../state/model.ts'
import { storeIdOf } from '../../state/shops.ts'
import type { SlipLine, Ticket } from '../../tickets/rows.ts'
import { dishKey } from '../../tickets/slips.ts'
import { countSent, type SentDish, sentDishes } from '../../tickets/station-picture.ts'
import { lineHeld } from './line-data.ts'
import { grouped, linesParts, type RoutedPart, ticketZone } from './routing.ts'
import { productionActive } from './settings.ts'

/** Finds dishes that weren't sent to their stations yet. */

type Lines = ReadonlyArray<Pick<BasketLine, 'itemId' | 'quantity'> & Partial<BasketLine>>

/**
 * Parts of the lines that their stations still lack, with the options that other stations prepare. Leaves out held
 * lines, and dishes that are served directly.
 */
export function unsentParts(
  state: State,
  lines: Lines,
  zoneId: string | null,
  madeQuantities: ReadonlyMap<string, number>,
): RoutedPart[] {
  const remaining = new Map(madeQuantities)
  let unsentQuantity = 0
  return linesParts(state, lines, zoneId).flatMap((row) => {
    const { part, stations, lineIndex } = row
    // The options of a dish follow it, and share its quantity.
    if (!part.optionOf) {
      const madeQuantity = Math.min(part.quantity, remaining.get(dishKey(part)) ?? 0)
      remaining.set(dishKey(part), roundQuantity((remaining.get(dishKey(part)) ?? 0) - madeQuantity))
      unsentQuantity = roundQuantity(part.quantity - madeQuantity)
    }
    const isHeld = lineHeld(lines[lineIndex] ?? {})
    return unsentQuantity > 0 && stations.length > 0 && !isHeld
      ? { ...row, part: { ...part, quantity: unsentQuantity } }
      : []
  })
}

/** Leaves out options that other stations prepare. */
const mergeDishes = (parts: readonly RoutedPart[]): SlipLine[] =>
  grouped(parts.flatMap(({ part }) => (part.optionOf ? [] : [[part, part.quantity] as const])))

/** Quantities that stations already have of the dishes of a sale, by dish. */
export function madeForSale(state: State, saleId: string): Map<string, number> {
  const received = rowsNaming(state.kitchenOrders, soldWith, saleId).flatMap((slip) =>
    (slip.left ?? []).flatMap((row): SentDish[] => {
      const line = row.saleId === saleId && slip.snapshot.find(({ key }) => key === row.key)
      if (!line) return []
      const together = slip.sendId === undefined ? null : (line.stationIds ?? [slip.stationId])
      return [{ stationId: slip.stationId, line: { ...line, quantity: row.quantity }, waiting: 0, together }]
    }),
  )
  return countSent(received, dishKey)
}

/** Unsent dishes of a ticket, or of the given lines in place of its own. Empty if the store doesn't use stations. */
export function unsentDishes(state: State, ticket: Ticket, lines: Lines = ticket.lines): SlipLine[] {
  if (!productionActive(state, storeIdOf(ticket))) return []
  const madeQuantities = countSent(sentDishes(state, ticket.id), dishKey)
  const parts = unsentParts(state, lines, ticketZone(state, ticket), madeQuantities)
  return mergeDishes(parts)
}
