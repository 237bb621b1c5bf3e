import { fail } from '../core/errors.ts'
import { allowKeys, findById, linesWithout } from '../core/validate.ts'
import type { BasketLine, ReasonSpec } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { linesAddedSince } from './changes-since.ts'
import { closeUnpaid } from './order-fee.ts'
import { recordRemovedDishes } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { wasSent } from './station-picture.ts'
import { assertNotClaimed } from './ticket-claim.ts'
import { assertExpectedRevision, assertNoParts } from './ticket-guards.ts'
import { keptFirstIds, storeTicket, takenOffWith, ticketLineKey, ticketStamp } from './ticket-record.ts'
import { ticketDeleteVoid } from './voids.ts'

/** Keeps the ticket open if lines are left. */
function closeTicket(state: State, ticket: Ticket, kept: BasketLine[], command: Command): void {
  if (!kept.length) {
    closeUnpaid(state, ticket)
    return
  }
  const marks = { ...keptFirstIds(ticket, kept), ...takenOffWith(ticket, kept), ...ticketStamp(ticket, command) }
  storeTicket(state, { ...ticket, lines: kept, ...marks })
}

interface TicketDeletion {
  id: string
  voidReason?: ReasonSpec | null
  expectedRevision?: number | null
  expectedVersion?: string | null
  changedFrom?: unknown
}

/** `ticket.delete`: records the lines as voided. Lines that were added after the deleted copy stay. */
export function deleteTicket(state: State, command: Command<TicketDeletion>): void {
  const keys = ['id', 'voidReason', 'expectedRevision', 'expectedVersion', 'changedFrom'] as const
  const { changedFrom, ...data } = allowKeys(command.data, keys, 'data')
  const ticket = findById(state.tickets, data.id)
  if (!ticket) fail('UNKNOWN_TICKET', 'Unknown open ticket')
  const added = changedFrom === undefined ? [] : linesAddedSince(state, ticket, changedFrom)
  if (changedFrom === undefined) {
    assertNotClaimed(ticket, command)
    // Without a copy to compare, the till must have seen the current ticket.
    assertExpectedRevision(ticket, data.expectedRevision, data.expectedVersion)
  }
  assertNoParts(state, ticket)
  const lines = linesWithout(ticket.lines, (line, index) => findLine(added, ticketLineKey(line, index))?.quantity ?? 0)
  ticketDeleteVoid(state, command, { ...ticket, lines }, data.voidReason)
  recordRemovedDishes(state, command)
  closeTicket(state, ticket, added, command)
}

/**
 * Closes a ticket whose dishes became an order for another day. Dishes that were sent already stay, to be paid or
 * voided, and so do those that others have added.
 */
export function postponeTicket(state: State, storeId: string, command: Command): void {
  const { ticketId, ticketCopy } = command.data
  const ticket = findById(state.tickets, ticketId)
  if (!ticket || (ticket.storeId ?? MAIN_STORE) !== storeId) fail('UNKNOWN_TICKET', 'Original ticket is unavailable')
  assertNoParts(state, ticket)
  const added = linesAddedSince(state, ticket, ticketCopy)
  const kept = ticket.lines.flatMap((line, index) =>
    wasSent(state, ticket.id, line) ? line : (findLine(added, ticketLineKey(line, index)) ?? []),
  )
  closeTicket(state, ticket, kept, command)
}

const findLine = (lines: readonly BasketLine[], key: string) =>
  lines.find((line, index) => ticketLineKey(line, index) === key)
