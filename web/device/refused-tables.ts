import { findById } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { wasOpen } from '../../shared/tickets/ticket-guards.ts'
import { builtOn } from '../../shared/tickets/ticket-record.ts'
import type { Envelope, RejectedRow } from './envelope.ts'
import { mayCome, rowMade } from './sign-again.ts'

/** What was ordered or paid at a table and refused: the shop went on with that table, and this follows. */

const KITCHEN: readonly string[] = ['production.send', 'kitchen.send']
const ORDERS: readonly string[] = ['ticket.save', 'ticket.lines.add']

/** The ticket that a command orders for. */
function orderedFor(command: ClientCommand): unknown {
  if (KITCHEN.includes(command.type)) return command.data.ticketId
  return command.type === 'ticket.split' || ORDERS.includes(command.type) ? rowMade(command) : undefined
}

const linesOf = ({ data }: ClientCommand) => (data.lines ?? []) as BasketLine[]

const isAmong = (lines: readonly BasketLine[], { id, quantity }: BasketLine) =>
  lines.some((line) => line.id === id && line.quantity >= quantity)

/** Whether guests paid all dishes of an order with a sale of their table. */
const paysFor = (sale: ClientCommand, order: ClientCommand): boolean =>
  sale.type === 'sale.complete' &&
  ORDERS.includes(order.type) &&
  sale.data.ticketId === order.data.id &&
  linesOf(order).every((line) => isAmong(linesOf(sale), line))

/** The sale in the queue with which guests paid an order that is refused now. */
export const saleOf = ({ outbox }: Envelope, order: ClientCommand): string | undefined =>
  outbox.find((sale) => paysFor(sale, order))?.id

/** The refusals with a new sale: it may hold dishes of an order that was refused while they stood at the till. */
export const withSale = (rows: readonly RejectedRow[], sale: ClientCommand): RejectedRow[] =>
  rows.map((row) => (paysFor(sale, row.command) ? { ...row, paidBy: sale.id } : row))

const isLateRound = ({ type }: ClientCommand, code: string | undefined): boolean =>
  type === 'ticket.lines.add' && code === 'TICKET_CLOSED'

/** Whose the dishes of a table are. */
const guestsOf = ({ name = '', ext, diningOption, orderTypeId }: Ticket) => ({
  name,
  ...(ext && { ext }),
  ...(diningOption && { diningOption }),
  ...(orderTypeId && { orderTypeId }),
})

/** Dishes for a table that was paid meanwhile. The next pull takes it from here: they remember whose they are. */
export function withTable({ state }: Envelope, command: ClientCommand, code: string): ClientCommand {
  const table = isLateRound(command, code) && findById(state.tickets, command.data.id)
  return table ? { ...command, data: { ...guestsOf(table), ...command.data } as ClientCommand['data'] } : command
}

/** The open ticket that dishes were to be split from: what their guests paid must leave it, unless it was refused there. */
function splitFrom(
  { state, rejected = [] }: Envelope,
  { ticketId, expectedVersion }: ClientCommand['data'],
  code: string,
) {
  const split = rejected.find(({ command }) => command.type === 'ticket.split' && command.data.newId === ticketId)
  // Without the version that was paid, the whole ticket would count as paid.
  const mayLeave = code === 'UNKNOWN_TICKET' && typeof expectedVersion === 'string'
  return mayLeave ? findById(state.tickets, split?.command.data.id)?.id : undefined
}

/**
 * A sale names a ticket that the shop refused to open, say for a dish switched off while this till was offline: its guests
 * have paid all the same, and it goes without. So does whatever names a customer who was deleted meanwhile.
 */
function standingAlone(envelope: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { state } = envelope
  const { ticketId, ...named } = command.data
  const { customerId, customerGroupId: _, ...unnamed } = named
  const isGone = (id: unknown, rows: ReadonlyArray<{ id: string }>) =>
    typeof id === 'string' && !findById(rows, id) && !mayCome(envelope, id)
  const noTicket = isGone(ticketId, state.tickets) && !wasOpen(state, ticketId as string)
  const noCustomer = isGone(customerId, state.customers)
  if (!noTicket && !noCustomer) return command
  const paid = noTicket ? splitFrom(envelope, command.data, code) : ticketId
  return { ...command, data: { ...(noCustomer ? unnamed : named), ...(paid != null && { ticketId: paid }) } }
}

/**
 * Guests paid all that stands on their table, and dishes that the shop had refused to note there: the sale closes it. What
 * somebody took off meanwhile is no such dish; it may stand on another bill.
 */
function closingTable({ state, rejected = [] }: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { ticketId } = command.data
  const lines = linesOf(command)
  const open = code === 'TICKET_REVISION_CONFLICT' ? findById(state.tickets, ticketId) : undefined
  if (!open?.version || !open.lines.every((line) => isAmong(lines, line))) return command
  const refused = rejected.filter((row) => orderedFor(row.command) === ticketId)
  const known = [...open.lines, ...refused.flatMap((row) => linesOf(row.command))]
  if (!lines.every((line) => isAmong(known, line))) return command
  return { ...command, data: { ...command.data, expectedVersion: open.version } }
}

/**
 * Guests had what they ordered after their table was paid: that is an order of its own, as at a till that knew of the
 * payment, and the kitchen hears of it under that.
 */
function asNextOrder({ state }: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { type, data } = command
  if (isLateRound(command, code)) {
    const id = `${data.id}-2`
    // An earlier round may have opened it, and its guests have moved or grown in number since.
    const open = findById(state.tickets, id)
    return { ...command, data: { ...data, ...(open && guestsOf(open)), id } as ClientCommand['data'] }
  }
  const next = KITCHEN.includes(type) && findById(state.tickets, `${data.ticketId}-2`)
  return next && !findById(state.tickets, data.ticketId)
    ? { ...command, data: { ...data, ticketId: next.id } }
    : command
}

/**
 * The order that was to open a table joins what a later round has opened: laid over it, that round would be lost. It also
 * tells whose dishes these are, unless somebody has since.
 */
function withLaterRounds({ state }: Envelope, command: ClientCommand): ClientCommand {
  const { type, data } = command
  const opens = type === 'ticket.save' ? data.expectedRevision == null : data.name !== undefined
  const open = opens && findById(state.tickets, data.id)
  if (!open) return command
  const lines = linesOf(command)
  // Until the next pull the till still shows it as it was before the refusal.
  if (open.lines.some((line) => lines.some(({ id }) => id === line.id))) return command
  const { id, storeId } = open
  const joined = open.name ? { id, storeId, lines } : { ...data, lines: [...lines, ...open.lines], ...builtOn(open) }
  return { ...command, type: open.name ? 'ticket.lines.add' : 'ticket.save', data: joined as ClientCommand['data'] }
}

/** The refusals once a sale has gone without the order that it was made for: that is not to be sent any more. */
export function withPaidOrder(
  rows: readonly RejectedRow[],
  { data }: ClientCommand,
  sent: ClientCommand,
): RejectedRow[] {
  const isPaid = (row: RejectedRow) => orderedFor(row.command) === data.ticketId
  const isAsMade = sent.data.ticketId === data.ticketId && sent.data.expectedVersion === data.expectedVersion
  if (sent.type !== 'sale.complete' || !data.ticketId || isAsMade) return [...rows]
  return rows.map((row) => (isPaid(row) ? { ...row, paidBy: sent.id } : row))
}

/** A sale that was refused without its order too belongs to it again: next time the order may pass first. */
export function withOrder({ rejected = [] }: Envelope, command: ClientCommand): ClientCommand {
  const order = rejected.find((row) => row.paidBy === command.id)?.command
  if (!order) return command
  return { ...command, data: { ...command.data, ticketId: orderedFor(order) } as ClientCommand['data'] }
}

/** What was done at a table, as far as the shop has gone on with that table since. */
export function asItFits(envelope: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { type } = command
  if (type === 'sale.complete') return closingTable(envelope, standingAlone(envelope, command, code), code)
  if (!ORDERS.includes(type)) return asNextOrder(envelope, command, code)
  return asNextOrder(envelope, withLaterRounds(envelope, standingAlone(envelope, command, code)), code)
}
