import { isMenu } from '../catalogue/menus.ts'
import { rowById } from '../core/row-index.ts'
import { linesWithout } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { unitPrice } from './line-worth.ts'
import type { Ticket } from './rows.ts'
import { dishKey, dishQuantities } from './slips.ts'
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

/**
 * What is new once a ticket has these lines. A line that was sent stays so, unless it gets cheaper. For what went from its
 * line, the dearest others of that dish stand.
 */
export function unsentAmong(state: State, ticket: Ticket, next: readonly BasketLine[]): Unsent {
  const sent = sentLines(state, ticket)
  const worth = (line: BasketLine) => unitPrice(state, line)
  const wasSent = (line: BasketLine) =>
    sent.some((row) => row.id === line.id && dishKey(row) === dishKey(line) && worth(row) <= worth(line))
  const stayed = next.filter(wasSent)
  const gone = dishQuantities(without(sent, stayed))
  const added = linesWithout(next, (line) => (stayed.includes(line) ? quantityIn(sent, line) : 0))
  const fresh = linesWithout(
    added.sort((one, other) => worth(other) - worth(one)),
    (line) => {
      const due = gone.get(dishKey(line)) ?? 0
      // The guests of a set menu may choose other dishes of it, of which its price says nothing: each may stand for it.
      if (!isMenu(rowById(state.items, line.itemId))) gone.set(dishKey(line), Math.max(0, due - line.quantity))
      return due
    },
  )
  return withUnsent(state, ticket.id, fresh)
}
