/*
 * Pins down where business days begin and end, how days shift over month ends, which dates count
 * as valid, and how clock times become instants. Cases that pass no zone use the default one,
 * which the expected instants put eight hours ahead of UTC.
 */
import { describe, expect, it, test } from 'vitest'
import { businessDay, dayWindow, isDay, lastCompletedDay, shiftDay, zonedTime } from './business-day.ts'

const iso = (instant: number) => new Date(instant).toISOString()

describe('a business day that starts at 04:00', () => {
  it('lasts until 04:00 of the next day', () => {
    const { start, end, from, to } = dayWindow('2026-05-01', '04:00')
    expect([iso(start), iso(end), from, to]).toEqual([
      '2026-04-30T20:00:00.000Z',
      '2026-05-01T20:00:00.000Z',
      '2026-04-30T20:00:00.000Z',
      '2026-05-01T19:59:59.999Z',
    ])
  })

  it('includes the hours after midnight', () => {
    const dayOf = (instant: string) => businessDay(Date.parse(instant), '04:00')
    // 17:30 UTC is 01:30 on 2 May locally; taking off the four hours gives 21:30 on 1 May.
    expect(dayOf('2026-05-01T17:30:00.000Z')).toBe('2026-05-01')
    expect(dayOf('2026-05-01T19:59:59.999Z')).toBe('2026-05-01')
    expect(dayOf('2026-05-01T20:00:00.000Z')).toBe('2026-05-02')
    expect(lastCompletedDay(Date.parse('2026-05-01T23:00:00.000Z'), '04:00')).toBe('2026-05-01')
  })
})

it('an invalid start of the business day counts as midnight', () => {
  // `4:00` lacks a digit, so `clockMinutes` returns 0 and the day starts at local midnight.
  expect(dayWindow('2026-05-01', '4:00').from).toBe('2026-04-30T16:00:00.000Z')
})

test.each([
  ['2026-03-01', -1, '2026-02-28'],
  ['2024-03-01', -1, '2024-02-29'],
  ['2026-12-31', 1, '2027-01-01'],
])('%s plus %i days is %s', (day, days, expected) => {
  expect(shiftDay(day, days)).toBe(expected)
})

it('isDay accepts only existing dates in the form YYYY-MM-DD', () => {
  const values = ['2024-02-29', '2026-02-29', '2026-04-31', '2026-13-01', '2026-1-01', '20260101', 20260101]
  expect(values.filter(isDay)).toEqual(['2024-02-29'])
})

/** Clocks go from 02:00 to 03:00 on 29 March and from 03:00 back to 02:00 on 25 October. */
test.each([
  ['2026-03-29', '01:30', '2026-03-29T00:30:00.000Z'],
  ['2026-03-29', '02:30', '2026-03-29T01:30:00.000Z'],
  ['2026-10-25', '02:30', '2026-10-25T01:30:00.000Z'],
  ['2026-10-25', '01:30', '2026-10-24T23:30:00.000Z'],
])('%s %s in Paris is %s', (day, time, expected) => {
  // On 29 March 02:30 is skipped, and the result shows as 03:30. On 25 October 02:30 occurs twice
  // and the later one is taken; 01:30 needs the second offset reading, since the first already
  // sees winter time.
  expect(iso(zonedTime(day, time, 'Europe/Paris'))).toBe(expected)
})
