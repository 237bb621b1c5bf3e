import { shiftDay } from '../../core/business-day.ts'
import { toCSV } from '../../core/csv.ts'
import { groupBy } from '../../core/groups.ts'
import { sum } from '../../core/money.ts'
import { findById } from '../../core/validate.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE } from '../../state/shops.ts'
import { nameOfStore } from '../../state/store-name.ts'
import type { TimeEntry } from './rows.ts'
import { clockConfig, isLive, pausedMs } from './time-entries.ts'
import { dayStartMs, MINUTE_MS, weekStartOf, witaDay, witaTime } from './wita.ts'

/** Recorded time as hours to pay: by entry, by member and week, and by shift of the drawer. */

type People = Pick<State, 'staff'> & Partial<Pick<State, 'timeEntries' | 'timeclockConfig' | 'stores'>>

/** Up to now, where somebody is still at work. */
export function entryTotals(entry: TimeEntry, now: number) {
  const [start, end] = [Date.parse(entry.clockIn), entry.clockOut ? Date.parse(entry.clockOut) : now]
  const paused = pausedMs(entry, start, end)
  return {
    workedMinutes: Math.round(Math.max(0, end - start - paused) / MINUTE_MS),
    breakMinutes: Math.round(paused / MINUTE_MS),
    open: !entry.clockOut,
  }
}

type EntryTotals = ReturnType<typeof entryTotals>

/** Beyond the grace the minutes count from the planned start. */
export function lateMinutes(state: Partial<People>, { staffId, clockIn }: TimeEntry): number {
  const { plannedStart, lateGraceMinutes } = clockConfig(state)
  const planned = Object.hasOwn(plannedStart, staffId) ? plannedStart[staffId] : undefined
  if (!planned) return 0
  const [hours = 0, minutes = 0] = planned.split(':').map(Number)
  const due = dayStartMs(witaDay(clockIn)) + (hours * 60 + minutes) * MINUTE_MS
  const late = Math.floor((Date.parse(clockIn) - due) / MINUTE_MS)
  return late > lateGraceMinutes ? late : 0
}

export const nameOfStaff = ({ staff }: Pick<State, 'staff'>, staffId: string, written?: string): string =>
  findById(staff, staffId)?.name || written || staffId

export interface SheetEntry extends TimeEntry, EntryTotals {
  /** The day on which it began. */
  day: string
  lateMinutes: number
}

export interface Timesheet {
  /** Monday and Sunday. */
  week: { start: string; end: string }
  entries: SheetEntry[]
  rows: SheetRow[]
}

interface SheetOptions {
  /** Any day of it. */
  week?: string | null
  storeId?: string | null
  staffId?: string | null
  now?: number
}

const byArrival = (a: Pick<TimeEntry, 'clockIn'>, b: Pick<TimeEntry, 'clockIn'>) =>
  Date.parse(a.clockIn) - Date.parse(b.clockIn)

/** Only who comes first in a day can come late, wherever that was. */
function firstArrivals(entries: readonly TimeEntry[]): Set<TimeEntry> {
  const first = new Map<string, TimeEntry>()
  for (const entry of entries) {
    const key = `${entry.staffId} ${witaDay(entry.clockIn)}`
    const known = first.get(key)
    if (isLive(entry) && (!known || byArrival(entry, known) < 0)) first.set(key, entry)
  }
  return new Set(first.values())
}

export function timesheet(state: People, options: SheetOptions = {}): Timesheet {
  const { week, storeId, staffId, now = Date.now() } = options
  const start = weekStartOf(week || witaDay(now))
  const [from, to] = [dayStartMs(start), dayStartMs(shiftDay(start, 7))]
  const ofWeek = (state.timeEntries ?? []).filter((entry) => {
    const at = Date.parse(entry.clockIn)
    return at >= from && at < to && (!staffId || entry.staffId === staffId)
  })
  const first = firstArrivals(ofWeek)
  const entries = ofWeek
    .filter((entry) => !storeId || entry.storeId === storeId)
    .sort(byArrival)
    .map((entry) => ({
      ...entry,
      ...entryTotals(entry, now),
      day: witaDay(entry.clockIn),
      lateMinutes: first.has(entry) ? lateMinutes(state, entry) : 0,
    }))
  return { week: { start, end: shiftDay(start, 6) }, entries, rows: sheetRows(state, entries) }
}

function sheetRows(state: People, entries: readonly SheetEntry[]) {
  const members = groupBy(entries.filter(isLive), ({ staffId }) => staffId)
  const rows = [...members].map(([staffId, own]) => ({
    staffId,
    name: nameOfStaff(state, staffId, own[0].staffName),
    days: new Set(own.map(({ day }) => day)).size,
    workedMinutes: sum(own, (entry) => entry.workedMinutes),
    breakMinutes: sum(own, (entry) => entry.breakMinutes),
    lateCount: own.filter((entry) => entry.lateMinutes > 0).length,
    lateMinutes: sum(own, (entry) => entry.lateMinutes),
    open: own.some(({ open }) => open),
    entries: own.length,
  }))
  return rows.sort((a, b) => a.name.localeCompare(b.name))
}

export type SheetRow = ReturnType<typeof sheetRows>[number]

interface ShiftTimes {
  storeId?: string
  openedAt?: string
  createdAt?: string
  at?: string
  closedAt?: string | null
}

/** Who was at work while a drawer was open. */
export function clockedDuringShift(state: People, shift: ShiftTimes, now = Date.now()) {
  const from = Date.parse(shift.openedAt ?? shift.createdAt ?? shift.at ?? '')
  const to = shift.closedAt ? Date.parse(shift.closedAt) : now
  const storeId = shift.storeId || MAIN_STORE
  const there = (state.timeEntries ?? []).filter(
    (entry) =>
      isLive(entry) &&
      entry.storeId === storeId &&
      Date.parse(entry.clockIn) < to &&
      (entry.clockOut ? Date.parse(entry.clockOut) : now) > from,
  )
  return there.sort(byArrival).map(({ id, staffId, staffName, clockIn, clockOut }) => ({
    entryId: id,
    staffId,
    name: nameOfStaff(state, staffId, staffName),
    clockIn,
    clockOut,
  }))
}

export const hours = (minutes: number): number => Math.round((minutes / 60) * 100) / 100

const HEAD = [
  ...['Type', 'Week (WITA)', 'Employee', 'Date', 'Store', 'Clock in', 'Clock out', 'Break minutes'],
  ...['Worked hours', 'Late minutes', 'Status', 'Corrections'],
]

interface SheetFile {
  storeName?: (storeId: string) => string
  labels?: { head?: readonly string[]; entry?: string; total?: string }
}

const stamp = (at: string) => `${witaDay(at)} ${witaTime(at)}`

/** The timesheet for whoever pays the wages. */
export function timesheetCsv(state: People, { week, entries, rows }: Timesheet, file: SheetFile = {}): string {
  const { labels = {}, storeName = (id: string) => nameOfStore(state, id) } = file
  const { head = HEAD, entry: entryWord = 'entry', total = 'total' } = labels
  const status = ({ voided, open }: SheetEntry) => (voided ? 'voided' : open ? 'open' : 'closed')
  return toCSV([
    head,
    ...entries.map((entry) => [
      ...[entryWord, week.start, nameOfStaff(state, entry.staffId, entry.staffName), entry.day],
      ...[storeName(entry.storeId), witaTime(entry.clockIn), entry.clockOut ? stamp(entry.clockOut) : ''],
      ...[entry.breakMinutes, hours(entry.workedMinutes), entry.lateMinutes, status(entry)],
      entry.corrections
        .map(({ at, actor, actorName, reason }) => `${stamp(at)} ${actorName || actor}: ${reason}`)
        .join(' | '),
    ]),
    ...rows.map((row) => [
      ...[total, week.start, row.name, String(row.days), '', '', ''],
      ...[row.breakMinutes, hours(row.workedMinutes), row.lateMinutes, String(row.lateCount), ''],
    ]),
  ])
}
