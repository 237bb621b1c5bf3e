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
 * What no station has got may leave its ticket as it came. Slips know no price, so the ticket remembers which lines are new
 * since the last one; all others count as sent, for what they cost now. When a dish that was sent goes from its line, another
 * line with that dish stands for it, and is new no more.
 */

type Unsent = Pick<Ticket, 'unsent'>
type Counted = Pick<BasketLine, 'id' | 'quantity'>

/** The last slip that asked a station to make something. */
const lastOrder = (state: State, ticketId: string): string =>
  concerning(state, ticketId).findLast(({ lines }) => lines?.some(({ quantity }) => quantity > 0))?.id ?? ''

export const quantityIn = (lines: readonly Counted[], { id }: Counted): number =>
  lines.find((line) => line.id && line.id === id)?.quantity ?? 0

const without = (lines: readonly BasketLine[], others: readonly Counted[]): BasketLine[] =>
  linesWithout(lines, (line) => quantityIn(others, line))

/** Lines of a ticket, as far as they were sent. Where nothing is remembered, all may have been. */
export function sentLines(state: State, { id, unsent, lines }: Ticket, among: readonly BasketLine[] = lines) {
  if (!concerning(state, id).length) return []
  return unsent && unsent.slipId === lastOrder(state, id) ? without(among, unsent.lines) : among
}

/** Lines of a ticket, as far as they are new. */
export const newLines = (state: State, ticket: Ticket): BasketLine[] => without(ticket.lines, sentLines(state, ticket))

/** Remembers these lines as new; no need to where no station has heard of the ticket. */
export function withUnsent(state: State, ticketId: string, added: readonly Counted[]): Unsent {
  const lines = added.flatMap(({ id, quantity }) => (id && quantity > 0 ? { id, quantity } : []))
  if (!lines.length || !concerning(state, ticketId).length) return {}
  return { unsent: { slipId: lastOrder(state, ticketId), lines } }
}

/** A ticket as those remember it who leave it for the bill `newId`: what is new stays behind, as far as there is room. */
export function leftBy(ticket: Ticket, kept: readonly BasketLine[], newId = ''): Ticket {
  const { unsent } = ticket
  if (!unsent) return ticket
  const parts = linesWithout(unsent.lines, (line) => quantityIn(kept, line))
  const lines = parts.flatMap((part) => [part, { ...part, id: `${newId}:${part.id}` }])
  return { ...ticket, unsent: { ...unsent, lines } }
}

interface Priced extends BasketLine {
  dish: string
  worth: number
}

const isCheaper = (line: Priced, than: Priced) => Number(line.worth < than.worth)

/** The lines that may stand for one that was sent, the closest in price first, and those that are cheaper last. */
function standIns(sent: Priced, lines: readonly Priced[]): Priced[] {
  const gap = ({ worth }: Priced) => Math.abs(worth - sent.worth)
  const likeness = ({ id, note = '' }: Priced) => (id === sent.id ? 2 : 0) + (note === (sent.note ?? '') ? 1 : 0)
  const isBetter = (one: Priced, other: Priced) =>
    isCheaper(one, sent) - isCheaper(other, sent) || gap(one) - gap(other) || likeness(other) - likeness(one)
  return lines.filter(({ dish }) => dish === sent.dish).sort(isBetter)
}

/** What is new once a ticket has these lines. */
export function unsentAmong(state: State, ticket: Ticket, next: readonly BasketLine[]): Unsent {
  const priced = (line: BasketLine): Priced => ({ ...line, dish: dishKey(line), worth: unitPrice(state, line) })
  const [sent, added] = [sentLines(state, ticket).map(priced), next.map(priced)]
  const stand = (row: Priced, on: Priced) => {
    const quantity = Math.min(row.quantity, on.quantity)
    row.quantity = roundQuantity(row.quantity - quantity)
    on.quantity = roundQuantity(on.quantity - quantity)
  }
  for (const row of sent) {
    const own = added.find(({ id, dish }) => id === row.id && dish === row.dish)
    if (own && !isCheaper(own, row) && sameJson(own.choices, row.choices)) stand(row, own)
  }
  const gone = sent.filter(({ quantity }) => quantity > 0).sort((one, other) => other.worth - one.worth)
  for (const row of gone) {
    const others = standIns(row, added)
    // The guests of a set menu may choose other dishes of it, of which its price says nothing: any may stand for it.
    if (isMenu(rowById(state.items, row.itemId))) for (const on of others) on.quantity = 0
    for (const on of others) stand(row, on)
  }
  return withUnsent(state, ticket.id, withoutLeft(state, ticket.id, next, added))
}

/** Where a dish was taken off, stations have one left over: the next slip says nothing of another in the same words. */
function withoutLeft(state: State, ticketId: string, next: readonly BasketLine[], added: readonly BasketLine[]) {
  const held = heldDishes(state, ticketId)
  const asked = slipDishes(state, without(next, added))
  const left = (nameOf: (dish: Pick<SlipLine, 'key' | 'itemId' | 'variantId' | 'unitId'>) => string) => {
    const quantities = heldQuantities(held, nameOf)
    for (const dish of asked) quantities.set(nameOf(dish), (quantities.get(nameOf(dish)) ?? 0) - dish.quantity)
    return (line: BasketLine) => slipDishes(state, [line]).map((dish) => quantities.get(nameOf(dish)) ?? 0)
  }
  const [ofDish, inTheseWords] = [left(dishKey), left(({ key }) => dishOfKey(key))]
  return linesWithout(added, (line) =>
    Math.max(0, Math.min(Math.max(...ofDish(line)), Math.max(...inTheseWords(line)))),
  )
}
