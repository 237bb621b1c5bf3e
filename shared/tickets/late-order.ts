import { nextOrderId } from '../catalogue/past-orders.ts'
import { sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { findMergeTarget } from '../receipts/held-parts.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { copyToSend } from './changes-since.ts'
import type { Ticket } from './rows.ts'
import {
  type CommandData,
  isOpeningOrder,
  lacksCopy,
  lineById,
  lineChanges,
  linesOf,
  ORDER_COMMANDS,
  ticketsHolding,
  withData,
} from './table-work.ts'
import { expectedMarks } from './ticket-record.ts'

/** Adapts commands that the shop refused because their table had changed, so that they can be sent again. */

export const guestFields = ({ name, ext, diningOption, orderTypeId }: Partial<Ticket>) => ({
  ...(name && { name }),
  ...(ext && { ext }),
  ...(diningOption && { diningOption }),
  ...(orderTypeId && { orderTypeId }),
})

/** The data of a command that adds lines to a ticket without changing its guests. */
export const linesData = (
  { id, storeId }: { id?: unknown; storeId?: unknown },
  lines: readonly BasketLine[],
): CommandData => ({
  id,
  ...(storeId !== undefined && { storeId }),
  lines,
})

/**
 * If the table was paid before this order arrived, its new dishes open the table's next order, or join it. Returns the
 * command unchanged if somebody has to decide.
 */
function toNextOrder(state: State, command: ClientCommand): ClientCommand {
  const { tickets } = state
  const { type, data } = command
  if (lacksCopy(data)) return command
  const id = nextOrderId(data.id)
  const { added, removed } = lineChanges(command)
  const open = findById(tickets, id)
  // If the next order is open and has all dishes that the save removes, the save is applied to it.
  if (type === 'ticket.save' && open && removed.every((line) => lineById(open.lines, line.id))) {
    return withData(command, { id, ticketId: id })
  }
  // The command removes dishes that have moved to another open ticket: somebody has to decide.
  if (ticketsHolding(state, data.id, removed).length) return command
  if (!added.length) return command
  const lines = type === 'ticket.save' ? added.map(({ discount: _given, ...dish }) => dish) : added
  const joined = open ? undefined : findMergeTarget(state, data.id)
  if (joined) return { ...command, type: 'ticket.lines.add', data: linesData(joined, lines) }
  const guests = guestFields(open ?? data)
  const customer = data.customerId != null && { customerId: data.customerId }
  return { ...command, type: 'ticket.lines.add', data: { ...guests, ...customer, ...linesData(data, lines), id } }
}

/**
 * The order that opened a table was refused, and a later one opened it instead. Saved over that ticket, the refused
 * order would wipe out the later dishes, so its own are added to them. It still names the table and its guests, unless
 * somebody has done that since.
 */
function addToOpenTicket(state: State, command: ClientCommand): ClientCommand {
  const { data } = command
  const open = isOpeningOrder(command) && findById(state.tickets, data.id)
  const lines = linesOf(data)
  // These dishes are there only because this till still shows the table as before the refusal.
  if (!open || open.lines.some((line) => lineById(lines, line.id))) return command
  if (open.name) return { ...command, type: 'ticket.lines.add', data: linesData(open, lines) }
  // `changedFrom` limits the save to the added dishes, also if a restored server has other ones.
  const merged = { lines: [...lines, ...open.lines], ...expectedMarks(open), changedFrom: copyToSend(open) }
  return withData({ ...command, type: 'ticket.save' }, merged)
}

export function adaptOrder(state: State, command: ClientCommand, refusalCode: string): ClientCommand {
  if (refusalCode === 'TICKET_CLOSED' && !findById(state.tickets, command.data.id)) return toNextOrder(state, command)
  return addToOpenTicket(state, command)
}

/**
 * Dishes without which the shop would accept the order, such as a cake that sold out. Empty if the order is refused for
 * another reason.
 */
export function refusedDishes(command: ClientCommand, isAccepted: (command: ClientCommand) => boolean): BasketLine[] {
  if (!ORDER_COMMANDS.includes(command.type) || isAccepted(command)) return []
  const previousLines = linesOf((command.data.changedFrom ?? {}) as CommandData)
  const added = linesOf(command.data).filter((line) => !lineById(previousLines, line.id))
  const refused = added.filter((line) => !isAccepted(withData(command, { lines: [...previousLines, line] })))
  return refused.length < added.length || previousLines.length ? refused : []
}

/** Repeats a move or a merge on the current revisions. If the table is occupied, both parties keep their bills. */
export function adaptMove({ tickets }: State, command: ClientCommand, refusalCode: string): ClientCommand {
  const { id, targetId, expectedRevision, expectedRevisions, expectedVersion } = command.data
  const expectedMarksOf = (ticketId: unknown) => expectedMarks(findById(tickets, ticketId) ?? {})
  const revisions = [id, targetId].map((ticketId) => [ticketId, expectedMarksOf(ticketId).expectedRevision])
  return withData(command, {
    ...(expectedRevision !== undefined && { expectedRevision: expectedMarksOf(id).expectedRevision }),
    ...(expectedVersion !== undefined && expectedMarksOf(id)),
    ...(refusalCode === 'TABLE_OCCUPIED' && { keep: true }),
    ...(expectedRevisions !== undefined && { expectedRevisions: Object.fromEntries(revisions) }),
  })
}

/** True if the ticket was deleted with all of these dishes on it. */
export function wasDeletedWith({ voids = [] }: State, ticketId: unknown, dishes: readonly BasketLine[]): boolean {
  const deletion = voids.findLast((row) => row.kind === 'ticket' && row.ticketId === ticketId)
  const countOf = (lines: ReadonlyArray<{ itemId: string; quantity: number }>, itemId: string) =>
    sum(lines, (line) => (line.itemId === itemId ? line.quantity : 0))
  return (
    deletion !== undefined && dishes.every(({ itemId }) => countOf(dishes, itemId) <= countOf(deletion.lines, itemId))
  )
}
