import { findById } from '../../../shared/core/validate.ts'
import type { State } from '../../../shared/state/model.ts'
import { createdId } from '../../../shared/tickets/table-work.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'

/** Finds refusals that need somebody's PIN. An example: `shared/tickets/late-tills.md`. */

/** The signature was refused, not the content: a new PIN entry is enough. */
export const RESIGN_CODES: readonly string[] = [
  'STAFF_GRANT_EXPIRED',
  'STAFF_ACCESS_CHANGED',
  'STAFF_GRANT_INVALID',
  'STAFF_GRANT_REQUIRED',
  'GRANT_REVOKED',
]

/** The manager's approval was missing or is no longer valid. */
export const APPROVAL_CODES: readonly string[] = [
  'APPROVAL_REQUIRED',
  'APPROVAL_INVALID',
  'APPROVAL_GRANT_INVALID',
  'APPROVER_NOT_ALLOWED',
]

/**
 * True if a new PIN entry of the author is enough. Former staff aren't asked: their PIN would count as wrong, and wrong
 * PINs lock the till.
 */
export function canSignAgain({ staff }: State, { code, command }: Pick<RejectedRow, 'code' | 'command'>): boolean {
  const author = findById(staff, command.actor)
  return RESIGN_CODES.includes(code) && author !== undefined && author.active !== false
}

/** True if the command that creates this row was refused, and needs a PIN. */
export const isAwaitingPin = ({ rejected = [], state }: Envelope, id: string): boolean =>
  rejected.some((row) => createdId(row.command) === id && canSignAgain(state, row))

/** True if a queued command creates this row, or a refused one that needs a PIN. */
export const mayBeCreated = (envelope: Envelope, id: string): boolean =>
  envelope.outbox.some((command) => createdId(command) === id) || isAwaitingPin(envelope, id)
