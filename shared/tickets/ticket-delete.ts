import { fail } from '../core/errors.ts'
import { allowKeys, findById, linesWithout } from '../core/validate.ts'
import type { BasketLine, ReasonSpec } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { linesSince } from './changes-since.ts'
import { closeUnpaid } from './order-fee.ts'
import { noteTakenBack } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { wasSent } from './station-picture.ts'
import { assertNotClaimed } from './ticket-claim.ts'
import { assertExpectedRevision, assertNoParts } from './ticket-guards.ts'
import { keptFirstIds, storeTicket, takenOffWith, ticketLineKey, ticketStamp } from './ticket-record.ts'
import { ticketDeleteVoid } from './voids.ts'

/** Closes a ticket, or keeps it open for the dishes that stay. */
function closeTicket(state: State, ticket: Ticket, stays: BasketLine[], command: Command): void {
  if (!stays.length) {
    closeUnpaid(state, ticket)
    return
  }
  const marks = { ...keptFirstIds(ticket, stays), ...takenOffWith(ticket, stays), ...ticketStamp(ticket, command) }
  storeTicket(state, { ...ticket, lines: stays, ...marks })
}

interface TicketDeletion {
  id: string
  voidReason?: ReasonSpec | null
  expectedRevision?: number | null
  expectedVersion?: string | null
  changedFrom?: unknown
}

/** What the ticket held goes to the void trail, with a reason. Dishes that came since the copy that was deleted stay. */
export function deleteTicket(state: State, command: Command<TicketDeletion>): void {
  const keys = ['id', 'voidReason', 'expectedRevision', 'expectedVersion', 'changedFrom'] as const
  const { changedFrom, ...data } = allowKeys(command.data, keys, 'data')
  const ticket = findById(state.tickets, data.id)
  if (!ticket) fail('UNKNOWN_TICKET', 'Unknown open ticket')
  const since = changedFrom === undefined ? [] : linesSince(state, ticket, changedFrom)
  if (changedFrom === undefined) {
    assertNotClaimed(ticket, command)
    // Without a copy to compare, whoever deletes the ticket must have seen all that stands on it.
    assertExpectedRevision(ticket, data.expectedRevision, data.expectedVersion)
  }
  assertNoParts(state, ticket)
  const lines = linesWithout(ticket.lines, (line, index) => findLine(since, ticketLineKey(line, index))?.quantity ?? 0)
  ticketDeleteVoid(state, command, { ...ticket, lines }, data.voidReason)
  noteTakenBack(state, command)
  closeTicket(state, ticket, since, command)
}

/**
 * Guests come another day for the dishes of a ticket: these leave it for an order. What a station has got already is eaten today,
 * and stays until somebody pays for it or says why not.
 */
export function postponeTicket(state: State, storeId: string, command: Command): void {
  const { ticketId, ticketCopy } = command.data
  const ticket = findById(state.tickets, ticketId)
  if (!ticket || (ticket.storeId ?? MAIN_STORE) !== storeId) fail('UNKNOWN_TICKET', 'Original ticket is unavailable')
  assertNoParts(state, ticket)
  const since = linesSince(state, ticket, ticketCopy)
  const stays = ticket.lines.flatMap((line, index) =>
    wasSent(state, ticket.id, line) ? line : (findLine(since, ticketLineKey(line, index)) ?? []),
  )
  closeTicket(state, ticket, stays, command)
}

const findLine = (lines: readonly BasketLine[], key: string) =>
  lines.find((line, index) => ticketLineKey(line, index) === key)
