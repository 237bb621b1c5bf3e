import { ticketsWith } from '../../../shared/catalogue/as-ordered.ts'
import { findById, roundQuantity } from '../../../shared/core/validate.ts'
import { sendAsItFits } from '../../../shared/plugins/production/late-send.ts'
import { ticketParts } from '../../../shared/receipts/held-parts.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { copyOf, copyToSend } from '../../../shared/tickets/changes-since.ts'
import { adaptMove, adaptOrder, guestFields, wasDeletedWith } from '../../../shared/tickets/late-order.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import {
  type CommandData,
  includesLine,
  isSameDishAs,
  lineChanges,
  linesOf,
  MOVED_CODES,
  movedLines,
  ORDER_COMMANDS,
  paidLines,
  SEND_COMMANDS,
  ticketOrderedFor,
  ticketsHolding,
  withData,
  withFirstIds,
  withUnsplitIds,
} from '../../../shared/tickets/table-work.ts'
import { wasOpen } from '../../../shared/tickets/ticket-guards.ts'
import { expectedMarks } from '../../../shared/tickets/ticket-record.ts'
import { type Envelope, isOwnServer, type RejectedRow } from '../envelope.ts'
import { canSignAgain, mayCome } from './sign-again.ts'

/**
 * The shop refused an order or a sale, and went on with the table: how to send it again so that it fits. An example:
 * `shared/tickets/late-tills.md`.
 */

/** These refusals, with the kitchen slips of their orders: a slip was refused since its order was. */
export function withSlips(rows: readonly RejectedRow[], ids: readonly string[]): string[] {
  const orders = rows.filter(({ id, command }) => ids.includes(id) && ORDER_COMMANDS.includes(command.type))
  const tickets = orders.map(({ command }) => ticketOrderedFor(command))
  const isSlip = ({ command }: RejectedRow) =>
    SEND_COMMANDS.includes(command.type) && tickets.includes(command.data.ticketId)
  return [...ids, ...rows.filter((row) => !ids.includes(row.id) && isSlip(row)).map(({ id }) => id)]
}

/** A refused round notes its table's name and guests: once that is paid, the next pull removes it here. */
export function withTable({ state }: Envelope, command: ClientCommand): ClientCommand {
  const table = command.type === 'ticket.lines.add' && findById(state.tickets, command.data.id)
  return table ? { ...command, data: { ...guestFields(table), ...command.data } } : command
}

const isGone = (envelope: Envelope, id: unknown, rows: ReadonlyArray<{ id: string }>) =>
  typeof id === 'string' && !findById(rows, id) && !mayCome(envelope, id)

/** A customer who was deleted meanwhile is named no more. */
function withKnownCustomer(envelope: Envelope, command: ClientCommand): ClientCommand {
  const { customerId, customerGroupId: _, ...data } = command.data
  return isGone(envelope, customerId, envelope.state.customers) ? { ...command, data } : command
}

/**
 * The ticket on which a sale finds its dishes. If the split that made its bill was refused, they still stand on another one. None
 * where they stand nowhere: their order was refused, say for a dish that was switched off, or somebody deleted the ticket.
 */
function billPaid(envelope: Envelope, ticketId: unknown, paid: readonly BasketLine[]): unknown {
  const { state } = envelope
  if (!isGone(envelope, ticketId, state.tickets)) return ticketId
  const [holder] = ticketsHolding(state, ticketId, paid)
  // The table was deleted with these dishes on it.
  if (!holder && wasDeletedWith(state, ticketId, paid)) return undefined
  if (holder && !ticketsWith(state, ticketId).includes(holder)) return holder.id
  if (wasOpen(state, ticketId as string)) return ticketId
  const split = splitMaking(envelope, ticketId)
  return split && billPaid(envelope, split.data.id, paid)
}

/**
 * The table of a sale, where it paid all that stands there, and beside that only dishes whose order was refused: it closes that
 * table. A dish that somebody took off is none of these; it may stand on another bill.
 */
function closesTable({ state, outbox, rejected = [] }: Envelope, { data }: ClientCommand): Ticket | undefined {
  const open = findById(state.tickets, data.ticketId)
  const lines = linesOf(data)
  if (!open?.version || !open.lines.every((line) => includesLine(lines, line))) return undefined
  // Such an order may have gone back into the queue just before.
  const orders = [...rejected.map(({ command }) => command), ...outbox].filter(
    (command) => ticketOrderedFor(command) === data.ticketId,
  )
  const known = [...open.lines, ...orders.flatMap((command) => linesOf(command.data))]
  return lines.every((line) => includesLine(known, line)) ? open : undefined
}

const isSplit = ({ type }: ClientCommand) => type === 'ticket.split'
const splitMaking = ({ rejected = [] }: Envelope, billId: unknown) =>
  rejected.find(({ command }) => isSplit(command) && command.data.newId === billId)?.command

/**
 * A sale with the names that its dishes had before any refused split: of `b5:c`, that is `c`, which still stands on another bill.
 * Another till of the room may have made that split.
 */
function asUndivided(envelope: Envelope, { ticketId, ...data }: CommandData): CommandData {
  const copy = data.changedFrom as CommandData | undefined
  if (!copy) return data
  const { state, rejected = [] } = envelope
  const refused = rejected.filter((row) => isSplit(row.command) && !canSignAgain(state, row))
  const bills = refused.map(({ command }) => `${command.data.newId}:`)
  if (isGone(envelope, ticketId, state.tickets) && !wasOpen(state, String(ticketId))) bills.push(`${ticketId}:`)
  const nameOf = (id: string): string => {
    const bill = bills.find((prefix) => id.startsWith(prefix))
    return bill ? nameOf(id.slice(bill.length)) : id
  }
  const lines = linesOf(copy)
  const names = withFirstIds(data, lines).map(({ id = '' }, index) => [lines[index]?.id, nameOf(id)])
  return { ...data, changedFrom: { ...copy, firstIds: Object.fromEntries(names) } }
}

/** No ticket has this version: a sale that names it pays its own dishes, and not the whole bill. */
const NO_VERSION = 'another-ticket'

function saleAsItFits(envelope: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { ticketId } = command.data
  const data = asUndivided(envelope, command.data)
  const paid = billPaid(envelope, ticketId, paidLines(data))
  const holder = paid === ticketId ? undefined : findById(envelope.state.tickets, paid)
  // Such a sale has a server that somebody else wrote close the whole table, also dishes that nobody paid.
  if (holder && !isOwnServer(envelope) && !holder.lines.every((line) => includesLine(linesOf(data), line)))
    return command
  if (paid !== ticketId) {
    // Both halves of a divided bill may have the same version, and only one of them was paid.
    const version = findById(envelope.state.tickets, paid)?.version
    const isHalf = version !== undefined && version === data.expectedVersion
    const deleted = paid === undefined &&
      wasDeletedWith(envelope.state, ticketId, paidLines(data)) && {
        changedFrom: { lines: [], ...(data.changedFrom as CommandData | undefined), deleted: ticketId },
      }
    const found = { ...(paid != null && { ticketId: paid }), ...(isHalf && { expectedVersion: NO_VERSION }) }
    return { ...command, data: { ...data, ...deleted, ...found } }
  }
  const closed = code === 'TICKET_REVISION_CONFLICT' && closesTable(envelope, command)
  return withData(command, closed ? { expectedVersion: closed.version } : data)
}

/**
 * A share of a bill whose split was refused counts on the bill where its dishes still stand, unless others have paid shares there:
 * the sale of these guests would take those too.
 */
function shareAsItFits(envelope: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { state, outbox, sentAgain = [] } = envelope
  const { lineShares: _lines, ...paid } = command.data
  // Which dishes were paid before two tables were joined, only our own server tells. Their guests' money pays for the table.
  if (code === 'SPLIT_PART_INVALID') return { ...command, data: paid }
  const { ticketId, ...data } = paid
  const split = isGone(envelope, ticketId, state.tickets) ? splitMaking(envelope, ticketId) : undefined
  const [holder] = split ? ticketsHolding(state, split.data.id, movedLines(split.data)) : []
  const sameBill = sentAgain.filter(({ part }) => part?.ticketId === ticketId)
  const own = outbox.flatMap((other) => (findById(sameBill, other.id) ? (other.data.id ?? other.id) : []))
  if (!holder || !ticketParts(state, holder.id).every(({ id }) => own.includes(id))) return command
  return { ...command, data: { ...data, ticketId: holder.id } }
}

/**
 * Somebody took dishes off a table while others put them on new bills: gives a command for each of these bills that takes them off
 * there. Dishes that were paid meanwhile stay paid.
 */
export function offTheirBills(
  { state, rejected = [] }: Envelope,
  command: ClientCommand,
  code: string,
): ClientCommand[] {
  const { id, voidReason } = command.data
  if (!['ticket.save', 'ticket.delete'].includes(command.type) || !MOVED_CODES.includes(code)) return []
  // These dishes stood on a bill whose split was refused too, and may still be made.
  if (rejected.some((row) => row.command.type === 'ticket.split' && row.command.data.newId === id)) return []
  const { added, removed, touched } = lineChanges(command)
  if (added.length || removed.length < touched.length) return []
  const dishes = withUnsplitIds(state, id, removed)
  const left = dishes.map((dish) => ({ ...dish }))
  const changes = ticketsHolding(state, id, dishes).flatMap((bill) => {
    let isHere = false
    const lines = bill.lines.flatMap((line) => {
      let { quantity } = line
      for (const dish of left.filter(isSameDishAs(bill, line))) {
        const going = Math.min(quantity, dish.quantity)
        quantity = roundQuantity(quantity - going)
        dish.quantity = roundQuantity(dish.quantity - going)
      }
      isHere ||= quantity < line.quantity
      return quantity > 0 ? { ...line, quantity } : []
    })
    return isHere ? { bill, lines } : []
  })
  return changes.map(({ bill, lines }, index) => {
    const marks = { id: bill.id, ...expectedMarks(bill), ...(voidReason !== undefined && { voidReason }) }
    const sent = { ...command, id: index ? `${command.id}-${index}-${bill.version}` : command.id }
    const copy = copyToSend(bill)
    // Not everybody may delete tables. Where their own order has dishes left, the command stays a change that names these.
    const isLeft = (dish: BasketLine) => !bill.lines.some((line) => isSameDishAs(bill, line)(dish))
    const rest = lines.length ? [] : withFirstIds(command.data, linesOf(command.data)).filter(isLeft)
    if (!lines.length && !rest.length) return { ...sent, type: 'ticket.delete', data: { ...marks, changedFrom: copy } }
    const changedFrom = { ...copy, lines: [...bill.lines, ...rest] }
    return {
      ...sent,
      type: 'ticket.save',
      data: { ...copyOf(bill), ...marks, changedFrom, lines: [...lines, ...rest] },
    }
  })
}

const MOVES: readonly string[] = ['restaurant.table.move', 'restaurant.table.merge']

/** A refused command, changed so that it fits the tables of now. */
export function asItFits(envelope: Envelope, given: ClientCommand, { code }: Pick<RejectedRow, 'code'>): ClientCommand {
  const command = withKnownCustomer(envelope, given)
  const { type } = command
  if (type === 'sale.complete') return saleAsItFits(envelope, command, code)
  if (type === 'ticket.pay') return shareAsItFits(envelope, command, code)
  if (ORDER_COMMANDS.includes(type)) return adaptOrder(envelope.state, command, code)
  if (SEND_COMMANDS.includes(type)) return sendAsItFits(envelope.state, command)
  // Only our own server judges a split by what its till knew of the table.
  const isMove = MOVES.includes(type) || (isSplit(command) && !isOwnServer(envelope))
  return isMove ? adaptMove(envelope.state, command, code) : command
}
