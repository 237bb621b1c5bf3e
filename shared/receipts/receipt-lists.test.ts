/*
 * Checks `dayNumber` around midnight at UTC+8, which is 16:00Z.
 */
import { expect, test } from 'vitest'
import { dayNumber } from './receipt-lists.ts'

test('dayNumber respects the time zone of a timestamp', () => {
  // Both texts start with the same hour, but the second is 08:20Z, before that midnight.
  const [first, second] = ['2026-12-24T16:10:00Z', '2026-12-24T16:20:00+08:00'].map(dayNumber)
  expect(first).toBe((second ?? 0) + 1)
  expect(dayNumber('2026-12-24T16:30:00.000Z')).toBe(first)
  expect(dayNumber('2026-12-24T15:59:59Z')).toBe(second)
})
