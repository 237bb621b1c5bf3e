/*
 * Lets one person hold an open ticket for a while, through a claim kept on the ticket's own row. A
 * claim that runs out stays there: checks compare its times with the time of the command, so it
 * just stops counting until the next claim replaces it.
 */
import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertId, assertInteger, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { Ticket, TicketClaim } from './rows.ts'
import { wasSaved } from './ticket-guards.ts'

export const CLAIM_DEFAULT_MINUTES = 10

const MAX_CLAIM_MINUTES = 240
const MINUTE_MS = 60_000

/** The claim that holds at a time; null once it has expired. */
export function ticketClaim(ticket: Pick<Ticket, 'claim'> | null | undefined, at: string): TicketClaim | null {
  const claim = ticket?.claim
  const now = Date.parse(at)
  // The start counts and the end doesn't: a claim from 12:00 until 12:10 holds at 12:00, but no
  // longer at 12:10.
  return claim && Date.parse(claim.at) <= now && now < Date.parse(claim.until) ? claim : null
}

/** Uses the time of the command, so that all devices agree. */
export function assertNotClaimed(ticket: Ticket, command: Command): void {
  const claim = ticketClaim(ticket, command.at)
  if (claim && claim.by !== command.actor) {
    fail('TICKET_CLAIMED', `Ticket "${ticket.id}" is taken by ${claim.by} until ${claim.until}`)
  }
}

interface Claiming {
  id: string
  minutes?: number
  release?: true
  storeId?: string
}

/** `ticket.claim`: holds a ticket for a few minutes, or lets it go. */
export function claimTicket(state: State, command: Command<Claiming>): void {
  const data = allowKeys(command.data, ['id', 'minutes', 'release', 'storeId'], 'data')
  const id = assertId(data.id, 'data.id')
  const ticket = findById(state.tickets, id)
  if (!ticket) fail(wasSaved(state, id) ? 'TICKET_CLOSED' : 'UNKNOWN_TICKET', 'Unknown open ticket')
  // Applies to a release too: while a claim holds, only its owner can end or renew it, on whatever
  // device.
  assertNotClaimed(ticket, command)
  if (data.release !== undefined && data.release !== true) {
    fail('INVALID_TYPE', 'data.release must be true when given')
  }
  if (data.release) {
    delete editRow(state.tickets, ticket).claim
    return
  }
  const minutes =
    data.minutes === undefined
      ? CLAIM_DEFAULT_MINUTES
      : assertInteger(data.minutes, 'data.minutes', { min: 1, max: MAX_CLAIM_MINUTES })
  const until = new Date(Date.parse(command.at) + minutes * MINUTE_MS).toISOString()
  // Replaces the whole claim, so the time runs from this command: claimed at 12:00 and again at
  // 12:05 for 10 minutes, it ends at 12:15.
  editRow(state.tickets, ticket).claim = { by: command.actor, deviceId: command.deviceId, at: command.at, until }
}
