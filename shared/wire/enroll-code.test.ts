/*
 * Checks the accepted spellings of a setup code, and that unusable fragments give null.
 */
import { expect, test } from 'vitest'
import { codeInFragment, enrollCode, groupedCode } from './enroll-code.ts'

const CODE = 'K7MRT4XWPD'

test('a setup code is read in lower case, with dashes or from a link', () => {
  expect(enrollCode(` ${groupedCode(CODE).toLowerCase()} `)).toBe(CODE)
  expect(codeInFragment('#CODE=k7mrt-4xwpd')).toBe(CODE)
  expect(codeInFragment('#code=K7MRT4XWPO')).toBeNull()
  // A lone percent sign makes decodeURIComponent throw.
  expect(codeInFragment('#%')).toBeNull()
})
