/*
 * Checks both edges of the allowed length, 10 to 256, and which code each refusal gives. The
 * password with a tab has 13 characters, so only the control character gets it refused.
 */
import { expect, test } from 'vitest'
import { passwordIssue } from './password-rule.ts'

test.each([
  ['an empty password is refused', '', 'ACCOUNT_PASSWORD_REQUIRED'],
  ['a password of 9 characters is refused', 'a'.repeat(9), 'ACCOUNT_PASSWORD_WEAK'],
  ['a password of 10 emojis is accepted', '🐟'.repeat(10), null],
  ['a password of 256 characters is accepted', 'a'.repeat(256), null],
  ['a password of 257 characters is refused', 'a'.repeat(257), 'ACCOUNT_PASSWORD_WEAK'],
  ['a password with a tab is refused', 'correct\thorse', 'ACCOUNT_PASSWORD_WEAK'],
])('%s', (_name, password, issue) => {
  expect(passwordIssue(password)).toBe(issue)
})
