import { isMenu } from '../catalogue/menus.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { linesWithout, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { unitPrice } from './line-worth.ts'
import type { SlipLine, Ticket } from './rows.ts'
import { dishKey, dishOfKey, slipDishes } from './slips.ts'
import { type HeldDish, heldQuantities } from './station-picture.ts'
import { concerning } from './ticket-slips.ts'

/**
 * What was noted since the last order went to the stations may leave its ticket as it came. Slips know no price, and a note
 * changes without them: so the ticket remembers which of its lines are new.
 */

/** The last slip that asked a station to make something. */
const lastOrder = (state: State, ticketId: string): string | undefined =>
  concerning(state, ticketId).findLast(({ lines }) => lines.some(({ quantity }) => quantity > 0))?.id

const quantityIn = (lines: ReadonlyArray<Pick<BasketLine, 'id' | 'quantity'>>, { id }: BasketLine): number =>
  lines.find((line) => line.id && line.id === id)?.quantity ?? 0

/** Lines of a ticket, without those that are new. Whatever else changed the ticket since, nobody knows them any more. */
export function withoutNew(state: State, ticket: Ticket, lines: readonly BasketLine[]): readonly BasketLine[] {
  const { id, version, unsent } = ticket
  const isNow = unsent && unsent.version === version && unsent.slipId === lastOrder(state, id)
  return isNow ? linesWithout(lines, (line) => quantityIn(unsent.lines, line)) : lines
}

type Dish = Pick<SlipLine, 'key' | 'itemId' | 'variantId' | 'unitId'>

/** The lines of which stations may have some: also a new one, as far as the next slip would say nothing of it. */
export function maybeSent(state: State, ticket: Ticket, held: readonly HeldDish[]): BasketLine[] {
  const known = withoutNew(state, ticket, ticket.lines)
  if (known === ticket.lines) return ticket.lines
  /** What stations hold, and no known line asks for. */
  const spare = (nameOf: (dish: Dish) => string) => {
    const left = heldQuantities(held, nameOf)
    for (const dish of slipDishes(state, known)) left.set(nameOf(dish), (left.get(nameOf(dish)) ?? 0) - dish.quantity)
    return (dish: Dish) => left.get(nameOf(dish)) ?? 0
  }
  const [ofDish, inTheseWords] = [spare(dishKey), spare(({ key }) => dishOfKey(key))]
  return linesWithout(ticket.lines, (line) => {
    const made = slipDishes(state, [line]).map((dish) => Math.min(ofDish(dish), inTheseWords(dish)))
    return Math.max(0, line.quantity - quantityIn(known, line) - Math.max(0, ...made))
  })
}

/**
 * What is new once a ticket has these lines. Where one that was sent went or costs less, new ones stand for it, the dearest
 * first: somebody may have noted the same dish again.
 */
export function unsentAmong(
  state: State,
  ticket: Ticket,
  next: readonly BasketLine[],
  version: string,
): Pick<Ticket, 'unsent'> {
  const slipId = lastOrder(state, ticket.id)
  if (!slipId) return {}
  const dearestFirst = (lines: readonly BasketLine[]) =>
    lines
      .map((line) => ({ id: line.id, dish: dishKey(line), price: unitPrice(state, line), quantity: line.quantity }))
      .sort((one, other) => other.price - one.price)
  const known = withoutNew(state, ticket, ticket.lines)
  // The guests of a set menu may choose another dish of it, of which its price says nothing.
  const knownOf = (line: BasketLine) =>
    isMenu(rowById(state.items, line.itemId)) ? line.quantity : quantityIn(known, line)
  const [before, after] = [dearestFirst(known), dearestFirst(next)]
  const added = dearestFirst(linesWithout(next, knownOf))
  for (const { dish, price } of dearestFirst([...known, ...next])) {
    const dear = (rows: typeof added) => rows.filter((row) => row.dish === dish && row.price >= price)
    const count = (rows: typeof added) => sum(dear(rows), ({ quantity }) => quantity)
    let lacking = Math.min(count(before), count(after)) - (count(after) - count(added))
    for (const row of dear(added)) {
      const taken = Math.min(row.quantity, Math.max(0, lacking))
      row.quantity = roundQuantity(row.quantity - taken)
      lacking -= taken
    }
  }
  const lines = added.flatMap(({ id, quantity }) => (id && quantity > 0 ? { id, quantity } : []))
  return lines.length ? { unsent: { version, slipId, lines } } : {}
}
