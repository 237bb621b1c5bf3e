import { ticketsWith } from '../../../shared/catalogue/as-ordered.ts'
import { sameJson } from '../../../shared/core/json.ts'
import { findById, roundQuantity } from '../../../shared/core/validate.ts'
import { billsOf } from '../../../shared/plugins/production/late-send.ts'
import { tableOf } from '../../../shared/plugins/restaurant/floor.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import { firstId, mayBeOf } from '../../../shared/tickets/ticket-record.ts'
import { rowMade } from './sign-again.ts'

/** What a command does at a table: the ticket that it is about, and the dishes. */

export const SENDS: readonly string[] = ['production.send', 'production.release', 'kitchen.send']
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

/** What a till told the stations of, as far as it stands on some bill. */
export function sentAndOpen(state: State, data: Data): BasketLine[] {
  const copy = data.changedFrom as Data
  const open = billsOf(state, data).flatMap((bill) => bill.lines.map(({ id = '' }) => firstId(bill, id)))
  return linesOf(copy).filter(({ id = '' }) => open.some((name) => mayBeOf(name, [firstId(copy, id)])))
}

/** The table that a command is about, where this till still knows its name. */
export function tableNamed({ tickets, restaurantTables }: State, data: Data): string | undefined {
  const ticket = findById(tickets, data.ticketId ?? data.id)
  const seat = tableOf(data as Partial<Ticket>)
  return ticket?.name || (typeof data.name === 'string' && data.name) || findById(restaurantTables, seat)?.name
}

export interface Changes {
  added: BasketLine[]
  takenOff: BasketLine[]
  /** The dishes that were taken off or made otherwise, say without peanuts. */
  touched: BasketLine[]
}

/** Lines of a command by the names that they had before any merge that its till knew. */
export const firstNamed = ({ changedFrom }: Data, lines: readonly BasketLine[]): BasketLine[] =>
  lines.map((line) => (line.id ? { ...line, id: firstId((changedFrom ?? {}) as Data, line.id) } : line))

/** What a save ordered, and what it changed of the copy that it was built on, each by its first name. */
export function changesOf({ data }: ClientCommand): Changes {
  const before = firstNamed(data, linesOf((data.changedFrom ?? {}) as Data))
  const after = firstNamed(data, linesOf(data))
  const more = (lines: readonly BasketLine[], than: readonly BasketLine[]) =>
    lines.flatMap((line) => {
      const quantity = roundQuantity(line.quantity - (lineWith(than, line.id)?.quantity ?? 0))
      return quantity > 0 ? { ...line, quantity } : []
    })
  return {
    added: more(after, before),
    takenOff: more(before, after),
    touched: before.filter((line) => !sameJson(line, lineWith(after, line.id))),
  }
}
