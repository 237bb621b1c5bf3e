import { ticketsWith } from '../catalogue/as-ordered.ts'
import { sameJson } from '../core/json.ts'
import { linesWithout } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { wasOpen } from './ticket-guards.ts'
import { firstId, mayBeOf } from './ticket-record.ts'

/** What a command does at a table: which ticket it is about, and which dishes. */

export const SENDS: readonly string[] = ['production.send', 'production.release', 'kitchen.send']
export const PAYS: readonly string[] = ['sale.complete', 'ticket.pay']
export const ORDERS: readonly string[] = ['ticket.save', 'ticket.lines.add']

/** Refusals of work on dishes that went to another table, or were paid. */
export const ELSEWHERE: readonly string[] = ['TICKET_CLOSED', 'TICKET_REVISION_CONFLICT', 'UNKNOWN_TICKET']

/** Refusals of a dish that was switched off while its guests ordered it. */
export const OFF_CODES: readonly string[] = ['ITEM_INACTIVE', 'MENU_CHOICE_UNAVAILABLE', 'COMPONENT_UNAVAILABLE']

export type Data = ClientCommand['data']

/** The ticket that gets dishes by a command, or whose dishes it sends to the kitchen. */
export function orderedFor(command: ClientCommand): unknown {
  if (SENDS.includes(command.type)) return command.data.ticketId
  return command.type === 'ticket.split' || ORDERS.includes(command.type) ? rowMade(command) : undefined
}

export const linesOf = ({ lines }: Data): BasketLine[] => (Array.isArray(lines) ? lines : [])

export const lineWith = (lines: readonly BasketLine[], id: unknown) => lines.find((line) => line.id === id)
export const isAmong = (lines: readonly BasketLine[], { id, quantity }: BasketLine) =>
  lines.some((line) => line.id === id && line.quantity >= quantity)

export const withData = (command: ClientCommand, data: object): ClientCommand => ({
  ...command,
  data: { ...command.data, ...data },
})

/** The open tickets on which some of these dishes stand by now, whatever was split or joined since. Their own table comes first. */
export const ticketsHolding = (state: State, ticketId: unknown, dishes: readonly BasketLine[]): Ticket[] =>
  [...new Set([...ticketsWith(state, ticketId), ...state.tickets])].filter((bill) =>
    bill.lines.some((line) => dishes.some(isThis(bill, line))),
  )

/** Tells whether a dish is the one on this line, though a split or a merge may have renamed that. */
export const isThis = (bill: Ticket, line: BasketLine) => (dish: BasketLine) =>
  dish.itemId === line.itemId && mayBeOf(firstId(bill, line.id ?? ''), [dish.id ?? ''])

/** Dishes of a bill whose split was refused, by the names that they had before it: `b5:c` is `c` again. */
export function undivided(state: State, billId: unknown, dishes: readonly BasketLine[]): BasketLine[] {
  const own = `${billId}:`
  if (wasOpen(state, String(billId))) return [...dishes]
  return dishes.map((dish) => (dish.id?.startsWith(own) ? { ...dish, id: dish.id.slice(own.length) } : dish))
}

interface Changes {
  added: BasketLine[]
  removed: BasketLine[]
  /** Dishes that were taken off, or changed, say to one without peanuts. */
  touched: BasketLine[]
}

/** A save of an open table that doesn't tell the copy that it changed: nobody knows which of its dishes are new. */
export const hidesChanges = ({ changedFrom, expectedRevision }: Data): boolean =>
  !changedFrom && expectedRevision != null

/** Lines of a command by their first names, which they had before any merge. */
export const firstNamed = ({ changedFrom }: Data, lines: readonly BasketLine[]): BasketLine[] =>
  lines.map((line) => (line.id ? { ...line, id: firstId(changedFrom ?? {}, line.id) } : line))

/** The dishes that guests paid, by first names, without those that were added as they paid: these never stood on the table. */
export function paidOf(data: Data): BasketLine[] {
  const known = linesOf((data.changedFrom ?? data) as Data)
  const paid = linesOf(data).filter((line) => lineWith(known, line.id))
  return firstNamed(data, paid)
}

/** The dishes that a split moves, by first names; none where its till doesn't tell its copy. */
export const movedBy = (data: Data): BasketLine[] => {
  const ids = Array.isArray(data.lineIds)
    ? data.lineIds
    : linesOf(data).map((row) => (row as { lineId?: string }).lineId)
  const moved = linesOf((data.changedFrom ?? {}) as Data).filter(({ id }) => ids.includes(id))
  return firstNamed(data, moved)
}

/** What an order adds to the copy that its till had, and what it takes off or changes there, by first names. */
export function changesOf({ data }: ClientCommand): Changes {
  const before = firstNamed(data, linesOf((data.changedFrom ?? {}) as Data))
  const after = firstNamed(data, linesOf(data))
  const more = (lines: readonly BasketLine[], than: readonly BasketLine[]) =>
    linesWithout(lines, ({ id }) => lineWith(than, id)?.quantity ?? 0)
  return {
    added: more(after, before),
    removed: more(before, after),
    touched: before.filter((line) => !sameJson(line, lineWith(after, line.id))),
  }
}

/** The id of the row that a command makes. */
export const rowMade = ({ type, data }: ClientCommand): unknown => (type === 'ticket.split' ? data.newId : data.id)
