import { nextOrder, ticketsWith } from '../../shared/catalogue/as-ordered.ts'
import { findById } from '../../shared/core/validate.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { Envelope, RejectedRow } from './envelope.ts'
import { changesOf, ELSEWHERE, orderedFor, SENDS, ticketsHolding } from './table-work.ts'

/** Refusals that the shop has gone on from: sent again, they would change nothing any more. */

/** Somebody else sent the dishes, or they left the ticket. */
const SENT: readonly unknown[] = ['KITCHEN_NO_CHANGES', 'KITCHEN_NOTHING_TO_SEND', 'KITCHEN_ALREADY_SENT']
/** The dishes of a bill that was to be divided have left it, or stand apart already. */
const APART: readonly string[] = ['INVALID_SPLIT', 'SPLIT_QUANTITY_INVALID', 'TICKET_EXISTS']
const PAYS: readonly string[] = ['sale.complete', 'ticket.pay']
const JOINS: readonly string[] = ['ticket.merge', 'restaurant.table.merge']

function isPast(envelope: Envelope, { command, code, paidBy, part, sale }: RejectedRow): boolean {
  const { state, outbox, rejected = [] } = envelope
  const { type, data } = command
  if (sale || part) return false
  const waiting = [...outbox, ...rejected.map((row) => row.command)].filter(({ id }) => id !== command.id)
  // The sale of its guests counts.
  if (paidBy) return !waiting.some(({ id }) => id === paidBy)
  const isNamed = (ticketId: unknown) =>
    waiting.some((other) => !SENDS.includes(other.type) && orderedFor(other) === ticketId)
  const isOpen = (ticketId: unknown) => Boolean(findById(state.tickets, ticketId)) || isNamed(ticketId)
  const isAnywhere = (ticketId: unknown) => ticketsWith(state, ticketId).length > 0 || isNamed(ticketId)

  if (SENDS.includes(type)) {
    const { ticketId } = data
    // Its dishes may still come.
    const isOrder = (other: ClientCommand) => !SENDS.includes(other.type) && changesOf(other).added.length > 0
    if (waiting.some((other) => isOrder(other) && orderedFor(other) === ticketId)) return false
    return SENT.includes(code) || !(isAnywhere(ticketId) || isOpen(nextOrder(ticketId)))
  }
  if (type === 'restaurant.table.move') return !isOpen(data.id) || wasMoved(envelope, command)
  if (JOINS.includes(type)) return ![...((data.ids ?? [data.id, data.targetId]) as unknown[])].every(isOpen)
  // Its bill may have been paid, and then finds its dishes by this.
  if (type === 'ticket.split') {
    const isGone = ELSEWHERE.includes(code) && data.changedFrom !== undefined && !isNamed(data.id)
    const isVain = isGone || !isOpen(data.id) || APART.includes(code)
    return isVain && !waiting.some((other) => PAYS.includes(other.type) && other.data.ticketId === data.newId)
  }
  if (!ELSEWHERE.includes(code) || (type !== 'ticket.save' && type !== 'ticket.delete')) return false
  // The dishes that it changed are paid, or somebody has changed them where they went.
  const { added, touched } = changesOf(command)
  const isHeld = data.changedFrom ? ticketsHolding(state, data.id, touched).length > 0 : isAnywhere(data.id)
  return !added.length && !isNamed(data.id) && !isHeld
}

/** The guests sit there, or somebody has shown them to another table since. */
function wasMoved({ state }: Envelope, { type, data, at }: ClientCommand): boolean {
  const seat = findById(state.tickets, data.id)?.ext as { restaurant?: { tableId?: string } } | undefined
  const since = state.audit.some((row) => row.refId === data.id && row.type === type && row.at > at)
  return since || (seat !== undefined && seat.restaurant?.tableId === data.toTableId)
}

export function pastRefusals(envelope: Envelope | null): string[] {
  const rows = envelope?.rejected ?? []
  return envelope ? rows.filter((row) => isPast(envelope, row)).map(({ id }) => id) : []
}

export const withoutRefusals = (envelope: Envelope, ids: readonly string[]): Envelope => ({
  ...envelope,
  rejected: (envelope.rejected ?? []).filter(({ id }) => !ids.includes(id)),
})
