import { ticketsWithDishesOf } from '../catalogue/past-orders.ts'
import { isEqualJson } from '../core/json.ts'
import { linesWithout } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Ticket } from './rows.ts'
import { wasOpen } from './ticket-guards.ts'
import { firstId, isLineOrPart } from './ticket-record.ts'

/** Reads from a command which ticket and which dishes it concerns. */

export const KITCHEN_COMMANDS: readonly string[] = ['production.send', 'production.release', 'kitchen.send']
export const PAY_COMMANDS: readonly string[] = ['sale.complete', 'ticket.pay']
export const ORDER_COMMANDS: readonly string[] = ['ticket.save', 'ticket.lines.add']

/** True if the order opens its table. Dishes added to an open one come without a name. */
export const isOpeningOrder = ({ type, data }: ClientCommand): boolean =>
  type === 'ticket.save' ? data.expectedRevision == null : type === 'ticket.lines.add' && data.name !== undefined

/** Refused because the dishes have moved or were paid. */
export const MOVED_CODES: readonly string[] = ['TICKET_CLOSED', 'TICKET_REVISION_CONFLICT', 'UNKNOWN_TICKET']

/** Refused because a dish became unavailable. */
export const UNAVAILABLE_CODES: readonly string[] = [
  'ITEM_INACTIVE',
  'MENU_CHOICE_UNAVAILABLE',
  'COMPONENT_UNAVAILABLE',
]

export type CommandData = ClientCommand['data']

/** Id of the ticket that a command adds dishes to, or sends to the kitchen. */
export function orderedTicketId(command: ClientCommand): unknown {
  if (KITCHEN_COMMANDS.includes(command.type)) return command.data.ticketId
  return command.type === 'ticket.split' || ORDER_COMMANDS.includes(command.type) ? createdId(command) : undefined
}

export const linesOf = ({ lines }: CommandData): BasketLine[] => (Array.isArray(lines) ? lines : [])

export const lineById = (lines: readonly BasketLine[], id: unknown) => lines.find((line) => line.id === id)
/** True if the line is among these, with at least its quantity. */
export const includesLine = (lines: readonly BasketLine[], { id, quantity }: BasketLine) =>
  lines.some((line) => line.id === id && line.quantity >= quantity)

export const withData = (command: ClientCommand, data: object): ClientCommand => ({
  ...command,
  data: { ...command.data, ...data },
})

/** Open tickets with some of these dishes, after any split or merge. The ticket itself comes first. */
export const ticketsHolding = (state: State, ticketId: unknown, dishes: readonly BasketLine[]): Ticket[] =>
  [...new Set([...ticketsWithDishesOf(state, ticketId), ...state.tickets])].filter((bill) =>
    bill.lines.some((line) => dishes.some(sameDishTest(bill, line))),
  )

/**
 * Returns a test for the dish of a ticket's line. It compares first ids, since a split or a merge may have renamed the
 * line.
 */
export const sameDishTest = (bill: Ticket, line: BasketLine) => (dish: BasketLine) =>
  dish.itemId === line.itemId && isLineOrPart(firstId(bill, line.id ?? ''), [dish.id ?? ''])

/** Undoes the line ids of a refused split: `b5:c` is `c` again. */
export function withUnsplitIds(state: State, billId: unknown, dishes: readonly BasketLine[]): BasketLine[] {
  const prefix = `${billId}:`
  if (wasOpen(state, String(billId))) return [...dishes]
  return dishes.map((dish) => (dish.id?.startsWith(prefix) ? { ...dish, id: dish.id.slice(prefix.length) } : dish))
}

interface Changes {
  added: BasketLine[]
  removed: BasketLine[]
  /** Removed or changed lines, such as a dish that is now without peanuts. */
  touched: BasketLine[]
}

/** True for a save of an existing ticket that brings no copy: it doesn't tell which of its dishes are new. */
export const lacksCopy = ({ changedFrom, expectedRevision }: CommandData): boolean =>
  !changedFrom && expectedRevision != null

export const withFirstIds = ({ changedFrom }: CommandData, lines: readonly BasketLine[]): BasketLine[] =>
  lines.map((line) => (line.id ? { ...line, id: firstId(changedFrom ?? {}, line.id) } : line))

/** The paid dishes by first id, without those added during the payment. */
export function paidLines(data: CommandData): BasketLine[] {
  const copyLines = linesOf((data.changedFrom ?? data) as CommandData)
  const paid = linesOf(data).filter((line) => lineById(copyLines, line.id))
  return withFirstIds(data, paid)
}

/** The dishes that a split moves, by first id. Empty if the split has no copy. */
export const movedLines = (data: CommandData): BasketLine[] => {
  const ids = Array.isArray(data.lineIds)
    ? data.lineIds
    : linesOf(data).map((row) => (row as { lineId?: string }).lineId)
  const moved = linesOf((data.changedFrom ?? {}) as CommandData).filter(({ id }) => ids.includes(id))
  return withFirstIds(data, moved)
}

/** Compares an order with the copy that it was made from, by first id. */
export function lineChanges({ data }: ClientCommand): Changes {
  const before = withFirstIds(data, linesOf((data.changedFrom ?? {}) as CommandData))
  const after = withFirstIds(data, linesOf(data))
  const difference = (lines: readonly BasketLine[], others: readonly BasketLine[]) =>
    linesWithout(lines, ({ id }) => lineById(others, id)?.quantity ?? 0)
  return {
    added: difference(after, before),
    removed: difference(before, after),
    touched: before.filter((line) => !isEqualJson(line, lineById(after, line.id))),
  }
}

/** Id of the ticket that a command saves or, for a split, of the new one. */
export const createdId = ({ type, data }: ClientCommand): unknown => (type === 'ticket.split' ? data.newId : data.id)
