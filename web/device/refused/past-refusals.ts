import { nextOrderId, ticketsWithDishesOf } from '../../../shared/catalogue/past-orders.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { openSentLines } from '../../../shared/plugins/production/late-send.ts'
import type { TimeEntry } from '../../../shared/plugins/team/rows.ts'
import type { BasketLine, PaymentInput } from '../../../shared/sale/rows.ts'
import type { StaffReview } from '../../../shared/staff/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { withoutSettledDishes } from '../../../shared/tickets/orders-under-way.ts'
import { findDuplicateReceipt, findPaidRemoval } from '../../../shared/tickets/paid-anyway.ts'
import { SLIP_STATUSES } from '../../../shared/tickets/rows.ts'
import { isPaidAtOtherTill } from '../../../shared/tickets/same-slip.ts'
import {
  type CommandData,
  lineById,
  lineChanges,
  linesOf,
  MOVED_CODES,
  movedLines,
  ORDER_COMMANDS,
  orderedTicketId,
  PAY_COMMANDS,
  paidLines,
  ticketsHolding,
  withFirstIds,
  withUnsplitIds,
} from '../../../shared/tickets/table-work.ts'
import { providerPayments } from '../../../shared/wire/money-facts.ts'
import type { Envelope, MoneyResolution, RejectedRow } from '../envelope.ts'
import { moneyData } from './next-shift.ts'
import { isRefundOf, moneyTaken, resolveMoney } from './refused-money.ts'

/**
 * Finds refusals that no longer matter: the dishes are paid, the table was moved, the drawer is counted. An example:
 * `shared/tickets/late-tills.md`.
 */

/** The dishes of a kitchen slip were already sent, or removed. */
const SLIP_DONE_CODES: readonly unknown[] = ['KITCHEN_NO_CHANGES', 'KITCHEN_NOTHING_TO_SEND', 'KITCHEN_ALREADY_SENT']
/** The split was already made, or its dishes are gone. */
const SPLIT_DONE_CODES: readonly string[] = ['INVALID_SPLIT', 'SPLIT_QUANTITY_INVALID', 'TICKET_EXISTS']
/** True if a sale or share pays dishes of this bill, also if they are on another one since a merge. */
export const paysBill = ({ type, data }: ClientCommand, billId: unknown): boolean =>
  PAY_COMMANDS.includes(type) &&
  (data.ticketId === billId || paidLines(data).some(({ id }) => `:${id}`.includes(`:${billId}:`)))

const bringsDishes = (command: ClientCommand): boolean =>
  command.type === 'ticket.split' || (ORDER_COMMANDS.includes(command.type) && lineChanges(command).added.length > 0)

/** The current workspace, and all other commands that are queued or refused. */
interface Context {
  envelope: Envelope
  waiting: readonly ClientCommand[]
  /** A waiting command may open this ticket, or add dishes to it. */
  isExpected(ticketId: unknown): boolean
  isOpen(ticketId: unknown): boolean
  /** Dishes of this ticket are on any open one, or may still be added. */
  hasOpenDishes(ticketId: unknown): boolean
  /** A waiting command may add some of these dishes to any ticket. */
  areExpected(dishes: readonly BasketLine[]): boolean
}

function contextWithout(envelope: Envelope, { id }: ClientCommand): Context {
  const { state, outbox, rejected = [] } = envelope
  const waiting = [...outbox, ...rejected.map((row) => row.command)].filter((command) => command.id !== id)
  const isExpected = (ticketId: unknown) =>
    waiting.some((command) => bringsDishes(command) && orderedTicketId(command) === ticketId)
  return {
    envelope,
    waiting,
    isExpected,
    isOpen: (ticketId) => Boolean(findById(state.tickets, ticketId)) || isExpected(ticketId),
    hasOpenDishes: (ticketId) => ticketsWithDishesOf(state, ticketId).length > 0 || isExpected(ticketId),
    areExpected: (dishes) =>
      waiting.some(
        (command) =>
          ORDER_COMMANDS.includes(command.type) && lineChanges(command).added.some((line) => lineById(dishes, line.id)),
      ),
  }
}

/** True if the refusal no longer matters. */
type PastCheck = (row: RejectedRow, context: Context) => boolean

/** The dishes were already sent, or are on no open ticket. */
const isSlipPast: PastCheck = (
  { command: { id, data }, code },
  { envelope, isExpected, isOpen, hasOpenDishes, areExpected },
) => {
  const { state, rejected = [] } = envelope
  const { ticketId } = data
  // The slip's order was refused too, and sends new slips when it is sent again.
  if (SLIP_DONE_CODES.includes(code) && rejected.some(({ told }) => told && findById(told, id))) return true
  // The dishes may still be ordered, perhaps as the table's next order.
  const dishes = withFirstIds(data, linesOf((data.changedFrom ?? {}) as CommandData))
  if (isExpected(ticketId) || areExpected(dishes)) return false
  if (data.changedFrom && !openSentLines(state, data).length) return true
  return SLIP_DONE_CODES.includes(code) || !(hasOpenDishes(ticketId) || isOpen(nextOrderId(ticketId)))
}

/** The slip already had that status, or a later one. */
const isStatusPast: PastCheck = ({ command: { data }, code }, { envelope: { state } }) => {
  if (code !== 'KITCHEN_TRANSITION_INVALID') return false
  const slip = rowById(state.kitchenOrders, data.id)
  const rankOf = (status: unknown) => (SLIP_STATUSES as readonly unknown[]).indexOf(status)
  return !slip || Boolean(slip.closedAt) || rankOf(slip.status) >= rankOf(data.status)
}

/** Also if the guests were moved again since. */
function wasMoved({ state }: Envelope, { type, data, at }: ClientCommand): boolean {
  const seat = findById(state.tickets, data.id)?.ext as { restaurant?: { tableId?: string } } | undefined
  const wasMovedSince = state.audit.some((row) => row.refId === data.id && row.type === type && row.at > at)
  return wasMovedSince || (seat !== undefined && seat.restaurant?.tableId === data.toTableId)
}

/** The ticket is closed, or its guests were moved already. */
const isMovePast: PastCheck = ({ command }, { envelope, isOpen }) =>
  !isOpen(command.data.id) || wasMoved(envelope, command)

/** One of the tickets is closed. */
const isJoinPast: PastCheck = ({ command: { data } }, { isOpen }) =>
  ![...((data.ids ?? [data.id, data.targetId]) as unknown[])].every(isOpen)

/** The split was already made, or its dishes or their ticket are gone. */
const isSplitPast: PastCheck = ({ command: { data }, code, paidBy }, { envelope, waiting, isExpected, isOpen }) => {
  // A waiting sale of the new bill needs this split to find its dishes.
  if (waiting.some((other) => paysBill(other, data.newId))) return false
  // The sale is booked, and no other split uses that bill.
  if (paidBy && !waiting.some(({ id, data: other }) => id === paidBy || other.id === data.newId)) return true
  const moved = movedLines(data)
  const isThere = ticketsHolding(envelope.state, data.id, moved).length > 0 && !MOVED_CODES.includes(code)
  const isGone = moved.length > 0 && !isThere && !isExpected(data.id)
  return isGone || !isOpen(data.id) || SPLIT_DONE_CODES.includes(code)
}

/** True if all dishes of the order were paid or removed, though the shop never received it. */
const isOrderPast: PastCheck = ({ command }, { envelope }) => {
  const { added, removed } = lineChanges(command)
  return added.length > 0 && !removed.length && !withoutSettledDishes(envelope.state, added).length
}

/** Nothing was added, and the changed dishes are on no open ticket any more. */
const isChangePast: PastCheck = (
  { command, code },
  { envelope: { state, principal }, isExpected, hasOpenDishes, areExpected },
) => {
  const { data } = command
  if (!MOVED_CODES.includes(code) && hasOpenDishes(data.id)) return false
  // The changed dishes may be paid, or on another bill.
  const { added, removed, touched } = lineChanges(command)
  // Waiters' phones hold no receipts: until the drawers are counted, people check whether the guests paid for these dishes.
  const isUncounted = state.shifts.some(({ status, openedAt }) => status === 'open' && openedAt <= command.at)
  if (removed.length && principal?.profile === 'waiter' && isUncounted) return false
  const isKnown = data.changedFrom
    ? ticketsHolding(state, data.id, withUnsplitIds(state, data.id, touched)).length > 0
    : hasOpenDishes(data.id)
  return !added.length && !isExpected(data.id) && !isKnown && !areExpected(touched) && !findPaidRemoval(state, command)
}

/** Money leaves the list once it is booked elsewhere and the office knows. Returned money stays, as proof. */
const isMoneyPast: PastCheck = (row, { envelope: { state } }) => {
  const { command, part, resolution } = row
  if (!resolution?.told) return false
  if (moneyTaken(row)) return resolution.how === 'repaid' && isPaidAtOtherTill(state, command)
  // Money that only a provider took is settled in "Payments to reconcile".
  return part !== undefined || findDuplicateReceipt(state, command) !== null
}

/** The table was paid on another receipt, and the office knows. */
const isSalePast: PastCheck = ({ resolution }) => resolution?.told === true

/** Another shift was already open, and no waiting command names this one. */
const isOpeningPast: PastCheck = ({ command: { data }, code }, { waiting }) =>
  code === 'SHIFT_ALREADY_OPEN' && !waiting.some((row) => moneyData(row).shiftId === data.id)

/** The shift was already closed with the same count. */
const isClosingPast: PastCheck = ({ command: { data }, code }, { envelope: { state } }) =>
  code === 'SHIFT_CLOSED' && findById(state.shifts, data.id)?.actualCash === data.actualCash

/** A manager decided the same, perhaps on a second phone. People only write their own reason anew. */
const isReviewPast: PastCheck = ({ command: { data, actor }, code }, { envelope: { state } }) => {
  const review: Partial<StaffReview> = findById(state.staffDocuments, data.id)?.review ?? {}
  const isSame = review.decision === data.decision && review.uncounted?.decision === data.uncounted
  return code === 'STAFF_DOCUMENT_FINAL' && isSame && (!data.note || (review.by === actor && review.note !== ''))
}

const TASK_DONE_CODES: readonly string[] = ['TASK_COMPLETED', 'TASK_UNAVAILABLE']
/** The task is done, and this command has no note or photo to keep. */
const isTaskPast: PastCheck = ({ command: { data }, code }) =>
  TASK_DONE_CODES.includes(code) && !data.note && !data.photo && !data.photos

/** People who doubt a punch without a network repeat it on another device. */
const SAME_PUNCH_MS = 5 * 60_000

const punchTimes = (type: string, { clockIn, clockOut, breaks }: TimeEntry): ReadonlyArray<string | null> => {
  if (type === 'staff.clock.in') return [clockIn]
  if (type === 'staff.clock.out') return [clockOut]
  return breaks.map(({ start, end }) => (type === 'staff.clock.breakStart' ? start : end))
}

/** The same person punched elsewhere at about the same time. */
const isPunchPast: PastCheck = ({ command: { type, actor, at, data } }, { envelope: { state } }) => {
  // Who forgot to clock out types the time later.
  const time = Date.parse(String(data.clockOut ?? at))
  const isSame = (punch: string | null) => punch !== null && Math.abs(Date.parse(punch) - time) < SAME_PUNCH_MS
  return (state.timeEntries ?? []).some((entry) => entry.staffId === actor && punchTimes(type, entry).some(isSame))
}

/** By command type. If money was involved, only `money` is checked. */
const PAST_CHECKS: Readonly<Record<string, PastCheck>> = {
  money: isMoneyPast,
  'production.send': isSlipPast,
  'production.release': isSlipPast,
  'kitchen.send': isSlipPast,
  'kitchen.status': isStatusPast,
  'kitchen.cancel': isStatusPast,
  'restaurant.table.move': isMovePast,
  'restaurant.table.merge': isJoinPast,
  'ticket.merge': isJoinPast,
  'ticket.split': isSplitPast,
  'ticket.save': (row, context) => isOrderPast(row, context) || isChangePast(row, context),
  'ticket.lines.add': isOrderPast,
  'ticket.delete': isChangePast,
  'sale.complete': isSalePast,
  'shift.open': isOpeningPast,
  'shift.close': isClosingPast,
  'staff.document.review': isReviewPast,
  'task.complete': isTaskPast,
  'staff.task.complete': isTaskPast,
  'staff.clock.in': isPunchPast,
  'staff.clock.out': isPunchPast,
  'staff.clock.breakStart': isPunchPast,
  'staff.clock.breakEnd': isPunchPast,
}

function isPast(envelope: Envelope, row: RejectedRow): boolean {
  const { command, paidBy } = row
  const context = contextWithout(envelope, command)
  const kind = moneyTaken(row) || providerPayments(command).length ? 'money' : command.type
  // An order that guests paid is past once their sale has been accepted.
  if (paidBy && kind !== 'money' && kind !== 'ticket.split') return !findById(context.waiting, paidBy)
  return PAST_CHECKS[kind]?.(row, context) ?? false
}

export function pastRefusalIds(envelope: Envelope | null): string[] {
  const rows = envelope?.rejected ?? []
  return envelope ? rows.filter((row) => isPast(envelope, row)).map(({ id }) => id) : []
}

const methodsOf = ({ part, command }: RejectedRow): unknown[] =>
  part ? [part.methodId] : ((command.data.payments ?? []) as PaymentInput[]).map(({ methodId }) => methodId)

/**
 * True if a refused refund returned money of a refused payment to where it came from: cash of the same drawer, or all of
 * it by the same method.
 */
function isReturnOf(refund: RejectedRow, row: RejectedRow): boolean {
  const [given, taken] = [moneyTaken(refund), moneyTaken(row)]
  if (!given || !taken || !isRefundOf(refund, row)) return false
  const isCash = [given, taken].every(({ amount, cash }) => amount === cash)
  if (isCash && row.sale && given.shiftId === taken.shiftId) return true
  return given.amount === -taken.amount && new Set([...methodsOf(row), ...methodsOf(refund)]).size === 1
}

/**
 * True if a sale that took no money is paid on another receipt. It was charged to a room that had checked out, or
 * shares had paid for its table.
 */
const isPaidElsewhere = (state: State, { sale, command }: RejectedRow): boolean =>
  sale !== undefined && !providerPayments(command).length && findDuplicateReceipt(state, command) !== null

/** The command isn't changed, so that people can still send it again. */
const withCashLeft = (row: RejectedRow, rest?: number): RejectedRow =>
  rest && row.sale ? { ...row, sale: { ...row.sale, taken: rest, cash: rest } } : row

/**
 * Settles refused money that nobody is owed, since it was booked at another till or returned here. Otherwise another
 * till could return it once more, and the owner's mail would call it unsettled.
 */
export function withMoneySettled(envelope: Envelope, at: string): Envelope {
  const rows = envelope.rejected ?? []
  /** What a payment and its refund differ by, on the larger one. */
  const restById = new Map<string, number>()
  const settled = rows.flatMap((row): Array<[id: string, how: MoneyResolution['how']]> => {
    const money = moneyTaken(row)
    if (row.resolution) return []
    if (!money) return isPaidElsewhere(envelope.state, row) ? [[row.id, 'repaid']] : []
    // Cash paid out by a refused sale is missing in its drawer, even if the slip is booked elsewhere.
    if (money.cash >= 0 && isPaidAtOtherTill(envelope.state, row.command)) return [[row.id, 'repaid']]
    // A refused sale that may still be accepted isn't settled.
    const isFinal =
      row.part !== undefined ||
      row.code === 'ENGAGEMENT_CLOSED' ||
      findDuplicateReceipt(envelope.state, row.command) !== null
    const refund = isFinal && rows.find((other) => !other.resolution && isReturnOf(other, row))
    if (!refund) return []
    const rest = money.amount + (moneyTaken(refund)?.amount ?? 0)
    const larger = rest > 0 ? row : refund
    if (rest) restById.set(larger.id, rest)
    return [row, refund].flatMap(({ id }) => (restById.has(id) ? [] : [[id, 'returned']]))
  })
  const rejected = settled
    .reduce((all, [id, how]) => resolveMoney(all, id, how, null, at), rows)
    .map((row) => withCashLeft(row, restById.get(row.id)))
  return settled.length ? { ...envelope, rejected } : envelope
}

export const withoutRefusals = (envelope: Envelope, ids: readonly string[]): Envelope => ({
  ...envelope,
  rejected: (envelope.rejected ?? []).filter(({ id }) => !ids.includes(id)),
})
