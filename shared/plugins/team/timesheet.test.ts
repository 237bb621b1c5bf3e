/*
 * Checks the sums of timesheets, lateness, the staff of a shift and labour costs against small
 * sets of entries worked out by hand. The entry helper takes times on the clock in Bali and stores
 * them in UTC, so 08:00 becomes 00:00 UTC. Where an open entry adds to a total, the test passes a
 * fixed now, or the result would change with each run.
 */
import { expect, test } from 'vitest'
import type { State } from '../../state/model.ts'
import { shop } from '../../testing/shop.ts'
import { hideLaborCosts, laborReport } from './labor.ts'
import type { TimeEntry } from './rows.ts'
import { clockedDuringShift, lateMinutes, timesheet, timesheetCsv, toHours } from './timesheet.ts'
import { fromWitaInput, weekStartOf } from './wita.ts'

/** An entry by the clock on the wall in Bali. */
function entry(id: string, clockIn: string, clockOut: string | null, overrides: Partial<TimeEntry> = {}): TimeEntry {
  const instant = (text: string) => new Date(`${text}+08:00`).toISOString()
  return {
    id,
    staffId: 'ana',
    staffName: 'Ana',
    storeId: 'main',
    deviceId: 'till-1',
    clockIn: instant(clockIn),
    clockOut: clockOut && instant(clockOut),
    breaks: [],
    photos: [],
    source: 'pin',
    corrections: [],
    createdAt: '',
    updatedAt: '',
    ...overrides,
  }
}
const pause = (start: string, end: string) => ({
  start: new Date(`${start}+08:00`).toISOString(),
  end: new Date(`${end}+08:00`).toISOString(),
})
const graceConfig = { selfie: {}, plannedStart: { ana: '08:00' }, lateGraceMinutes: 5 }

test('a time entry counts on the day and in the week in which it began', () => {
  // Entry a begins on Sunday and belongs to the week before, although most of it lies on Monday.
  // Entry d is voided: it is listed but adds nothing. Entry e is open and belongs to another
  // store.
  const timeEntries = [
    entry('a', '2026-03-01T23:30:00', '2026-03-02T06:00:00'),
    entry('b', '2026-03-02T08:20:00', '2026-03-02T16:30:00', {
      breaks: [pause('2026-03-02T12:00:00', '2026-03-02T12:31:00')],
    }),
    entry('c', '2026-03-02T18:00:00', '2026-03-02T19:00:00'),
    entry('d', '2026-03-03T07:00:00', '2026-03-03T08:00:00', { voided: true }),
    entry('e', '2026-03-03T08:00:00', null, { storeId: 'ubud' }),
  ]
  const state = { ...shop(), timeEntries, timeclockConfig: graceConfig }
  // This is 10:00 in Bali, so entry e has run for 120 minutes.
  const now = Date.parse('2026-03-03T02:00:00Z')
  const sheet = timesheet(state, { now, storeId: 'main' })
  expect(sheet.week).toEqual({ start: '2026-03-02', end: '2026-03-08' })
  expect(sheet.entries.map(({ id }) => id)).toEqual(['b', 'c', 'd'])
  // Entry b gives 490 minutes less a break of 31, which is 459, and c adds 60, so 519 in all. Only
  // b is late, since c is the second entry of that day.
  expect(sheet.rows).toEqual([
    {
      staffId: 'ana',
      name: 'Ana',
      days: 1,
      workedMinutes: 519,
      breakMinutes: 31,
      lateCount: 1,
      lateMinutes: 20,
      open: false,
      entries: 2,
    },
  ])
  // Without a store, entry e joins in: 519 and 120 make 639 minutes on two days.
  expect(timesheet(state, { now }).rows[0]).toMatchObject({ days: 2, workedMinutes: 639, open: true })
  const lines = timesheetCsv(state, sheet).split('\r\n')
  // One heading, three entries and one total, with no empty line at the end.
  expect(lines).toHaveLength(5)
  expect(lines[1]).toContain('"08:20","2026-03-02 16:30",31,7.65,20,"closed"')
  expect(lines[3]).toContain('"voided"')
  expect(lines[4]).toBe('"total","2026-03-02","Ana","1","","","",31,8.65,20,"1",""')
  expect(toHours(125)).toBe(2.08)
})

test('lateness counts from the planned start, but only beyond the grace period', () => {
  const late = (time: string) => lateMinutes({ timeclockConfig: graceConfig }, entry('a', `2026-03-02T${time}`, null))
  // Seconds are cut off, so 08:05:59 is 5 minutes late and within the grace. At 08:06 the full 6
  // minutes count, not just the one beyond the grace.
  expect([late('07:50:00'), late('08:05:59'), late('08:06:00')]).toEqual([0, 0, 6])
})

test('a shift lists staff who were clocked in while it was open', () => {
  const timeEntries = [
    entry('left', '2026-03-02T07:00:00', '2026-03-02T08:00:00'),
    entry('there', '2026-03-02T07:30:00', null),
    entry('later', '2026-03-02T20:00:00', null),
  ]
  // The shift runs from 08:00 to 16:00 in Bali. The first member left at the moment it opened,
  // which does not count as being there.
  const shift = { openedAt: '2026-03-02T00:00:00.000Z', closedAt: '2026-03-02T08:00:00.000Z' }
  expect(clockedDuringShift({ ...shop(), timeEntries }, shift).map(({ entryId }) => entryId)).toEqual(['there'])
})

test('fromWitaInput accepts only valid dates in the format of an input field', () => {
  expect(fromWitaInput('2026-03-02T08:30')).toBe('2026-03-02T00:30:00.000Z')
  // The first has seconds, which the format lacks, and the second names a day that does not exist.
  expect([fromWitaInput('2026-03-02T08:30:00'), fromWitaInput('2026-02-31T08:30')]).toEqual([null, null])
  // Monday is its own start of the week, and Sunday still belongs to the Monday before it.
  expect([weekStartOf('2026-03-02'), weekStartOf('2026-03-08')]).toEqual(['2026-03-02', '2026-03-02'])
})

test('labour costs count paid hours of the period, and can be hidden', () => {
  const plugins = { team: { enabled: true, stores: { main: { config: { laborCosts: 20_000 } } } } }
  // The period ends at midnight, so the night entry gives 4 hours from 20:00, less the half hour
  // of its break before midnight: 3.5 hours at 20,000 are 70,000. The open entry is counted apart
  // and adds no hours.
  const timeEntries = [
    entry('night', '2026-03-02T20:00:00', '2026-03-03T02:00:00', {
      breaks: [pause('2026-03-02T23:30:00', '2026-03-03T00:30:00')],
    }),
    entry('open', '2026-03-02T08:00:00', null),
  ]
  const state = { ...shop({ settings: { plugins } as unknown as State['settings'] }), timeEntries }
  const window = { from: '2026-03-02', to: '2026-03-02' }
  expect(laborReport(state, { ...window, revenue: 700_000 })).toEqual({
    hours: 3.5,
    cost: 70_000,
    revenue: 700_000,
    percent: 10,
    openEntries: 1,
  })
  // Without revenue there is nothing to take a percentage of.
  expect(laborReport(state, window)?.percent).toBeNull()
  // Hiding removes the cost setting from the store but leaves the plugin enabled, and without that
  // setting there is no report.
  const hidden = hideLaborCosts(state)
  expect(laborReport(hidden, window)).toBeNull()
  expect(hidden.settings.plugins?.team).toEqual({ enabled: true, stores: { main: { config: {} } } })
})
