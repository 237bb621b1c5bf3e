import { findById } from '../../../shared/core/validate.ts'
import type { State } from '../../../shared/state/model.ts'
import { createdId } from '../../../shared/tickets/table-work.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'

/** What was refused for its signature, and waits for somebody's PIN. An example: `shared/tickets/late-tills.md`. */

/** Refused for who signed it, not for what it holds: a fresh PIN sends it again. */
export const RESIGN_CODES: readonly string[] = [
  'STAFF_GRANT_EXPIRED',
  'STAFF_ACCESS_CHANGED',
  'STAFF_GRANT_INVALID',
  'STAFF_GRANT_REQUIRED',
  'GRANT_REVOKED',
]

/** Refused for want of a manager's approval: that manager may do it no more, or its author needs one by now. */
export const APPROVAL_CODES: readonly string[] = [
  'APPROVAL_REQUIRED',
  'APPROVAL_INVALID',
  'APPROVAL_GRANT_INVALID',
  'APPROVER_NOT_ALLOWED',
]

/**
 * Whether its author's PIN sends it again. Those who left the team aren't asked: their PIN would count as a wrong one, and wrong
 * ones lock the till.
 */
export function canSignAgain({ staff }: State, { code, command }: Pick<RejectedRow, 'code' | 'command'>): boolean {
  const author = findById(staff, command.actor)
  return RESIGN_CODES.includes(code) && author !== undefined && author.active !== false
}

/** Whether the command that makes this row waits for a PIN. */
export const isUnsigned = ({ rejected = [], state }: Envelope, id: string): boolean =>
  rejected.some((row) => createdId(row.command) === id && canSignAgain(state, row))

/** Whether a command that waits here may still make this row. */
export const mayCome = (envelope: Envelope, id: string): boolean =>
  envelope.outbox.some((command) => createdId(command) === id) || isUnsigned(envelope, id)
