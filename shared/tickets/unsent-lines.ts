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
 * A dish that no station has got may leave its ticket, and nobody is asked why. Slips know no prices, so the ticket remembers which
 * lines are new since its last slip (`unsent`), and all others count as sent. A cashier can't get around that by adding a second
 * steak and taking off the sent one: the new steak then counts as the one that was sent.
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

/** How many of each line were sent. Where the ticket remembers nothing, all may have been. */
export function sentLines(state: State, { id, unsent, lines }: Ticket, among: readonly BasketLine[] = lines) {
  if (!concerning(state, id).length) return []
  return unsent && unsent.slipId === lastOrder(state, id) ? without(among, unsent.lines) : among
}

/** How many of each line are new. */
export const newLines = (state: State, ticket: Ticket): BasketLine[] => without(ticket.lines, sentLines(state, ticket))

/** The ticket's memory of these new lines; none where no station has heard of the ticket at all. */
export function withUnsent(state: State, ticketId: string, added: readonly Counted[]): Unsent {
  const lines = added.flatMap(({ id, quantity }) => (id && quantity > 0 ? { id, quantity } : []))
  if (!lines.length || !concerning(state, ticketId).length) return {}
  return { unsent: { slipId: lastOrder(state, ticketId), lines } }
}

/** What the bill `newId` remembers that is split off a ticket. Of 2 coffees, 1 sent: where 1 goes, the new one stays behind. */
export function leftBy(ticket: Ticket, kept: readonly BasketLine[], newId = ''): Ticket {
  const { unsent } = ticket
  if (!unsent) return ticket
  const parts = linesWithout(unsent.lines, (line) => quantityIn(kept, line))
  const lines = parts.flatMap((part) => [part, { ...part, id: `${newId}:${part.id}` }])
  return { ...ticket, unsent: { ...unsent, lines } }
}

/**
 * What is new once a ticket has these lines. A sent line stays sent, unless it gets cheaper. For a sent dish that goes, the dearest
 * other line with that dish counts as sent.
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
      // Two set menus of one price may have other dishes: each new one may be the one that was sent.
      if (!isMenu(rowById(state.items, line.itemId))) gone.set(dishKey(line), Math.max(0, due - line.quantity))
      return due
    },
  )
  return withUnsent(state, ticket.id, fresh)
}
