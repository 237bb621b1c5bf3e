import { isCommonPassword } from './common-passwords.ts'

/** Rules for account passwords. Pages check them early, and the server checks them again. */

export const ACCOUNT_PASSWORD_MIN = 10
const ACCOUNT_PASSWORD_MAX = 256

/** Counts code points, not UTF-16 units. */
export const passwordLength = (password: string): number => [...password].length

export const isLengthAllowed = (password: string): boolean =>
  passwordLength(password) >= ACCOUNT_PASSWORD_MIN && passwordLength(password) <= ACCOUNT_PASSWORD_MAX

type Issue = 'ACCOUNT_PASSWORD_REQUIRED' | 'ACCOUNT_PASSWORD_WEAK' | 'ACCOUNT_PASSWORD_COMMON'

/** Returns null for a good password. `accountNames` are the account's names, which are refused as passwords. */
export function passwordIssue(password: string, accountNames: readonly string[] = []): Issue | null {
  if (!password) return 'ACCOUNT_PASSWORD_REQUIRED'
  if (!isLengthAllowed(password) || /\p{Cc}/u.test(password)) return 'ACCOUNT_PASSWORD_WEAK'
  const isAccountName = accountNames.some((name) => name.toLowerCase() === password.trim().toLowerCase())
  return isAccountName || isCommonPassword(password) ? 'ACCOUNT_PASSWORD_COMMON' : null
}
