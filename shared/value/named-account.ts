/*
 * Resolves an account id from command data to its account and reads the reason given with it,
 * failing on bad input.
 */
import { fail } from '../core/errors.ts'
import { assertId, assertString, type PlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { type Account, findAccount } from './account.ts'

/** Validates accounts and reasons in commands. */

const MAX_REASON = 300

export function requireAccount(state: State, value: unknown, path: string): Account {
  const id = assertId(value, path)
  return findAccount(state, id) ?? fail('UNKNOWN_ACCOUNT', `${path} references unknown account "${id}"`)
}

/**
 * requireAccount doesn't look at the status, so a command that needs an open account must call
 * this too.
 */
export function assertOpen(account: Account): void {
  if (account.status === 'closed') fail('ACCOUNT_CLOSED', `account "${account.label}" is closed`)
}

export interface GivenReason {
  reason: string
  reasonId?: string | null
}

/** Transfers and write-offs need a reason. */
export function parseGivenReason(data: PlainObject): { reason: string; reasonId?: string } {
  // The length is checked before trimming, so a reason of only spaces can get past it and is
  // refused by the next check.
  const reason = assertString(data.reason, 'data.reason', { min: 1, max: MAX_REASON }).trim()
  if (!reason) fail('INVALID_STRING', 'data.reason is required')
  // A null or missing reasonId leaves the key out of the result.
  return { reason, ...(data.reasonId != null && { reasonId: assertId(data.reasonId, 'data.reasonId') }) }
}
