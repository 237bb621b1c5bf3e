/*
 * Checks `parseInstant` against `Date.parse`, and how unknown time zones are refused.
 */
import { expect, it } from 'vitest'
import { refusal } from '../testing/shop.ts'
import { localDay, parseInstant, zoneOffset } from './time.ts'

// Only the first two have the 24 characters that avoid the fallback to `Date.parse`.
it.each([
  '2026-02-28T23:59:59.907Z',
  '2024-02-29T00:00:00.000Z',
  '2026-06-01T04:00:00Z',
  '2026-06-01T04:00:00.5+08:00',
  '2026-06-01T04:00+08:00',
])('parseInstant reads %s as Date.parse does', (at) => {
  expect(parseInstant(at)).toBe(Date.parse(at))
})

it.each([localDay, zoneOffset])('an unknown time zone is refused by %o', (read) => {
  expect(refusal(() => read(0, 'Mars/Olympus'))).toBe('INVALID_TIMEZONE: Unknown time zone Mars/Olympus')
})
