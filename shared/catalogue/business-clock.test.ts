/*
 * Checks the conversion of instants to a fixed offset, including the fallback offset and invalid
 * input.
 */
import { expect, test } from 'vitest'
import { localClock } from './business-clock.ts'

const FRIDAY = 5

test.each([
  ['2024-05-10T15:30:00Z', 480, { date: '2024-05-10', day: FRIDAY, minutes: 1410 }],
  ['2024-05-10T15:30:00Z', Number.NaN, { date: '2024-05-10', day: FRIDAY, minutes: 1410 }],
  [Date.UTC(2024, 4, 10, 0, 30), -60, { date: '2024-05-09', day: 4, minutes: 1410 }],
  ['yesterday', 480, null],
  [null, 480, null],
])('localClock converts %s with an offset of %s minutes', (instant, offset, clock) => {
  expect(localClock(instant, offset)).toEqual(clock)
})
