/** What an account's password must be. The pages say it early; the server applies it again. */

export const ACCOUNT_PASSWORD_MIN = 10
export const ACCOUNT_PASSWORD_MAX = 256

/** Counted in characters as people see them. */
export const passwordLength = (password: string): number => [...password].length

export const passwordFits = (password: string): boolean =>
  passwordLength(password) >= ACCOUNT_PASSWORD_MIN && passwordLength(password) <= ACCOUNT_PASSWORD_MAX

/** The code of what is wrong with a new password; null when it will do. */
export function passwordIssue(password: string): 'ACCOUNT_PASSWORD_REQUIRED' | 'ACCOUNT_PASSWORD_WEAK' | null {
  if (!password) return 'ACCOUNT_PASSWORD_REQUIRED'
  return passwordFits(password) && !/\p{Cc}/u.test(password) ? null : 'ACCOUNT_PASSWORD_WEAK'
}
