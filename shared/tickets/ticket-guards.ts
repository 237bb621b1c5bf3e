import { fail } from '../core/errors.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import type { PlainObject } from '../core/validate.ts'
import { findMergeTarget, ticketPaid } from '../receipts/held-parts.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { billHeld } from './bills.ts'
import type { Ticket } from './rows.ts'
import { ticketTotal } from './ticket-record.ts'

/** Checks that a ticket may still be changed: by revision, printed bill and payments. */

/**
 * True if a ticket was open before: if it is gone now, an offline till must not bring it back. A split ticket counts
 * only if it has payments or was merged, since its money would otherwise count again.
 */
export function wasSaved(state: State, ticketId: string): boolean {
  if (rowsWith(state.ticketPayments, 'ticketId', ticketId).length || findMergeTarget(state, ticketId)) return true
  // A save without `data.id` used the command's id.
  const opening = rowById(state.audit, ticketId)
  if (opening?.type === 'ticket.save' && !opening.refId) return true
  return rowsWith(state.audit, 'refId', ticketId).some(
    ({ type }) => type === 'ticket.save' || type === 'ticket.lines.add',
  )
}

/**
 * True if a ticket was ever open, including all split ones. An offline till may reopen one for new dishes after it was
 * paid.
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

/** Also true if the till expects no version, or if the ticket is too old to have one. */
export function hasExpectedVersion(ticket: Ticket, expected: unknown): boolean {
  return typeof expected !== 'string' || ticket.version === undefined || ticket.version === expected
}

/**
 * A save replaces the ticket, so it must be based on its latest revision, and on the same version, since two tills may
 * each have made a revision 3. Without them, it must be later than the last change and come from the same till, or
 * change revision 1.
 */
export function assertTicketRevision(
  ticket: Ticket,
  { expectedRevision: expected, expectedVersion }: PlainObject,
  command: Command,
): void {
  const { id, revision: current = 0, updatedBy, updatedAt, updatedDeviceId } = ticket
  const last = `revision ${current}${updatedBy ? ` by ${updatedBy}` : ''}${updatedAt ? ` at ${updatedAt}` : ''}`
  const conflict = (base: string) =>
    fail(
      'TICKET_REVISION_CONFLICT',
      `Ticket "${id}" changed on another till: now ${last}, this save was built on ${base}`,
    )
  if (expectedVersion !== undefined && !hasExpectedVersion(ticket, expectedVersion)) conflict('another version of it')
  if (expected === undefined || expected === null) {
    if (updatedAt && Date.parse(command.at) < Date.parse(updatedAt)) conflict('an earlier one')
    if (current === 1 || (updatedDeviceId && updatedDeviceId === command.deviceId)) return
    fail('TICKET_REVISION_REQUIRED', `Ticket "${id}" is at ${last}: saving it needs the revision it was loaded from`)
  }
  if (!isRevision(expected)) fail('INVALID_TYPE', 'data.expectedRevision must be a whole number')
  if (expected === current) return
  conflict(`revision ${expected}`)
}

/** For splits, deletions and table moves. Older tills send no revision or version. */
export function assertExpectedRevision(ticket: Ticket, expected: unknown, version?: unknown): void {
  if (expected === undefined || expected === null) return
  if (!isRevision(expected)) fail('INVALID_TYPE', 'expectedRevision must be a whole number')
  const { id, revision: current = 0 } = ticket
  if (expected === current && hasExpectedVersion(ticket, version)) return
  const base = expected === current ? 'another version of it' : `revision ${expected}`
  fail(
    'TICKET_REVISION_CONFLICT',
    `Ticket "${id}" changed on another till: now revision ${current}, this was built on ${base}`,
  )
}

/** A printed bill locks the ticket until it is released. */
export function assertNotBilled(state: State, ticket: Ticket): void {
  if (!billHeld(state, ticket.id)) return
  fail('TICKET_BILLED', `Ticket "${ticket.name || ticket.id}" has a bill given: release the bill first`)
}

/** Deleting or merging a ticket would lose its payments. */
export function assertNoParts(state: State, ticket: Ticket): void {
  const held = ticketPaid(state, ticket.id)
  if (held > 0) fail('TICKET_HAS_PAYMENTS', `Ticket "${ticket.id}" holds ${held} already paid: refund that part first`)
}

/** A ticket can't cost less than was already paid on it. */
export function assertCoversParts(state: State, ticket: Ticket, payload: object, command: Command): void {
  const held = ticketPaid(state, ticket.id)
  if (held <= 0) return
  const total = ticketTotal(state, payload, command.at)
  if (total >= held) return
  fail('TICKET_TOTAL_BELOW_PAID', `Ticket "${ticket.id}" would total ${total}, below the ${held} already paid on it`)
}
