/*
 * Sends a ticket command to its handler, looked up by the command's type; a type that isn't in the
 * map is refused. Handlers get the state and the command, and deletion is the one handled here. It
 * finds the ticket, runs two guards, records the void and takes the ticket off the list.
 */
import { fail } from '../core/errors.ts'
import { allowKeys, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { mergeTickets } from './merge.ts'
import { splitTicket } from './split.ts'
import { assertNotClaimed, claimTicket } from './ticket-claim.ts'
import { assertNoParts } from './ticket-guards.ts'
import { addTicketLines } from './ticket-lines.ts'
import { saveTicket } from './ticket-save.ts'
import { ticketDeleteVoid } from './voids.ts'

/** `ticket.delete`: what the ticket held goes to the void trail, with a reason. */
function deleteTicket(state: State, command: Command): void {
  const data = allowKeys(command.data, ['id', 'voidReason'], 'data')
  const ticket = findById(state.tickets, data.id)
  if (!ticket) fail('UNKNOWN_TICKET', 'Unknown open ticket')
  assertNotClaimed(ticket, command)
  assertNoParts(state, ticket)
  // Must come before the removal: a missing reason is refused here, while the ticket is still in
  // the list.
  ticketDeleteVoid(state, command, ticket, data.voidReason)
  // Builds a new list instead of changing the one that others may hold.
  state.tickets = state.tickets.filter((row) => row !== ticket)
}

const TICKET_COMMANDS: ReadonlyMap<string, (state: State, command: Command) => void> = new Map([
  ['ticket.save', saveTicket],
  ['ticket.delete', deleteTicket],
  ['ticket.split', splitTicket],
  ['ticket.merge', mergeTickets],
  ['ticket.lines.add', addTicketLines],
  ['ticket.claim', claimTicket],
])

/** Every command that opens, changes or closes a ticket, less its payments. */
export function ticketCommand(state: State, command: Command): void {
  const run = TICKET_COMMANDS.get(command.type) ?? fail('UNKNOWN_COMMAND', `Unknown command: ${command.type}`)
  run(state, command)
}
