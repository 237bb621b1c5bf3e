import type { ClientCommand } from '../../../shared/state/command.ts'
import {
  includesLine,
  lineChanges,
  linesOf,
  ORDER_COMMANDS,
  ticketOrderedFor,
  withData,
} from '../../../shared/tickets/table-work.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'

/**
 * The shop refused an order, and its guests have paid it all the same. If it came after their sale, it would open a table at which
 * nobody sits. An example: `shared/tickets/late-tills.md`.
 */

/** Whether guests paid all dishes of an order with a sale of their table, or the bill that a split made for them. */
const paysFor = (sale: ClientCommand, order: ClientCommand): boolean =>
  sale.type === 'sale.complete' &&
  (order.type === 'ticket.split' ? sale.data.ticketId === order.data.newId : paysOrder(sale, order))

const paysOrder = (sale: ClientCommand, order: ClientCommand): boolean =>
  ORDER_COMMANDS.includes(order.type) &&
  sale.data.ticketId === order.data.id &&
  // An order that also takes dishes off still has to do that.
  !lineChanges(order).removed.length &&
  linesOf(order.data).every((line) => includesLine(linesOf(sale.data), line))

/** The sale in the queue with which guests paid an order that is refused now. */
export const saleOf = ({ outbox }: Envelope, order: ClientCommand): string | undefined =>
  outbox.find((sale) => paysFor(sale, order))?.id

/** Notes at each refused order whether this new sale pays it. */
export const withSale = (rows: readonly RejectedRow[], sale: ClientCommand): RejectedRow[] =>
  rows.map((row) => (paysFor(sale, row.command) ? { ...row, paidBy: sale.id } : row))

/** A sale goes again without its table, whose order was refused: notes that it pays that order, which then stays away. */
export function withPaidOrder(rows: readonly RejectedRow[], { data }: ClientCommand, sent: ClientCommand) {
  const isAsMade = sent.data.ticketId === data.ticketId && sent.data.expectedVersion === data.expectedVersion
  if (sent.type !== 'sale.complete' || !data.ticketId || isAsMade) return [...rows]
  return rows.map((row) => (ticketOrderedFor(row.command) === data.ticketId ? { ...row, paidBy: sent.id } : row))
}

/** Refused once more, such a sale names its table again: next time, the order may have come before it. */
export function withOrder({ rejected = [] }: Envelope, command: ClientCommand): ClientCommand {
  const order = rejected.find((row) => row.paidBy === command.id)?.command
  return order ? withData(command, { ticketId: ticketOrderedFor(order) }) : command
}
