import { isCommonPassword } from './common-passwords.ts'

/** What an account's password must be. The pages say it early; the server applies it again. */

export const ACCOUNT_PASSWORD_MIN = 10
const ACCOUNT_PASSWORD_MAX = 256

/** Counted in characters as people see them. */
export const passwordLength = (password: string): number => [...password].length

export const passwordFits = (password: string): boolean =>
  passwordLength(password) >= ACCOUNT_PASSWORD_MIN && passwordLength(password) <= ACCOUNT_PASSWORD_MAX

type Issue = 'ACCOUNT_PASSWORD_REQUIRED' | 'ACCOUNT_PASSWORD_WEAK' | 'ACCOUNT_PASSWORD_COMMON'

/** The code of what is wrong with a new password; null when it will do. `known` is what the account is called by. */
export function passwordIssue(password: string, known: readonly string[] = []): Issue | null {
  if (!password) return 'ACCOUNT_PASSWORD_REQUIRED'
  if (!passwordFits(password) || /\p{Cc}/u.test(password)) return 'ACCOUNT_PASSWORD_WEAK'
  const isKnown = known.some((name) => name.toLowerCase() === password.trim().toLowerCase())
  return isKnown || isCommonPassword(password) ? 'ACCOUNT_PASSWORD_COMMON' : null
}
