/*
 * Turns time entries into weekly timesheets, a CSV file and a list of who was present during a
 * shift. timesheet picks the entries of one week, adds totals and lateness to each, and passes
 * them to sheetRows, which sums them by member; timesheetCsv then writes that result without
 * calculating the times again. Days and weeks follow WITA, and an entry belongs wholly to the day
 * on which it began. Voided entries stay in the list of a sheet but are left out of the sums.
 */
import { shiftDay } from '../../core/business-day.ts'
import { toCSV } from '../../core/csv.ts'
import { groupBy } from '../../core/groups.ts'
import { sum } from '../../core/money.ts'
import { findById } from '../../core/validate.ts'
import type { State } from '../../state/model.ts'
import { storeIdOf } from '../../state/shops.ts'
import { nameOfStore } from '../../state/store-name.ts'
import type { TimeEntry } from './rows.ts'
import { clockConfig, isNotVoided, pausedMs } from './time-entries.ts'
import { dayStartMs, MINUTE_MS, weekStartOf, witaDay, witaTime } from './wita.ts'

/**
 * Timesheets: the hours to pay by entry, and by member and week. Also lists who was at work during a shift of a drawer.
 */

type TimesheetState = Pick<State, 'staff'> & Partial<Pick<State, 'timeEntries' | 'timeclockConfig' | 'stores'>>

/** Open entries count until `now`. */
export function entryTotals(entry: TimeEntry, now: number) {
  // The difference is taken in milliseconds and rounded to minutes at the end. From 08:20 to 16:30
  // with a break of 31 minutes gives 490 - 31 = 459 minutes.
  const [start, end] = [Date.parse(entry.clockIn), entry.clockOut ? Date.parse(entry.clockOut) : now]
  const paused = pausedMs(entry, start, end)
  return {
    workedMinutes: Math.round(Math.max(0, end - start - paused) / MINUTE_MS),
    breakMinutes: Math.round(paused / MINUTE_MS),
    open: !entry.clockOut,
  }
}

type EntryTotals = ReturnType<typeof entryTotals>

/** Minutes since the planned start; 0 within the grace. */
export function lateMinutes(state: Partial<TimesheetState>, { staffId, clockIn }: TimeEntry): number {
  const { plannedStart, lateGraceMinutes } = clockConfig(state)
  // Object.hasOwn makes sure that a staff id can't pick up a property that the map merely
  // inherits.
  const planned = Object.hasOwn(plannedStart, staffId) ? plannedStart[staffId] : undefined
  if (!planned) return 0
  const [hours = 0, minutes = 0] = planned.split(':').map(Number)
  // The planned time is set on the WITA day of the clock-in: '08:00' becomes 480 minutes after the
  // start of that day.
  const plannedMs = dayStartMs(witaDay(clockIn)) + (hours * 60 + minutes) * MINUTE_MS
  // Rounding down keeps 08:05:59 at 5 minutes, and an early arrival gives a negative number, which
  // ends as 0 unless it exceeds the grace.
  const late = Math.floor((Date.parse(clockIn) - plannedMs) / MINUTE_MS)
  return late > lateGraceMinutes ? late : 0
}

/**
 * The current name wins over the one recorded in the entry, which serves when the member is no
 * longer found. An empty name is passed over as well, and the id is the last resort.
 */
export const nameOfStaff = ({ staff }: Pick<State, 'staff'>, staffId: string, recordedName?: string): string =>
  findById(staff, staffId)?.name || recordedName || staffId

export interface SheetEntry extends TimeEntry, EntryTotals {
  /** The day on which the entry began. */
  day: string
  lateMinutes: number
}

export interface Timesheet {
  /** Monday and Sunday. */
  week: { start: string; end: string }
  entries: SheetEntry[]
  /**
   * One row for each member with at least one entry that is not voided.
   */
  rows: SheetRow[]
}

interface SheetOptions {
  /** Any day of the week. */
  week?: string | null
  storeId?: string | null
  staffId?: string | null
  now?: number
}

const compareClockIns = (a: Pick<TimeEntry, 'clockIn'>, b: Pick<TimeEntry, 'clockIn'>) =>
  Date.parse(a.clockIn) - Date.parse(b.clockIn)

/** The first entry of each member and day, in any store: no other can be late. */
function firstEntries(entries: readonly TimeEntry[]): Set<TimeEntry> {
  const firstByDay = new Map<string, TimeEntry>()
  for (const entry of entries) {
    const key = `${entry.staffId} ${witaDay(entry.clockIn)}`
    const earliest = firstByDay.get(key)
    // A voided entry can't be the first, or it would hide the lateness of the entry that replaced
    // it. If two began at the same instant, the one earlier in the list stays.
    if (isNotVoided(entry) && (!earliest || compareClockIns(entry, earliest) < 0)) firstByDay.set(key, entry)
  }
  // The set compares objects by identity, so it has to be asked with the same entry objects and
  // not with copies.
  return new Set(firstByDay.values())
}

export function timesheet(state: TimesheetState, options: SheetOptions = {}): Timesheet {
  const { week, storeId, staffId, now = Date.now() } = options
  // A week that is null or empty means the current one.
  const start = weekStartOf(week || witaDay(now))
  // The week includes its first instant and excludes that of the next Monday, so no entry falls
  // into two weeks.
  const [from, to] = [dayStartMs(start), dayStartMs(shiftDay(start, 7))]
  const weekEntries = (state.timeEntries ?? []).filter((entry) => {
    const at = Date.parse(entry.clockIn)
    return at >= from && at < to && (!staffId || entry.staffId === staffId)
  })
  // This has to happen before the filter by store. If a member starts at 08:00 in one store and at
  // 14:00 in another, a sheet of the second store must not show the afternoon entry as late.
  const firstOfDay = firstEntries(weekEntries)
  // The filter creates a new array, so sorting does not reorder the entries in the state.
  const entries = weekEntries
    .filter((entry) => !storeId || entry.storeId === storeId)
    .sort(compareClockIns)
    .map((entry) => ({
      ...entry,
      ...entryTotals(entry, now),
      day: witaDay(entry.clockIn),
      lateMinutes: firstOfDay.has(entry) ? lateMinutes(state, entry) : 0,
    }))
  return { week: { start, end: shiftDay(start, 6) }, entries, rows: sheetRows(state, entries) }
}

function sheetRows(state: TimesheetState, entries: readonly SheetEntry[]) {
  const members = groupBy(entries.filter(isNotVoided), ({ staffId }) => staffId)
  // Days are counted through a set, so two entries on one day make one day. The name recorded in
  // the first entry helps if the member is gone.
  const rows = [...members].map(([staffId, memberEntries]) => ({
    staffId,
    name: nameOfStaff(state, staffId, memberEntries[0].staffName),
    days: new Set(memberEntries.map(({ day }) => day)).size,
    workedMinutes: sum(memberEntries, (entry) => entry.workedMinutes),
    breakMinutes: sum(memberEntries, (entry) => entry.breakMinutes),
    lateCount: memberEntries.filter((entry) => entry.lateMinutes > 0).length,
    lateMinutes: sum(memberEntries, (entry) => entry.lateMinutes),
    open: memberEntries.some(({ open }) => open),
    entries: memberEntries.length,
  }))
  return rows.sort((a, b) => a.name.localeCompare(b.name))
}

export type SheetRow = ReturnType<typeof sheetRows>[number]

/**
 * The start of a shift may be stored under different names; openedAt is tried first, then
 * createdAt, then at.
 */
interface ShiftTimes {
  storeId?: string
  openedAt?: string
  createdAt?: string
  at?: string
  closedAt?: string | null
}

/** Members who were at work while a cash drawer was open. */
export function clockedDuringShift(state: TimesheetState, shift: ShiftTimes, now = Date.now()) {
  const from = Date.parse(shift.openedAt ?? shift.createdAt ?? shift.at ?? '')
  // A shift that has not been closed lasts until now, as does an open entry below.
  const to = shift.closedAt ? Date.parse(shift.closedAt) : now
  const storeId = storeIdOf(shift)
  // Two spans overlap if each begins before the other ends. Both comparisons are strict, so
  // somebody who clocks out at 08:00 is not listed for a shift that opens at 08:00.
  const present = (state.timeEntries ?? []).filter(
    (entry) =>
      isNotVoided(entry) &&
      entry.storeId === storeId &&
      Date.parse(entry.clockIn) < to &&
      (entry.clockOut ? Date.parse(entry.clockOut) : now) > from,
  )
  return present.sort(compareClockIns).map(({ id, staffId, staffName, clockIn, clockOut }) => ({
    entryId: id,
    staffId,
    name: nameOfStaff(state, staffId, staffName),
    clockIn,
    clockOut,
  }))
}

/**
 * Rounds to two decimals, so 459 minutes are 7.65 hours. The total of a member is rounded from the
 * summed minutes and can differ from the sum of the lines: two entries of 10 minutes show 0.17
 * each, but 0.33 together.
 */
export const toHours = (minutes: number): number => Math.round((minutes / 60) * 100) / 100

/**
 * The order has to match the cells built in timesheetCsv, and so does a heading passed in through
 * the labels.
 */
const CSV_COLUMNS = [
  ...['Type', 'Week (WITA)', 'Employee', 'Date', 'Store', 'Clock in', 'Clock out', 'Break minutes'],
  ...['Worked hours', 'Late minutes', 'Status', 'Corrections'],
]

interface CsvOptions {
  storeName?: (storeId: string) => string
  labels?: { head?: readonly string[]; entry?: string; total?: string }
}

/**
 * A clock-out gets its date as well because it may fall on a later day than the Date column shows.
 */
const formatDayTime = (at: string) => `${witaDay(at)} ${witaTime(at)}`

/** The timesheet as a file for payroll. */
export function timesheetCsv(
  state: TimesheetState,
  { week, entries, rows }: Timesheet,
  options: CsvOptions = {},
): string {
  const { labels = {}, storeName = (id: string) => nameOfStore(state, id) } = options
  const { head = CSV_COLUMNS, entry: entryLabel = 'entry', total: totalLabel = 'total' } = labels
  // Voided comes first, since a voided entry may also lack a clock-out.
  const status = ({ voided, open }: SheetEntry) => (voided ? 'voided' : open ? 'open' : 'closed')
  // Total lines share the columns of the entries but use two of them differently: the number of
  // days stands under Date, and the number of late arrivals under Status.
  return toCSV([
    head,
    ...entries.map((entry) => [
      ...[entryLabel, week.start, nameOfStaff(state, entry.staffId, entry.staffName), entry.day],
      ...[storeName(entry.storeId), witaTime(entry.clockIn), entry.clockOut ? formatDayTime(entry.clockOut) : ''],
      ...[entry.breakMinutes, toHours(entry.workedMinutes), entry.lateMinutes, status(entry)],
      entry.corrections
        .map(({ at, actor, actorName, reason }) => `${formatDayTime(at)} ${actorName || actor}: ${reason}`)
        .join(' | '),
    ]),
    ...rows.map((row) => [
      ...[totalLabel, week.start, row.name, String(row.days), '', '', ''],
      ...[row.breakMinutes, toHours(row.workedMinutes), row.lateMinutes, String(row.lateCount), ''],
    ]),
  ])
}
