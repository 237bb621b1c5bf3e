/*
 * Decides which account a prepaid payment draws on, and fails if the customer has no claim to it.
 * A code takes precedence, then a named account, then the customer's own.
 */
import { fail } from '../core/errors.ts'
import { assertId } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from './account.ts'
import { accountCode, assertCode, cardAccount, cardExists, maskCode } from './cards.ts'
import { accountMembers } from './lots.ts'

/**
 * Returns the account whose prepaid value pays: a card by its code, an account that the customer is a member of, or
 * their own.
 */
export function payingAccount(
  state: State,
  spec: { code?: unknown; accountId?: unknown },
  customerId: string | null,
  path: string,
): string {
  // With a code, neither `accountId` nor the customer is looked at: whoever has the code can pay.
  if (spec.code != null) {
    const code = assertCode(spec.code, `${path}.code`)
    if (cardExists(state, code)) return cardAccount(code)
    return fail('UNKNOWN_CARD', `${path}: no card with code ${maskCode(code)}`)
  }
  const ownAccountId = customerId === null ? null : customerAccountId(customerId)
  if (spec.accountId == null) {
    const detail = `${path}: a prepaid payment needs the sale's customer or a card code`
    return ownAccountId ?? fail('PREPAID_ACCOUNT_REQUIRED', detail)
  }
  const accountId = assertId(spec.accountId, `${path}.accountId`)
  // Otherwise a card's account id would do in place of its code.
  if (accountCode(accountId) !== null) fail('INVALID_PAYMENT', `${path}.accountId: a card is named by its code`)
  // Without a customer both checks below fail, so a named account is always denied.
  const isMember = customerId !== null && accountMembers(state, accountId).includes(customerId)
  if (accountId === ownAccountId || isMember) return accountId
  return fail('PREPAID_ACCOUNT_DENIED', `${path}.accountId: the sale's customer is not a member of this account`)
}
