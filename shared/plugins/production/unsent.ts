import { rowsNaming } from '../../core/row-index.ts'
import { roundQuantity } from '../../core/validate.ts'
import type { BasketLine } from '../../sale/rows.ts'
import type { State } from '../../state/model.ts'
import { ticketStore } from '../../state/shops.ts'
import { soldWith } from '../../state/where-dishes-went.ts'
import type { SlipLine, Ticket } from '../../tickets/rows.ts'
import { dishKey } from '../../tickets/slips.ts'
import { countSent, type SentDish, sentDishes } from '../../tickets/station-picture.ts'
import { lineHeld } from './line-data.ts'
import { grouped, linesParts, type RoutedPart, ticketZone } from './routing.ts'
import { productionActive } from './settings.ts'

/** Dishes that a station makes, and of which none was told. */

type Lines = ReadonlyArray<Pick<BasketLine, 'itemId' | 'quantity'> & Partial<BasketLine>>

/** What is left of each line, and of the options that another station prepares, without the dishes that are made. */
export function unsentParts(
  state: State,
  lines: Lines,
  zoneId: string | null,
  made: ReadonlyMap<string, number>,
): RoutedPart[] {
  const left = new Map(made)
  let due = 0
  return linesParts(state, lines, zoneId).flatMap((row) => {
    const { part, stations, lineIndex } = row
    // Its options stand behind each dish.
    if (!part.optionOf) {
      const known = Math.min(part.quantity, left.get(dishKey(part)) ?? 0)
      left.set(dishKey(part), roundQuantity((left.get(dishKey(part)) ?? 0) - known))
      due = roundQuantity(part.quantity - known)
    }
    const isWaiting = lineHeld(lines[lineIndex] ?? {})
    return due > 0 && stations.length > 0 && !isWaiting ? { ...row, part: { ...part, quantity: due } } : []
  })
}

/** Each dish once, without what another station adds to it. */
const dishesOf = (parts: readonly RoutedPart[]): SlipLine[] =>
  grouped(parts.flatMap(({ part }) => (part.optionOf ? [] : [[part, part.quantity] as const])))

/** What stations made for the guests who paid with a sale, each dish once. */
export function madeForSale(state: State, saleId: string): Map<string, number> {
  const got = rowsNaming(state.kitchenOrders, soldWith, saleId).flatMap((slip) =>
    (slip.left ?? []).flatMap((row): SentDish[] => {
      const line = row.saleId === saleId && slip.snapshot.find(({ key }) => key === row.key)
      if (!line) return []
      const together = slip.sendId === undefined ? null : (line.stationIds ?? [slip.stationId])
      return [{ stationId: slip.stationId, line: { ...line, quantity: row.quantity }, waiting: 0, together }]
    }),
  )
  return countSent(got, dishKey)
}

/** What no station was told of an order, or of these lines in its place; none where nobody cooks by slips. */
export function unsentDishes(state: State, ticket: Ticket, lines: Lines = ticket.lines): SlipLine[] {
  if (!productionActive(state, ticketStore(ticket))) return []
  const made = countSent(sentDishes(state, ticket.id), dishKey)
  const parts = unsentParts(state, lines, ticketZone(state, ticket), made)
  return dishesOf(parts)
}
