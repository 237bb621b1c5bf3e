import { roleBase, staffRole } from '../../shared/access/roles.ts'
import { findById } from '../../shared/core/validate.ts'
import { calculateSale } from '../../shared/sale/basket.ts'
import type { BasketLine, SalePayload } from '../../shared/sale/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { Ticket } from '../../shared/tickets/rows.ts'
import { wasOpen } from '../../shared/tickets/ticket-guards.ts'
import type { Envelope, RejectedRow } from './envelope.ts'

/** A refused command that is sent again: the shop went on without it, and it follows. */

/** Refused for who signed it, not for what it holds: a fresh PIN sends it again. */
export const RESIGN_CODES: readonly string[] = [
  'STAFF_GRANT_EXPIRED',
  'STAFF_ACCESS_CHANGED',
  'STAFF_GRANT_INVALID',
  'STAFF_GRANT_REQUIRED',
  'GRANT_REVOKED',
]

/** Refused for who approved it: the manager's rights changed before it was sent, or the operator's, who needs one now. */
export const APPROVAL_CODES: readonly string[] = [
  'APPROVAL_REQUIRED',
  'APPROVAL_INVALID',
  'APPROVAL_GRANT_INVALID',
  'APPROVER_NOT_ALLOWED',
]

const KITCHEN: readonly string[] = ['production.send', 'kitchen.send']
const ORDERS: readonly string[] = ['ticket.save', 'ticket.lines.add']

/** The row that a command makes, if it makes one. */
const rowMade = ({ type, data }: ClientCommand): unknown => (type === 'ticket.split' ? data.newId : data.id)

/** The ticket that a command orders for. */
function orderedFor(command: ClientCommand): unknown {
  if (KITCHEN.includes(command.type)) return command.data.ticketId
  return command.type === 'ticket.split' || ORDERS.includes(command.type) ? rowMade(command) : undefined
}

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

/**
 * Whether its author's PIN sends it again. That of somebody who left the team opens nothing: it would count as wrong, and
 * lock the till.
 */
export function canSignAgain({ staff }: State, { code, command }: Pick<RejectedRow, 'code' | 'command'>): boolean {
  const author = findById(staff, command.actor)
  return RESIGN_CODES.includes(code) && author !== undefined && author.active !== false
}

/** Whether what makes a row waits for a PIN. */
const awaitsPin = ({ rejected = [], state }: Envelope, id: string): boolean =>
  rejected.some((row) => rowMade(row.command) === id && canSignAgain(state, row))

/** Whether a row may still come to be. */
const mayCome = (envelope: Envelope, id: string): boolean =>
  envelope.outbox.some((command) => rowMade(command) === id) || awaitsPin(envelope, id)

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
  const { ticketId, customerId, ...data } = command.data
  const isGone = (id: unknown, rows: ReadonlyArray<{ id: string }>) =>
    typeof id === 'string' && !findById(rows, id) && !mayCome(envelope, id)
  const noTicket = isGone(ticketId, state.tickets) && !wasOpen(state, ticketId as string)
  const noCustomer = isGone(customerId, state.customers)
  if (!noTicket && !noCustomer) return command
  const paid = noTicket ? splitFrom(envelope, command.data, code) : ticketId
  const kept = {
    ...(paid != null && { ticketId: paid }),
    ...(!noCustomer && customerId != null && { customerId }),
  }
  return { ...command, data: { ...data, ...kept } }
}

const isAmong = (lines: readonly BasketLine[], { id, quantity }: BasketLine) =>
  lines.some((line) => line.id === id && line.quantity >= quantity)

/**
 * Guests paid all that stands on their table, and dishes that the shop had refused to note there: the sale closes it. What
 * somebody took off meanwhile is no such dish; it may stand on another bill.
 */
function closingTable({ state, rejected = [] }: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { ticketId, lines = [] } = command.data as Partial<SalePayload>
  const open = code === 'TICKET_REVISION_CONFLICT' ? findById(state.tickets, ticketId) : undefined
  if (!open?.version || !open.lines.every((line) => isAmong(lines, line))) return command
  const refused = rejected.filter((row) => orderedFor(row.command) === ticketId)
  const known = [...open.lines, ...refused.flatMap((row) => (row.command.data.lines ?? []) as BasketLine[])]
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

/** The order that was to open a table joins what a later round has opened: laid over it, that round would be lost. */
function withLaterRounds({ state }: Envelope, command: ClientCommand): ClientCommand {
  const { type, data } = command
  const open = type === 'ticket.save' && data.expectedRevision == null && findById(state.tickets, data.id)
  if (!open) return command
  const lines = data.lines as BasketLine[]
  // Until the next pull the till still shows it as it was before the refusal.
  if (open.lines.some((line) => lines.some(({ id }) => id === line.id))) return command
  const { revision: expectedRevision = 0, version: expectedVersion } = open
  const joined = { ...data, lines: [...lines, ...open.lines], expectedRevision, expectedVersion }
  return { ...command, data: joined as ClientCommand['data'] }
}

/**
 * Somebody counted the drawer on another till while this one was offline, or its shift was never opened at the shop. The
 * money is there all the same, and counts in the shift that is open now; what was to void a sale that is counted gives it
 * back instead.
 */
function inOpenShift(envelope: Envelope, command: ClientCommand): ClientCommand {
  const { shifts, sales } = envelope.state
  const { void: voids, reasonId, ...data } = command.data
  const sale = findById(sales, data.saleId)
  const shiftId = voids === true ? sale?.shiftId : data.shiftId
  if (typeof shiftId !== 'string') return command
  const shift = findById(shifts, shiftId)
  // One that waits to be sent is open here, unless another was opened in its place.
  if (shift ? shift.status === 'open' : awaitsPin(envelope, shiftId)) return command
  const shop = data.storeId ?? shift?.storeId ?? sale?.storeId ?? MAIN_STORE
  const open = shifts.filter((row) => row.status === 'open' && row.storeId === shop)
  const keeper = open.find((row) => row.staffId === command.actor)
  const author = staffRole(envelope.state, findById(envelope.state.staff, command.actor), String(shop))
  // Cashiers answer for their own drawer only: they open one first.
  const others = roleBase(envelope.state, author) === 'cashier' ? [] : open
  const now = keeper ?? others.find((row) => row.deviceId === command.deviceId) ?? others[0]
  if (!now) return command
  return { ...command, data: { ...(voids === true ? data : command.data), shiftId: now.id } }
}

/**
 * The shop refused a change of its catalogue, and knows no version with it: it would refuse for ever what was sold since.
 * A sale that comes to the same without that change goes with the catalogue of now.
 */
export function withKnownCatalogue({ state, catalogVersion }: Envelope, { code, command, sale }: RejectedRow) {
  if (code !== 'CATALOG_VERSION_UNKNOWN' || !catalogVersion || command.catalogVersion === catalogVersion) return command
  try {
    const { total } = calculateSale(state, command.data, { at: command.at })
    return total === sale?.total ? { ...command, catalogVersion } : command
  } catch {
    return command
  }
}

/** The refusals once a sale has gone without the order that it was made for: that is not to be sent any more. */
function withPaidOrder(rows: readonly RejectedRow[], { data }: ClientCommand, sent: ClientCommand): RejectedRow[] {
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
function asItFits(envelope: Envelope, command: ClientCommand, code: string): ClientCommand {
  const { type } = command
  if (type === 'sale.complete') return closingTable(envelope, standingAlone(envelope, command, code), code)
  if (!ORDERS.includes(type)) return asNextOrder(envelope, command, code)
  return asNextOrder(envelope, withLaterRounds(envelope, standingAlone(envelope, command, code)), code)
}

/** Puts a refused command back into the queue, perhaps with a fresh grant of its author. */
export function requeued(
  envelope: Envelope,
  id: string,
  patch: Partial<ClientCommand>,
  apply: (state: State, command: ClientCommand) => State,
): Envelope {
  const row = envelope.rejected?.find((entry) => entry.id === id)
  if (!row) return envelope
  const others = (envelope.rejected ?? []).filter((entry) => entry.id !== id)
  if (row.paidBy && !others.some((entry) => entry.id === row.paidBy)) return { ...envelope, rejected: others }
  const command = inOpenShift(envelope, {
    ...asItFits(envelope, withKnownCatalogue(envelope, row), row.code),
    ...patch,
  })
  const { sale, part, resolution } = row
  const state = apply(envelope.state, command)
  const taken = { id, ...(sale && { sale }), ...(part && { part }), ...(resolution && { resolution }) }
  return {
    ...envelope,
    ...((sale || part) && { sentAgain: [...(envelope.sentAgain ?? []), taken] }),
    state,
    // It may do on the server what it can't do here.
    ...(state === envelope.state && { pullTag: null }),
    outbox: [...envelope.outbox.filter((entry) => entry.id !== command.id), command],
    rejected: withPaidOrder(others, row.command, command),
  }
}
