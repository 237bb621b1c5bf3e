import { expect, test } from 'vitest'
import { passwordIssue } from './password-rule.ts'

test.each([
  ['nothing', '', 'ACCOUNT_PASSWORD_REQUIRED'],
  ['nine characters', 'a'.repeat(9), 'ACCOUNT_PASSWORD_WEAK'],
  ['ten that count double in memory', '🐟'.repeat(10), null],
  ['256 characters', 'a'.repeat(256), null],
  ['one more', 'a'.repeat(257), 'ACCOUNT_PASSWORD_WEAK'],
  ['a tab, which no field can type again', 'correct\thorse', 'ACCOUNT_PASSWORD_WEAK'],
])('a password of %s', (_name, password, issue) => {
  expect(passwordIssue(password)).toBe(issue)
})
