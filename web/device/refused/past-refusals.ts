import { nextOrder, ticketsWith } from '../../../shared/catalogue/as-ordered.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { sentAndOpen } from '../../../shared/plugins/production/late-send.ts'
import type { BasketLine, PaymentInput } from '../../../shared/sale/rows.ts'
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
  PAY_COMMANDS,
  paidLines,
  ticketOrderedFor,
  ticketsHolding,
  withFirstIds,
  withUnsplitIds,
} from '../../../shared/tickets/table-work.ts'
import { listedElsewhere } from '../../../shared/wire/money-facts.ts'
import type { Envelope, MoneyResolution, RejectedRow } from '../envelope.ts'
import { givesBack, moneyTaken, resolveMoney } from './refused-money.ts'

/**
 * Refusals that would change nothing any more: the dishes are paid, the table was moved, the drawer is counted. An
 * example: `shared/tickets/late-tills.md`.
 */

/** Refusals of a slip for the kitchen whose dishes somebody else has sent, or taken off. */
const SENT: readonly unknown[] = ['KITCHEN_NO_CHANGES', 'KITCHEN_NOTHING_TO_SEND', 'KITCHEN_ALREADY_SENT']
/** Refusals of a split that somebody else has made, or whose dishes are gone. */
const APART: readonly string[] = ['INVALID_SPLIT', 'SPLIT_QUANTITY_INVALID', 'TICKET_EXISTS']
/** Whether a command pays a bill, or dishes that stood on it before it joined another. */
export const paysOf = ({ type, data }: ClientCommand, billId: unknown): boolean =>
  PAY_COMMANDS.includes(type) &&
  (data.ticketId === billId || paidLines(data).some(({ id }) => `:${id}`.includes(`:${billId}:`)))

/** Whether a command may open a ticket, or bring dishes to it. */
const bringsDishes = (command: ClientCommand): boolean =>
  command.type === 'ticket.split' || (ORDER_COMMANDS.includes(command.type) && lineChanges(command).added.length > 0)

/** The shop of now, and all other commands that wait to be sent or were refused. */
interface Now {
  envelope: Envelope
  waiting: readonly ClientCommand[]
  /** Whether a waiting command may open this ticket, or bring dishes to it. */
  isNamed(ticketId: unknown): boolean
  isOpen(ticketId: unknown): boolean
  /** Whether dishes of this ticket stand on any open one, or may still come. */
  isAnywhere(ticketId: unknown): boolean
  /** Whether a waiting command may bring some of these dishes, to whatever ticket. */
  areComing(dishes: readonly BasketLine[]): boolean
}

function nowWithout(envelope: Envelope, { id }: ClientCommand): Now {
  const { state, outbox, rejected = [] } = envelope
  const waiting = [...outbox, ...rejected.map((row) => row.command)].filter((other) => other.id !== id)
  const isNamed = (ticketId: unknown) =>
    waiting.some((other) => bringsDishes(other) && ticketOrderedFor(other) === ticketId)
  return {
    envelope,
    waiting,
    isNamed,
    isOpen: (ticketId) => Boolean(findById(state.tickets, ticketId)) || isNamed(ticketId),
    isAnywhere: (ticketId) => ticketsWith(state, ticketId).length > 0 || isNamed(ticketId),
    areComing: (dishes) =>
      waiting.some(
        (other) =>
          ORDER_COMMANDS.includes(other.type) && lineChanges(other).added.some((line) => lineById(dishes, line.id)),
      ),
  }
}

type Judge = (row: RejectedRow, now: Now) => boolean

const isSlipPast: Judge = ({ command: { id, data }, code }, { envelope, isNamed, isOpen, isAnywhere, areComing }) => {
  const { state, rejected = [] } = envelope
  const { ticketId } = data
  // The order of this slip was refused too: once that goes again, it tells the stations itself.
  if (SENT.includes(code) && rejected.some(({ told }) => told && findById(told, id))) return true
  // The slip's dishes may still come, perhaps as the next order of that table.
  const told = withFirstIds(data, linesOf((data.changedFrom ?? {}) as CommandData))
  if (isNamed(ticketId) || areComing(told)) return false
  if (data.changedFrom && !sentAndOpen(state, data).length) return true
  return SENT.includes(code) || !(isAnywhere(ticketId) || isOpen(nextOrder(ticketId)))
}

/** Somebody else had set the slip to that status, or a later one. */
const isStepPast: Judge = ({ command: { data }, code }, { envelope: { state } }) => {
  if (code !== 'KITCHEN_TRANSITION_INVALID') return false
  const slip = rowById(state.kitchenOrders, data.id)
  const step = (status: unknown) => (SLIP_STATUSES as readonly unknown[]).indexOf(status)
  return !slip || Boolean(slip.closedAt) || step(slip.status) >= step(data.status)
}

/** Whether the guests sit at that table by now, or somebody has moved them once more. */
function wasMoved({ state }: Envelope, { type, data, at }: ClientCommand): boolean {
  const seat = findById(state.tickets, data.id)?.ext as { restaurant?: { tableId?: string } } | undefined
  const since = state.audit.some((row) => row.refId === data.id && row.type === type && row.at > at)
  return since || (seat !== undefined && seat.restaurant?.tableId === data.toTableId)
}

const isMovePast: Judge = ({ command }, { envelope, isOpen }) => !isOpen(command.data.id) || wasMoved(envelope, command)

const isJoinPast: Judge = ({ command: { data } }, { isOpen }) =>
  ![...((data.ids ?? [data.id, data.targetId]) as unknown[])].every(isOpen)

const isSplitPast: Judge = ({ command: { data }, code, paidBy }, { envelope, waiting, isNamed, isOpen }) => {
  // The sale of the bill that this split was to make may still wait: it learns from the split where its dishes are.
  if (waiting.some((other) => paysOf(other, data.newId))) return false
  // That sale counts by now, and no other split was to take dishes off the bill.
  if (paidBy && !waiting.some(({ id, data: other }) => id === paidBy || other.id === data.newId)) return true
  const moved = movedLines(data)
  const isThere = ticketsHolding(envelope.state, data.id, moved).length > 0 && !MOVED_CODES.includes(code)
  const isGone = moved.length > 0 && !isThere && !isNamed(data.id)
  return isGone || !isOpen(data.id) || APART.includes(code)
}

/** The guests have paid or sent back all dishes of this order, though the shop never got it. */
const isOrderPast: Judge = ({ command }, { envelope }) => {
  const { added, removed } = lineChanges(command)
  return added.length > 0 && !removed.length && !withoutSettledDishes(envelope.state, added).length
}

const isChangePast: Judge = ({ command, code }, { envelope: { state }, isNamed, isAnywhere, areComing }) => {
  const { data } = command
  if (!MOVED_CODES.includes(code) && isAnywhere(data.id)) return false
  // The dishes that were changed may be paid, or on another bill.
  const { added, touched } = lineChanges(command)
  const isKnown = data.changedFrom
    ? ticketsHolding(state, data.id, withUnsplitIds(state, data.id, touched)).length > 0
    : isAnywhere(data.id)
  return !added.length && !isNamed(data.id) && !isKnown && !areComing(touched) && !findPaidRemoval(state, command)
}

/** Money leaves the list once it counts elsewhere and the office knows that. Money that went back stays, as the proof of it. */
const isMoneyPast: Judge = (row, { envelope: { state } }) => {
  const { command, part, resolution } = row
  if (!resolution?.told) return false
  if (moneyTaken(row)) return resolution.how === 'repaid' && isPaidAtOtherTill(state, command)
  // A provider took all of the money: "Payments to reconcile" says what becomes of that.
  return part !== undefined || findDuplicateReceipt(state, command) !== null
}

/** Its table is paid on another receipt, and the office knows that. */
const isSalePast: Judge = ({ resolution }) => resolution?.told === true

/** Another shift was open already, and all sales of this one count there. */
const isOpeningPast: Judge = ({ command: { data }, code }, { waiting }) =>
  code === 'SHIFT_ALREADY_OPEN' && !waiting.some((row) => row.data.shiftId === data.id)

/** Somebody else has closed that shift with the same count. */
const isClosingPast: Judge = ({ command: { data }, code }, { envelope: { state } }) =>
  code === 'SHIFT_CLOSED' && findById(state.shifts, data.id)?.actualCash === data.actualCash

/** Whether a refusal is past, by its command. Where money came or went with it, only `money` is asked. */
const JUDGES: Readonly<Record<string, Judge>> = {
  money: isMoneyPast,
  'production.send': isSlipPast,
  'production.release': isSlipPast,
  'kitchen.send': isSlipPast,
  'kitchen.status': isStepPast,
  'kitchen.cancel': isStepPast,
  'restaurant.table.move': isMovePast,
  'restaurant.table.merge': isJoinPast,
  'ticket.merge': isJoinPast,
  'ticket.split': isSplitPast,
  'ticket.save': (row, now) => isOrderPast(row, now) || isChangePast(row, now),
  'ticket.lines.add': isOrderPast,
  'ticket.delete': isChangePast,
  'sale.complete': isSalePast,
  'shift.open': isOpeningPast,
  'shift.close': isClosingPast,
}

function isPast(envelope: Envelope, row: RejectedRow): boolean {
  const { command, paidBy } = row
  const now = nowWithout(envelope, command)
  const kind = moneyTaken(row) || listedElsewhere(command).length ? 'money' : command.type
  // Guests have paid this order: it is past once their sale counts.
  if (paidBy && kind !== 'money' && kind !== 'ticket.split') return !findById(now.waiting, paidBy)
  return JUDGES[kind]?.(row, now) ?? false
}

export function pastRefusals(envelope: Envelope | null): string[] {
  const rows = envelope?.rejected ?? []
  return envelope ? rows.filter((row) => isPast(envelope, row)).map(({ id }) => id) : []
}

/** The payment methods by which money came, or went back. */
const waysOf = ({ part, command }: RejectedRow): unknown[] =>
  part ? [part.methodId] : ((command.data.payments ?? []) as PaymentInput[]).map(({ methodId }) => methodId)

/** Whether this till gave back all of a refused payment by that refund, which was refused too, the way it had come. */
const isUndoing = (back: RejectedRow, row: RejectedRow): boolean =>
  givesBack(back, row) &&
  moneyTaken(back)?.amount === -(moneyTaken(row)?.amount ?? 0) &&
  new Set([...waysOf(row), ...waysOf(back)]).size === 1

/**
 * Whether a sale that had no money to take is paid on another receipt: it was to go on a room that had checked out, or shares had
 * paid its table.
 */
const isPaidAnew = (state: State, { sale, command }: RejectedRow): boolean =>
  sale !== undefined && !listedElsewhere(command).length && findDuplicateReceipt(state, command) !== null

/**
 * Settles refused money that nobody is owed: its guest showed the same slip at another till, where it counts, or got all of it back
 * here. No other till then gives it back once more, and the owner's mail stops naming its cashier.
 */
export function withMoneySettled(envelope: Envelope, at: string): Envelope {
  const rows = envelope.rejected ?? []
  const settled = rows.flatMap((row): Array<[id: string, how: MoneyResolution['how']]> => {
    const taken = moneyTaken(row)
    if (row.resolution) return []
    if (!taken) return isPaidAnew(envelope.state, row) ? [[row.id, 'repaid']] : []
    // Cash that a refused sale handed out is missing in its drawer, wherever the slip beside it counts.
    if (taken.cash >= 0 && isPaidAtOtherTill(envelope.state, row.command)) return [[row.id, 'repaid']]
    // A refused sale may still count, and close its table: that one isn't settled yet.
    const isOver = row.part !== undefined || findDuplicateReceipt(envelope.state, row.command) !== null
    const back = isOver && rows.find((other) => !other.resolution && isUndoing(other, row))
    return back ? [row, back].map(({ id }) => [id, 'returned']) : []
  })
  const rejected = settled.reduce((all, [id, how]) => resolveMoney(all, id, how, null, at), rows)
  return settled.length ? { ...envelope, rejected } : envelope
}

export const withoutRefusals = (envelope: Envelope, ids: readonly string[]): Envelope => ({
  ...envelope,
  rejected: (envelope.rejected ?? []).filter(({ id }) => !ids.includes(id)),
})
