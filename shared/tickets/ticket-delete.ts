import { fail } from '../core/errors.ts'
import { allowKeys, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { assertNotClaimed } from './ticket-claim.ts'
import { assertExpectedRevision, assertNoParts } from './ticket-guards.ts'
import { ticketDeleteVoid } from './voids.ts'

/** What the ticket held goes to the void trail, with a reason. */
export function deleteTicket(state: State, command: Command): void {
  const data = allowKeys(command.data, ['id', 'voidReason', 'expectedRevision', 'expectedVersion'], 'data')
  const ticket = findById(state.tickets, data.id)
  if (!ticket) fail('UNKNOWN_TICKET', 'Unknown open ticket')
  assertNotClaimed(ticket, command)
  // Who deletes it has seen all that it holds.
  assertExpectedRevision(ticket, data.expectedRevision, data.expectedVersion)
  assertNoParts(state, ticket)
  ticketDeleteVoid(state, command, ticket, data.voidReason)
  state.tickets = state.tickets.filter((row) => row !== ticket)
}
