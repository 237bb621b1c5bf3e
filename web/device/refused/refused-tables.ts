import { ticketsWithDishesOf } from '../../../shared/catalogue/past-orders.ts'
import { findById, roundQuantity } from '../../../shared/core/validate.ts'
import { adaptSend } from '../../../shared/plugins/production/late-send.ts'
import { ticketParts } from '../../../shared/receipts/held-parts.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { copyOf, copyToSend } from '../../../shared/tickets/changes-since.ts'
import { adaptMove, adaptOrder, guestFields, wasDeletedWith } from '../../../shared/tickets/late-order.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import {
  type CommandData,
  includesLine,
  KITCHEN_COMMANDS,
  lineChanges,
  linesOf,
  MOVED_CODES,
  movedLines,
  ORDER_COMMANDS,
  orderedTicketId,
  paidLines,
  sameDishTest,
  ticketsHolding,
  withData,
  withFirstIds,
  withUnsplitIds,
} from '../../../shared/tickets/table-work.ts'
import { wasOpen } from '../../../shared/tickets/ticket-guards.ts'
import { expectedMarks } from '../../../shared/tickets/ticket-record.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'
import { canSignAgain, mayBeCreated } from './sign-again.ts'

/**
 * Adapts refused orders and sales to the current tables, so that they can be sent again. An example:
 * `shared/tickets/late-tills.md`.
 */

/** Adds the kitchen slips of refused orders, which were refused with them. */
export function withSlipIds(rows: readonly RejectedRow[], ids: readonly string[]): string[] {
  const orders = rows.filter(({ id, command }) => ids.includes(id) && ORDER_COMMANDS.includes(command.type))
  const tickets = orders.map(({ command }) => orderedTicketId(command))
  const isSlip = ({ command }: RejectedRow) =>
    KITCHEN_COMMANDS.includes(command.type) && tickets.includes(command.data.ticketId)
  return [...ids, ...rows.filter((row) => !ids.includes(row.id) && isSlip(row)).map(({ id }) => id)]
}

/** Keeps the table's name and guests with a refused order: once the table is paid, the next pull removes it here. */
export function withTableDetails({ state }: Envelope, command: ClientCommand): ClientCommand {
  const table = command.type === 'ticket.lines.add' && findById(state.tickets, command.data.id)
  return table ? { ...command, data: { ...guestFields(table), ...command.data } } : command
}

/** True if these rows lack it, and no waiting command may create it. */
const isMissing = (envelope: Envelope, id: unknown, rows: ReadonlyArray<{ id: string }>) =>
  typeof id === 'string' && !findById(rows, id) && !mayBeCreated(envelope, id)

/** Removes a customer who was deleted meanwhile. */
function withKnownCustomer(envelope: Envelope, command: ClientCommand): ClientCommand {
  const { customerId, customerGroupId: _, ...data } = command.data
  return isMissing(envelope, customerId, envelope.state.customers) ? { ...command, data } : command
}

/**
 * The ticket that a repeated sale should name: its own, or the one that still has its dishes if the split of its bill
 * was refused. Undefined if they are on none, because their order was refused or the ticket was deleted.
 */
function paidTicketId(envelope: Envelope, ticketId: unknown, dishes: readonly BasketLine[]): unknown {
  const { state } = envelope
  if (!isMissing(envelope, ticketId, state.tickets)) return ticketId
  const [holder] = ticketsHolding(state, ticketId, dishes)
  // The ticket was deleted with these dishes.
  if (!holder && wasDeletedWith(state, ticketId, dishes)) return undefined
  if (holder && !ticketsWithDishesOf(state, ticketId).includes(holder)) return holder.id
  if (wasOpen(state, ticketId as string)) return ticketId
  const split = findSplitOf(envelope, ticketId)
  return split && paidTicketId(envelope, split.data.id, dishes)
}

/**
 * Returns the table if the sale closes it: the sale pays everything there, and beside that only dishes whose order was
 * refused. A dish that somebody removed isn't one of these: it may be on another bill.
 */
function findClosedTable({ state, outbox, rejected = [] }: Envelope, { data }: ClientCommand): Ticket | undefined {
  const ticket = findById(state.tickets, data.ticketId)
  const lines = linesOf(data)
  if (!ticket?.version || !ticket.lines.every((line) => includesLine(lines, line))) return undefined
  // Such an order may already be queued again.
  const orders = [...rejected.map(({ command }) => command), ...outbox].filter(
    (command) => orderedTicketId(command) === data.ticketId,
  )
  const knownLines = [...ticket.lines, ...orders.flatMap((command) => linesOf(command.data))]
  return lines.every((line) => includesLine(knownLines, line)) ? ticket : undefined
}

const isSplit = ({ type }: ClientCommand) => type === 'ticket.split'
const findSplitOf = ({ rejected = [] }: Envelope, billId: unknown) =>
  rejected.find(({ command }) => isSplit(command) && command.data.newId === billId)?.command

/**
 * Restores the ids that dishes had before refused splits: `b5:c` is `c`, which is still on another bill. The split may
 * be another till's. Leaves out `ticketId`, which the caller decides.
 */
function withoutRefusedSplits(envelope: Envelope, { ticketId, ...data }: CommandData): CommandData {
  const copy = data.changedFrom as CommandData | undefined
  if (!copy) return data
  const { state, rejected = [] } = envelope
  const refused = rejected.filter((row) => isSplit(row.command) && !canSignAgain(state, row))
  const bills = refused.map(({ command }) => `${command.data.newId}:`)
  if (isMissing(envelope, ticketId, state.tickets) && !wasOpen(state, String(ticketId))) bills.push(`${ticketId}:`)
  const originalId = (id: string): string => {
    const bill = bills.find((prefix) => id.startsWith(prefix))
    return bill ? originalId(id.slice(bill.length)) : id
  }
  const lines = linesOf(copy)
  const firstIds = withFirstIds(data, lines).map(({ id = '' }, index) => [lines[index]?.id, originalId(id)])
  return { ...data, changedFrom: { ...copy, firstIds: Object.fromEntries(firstIds) } }
}

/** Matches no ticket, so that the sale pays only its own dishes and not the whole bill. */
const NO_VERSION = 'another-ticket'

/** Lets a sale pay the ticket that has its dishes now. */
function adaptSale(envelope: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { ticketId } = command.data
  const data = withoutRefusedSplits(envelope, command.data)
  const paidId = paidTicketId(envelope, ticketId, paidLines(data))
  const holder = paidId === ticketId ? undefined : findById(envelope.state.tickets, paidId)
  // A third-party server would close the whole table, including unpaid dishes.
  if (holder && envelope.state.thirdParty && !holder.lines.every((line) => includesLine(linesOf(data), line)))
    return command
  if (paidId !== ticketId) {
    // Both halves of a split bill may have the same version, but only one was paid.
    const version = findById(envelope.state.tickets, paidId)?.version
    const isHalf = version !== undefined && version === data.expectedVersion
    const deleted = paidId === undefined &&
      wasDeletedWith(envelope.state, ticketId, paidLines(data)) && {
        changedFrom: { lines: [], ...(data.changedFrom as CommandData | undefined), deleted: ticketId },
      }
    const changes = { ...(paidId != null && { ticketId: paidId }), ...(isHalf && { expectedVersion: NO_VERSION }) }
    return { ...command, data: { ...data, ...deleted, ...changes } }
  }
  const closedTable = code === 'TICKET_REVISION_CONFLICT' && findClosedTable(envelope, command)
  return withData(command, closedTable ? { expectedVersion: closedTable.version } : data)
}

/**
 * Moves a share to the bill that still has its dishes, if their split was refused. Not if others paid shares there,
 * which the sale of these guests would use up.
 */
function adaptShare(envelope: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { state, outbox, sentAgain = [] } = envelope
  const { lineShares: _lines, ...share } = command.data
  // A third-party server can't tell which dishes were paid before tables were merged, so the share pays for the whole
  // table.
  if (code === 'SPLIT_PART_INVALID') return { ...command, data: share }
  const { ticketId, ...data } = share
  const split = isMissing(envelope, ticketId, state.tickets) ? findSplitOf(envelope, ticketId) : undefined
  const [holder] = split ? ticketsHolding(state, split.data.id, movedLines(split.data)) : []
  const sameBill = sentAgain.filter(({ part }) => part?.ticketId === ticketId)
  const ownIds = outbox.flatMap((other) => (findById(sameBill, other.id) ? (other.data.id ?? other.id) : []))
  if (!holder || !ticketParts(state, holder.id).every(({ id }) => ownIds.includes(id))) return command
  return { ...command, data: { ...data, ticketId: holder.id } }
}

/**
 * If dishes were removed from a table while others moved them to new bills, returns a command for each of these bills.
 * Dishes that were paid stay paid.
 */
export function removalsFromBills(
  { state, rejected = [] }: Envelope,
  command: ClientCommand,
  code: string,
): ClientCommand[] {
  const { id, voidReason } = command.data
  if (!['ticket.save', 'ticket.delete'].includes(command.type) || !MOVED_CODES.includes(code)) return []
  // The bill's own split was refused too, and may still be made.
  if (rejected.some((row) => row.command.type === 'ticket.split' && row.command.data.newId === id)) return []
  const { added, removed, touched } = lineChanges(command)
  if (added.length || removed.length < touched.length) return []
  const dishes = withUnsplitIds(state, id, removed)
  const remaining = dishes.map((dish) => ({ ...dish }))
  const changes = ticketsHolding(state, id, dishes).flatMap((bill) => {
    let isChanged = false
    const lines = bill.lines.flatMap((line) => {
      let { quantity } = line
      for (const dish of remaining.filter(sameDishTest(bill, line))) {
        const removedQuantity = Math.min(quantity, dish.quantity)
        quantity = roundQuantity(quantity - removedQuantity)
        dish.quantity = roundQuantity(dish.quantity - removedQuantity)
      }
      isChanged ||= quantity < line.quantity
      return quantity > 0 ? { ...line, quantity } : []
    })
    return isChanged ? { bill, lines } : []
  })
  return changes.map(({ bill, lines }, index) => {
    const marks = { id: bill.id, ...expectedMarks(bill), ...(voidReason !== undefined && { voidReason }) }
    const removal = { ...command, id: index ? `${command.id}-${index}-${bill.version}` : command.id }
    const copy = copyToSend(bill)
    // Not everybody may delete tables, so the command stays a change if their own order has dishes left.
    const isLeft = (dish: BasketLine) => !bill.lines.some((line) => sameDishTest(bill, line)(dish))
    const ownDishes = lines.length ? [] : withFirstIds(command.data, linesOf(command.data)).filter(isLeft)
    if (!lines.length && !ownDishes.length)
      return { ...removal, type: 'ticket.delete', data: { ...marks, changedFrom: copy } }
    const changedFrom = { ...copy, lines: [...bill.lines, ...ownDishes] }
    return {
      ...removal,
      type: 'ticket.save',
      data: { ...copyOf(bill), ...marks, changedFrom, lines: [...lines, ...ownDishes] },
    }
  })
}

const MOVE_COMMANDS: readonly string[] = ['restaurant.table.move', 'restaurant.table.merge']

/** Adapts a refused command to the current tables. */
export function adaptCommand(
  envelope: Envelope,
  refused: ClientCommand,
  { code }: Pick<RejectedRow, 'code'>,
): ClientCommand {
  const command = withKnownCustomer(envelope, refused)
  const { type } = command
  if (type === 'sale.complete') return adaptSale(envelope, command, code)
  if (type === 'ticket.pay') return adaptShare(envelope, command, code)
  if (ORDER_COMMANDS.includes(type)) return adaptOrder(envelope.state, command, code)
  if (KITCHEN_COMMANDS.includes(type)) return adaptSend(envelope.state, command)
  // Our own server compares a split with the till's copy of the table, so it needs no change.
  const isMove = MOVE_COMMANDS.includes(type) || (isSplit(command) && envelope.state.thirdParty)
  return isMove ? adaptMove(envelope.state, command, code) : command
}
