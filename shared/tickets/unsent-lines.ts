import { isMenu } from '../catalogue/menus.ts'
import { sameJson } from '../core/json.ts'
import { rowById } from '../core/row-index.ts'
import { linesWithout, roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { unitPrice } from './line-worth.ts'
import type { SlipLine, Ticket } from './rows.ts'
import { dishKey, dishOfKey, slipDishes } from './slips.ts'
import { heldDishes, heldQuantities } from './station-picture.ts'
import { concerning } from './ticket-slips.ts'

/**
 * What was noted since the last order went to the stations may leave its ticket as it came. Slips know no price, so the ticket
 * remembers which of its lines are new.
 */

type Unsent = Pick<Ticket, 'unsent'>
type SlipDish = Pick<SlipLine, 'key' | 'itemId' | 'variantId' | 'unitId'>
type Counted = Pick<BasketLine, 'id' | 'quantity'>

/** The last slip that asked a station to make something. */
const lastOrder = (state: State, ticketId: string): string =>
  concerning(state, ticketId).findLast(({ lines }) => lines.some(({ quantity }) => quantity > 0))?.id ?? ''

export const quantityIn = (lines: readonly Counted[], { id }: Counted): number =>
  lines.find((line) => line.id && line.id === id)?.quantity ?? 0

/** Lines of a ticket, without those that are new. Where nothing is remembered, all may have been sent. */
export function sentLines(
  state: State,
  { id, unsent, lines }: Ticket,
  among: readonly BasketLine[] = lines,
): readonly BasketLine[] {
  if (!concerning(state, id).length) return []
  return unsent && unsent.slipId === lastOrder(state, id)
    ? linesWithout(among, (line) => quantityIn(unsent.lines, line))
    : among
}

/** Remembers these lines as new; nothing where no station has heard of the ticket. */
export function withUnsent(state: State, ticketId: string, added: readonly Counted[]): Unsent {
  const lines = added.flatMap(({ id, quantity }) => (id && quantity > 0 ? { id, quantity } : []))
  if (!lines.length || !concerning(state, ticketId).length) return {}
  return { unsent: { slipId: lastOrder(state, ticketId), lines } }
}

/** Lines of a ticket, as far as they are new. */
export function newLines(state: State, ticket: Ticket): BasketLine[] {
  const sent = sentLines(state, ticket)
  return linesWithout(ticket.lines, (line) => quantityIn(sent, line))
}

/** A ticket as those remember it who leave it for the bill `newId`: what is new stays behind, as far as there is room. */
export function leftBy(ticket: Ticket, kept: readonly BasketLine[], newId = ''): Ticket {
  const { unsent } = ticket
  if (!unsent) return ticket
  const parts = linesWithout(unsent.lines, (line) => quantityIn(kept, line))
  const lines = parts.flatMap((part) => [part, { ...part, id: `${newId}:${part.id}` }])
  return { ...ticket, unsent: { ...unsent, lines } }
}

/**
 * What is new once a ticket has these lines. Each dish that was sent stands on its own line while that costs as much, else on
 * the cheapest one that does, since somebody may have noted it again. Where none does, it stands on the dearest.
 */
export function unsentAmong(state: State, ticket: Ticket, next: readonly BasketLine[]): Unsent {
  const priced = (line: BasketLine) => ({ ...line, dish: dishKey(line), worth: unitPrice(state, line) })
  const [sent, free] = [sentLines(state, ticket).map(priced), next.map(priced)]
  type Row = (typeof free)[number]
  const isAsDear = (row: Row, on: Row) => on.dish === row.dish && on.worth >= row.worth
  const stand = (row: Row, on: Row) => {
    const quantity = Math.min(row.quantity, on.quantity)
    row.quantity = roundQuantity(row.quantity - quantity)
    on.quantity = roundQuantity(on.quantity - quantity)
  }
  for (const row of sent) {
    const own = free.find(({ id }) => id === row.id)
    if (own && isAsDear(row, own) && sameJson(own.choices, row.choices)) stand(row, own)
  }
  for (const row of sent.sort((one, other) => other.worth - one.worth)) {
    if (!row.quantity) continue
    const nearness = (on: Row) => (on.id === row.id ? 2 : 0) + ((on.note ?? '') === (row.note ?? '') ? 1 : 0)
    const like = free.filter(({ dish }) => dish === row.dish).sort((one, other) => nearness(other) - nearness(one))
    // The guests of a set menu may choose other dishes of it, of which its price says nothing.
    if (isMenu(rowById(state.items, row.itemId))) for (const on of like) on.quantity = 0
    for (const on of like.toSorted((one, other) => one.worth - other.worth)) if (isAsDear(row, on)) stand(row, on)
    for (const on of like.toSorted((one, other) => other.worth - one.worth)) stand(row, on)
  }
  return withUnsent(state, ticket.id, withoutLeft(state, ticket.id, next, free))
}

/** Where a dish was taken off, stations have one left over: the next slip says nothing of another in the same words. */
function withoutLeft(state: State, ticketId: string, next: readonly BasketLine[], added: readonly BasketLine[]) {
  const held = heldDishes(state, ticketId)
  const asked = slipDishes(
    state,
    linesWithout(next, (line) => quantityIn(added, line)),
  )
  const left = (nameOf: (dish: SlipDish) => string) => {
    const quantities = heldQuantities(held, nameOf)
    for (const dish of asked) quantities.set(nameOf(dish), (quantities.get(nameOf(dish)) ?? 0) - dish.quantity)
    return (dish: SlipDish) => quantities.get(nameOf(dish)) ?? 0
  }
  const [ofDish, inTheseWords] = [left(dishKey), left(({ key }) => dishOfKey(key))]
  const leftOf = (line: BasketLine) =>
    slipDishes(state, [line]).map((dish) => Math.min(ofDish(dish), inTheseWords(dish)))
  return linesWithout(added, (line) => Math.max(0, ...leftOf(line)))
}
