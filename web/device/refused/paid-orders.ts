import { roundQuantity } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import {
  changesOf,
  type Data,
  firstNamed,
  isAmong,
  linesOf,
  lineWith,
  ORDERS,
  orderedFor,
  withData,
} from '../../../shared/tickets/table-work.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'

/** Refused orders whose guests have paid: once their sale counts, they would open a table that has left. */

/** Whether guests paid all dishes of an order with a sale of their table. */
const paysFor = (sale: ClientCommand, order: ClientCommand): boolean =>
  sale.type === 'sale.complete' &&
  ORDERS.includes(order.type) &&
  sale.data.ticketId === order.data.id &&
  // What it took off is still to be taken off.
  !changesOf(order).takenOff.length &&
  linesOf(order.data).every((line) => isAmong(linesOf(sale.data), line))

/** Some dishes of an order that a sale of its table holds: others were put on a bill of their own before. */
function partPaid(sale: ClientCommand, order: ClientCommand): NonNullable<RejectedRow['paid']> {
  if (sale.type !== 'sale.complete' || !ORDERS.includes(order.type) || sale.data.ticketId !== order.data.id) return []
  const { added, takenOff } = changesOf(order)
  const sold = firstNamed(sale.data, linesOf(sale.data))
  const before = firstNamed(order.data, linesOf((order.data.changedFrom ?? {}) as Data))
  return (takenOff.length ? [] : added).flatMap(({ id = '', quantity }) => {
    const paid = (lineWith(sold, id)?.quantity ?? 0) - (lineWith(before, id)?.quantity ?? 0)
    return paid > 0 ? { id, quantity: Math.min(quantity, paid) } : []
  })
}

type Payment = Pick<RejectedRow, 'paidBy' | 'paid'>

function paymentOf(sale: ClientCommand, order: ClientCommand): Payment | null {
  if (paysFor(sale, order)) return { paidBy: sale.id }
  const paid = partPaid(sale, order)
  return paid.length ? { paidBy: sale.id, paid } : null
}

/** How guests paid an order that is refused now, with a sale in the queue. */
export const saleOf = ({ outbox }: Envelope, order: ClientCommand): Payment | undefined =>
  outbox.flatMap((sale) => paymentOf(sale, order) ?? [])[0]

/** The refusals with a new sale: it may hold dishes of an order that was refused while they stood at the till. */
export const withSale = (rows: readonly RejectedRow[], sale: ClientCommand): RejectedRow[] =>
  rows.map((row) => ({ ...row, ...paymentOf(sale, row.command) }))

/** What is left to order once its guests have paid some of it. */
export function withoutPaid({ rejected = [] }: Envelope, { command, paidBy, paid }: RejectedRow): ClientCommand {
  if (!paid || rejected.some(({ id }) => id === paidBy)) return command
  const lines = linesOf(command.data).flatMap((line) => {
    const [named] = firstNamed(command.data, [line])
    const quantity = roundQuantity(line.quantity - (paid.find(({ id }) => id === named?.id)?.quantity ?? 0))
    return quantity > 0 ? { ...line, quantity } : []
  })
  return withData(command, { lines })
}

/** The refusals once a sale has gone without the order that it was made for: that is not to be sent any more. */
export function withPaidOrder(rows: readonly RejectedRow[], { data }: ClientCommand, sent: ClientCommand) {
  const isAsMade = sent.data.ticketId === data.ticketId && sent.data.expectedVersion === data.expectedVersion
  if (sent.type !== 'sale.complete' || !data.ticketId || isAsMade) return [...rows]
  return rows.map((row) => (orderedFor(row.command) === data.ticketId ? { ...row, paidBy: sent.id } : row))
}

/** A sale that was refused without its order too belongs to it again: next time the order may pass first. */
export function withOrder({ rejected = [] }: Envelope, command: ClientCommand): ClientCommand {
  const order = rejected.find((row) => row.paidBy === command.id)?.command
  return order ? withData(command, { ticketId: orderedFor(order) }) : command
}
