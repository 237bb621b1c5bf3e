import { nextOrder, ticketsWith } from '../../../shared/catalogue/as-ordered.ts'
import { findById } from '../../../shared/core/validate.ts'
import { sentAndOpen } from '../../../shared/plugins/production/late-send.ts'
import type { BasketLine } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { paidAnyway } from '../../../shared/tickets/paid-anyway.ts'
import {
  changesOf,
  type Data,
  ELSEWHERE,
  firstNamed,
  linesOf,
  lineWith,
  OFF_CODES,
  ORDERS,
  orderedFor,
  SENDS,
  ticketsHolding,
  undivided,
} from '../../../shared/tickets/table-work.ts'
import { ticketClaim } from '../../../shared/tickets/ticket-claim.ts'
import { stillToCome } from '../../../shared/tickets/unheard.ts'
import { type Envelope, isSettled, type RejectedRow } from '../envelope.ts'
import { awaitsOrder } from '../relay/layer.ts'
import { FOLLOW_TRIES, inOpenShift } from './send-again.ts'

/** Refusals that the shop has gone on from: sent again, they would change nothing any more. */

/** Somebody else sent the dishes, or they left the ticket. */
const SENT: readonly unknown[] = ['KITCHEN_NO_CHANGES', 'KITCHEN_NOTHING_TO_SEND', 'KITCHEN_ALREADY_SENT']
/** The dishes of a bill that was to be divided have left it, or stand apart already. */
const APART: readonly string[] = ['INVALID_SPLIT', 'SPLIT_QUANTITY_INVALID', 'TICKET_EXISTS']
const PAYS: readonly string[] = ['sale.complete', 'ticket.pay']
const JOINS: readonly string[] = ['ticket.merge', 'restaurant.table.merge']

/** Whether a ticket may still come to be by a command, or get dishes. */
const bringsDishes = (command: ClientCommand): boolean =>
  command.type === 'ticket.split' || (ORDERS.includes(command.type) && changesOf(command).added.length > 0)

/** The dishes of a split, by their first names; none where its till doesn't tell them. */
const movedBy = (data: Data): BasketLine[] => {
  const ids = Array.isArray(data.lineIds)
    ? data.lineIds
    : linesOf(data).map((row) => (row as { lineId?: string }).lineId)
  const copy = linesOf((data.changedFrom ?? {}) as Data)
  return firstNamed(
    data,
    copy.filter(({ id }) => ids.includes(id)),
  )
}

function isPast(envelope: Envelope, { command, code, paidBy, part, sale }: RejectedRow): boolean {
  const { state, outbox, rejected = [] } = envelope
  const { type, data } = command
  if (sale || part) return false
  const waiting = [...outbox, ...rejected.map((row) => row.command)].filter(({ id }) => id !== command.id)
  // The sale of its guests counts.
  if (paidBy) return !waiting.some(({ id }) => id === paidBy)
  // Its guests paid or sent back all of it before the shop heard of it.
  const ordered = ORDERS.includes(type) ? changesOf(command) : { added: [], takenOff: [] }
  if (ordered.added.length && !ordered.takenOff.length && !stillToCome(state, ordered.added).length) return true
  if (awaitsOrder(envelope, command)) return false
  const isNamed = (ticketId: unknown) => waiting.some((other) => bringsDishes(other) && orderedFor(other) === ticketId)
  const isOpen = (ticketId: unknown) => Boolean(findById(state.tickets, ticketId)) || isNamed(ticketId)
  const isAnywhere = (ticketId: unknown) => ticketsWith(state, ticketId).length > 0 || isNamed(ticketId)

  if (SENDS.includes(type)) {
    const { ticketId } = data
    // Its order tells the stations again.
    if (SENT.includes(code) && rejected.some(({ told }) => told && findById(told, command.id))) return true
    // Its dishes may still come, perhaps as the next order of that table.
    const told = firstNamed(data, linesOf((data.changedFrom ?? {}) as Data))
    const brings = (other: ClientCommand) =>
      ORDERS.includes(other.type) && changesOf(other).added.some(({ id }) => lineWith(told, id))
    if (isNamed(ticketId) || waiting.some(brings)) return false
    if (data.changedFrom && !sentAndOpen(state, data).length) return true
    return SENT.includes(code) || !(isAnywhere(ticketId) || isOpen(nextOrder(ticketId)))
  }
  if (type === 'restaurant.table.move') return !isOpen(data.id) || wasMoved(envelope, command)
  if (JOINS.includes(type)) return ![...((data.ids ?? [data.id, data.targetId]) as unknown[])].every(isOpen)
  // Its bill may have been paid, and then finds its dishes by this.
  if (type === 'ticket.split') {
    const moved = movedBy(data)
    const isThere = ticketsHolding(state, data.id, moved).length > 0 && !ELSEWHERE.includes(code)
    const isGone = moved.length > 0 && !isThere && !isNamed(data.id)
    const isVain = isGone || !isOpen(data.id) || APART.includes(code)
    return isVain && !waiting.some((other) => PAYS.includes(other.type) && other.data.ticketId === data.newId)
  }
  // What was sold in it counts in the shift that is open.
  if (type === 'shift.open')
    return code === 'SHIFT_ALREADY_OPEN' && !waiting.some((row) => row.data.shiftId === data.id)
  // Somebody else counted the same.
  if (type === 'shift.close') {
    return code === 'SHIFT_CLOSED' && findById(state.shifts, data.id)?.actualCash === data.actualCash
  }
  if (type !== 'ticket.save' && type !== 'ticket.delete') return false
  if (!ELSEWHERE.includes(code) && isAnywhere(data.id)) return false
  // The dishes that it changed are paid, or somebody has changed them where they went.
  const { added, touched } = changesOf(command)
  const isHeld = data.changedFrom
    ? ticketsHolding(state, data.id, undivided(state, data.id, touched)).length > 0
    : isAnywhere(data.id)
  // A round that follows its table may have them yet, whatever order that becomes.
  const isComing = waiting.some(
    (other) => ORDERS.includes(other.type) && changesOf(other).added.some(({ id }) => lineWith(touched, id)),
  )
  return !added.length && !isNamed(data.id) && !isHeld && !isComing && !paidAnyway(state, command)
}

/** The guests sit there, or somebody has shown them to another table since. */
function wasMoved({ state }: Envelope, { type, data, at }: ClientCommand): boolean {
  const seat = findById(state.tickets, data.id)?.ext as { restaurant?: { tableId?: string } } | undefined
  const since = state.audit.some((row) => row.refId === data.id && row.type === type && row.at > at)
  return since || (seat !== undefined && seat.restaurant?.tableId === data.toTableId)
}

/** Others went on with the table: what was done there follows, as far as it still fits. */
const FOLLOWS: readonly string[] = [...ELSEWHERE, 'TICKET_CLAIMED', 'TABLE_OCCUPIED', 'TICKET_ADD_CONFLICT']

/** Its drawer had been counted before this money came in: it counts in the next shift, once that is open. */
function isOfNextShift(envelope: Envelope, { code, command }: RejectedRow): boolean {
  const { closedAt } = findById(envelope.state.shifts, command.data.shiftId) ?? {}
  return (
    code === 'SHIFT_CLOSED' && closedAt != null && closedAt < command.at && inOpenShift(envelope, command) !== command
  )
}

/** The refusals that nobody need send again: each follows its table or its drawer by itself. */
export function toFollow(envelope: Envelope, now: string): RejectedRow[] {
  const { state, rejected = [] } = envelope
  const isHeld = ({ command: { data }, code }: RejectedRow) =>
    code === 'TICKET_CLAIMED' &&
    state.tickets.some((row) => [data.id, data.targetId, data.ids].flat().includes(row.id) && ticketClaim(row, now))
  // Of an order, all dishes follow but the one that was switched off.
  const isFit = (row: RejectedRow) =>
    FOLLOWS.includes(row.code) ||
    isOfNextShift(envelope, row) ||
    (OFF_CODES.includes(row.code) && ORDERS.includes(row.command.type) && changesOf(row.command).added.length > 1)
  return rejected.filter(
    (row) =>
      isFit(row) &&
      (row.followed ?? 0) < FOLLOW_TRIES &&
      !isSettled(row) &&
      !isHeld(row) &&
      !paidAnyway(state, row.command),
  )
}

/** Dishes for a table that was paid meanwhile. */
export const isLateRound = ({ code, command }: RejectedRow): boolean =>
  code === 'TICKET_CLOSED' && ORDERS.includes(command.type) && changesOf(command).added.length > 0

export function pastRefusals(envelope: Envelope | null): string[] {
  const rows = envelope?.rejected ?? []
  return envelope ? rows.filter((row) => isPast(envelope, row)).map(({ id }) => id) : []
}

export const withoutRefusals = (envelope: Envelope, ids: readonly string[]): Envelope => ({
  ...envelope,
  rejected: (envelope.rejected ?? []).filter(({ id }) => !ids.includes(id)),
})
