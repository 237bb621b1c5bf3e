import { fail } from '../core/errors.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import type { PlainObject } from '../core/validate.ts'
import { joinedTo, ticketPaid } from '../receipts/held-parts.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { billHeld } from './bills.ts'
import type { Ticket } from './rows.ts'
import { ticketTotal } from './ticket-record.ts'

/** What keeps a till from changing a ticket that another till, the guests or their money have moved on. */

/**
 * Whether a ticket was open once. If it is gone by now, it was paid, joined to another or deleted, and a late till must not bring it
 * back. One that a split made counts only if money was paid on it, or while it belongs to the bill that it joined: that money would
 * otherwise count again.
 */
export function wasSaved(state: State, ticketId: string): boolean {
  if (rowsWith(state.ticketPayments, 'ticketId', ticketId).length || joinedTo(state, ticketId)) return true
  // A save that named no ticket opened one under its own id.
  const opening = rowById(state.audit, ticketId)
  if (opening?.type === 'ticket.save' && !opening.refId) return true
  return rowsWith(state.audit, 'refId', ticketId).some(
    ({ type }) => type === 'ticket.save' || type === 'ticket.lines.add',
  )
}

/**
 * The same, also for any that a split made. Its guests may order at a till that hasn't heard of their payment: that opens such a
 * ticket again, for new dishes alone.
 */
export function wasOpen(state: State, ticketId: string): boolean {
  return (
    wasSaved(state, ticketId) || rowsWith(state.audit, 'refId', ticketId).some(({ type }) => type === 'ticket.split')
  )
}

export function assertNeverClosed(state: State, ticketId: string): void {
  if (wasSaved(state, ticketId)) {
    fail('TICKET_CLOSED', `Ticket "${ticketId}" was already collected or closed on another till`)
  }
}

const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

/** Whether a till had this very version of the ticket; true where the till or an older ticket has none. */
export function isVersion(ticket: Ticket, expected: unknown): boolean {
  return typeof expected !== 'string' || ticket.version === undefined || ticket.version === expected
}

/**
 * A save replaces the whole ticket, so it must have known the latest state of it. It names the revision that it changed, and the
 * version, since two tills may each have made a revision 3. Without them it passes if it can't be outdated: on revision 1, or after
 * a change by the same till, and only if it was made after the last change.
 */
export function assertTicketRevision(
  ticket: Ticket,
  { expectedRevision: expected, expectedVersion }: PlainObject,
  command: Command,
): void {
  const { id, revision: current = 0, updatedBy, updatedAt, updatedDeviceId } = ticket
  const last = `revision ${current}${updatedBy ? ` by ${updatedBy}` : ''}${updatedAt ? ` at ${updatedAt}` : ''}`
  const conflict = (built: string) =>
    fail(
      'TICKET_REVISION_CONFLICT',
      `Ticket "${id}" changed on another till: now ${last}, this save was built on ${built}`,
    )
  if (expectedVersion !== undefined && !isVersion(ticket, expectedVersion)) conflict('another version of it')
  if (expected === undefined || expected === null) {
    if (updatedAt && Date.parse(command.at) < Date.parse(updatedAt)) conflict('an earlier one')
    if (current === 1 || (updatedDeviceId && updatedDeviceId === command.deviceId)) return
    fail('TICKET_REVISION_REQUIRED', `Ticket "${id}" is at ${last}: saving it needs the revision it was loaded from`)
  }
  if (!isRevision(expected)) fail('INVALID_TYPE', 'data.expectedRevision must be a whole number')
  if (expected === current) return
  conflict(`revision ${expected}`)
}

/** The revision test of a split, a deletion or a table move; older tills send none, or no version. */
export function assertExpectedRevision(ticket: Ticket, expected: unknown, version?: unknown): void {
  if (expected === undefined || expected === null) return
  if (!isRevision(expected)) fail('INVALID_TYPE', 'expectedRevision must be a whole number')
  const { id, revision: current = 0 } = ticket
  if (expected === current && isVersion(ticket, version)) return
  const built = expected === current ? 'another version of it' : `revision ${expected}`
  fail(
    'TICKET_REVISION_CONFLICT',
    `Ticket "${id}" changed on another till: now revision ${current}, this was built on ${built}`,
  )
}

/** Guests have got a printed bill: the ticket may not change until that is released. */
export function assertNotBilled(state: State, ticket: Ticket): void {
  if (!billHeld(state, ticket.id)) return
  fail('TICKET_BILLED', `Ticket "${ticket.name || ticket.id}" has a bill given: release the bill first`)
}

/** A ticket with shares can't be deleted or joined to another: their money would be lost. */
export function assertNoParts(state: State, ticket: Ticket): void {
  const held = ticketPaid(state, ticket.id)
  if (held > 0) fail('TICKET_HAS_PAYMENTS', `Ticket "${ticket.id}" holds ${held} already paid: refund that part first`)
}

/** A ticket can't be changed to cost less than was already paid on it. */
export function assertCoversParts(state: State, ticket: Ticket, payload: object, command: Command): void {
  const held = ticketPaid(state, ticket.id)
  if (held <= 0) return
  const total = ticketTotal(state, payload, command.at)
  if (total >= held) return
  fail('TICKET_TOTAL_BELOW_PAID', `Ticket "${ticket.id}" would total ${total}, below the ${held} already paid on it`)
}
