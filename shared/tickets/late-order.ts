import { nextOrder } from '../catalogue/as-ordered.ts'
import { sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { joinedTo } from '../sale/held-parts.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { toldOf } from './changes-since.ts'
import type { Ticket } from './rows.ts'
import { changesOf, type Data, linesOf, lineWith, ORDERS, ticketsHolding, withData } from './table-work.ts'
import { builtOn } from './ticket-record.ts'

/** What a till did at a table that the shop went on with meanwhile, as it fits the tables of now. */

/** Whose the dishes of a table are. */
export const guestsOf = ({ name = '', ext, diningOption, orderTypeId }: Partial<Ticket>) => ({
  name,
  ...(ext && { ext }),
  ...(diningOption && { diningOption }),
  ...(orderTypeId && { orderTypeId }),
})

/** Dishes for a ticket, whoever sits there. */
export const roundOf = ({ id, storeId }: { id?: unknown; storeId?: unknown }, lines: readonly BasketLine[]): Data => ({
  id,
  ...(storeId !== undefined && { storeId }),
  lines,
})

/**
 * Guests had what they ordered after their table was paid: that is an order of its own, as at a till that knew of the
 * payment. An earlier round may have opened it, and its guests have moved or grown in number since.
 */
function asNextOrder(state: State, command: ClientCommand): ClientCommand {
  const { tickets } = state
  const { type, data } = command
  const id = nextOrder(data.id)
  const { added, removed } = changesOf(command)
  const open = findById(tickets, id)
  // What it changed of an earlier round is changed there.
  if (type === 'ticket.save' && open && removed.every((line) => lineWith(open.lines, line.id))) {
    return withData(command, { id, ticketId: id })
  }
  // Dishes that were taken off stand at the table that these guests joined: somebody has to look there.
  if (ticketsHolding(state, data.id, removed).length) return command
  if (!added.length) return command
  const lines = type === 'ticket.save' ? added.map(({ discount: _given, ...dish }) => dish) : added
  const whole = open ? undefined : joinedTo(state, data.id)
  if (whole) return { ...command, type: 'ticket.lines.add', data: roundOf(whole, lines) }
  const guests = guestsOf(open ?? (data as Partial<Ticket>))
  const customer = data.customerId != null && { customerId: data.customerId }
  return { ...command, type: 'ticket.lines.add', data: { ...guests, ...customer, ...roundOf(data, lines), id } }
}

/**
 * The order that was to open a table joins what a later round has opened: laid over it, that round would be lost. It also
 * tells whose dishes these are, unless somebody has since.
 */
function withLaterRounds(state: State, command: ClientCommand): ClientCommand {
  const { type, data } = command
  const opens = type === 'ticket.save' ? data.expectedRevision == null : data.name !== undefined
  const open = opens && findById(state.tickets, data.id)
  const lines = linesOf(data)
  // Until the next pull the till still shows it as it was before the refusal.
  if (!open || open.lines.some((line) => lineWith(lines, line.id))) return command
  if (open.name) return { ...command, type: 'ticket.lines.add', data: roundOf(open, lines) }
  return {
    ...command,
    type: 'ticket.save',
    // Sent once more to a server that was put back, it finds the table otherwise: only these dishes are added.
    data: {
      ...data,
      lines: [...lines, ...open.lines],
      ...builtOn(open),
      changedFrom: toldOf(open),
    },
  }
}

/** An order that the shop refused, as far as it has gone on with that table since. */
export function orderAsItFits(state: State, command: ClientCommand, code: string): ClientCommand {
  if (code === 'TICKET_CLOSED' && !findById(state.tickets, command.data.id)) return asNextOrder(state, command)
  return withLaterRounds(state, command)
}

/**
 * The dishes of an order that alone keep the shop from taking it, as one that was switched off meanwhile; none where it is
 * refused for something else.
 */
export function dishesRefused(command: ClientCommand, isTaken: (command: ClientCommand) => boolean): BasketLine[] {
  if (!ORDERS.includes(command.type) || isTaken(command)) return []
  const known = linesOf((command.data.changedFrom ?? {}) as Data)
  const added = linesOf(command.data).filter((line) => !lineWith(known, line.id))
  const refused = added.filter((line) => !isTaken(withData(command, { lines: [...known, line] })))
  return refused.length < added.length || known.length ? refused : []
}

/** Guests who move or join others do so whatever was ordered since; where others sit by now, each keep their bill. */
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

/** Whether all of these dishes stood on a ticket as somebody deleted it. */
export function wasDeletedWith({ voids = [] }: State, ticketId: unknown, dishes: readonly BasketLine[]): boolean {
  const gone = voids.findLast((row) => row.kind === 'ticket' && row.ticketId === ticketId)
  const countOf = (lines: ReadonlyArray<{ itemId: string; quantity: number }>, itemId: string) =>
    sum(lines, (line) => (line.itemId === itemId ? line.quantity : 0))
  return gone !== undefined && dishes.every(({ itemId }) => countOf(dishes, itemId) <= countOf(gone.lines, itemId))
}
