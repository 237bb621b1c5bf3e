import { ticketsWith } from '../catalogue/as-ordered.ts'
import { sameJson } from '../core/json.ts'
import { linesWithout } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { wasOpen } from './ticket-guards.ts'
import { firstId, mayBeOf } from './ticket-record.ts'

/** What a command does at a table: the ticket that it is about, and the dishes. */

export const SENDS: readonly string[] = ['production.send', 'production.release', 'kitchen.send']
export const PAYS: readonly string[] = ['sale.complete', 'ticket.pay']
export const ORDERS: readonly string[] = ['ticket.save', 'ticket.lines.add']

/** The dishes of a table went to another, or were paid. */
export const ELSEWHERE: readonly string[] = ['TICKET_CLOSED', 'TICKET_REVISION_CONFLICT', 'UNKNOWN_TICKET']

/** A dish that was taken off the menu while its guests ordered it. */
export const OFF_CODES: readonly string[] = ['ITEM_INACTIVE', 'MENU_CHOICE_UNAVAILABLE', 'COMPONENT_UNAVAILABLE']

export type Data = ClientCommand['data']

/** The ticket that a command orders for. */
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

/**
 * The open tickets that hold some of these dishes by now, those of their own table first: after a split or a merge, or where
 * the shop refused one that this till had made.
 */
export const ticketsHolding = (state: State, ticketId: unknown, dishes: readonly BasketLine[]): Ticket[] =>
  [...new Set([...ticketsWith(state, ticketId), ...state.tickets])].filter((bill) =>
    bill.lines.some((line) => dishes.some(isThis(bill, line))),
  )

/** Whether a dish of a command is on this line, whatever a split or a merge has called it since. */
export const isThis = (bill: Ticket, line: BasketLine) => (dish: BasketLine) =>
  dish.itemId === line.itemId && mayBeOf(firstId(bill, line.id ?? ''), [dish.id ?? ''])

/** Dishes of a bill that never came to be, as the bill called them that they were to leave: another till may have divided it. */
export function undivided(state: State, billId: unknown, dishes: readonly BasketLine[]): BasketLine[] {
  const own = `${billId}:`
  if (wasOpen(state, String(billId))) return [...dishes]
  return dishes.map((dish) => (dish.id?.startsWith(own) ? { ...dish, id: dish.id.slice(own.length) } : dish))
}

export interface Changes {
  added: BasketLine[]
  removed: BasketLine[]
  /** The dishes that were taken off or made otherwise, say without peanuts. */
  touched: BasketLine[]
}

/** Lines of a command by the names that they had before any merge that its till knew. */
export const firstNamed = ({ changedFrom }: Data, lines: readonly BasketLine[]): BasketLine[] =>
  lines.map((line) => (line.id ? { ...line, id: firstId((changedFrom ?? {}) as Data, line.id) } : line))

/** What guests paid of the copy that their till had. What was added as they paid never stood on the table. */
export function paidOf(data: Data): BasketLine[] {
  const known = linesOf((data.changedFrom ?? data) as Data)
  const paid = linesOf(data).filter((line) => lineWith(known, line.id))
  return firstNamed(data, paid)
}

/** The dishes of a split, by their first names; none where its till doesn't tell them. */
export const movedBy = (data: Data): BasketLine[] => {
  const ids = Array.isArray(data.lineIds)
    ? data.lineIds
    : linesOf(data).map((row) => (row as { lineId?: string }).lineId)
  const moved = linesOf((data.changedFrom ?? {}) as Data).filter(({ id }) => ids.includes(id))
  return firstNamed(data, moved)
}

/** What a save ordered, and what it changed of the copy that it was built on, each by its first name. */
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

/** The row that a command makes, if it makes one. */
export const rowMade = ({ type, data }: ClientCommand): unknown => (type === 'ticket.split' ? data.newId : data.id)
