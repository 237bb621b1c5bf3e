import { nextOrder, ticketsWith } from '../../../shared/catalogue/as-ordered.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { sentAndOpen } from '../../../shared/plugins/production/late-send.ts'
import type { BasketLine, PaymentInput } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { stillToCome } from '../../../shared/tickets/orders-under-way.ts'
import { paidAnyway, paidElsewhere } from '../../../shared/tickets/paid-anyway.ts'
import { SLIP_STATUSES } from '../../../shared/tickets/rows.ts'
import { isBookedElsewhere } from '../../../shared/tickets/same-slip.ts'
import {
  changesOf,
  type Data,
  ELSEWHERE,
  firstNamed,
  linesOf,
  lineWith,
  movedBy,
  ORDERS,
  orderedFor,
  PAYS,
  paidOf,
  ticketsHolding,
  undivided,
} from '../../../shared/tickets/table-work.ts'
import { listedElsewhere } from '../../../shared/wire/money-facts.ts'
import type { Envelope, MoneyResolution, RejectedRow } from '../envelope.ts'
import { moneyTaken, resolveMoney } from './refused-money.ts'

/**
 * Refusals that would change nothing any more: the dishes are paid, the table was moved, the drawer is counted. An
 * example: `shared/tickets/late-tills.md`.
 */

/** Somebody else sent the dishes, or they left the ticket. */
const SENT: readonly unknown[] = ['KITCHEN_NO_CHANGES', 'KITCHEN_NOTHING_TO_SEND', 'KITCHEN_ALREADY_SENT']
/** Somebody else has divided that bill, or its dishes are gone. */
const APART: readonly string[] = ['INVALID_SPLIT', 'SPLIT_QUANTITY_INVALID', 'TICKET_EXISTS']
/** Whether guests paid for a bill, or for what they had on it before it joined another. */
export const paysOf = ({ type, data }: ClientCommand, billId: unknown): boolean =>
  PAYS.includes(type) && (data.ticketId === billId || paidOf(data).some(({ id }) => `:${id}`.includes(`:${billId}:`)))

/** Whether a ticket may still come to be by a command, or get dishes. */
const bringsDishes = (command: ClientCommand): boolean =>
  command.type === 'ticket.split' || (ORDERS.includes(command.type) && changesOf(command).added.length > 0)

/** The shop as it stands, with all else that waits to be sent or was refused. */
interface Now {
  envelope: Envelope
  waiting: readonly ClientCommand[]
  /** Whether a ticket may still come to be by what waits, or get dishes. */
  isNamed(ticketId: unknown): boolean
  isOpen(ticketId: unknown): boolean
  /** Whether its dishes stand on any ticket. */
  isAnywhere(ticketId: unknown): boolean
  /** Whether an order that waits may bring some of these dishes, whatever ticket that becomes. */
  areComing(dishes: readonly BasketLine[]): boolean
}

function nowWithout(envelope: Envelope, { id }: ClientCommand): Now {
  const { state, outbox, rejected = [] } = envelope
  const waiting = [...outbox, ...rejected.map((row) => row.command)].filter((other) => other.id !== id)
  const isNamed = (ticketId: unknown) => waiting.some((other) => bringsDishes(other) && orderedFor(other) === ticketId)
  return {
    envelope,
    waiting,
    isNamed,
    isOpen: (ticketId) => Boolean(findById(state.tickets, ticketId)) || isNamed(ticketId),
    isAnywhere: (ticketId) => ticketsWith(state, ticketId).length > 0 || isNamed(ticketId),
    areComing: (dishes) =>
      waiting.some(
        (other) => ORDERS.includes(other.type) && changesOf(other).added.some((line) => lineWith(dishes, line.id)),
      ),
  }
}

type Judge = (row: RejectedRow, now: Now) => boolean

const isSlipPast: Judge = ({ command: { id, data }, code }, { envelope, isNamed, isOpen, isAnywhere, areComing }) => {
  const { state, rejected = [] } = envelope
  const { ticketId } = data
  // Its order tells the stations again.
  if (SENT.includes(code) && rejected.some(({ told }) => told && findById(told, id))) return true
  // Its dishes may still come, perhaps as the next order of that table.
  const told = firstNamed(data, linesOf((data.changedFrom ?? {}) as Data))
  if (isNamed(ticketId) || areComing(told)) return false
  if (data.changedFrom && !sentAndOpen(state, data).length) return true
  return SENT.includes(code) || !(isAnywhere(ticketId) || isOpen(nextOrder(ticketId)))
}

/** Another cook, or a waiter, had taken the slip as far, or further. */
const isStepPast: Judge = ({ command: { data }, code }, { envelope: { state } }) => {
  if (code !== 'KITCHEN_TRANSITION_INVALID') return false
  const slip = rowById(state.kitchenOrders, data.id)
  const step = (status: unknown) => (SLIP_STATUSES as readonly unknown[]).indexOf(status)
  return !slip || Boolean(slip.closedAt) || step(slip.status) >= step(data.status)
}

/** The guests sit there, or somebody has shown them to another table since. */
function wasMoved({ state }: Envelope, { type, data, at }: ClientCommand): boolean {
  const seat = findById(state.tickets, data.id)?.ext as { restaurant?: { tableId?: string } } | undefined
  const since = state.audit.some((row) => row.refId === data.id && row.type === type && row.at > at)
  return since || (seat !== undefined && seat.restaurant?.tableId === data.toTableId)
}

const isMovePast: Judge = ({ command }, { envelope, isOpen }) => !isOpen(command.data.id) || wasMoved(envelope, command)

const isJoinPast: Judge = ({ command: { data } }, { isOpen }) =>
  ![...((data.ids ?? [data.id, data.targetId]) as unknown[])].every(isOpen)

const isSplitPast: Judge = ({ command: { data }, code, paidBy }, { envelope, waiting, isNamed, isOpen }) => {
  // The guests may have paid the bill that it was to make: their sale learns from this split where their dishes are.
  if (waiting.some((other) => paysOf(other, data.newId))) return false
  // Of a bill that was divided once more, others may still pay a part.
  if (paidBy && !waiting.some(({ id, data: other }) => id === paidBy || other.id === data.newId)) return true
  const moved = movedBy(data)
  const isThere = ticketsHolding(envelope.state, data.id, moved).length > 0 && !ELSEWHERE.includes(code)
  const isGone = moved.length > 0 && !isThere && !isNamed(data.id)
  return isGone || !isOpen(data.id) || APART.includes(code)
}

/** Guests paid or sent back all dishes of this order before the shop heard of it. */
const isOrderPast: Judge = ({ command }, { envelope }) => {
  const { added, removed } = changesOf(command)
  return added.length > 0 && !removed.length && !stillToCome(envelope.state, added).length
}

const isChangePast: Judge = ({ command, code }, { envelope: { state }, isNamed, isAnywhere, areComing }) => {
  const { data } = command
  if (!ELSEWHERE.includes(code) && isAnywhere(data.id)) return false
  // The dishes that it changed are paid, or somebody has changed them where they went.
  const { added, touched } = changesOf(command)
  const isHeld = data.changedFrom
    ? ticketsHolding(state, data.id, undivided(state, data.id, touched)).length > 0
    : isAnywhere(data.id)
  return !added.length && !isNamed(data.id) && !isHeld && !areComing(touched) && !paidAnyway(state, command)
}

/** Money is over once the office knows what became of it, and it counts elsewhere. What went back stays as its own proof. */
const isMoneyPast: Judge = (row, { envelope: { state } }) => {
  const { command, part, resolution } = row
  if (!resolution?.told) return false
  if (moneyTaken(row)) return resolution.how === 'repaid' && isBookedElsewhere(state, command)
  // A provider took all of it: that has rows of its own, which say what became of it.
  return part !== undefined || paidElsewhere(state, command) !== null
}

/** The shares of its table had paid for all, and another till closed it first. */
const isSalePast: Judge = ({ command, sale }, { envelope: { state } }) =>
  sale !== undefined && paidElsewhere(state, command) !== null

/** What was sold in it counts in the shift that is open. */
const isOpeningPast: Judge = ({ command: { data }, code }, { waiting }) =>
  code === 'SHIFT_ALREADY_OPEN' && !waiting.some((row) => row.data.shiftId === data.id)

/** Somebody else counted the same. */
const isClosingPast: Judge = ({ command: { data }, code }, { envelope: { state } }) =>
  code === 'SHIFT_CLOSED' && findById(state.shifts, data.id)?.actualCash === data.actualCash

/** Each kind of refusal has its judge. Where money came or went with a command, `money` judges it alone. */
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
  // Its guests have paid: it is over once their sale is neither waiting nor refused.
  if (paidBy && kind !== 'money' && kind !== 'ticket.split') return !findById(now.waiting, paidBy)
  return JUDGES[kind]?.(row, now) ?? false
}

export function pastRefusals(envelope: Envelope | null): string[] {
  const rows = envelope?.rejected ?? []
  return envelope ? rows.filter((row) => isPast(envelope, row)).map(({ id }) => id) : []
}

/** By which ways money came, or went back. */
const waysOf = ({ part, command }: RejectedRow): unknown[] =>
  part ? [part.methodId] : ((command.data.payments ?? []) as PaymentInput[]).map(({ methodId }) => methodId)

/** The refund by which this till gave all of it back in the same way, before it knew that the shop would refuse both. */
function undoneBy(rows: readonly RejectedRow[], row: RejectedRow): RejectedRow | undefined {
  const { id, data } = row.command
  return rows.find(
    (back) =>
      !back.resolution &&
      [back.command.data.paymentId, back.command.data.saleId].includes(data.id ?? id) &&
      moneyTaken(back)?.amount === -(moneyTaken(row)?.amount ?? 0) &&
      new Set([...waysOf(row), ...waysOf(back)]).size === 1,
  )
}

/**
 * Money for which nobody need look: its guest showed the slip at another till too, which has booked it, or has all of it back. No
 * other till gives it to them once more.
 */
export function withMoneySettled(envelope: Envelope, at: string): Envelope {
  const rows = envelope.rejected ?? []
  const settled = rows.flatMap((row): Array<[id: string, how: MoneyResolution['how']]> => {
    if (row.resolution || !moneyTaken(row)) return []
    if (isBookedElsewhere(envelope.state, row.command)) return [[row.id, 'repaid']]
    // A sale that may still count closes its table, whatever went back of it.
    const isOver = row.part !== undefined || paidElsewhere(envelope.state, row.command) !== null
    const back = isOver && undoneBy(rows, row)
    return back ? [row, back].map(({ id }) => [id, 'returned']) : []
  })
  const rejected = settled.reduce((all, [id, how]) => resolveMoney(all, id, how, null, at), rows)
  return settled.length ? { ...envelope, rejected } : envelope
}

export const withoutRefusals = (envelope: Envelope, ids: readonly string[]): Envelope => ({
  ...envelope,
  rejected: (envelope.rejected ?? []).filter(({ id }) => !ids.includes(id)),
})
