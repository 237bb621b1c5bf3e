import { isMenu } from '../catalogue/menus.ts'
import { rowById } from '../core/row-index.ts'
import { linesWithout } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { unitPrice } from './line-worth.ts'
import type { Ticket } from './rows.ts'
import { dishKey, dishQuantities } from './slips.ts'
import { slipsConcerning } from './ticket-slips.ts'

/**
 * Dishes that weren't sent can be removed without a reason. Slips have no prices, so a ticket records which lines are
 * new since its last slip (`unsent`); all others count as sent. Adding a second steak and removing the first doesn't
 * help: the new one then counts as sent.
 */

type Unsent = Pick<Ticket, 'unsent'>
type Counted = Pick<BasketLine, 'id' | 'quantity'>

const lastOrderSlipId = (state: State, ticketId: string): string =>
  slipsConcerning(state, ticketId).findLast(({ lines }) => lines?.some(({ quantity }) => quantity > 0))?.id ?? ''

export const quantityIn = (lines: readonly Counted[], { id }: Counted): number =>
  lines.find((line) => line.id && line.id === id)?.quantity ?? 0

const subtractLines = (lines: readonly BasketLine[], others: readonly Counted[]): BasketLine[] =>
  linesWithout(lines, (line) => quantityIn(others, line))

/**
 * The part of these lines that was sent. All count as sent if the ticket has slips, but no record of what is new since
 * the last one.
 */
export function sentLines(state: State, { id, unsent, lines }: Ticket, candidates: readonly BasketLine[] = lines) {
  if (!slipsConcerning(state, id).length) return []
  return unsent && unsent.slipId === lastOrderSlipId(state, id) ? subtractLines(candidates, unsent.lines) : candidates
}

export const unsentLines = (state: State, ticket: Ticket): BasketLine[] =>
  subtractLines(ticket.lines, sentLines(state, ticket))

/** The record of lines that were added since the last slip. Empty if nothing of the ticket was ever sent. */
export function unsentFields(state: State, ticketId: string, added: readonly Counted[]): Unsent {
  const lines = added.flatMap(({ id, quantity }) => (id && quantity > 0 ? { id, quantity } : []))
  if (!lines.length || !slipsConcerning(state, ticketId).length) return {}
  return { unsent: { slipId: lastOrderSlipId(state, ticketId), lines } }
}

/**
 * Returns the ticket with the record for the lines that move to `newId`. If 1 of 2 coffees was sent and 1 moves, the
 * unsent one stays.
 */
export function splitUnsent(ticket: Ticket, kept: readonly BasketLine[], newId = ''): Ticket {
  const { unsent } = ticket
  if (!unsent) return ticket
  const parts = linesWithout(unsent.lines, (line) => quantityIn(kept, line))
  const lines = parts.flatMap((part) => [part, { ...part, id: `${newId}:${part.id}` }])
  return { ...ticket, unsent: { ...unsent, lines } }
}

/**
 * The unsent lines after a change. A sent line stays sent unless it gets cheaper. For each removed sent dish, the
 * dearest other line with that dish counts as sent.
 */
export function unsentAfter(state: State, ticket: Ticket, next: readonly BasketLine[]): Unsent {
  const sent = sentLines(state, ticket)
  const price = (line: BasketLine) => unitPrice(state, line)
  const wasSent = (line: BasketLine) =>
    sent.some((row) => row.id === line.id && dishKey(row) === dishKey(line) && price(row) <= price(line))
  const stayed = next.filter(wasSent)
  const gone = dishQuantities(subtractLines(sent, stayed))
  const added = linesWithout(next, (line) => (stayed.includes(line) ? quantityIn(sent, line) : 0))
  const unsent = linesWithout(
    added.sort((a, b) => price(b) - price(a)),
    (line) => {
      const due = gone.get(dishKey(line)) ?? 0
      // Set menus of one price may have other dishes: any new one may be the sent one.
      if (!isMenu(rowById(state.items, line.itemId))) gone.set(dishKey(line), Math.max(0, due - line.quantity))
      return due
    },
  )
  return unsentFields(state, ticket.id, unsent)
}
