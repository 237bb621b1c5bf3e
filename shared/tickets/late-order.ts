import { nextOrder } from '../catalogue/as-ordered.ts'
import { sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { joinedTo } from '../receipts/held-parts.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { toldOf } from './changes-since.ts'
import type { Ticket } from './rows.ts'
import {
  changesOf,
  type Data,
  hidesChanges,
  linesOf,
  lineWith,
  ORDERS,
  ticketsHolding,
  withData,
} from './table-work.ts'
import { builtOn } from './ticket-record.ts'

/** A till did something at a table, and the shop refused it, having gone on with that table: how it fits the tables of now. */

/** What an order says of its guests: their table, and how they eat. */
export const guestsOf = ({ name, ext, diningOption, orderTypeId }: Partial<Ticket>) => ({
  ...(name && { name }),
  ...(ext && { ext }),
  ...(diningOption && { diningOption }),
  ...(orderTypeId && { orderTypeId }),
})

/** An order of some dishes for a ticket that says nothing of its guests. */
export const roundOf = ({ id, storeId }: { id?: unknown; storeId?: unknown }, lines: readonly BasketLine[]): Data => ({
  id,
  ...(storeId !== undefined && { storeId }),
  lines,
})

/**
 * Guests had another tea after their table was paid: that is the table's next order, as at a till that knew of the payment. An
 * earlier tea may have opened that order already.
 */
function asNextOrder(state: State, command: ClientCommand): ClientCommand {
  const { tickets } = state
  const { type, data } = command
  if (hidesChanges(data)) return command
  const id = nextOrder(data.id)
  const { added, removed } = changesOf(command)
  const open = findById(tickets, id)
  // The next order is open already: a save that takes off none but its dishes becomes a save of it.
  if (type === 'ticket.save' && open && removed.every((line) => lineWith(open.lines, line.id))) {
    return withData(command, { id, ticketId: id })
  }
  // This command took off dishes that stand on another table by now, which these guests joined: people have to look there.
  if (ticketsHolding(state, data.id, removed).length) return command
  if (!added.length) return command
  const lines = type === 'ticket.save' ? added.map(({ discount: _given, ...dish }) => dish) : added
  const whole = open ? undefined : joinedTo(state, data.id)
  if (whole) return { ...command, type: 'ticket.lines.add', data: roundOf(whole, lines) }
  const guests = guestsOf(open ?? data)
  const customer = data.customerId != null && { customerId: data.customerId }
  return { ...command, type: 'ticket.lines.add', data: { ...guests, ...customer, ...roundOf(data, lines), id } }
}

/**
 * The first order of a table was refused, and a second one opened that table. Saved over it, the first would wipe out the second,
 * so its dishes are added. It still names the table and its guests, unless somebody has done that since.
 */
function withLaterRounds(state: State, command: ClientCommand): ClientCommand {
  const { type, data } = command
  const opens = type === 'ticket.save' ? data.expectedRevision == null : data.name !== undefined
  const open = opens && findById(state.tickets, data.id)
  const lines = linesOf(data)
  // Such a dish is there only because this till still shows the table as before the refusal, until its next pull.
  if (!open || open.lines.some((line) => lineWith(lines, line.id))) return command
  if (open.name) return { ...command, type: 'ticket.lines.add', data: roundOf(open, lines) }
  // With that copy, only these dishes are added, also where a server that was put back has the table otherwise.
  const whole = { lines: [...lines, ...open.lines], ...builtOn(open), changedFrom: toldOf(open) }
  return withData({ ...command, type: 'ticket.save' }, whole)
}

/** A refused order as it fits now: for the next order of a table that was paid, or beside later orders. */
export function orderAsItFits(state: State, command: ClientCommand, code: string): ClientCommand {
  if (code === 'TICKET_CLOSED' && !findById(state.tickets, command.data.id)) return asNextOrder(state, command)
  return withLaterRounds(state, command)
}

/**
 * The dishes for which alone an order is refused, such as a cake that was switched off meanwhile: without them the shop takes
 * the rest. None where it is refused for something else.
 */
export function dishesRefused(command: ClientCommand, isTaken: (command: ClientCommand) => boolean): BasketLine[] {
  if (!ORDERS.includes(command.type) || isTaken(command)) return []
  const known = linesOf((command.data.changedFrom ?? {}) as Data)
  const added = linesOf(command.data).filter((line) => !lineWith(known, line.id))
  const refused = added.filter((line) => !isTaken(withData(command, { lines: [...known, line] })))
  return refused.length < added.length || known.length ? refused : []
}

/** Guests move or join others, whatever was ordered since. Where others sit at that table by now, each party keeps its bill. */
export function moveAsItFits({ tickets }: State, command: ClientCommand, code: string): ClientCommand {
  const { id, targetId, expectedRevision, expectedRevisions, expectedVersion } = command.data
  const marksOf = (ticketId: unknown) => builtOn(findById(tickets, ticketId) ?? {})
  const revisions = [id, targetId].map((ticketId) => [ticketId, marksOf(ticketId).expectedRevision])
  return withData(command, {
    ...(expectedRevision !== undefined && { expectedRevision: marksOf(id).expectedRevision }),
    ...(expectedVersion !== undefined && marksOf(id)),
    ...(code === 'TABLE_OCCUPIED' && { keep: true }),
    ...(expectedRevisions !== undefined && { expectedRevisions: Object.fromEntries(revisions) }),
  })
}

/** Whether somebody deleted that ticket while all of these dishes stood on it. */
export function wasDeletedWith({ voids = [] }: State, ticketId: unknown, dishes: readonly BasketLine[]): boolean {
  const gone = voids.findLast((row) => row.kind === 'ticket' && row.ticketId === ticketId)
  const countOf = (lines: ReadonlyArray<{ itemId: string; quantity: number }>, itemId: string) =>
    sum(lines, (line) => (line.itemId === itemId ? line.quantity : 0))
  return gone !== undefined && dishes.every(({ itemId }) => countOf(dishes, itemId) <= countOf(gone.lines, itemId))
}
