import type { ClientCommand } from '../../../shared/state/command.ts'
import {
  includesLine,
  lineChanges,
  linesOf,
  ORDER_COMMANDS,
  orderedTicketId,
  withData,
} from '../../../shared/tickets/table-work.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'

/**
 * Finds refused orders whose guests have paid. Sent after their sale, they would open a table where nobody sits. An
 * example: `shared/tickets/late-tills.md`.
 */

/** True if a sale pays all dishes of an order, or the bill that a split created. */
const paysOrderOrSplit = (sale: ClientCommand, order: ClientCommand): boolean =>
  sale.type === 'sale.complete' &&
  (order.type === 'ticket.split' ? sale.data.ticketId === order.data.newId : paysOrder(sale, order))

const paysOrder = (sale: ClientCommand, order: ClientCommand): boolean =>
  ORDER_COMMANDS.includes(order.type) &&
  sale.data.ticketId === order.data.id &&
  // An order that also removes dishes is still needed.
  !lineChanges(order).removed.length &&
  linesOf(order.data).every((line) => includesLine(linesOf(sale.data), line))

/** Finds the queued sale that pays a refused order. */
export const payingSaleId = ({ outbox }: Envelope, order: ClientCommand): string | undefined =>
  outbox.find((sale) => paysOrderOrSplit(sale, order))?.id

/** Marks refused orders that this sale pays. */
export const withPayingSale = (rows: readonly RejectedRow[], sale: ClientCommand): RejectedRow[] =>
  rows.map((row) => (paysOrderOrSplit(sale, row.command) ? { ...row, paidBy: sale.id } : row))

/**
 * If a sale is sent again for another ticket, or another version of it, marks the refused orders of its first ticket as
 * paid, so that they aren't sent.
 */
export function withPaidOrder(rows: readonly RejectedRow[], { data }: ClientCommand, resent: ClientCommand) {
  const isUnchanged = resent.data.ticketId === data.ticketId && resent.data.expectedVersion === data.expectedVersion
  if (resent.type !== 'sale.complete' || !data.ticketId || isUnchanged) return [...rows]
  return rows.map((row) => (orderedTicketId(row.command) === data.ticketId ? { ...row, paidBy: resent.id } : row))
}

/**
 * If a sale that was sent again without its table is refused once more, restores the table: next time, the order may
 * arrive first.
 */
export function withOriginalTable({ rejected = [] }: Envelope, command: ClientCommand): ClientCommand {
  const order = rejected.find((row) => row.paidBy === command.id)?.command
  return order ? withData(command, { ticketId: orderedTicketId(order) }) : command
}
