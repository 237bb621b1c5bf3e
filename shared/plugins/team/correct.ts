/*
 * Applies a manager's corrections to recorded time and saves the clock's settings. correctEntry
 * checks the actor, the reason and the target entry first, then edits the stored entry or builds
 * one, and finally notes the change in the entry itself. New times pass through correctedTimes,
 * which falls back to stored values, and are then compared with the member's other entries.
 * configureClock merges the given settings into the config and puts it in the state.
 */
import { OWNER_KEYS } from '../../access/owner-key.ts'
import { fail } from '../../core/errors.ts'
import { editRow } from '../../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertBoolean,
  assertEnum,
  assertId,
  assertInteger,
  assertISODate,
  assertPlainObject,
  assertString,
  findById,
  isGiven,
  type PlainObject,
} from '../../core/validate.ts'
import { runsShop } from '../../schemas/role-rights.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { openStoreNamed } from '../../state/named.ts'
import { assertOrder, correctionReason, noteCorrection, snapshotOf } from './correction-notes.ts'
import type { Break, TimeclockConfig, TimeEntry } from './rows.ts'
import { clockConfig, isLive, newEntry, recorded, SELFIE_MODES } from './time-entries.ts'

/** What managers put right in the time that others recorded, and how the shop records it. */

const MAX_BREAKS = 20
const MAX_GRACE = 240
/**
 * Needs two digits on both sides: 09:30 and 23:59 pass, 9:30 and 24:00 do not.
 */
const PLANNED = /^(?:[01]\d|2[0-3]):[0-5]\d$/

function managerName(state: State, { actor }: Command): string {
  const member = findById(state.staff, actor)
  // The business's own key is nobody on the team.
  if (!member && OWNER_KEYS.includes(actor)) return 'Administrator'
  // An absent active flag counts as active; only an explicit false shuts the member out.
  return member && member.active !== false && runsShop(member.role)
    ? member.name
    : fail('TIMECLOCK_MANAGER_REQUIRED', 'Only a manager can correct or configure the timeclock')
}

const OUTSIDE = 'Breaks must be ordered inside the entry'

function breakOf(value: unknown): Break {
  const row = allowKeys(value, ['start', 'end', 'storeId', 'deviceId'], 'break')
  const start = assertISODate(row.start, 'break.start')
  // A missing or null end means that the break is still running.
  const end = row.end === undefined || row.end === null ? null : assertISODate(row.end, 'break.end')
  const { storeId, deviceId } = row
  return {
    start,
    end,
    ...(storeId ? { storeId: assertString(storeId, 'break.storeId') } : {}),
    ...(deviceId ? { deviceId: assertString(deviceId, 'break.deviceId') } : {}),
  }
}

/**
 * Requires the breaks in time order instead of sorting them. In an entry from 09:00 to 17:00, a
 * break from 12:00 to 12:30 moves the cursor to 12:30, so the next may start at 12:30 but not at
 * 12:15.
 */
function checkedBreaks(value: unknown, clockIn: string, clockOut: string | null): Break[] {
  const breaks = assertArray(value, 'data.breaks', { max: MAX_BREAKS }).map(breakOf)
  // An open entry sets no upper limit for its breaks.
  const leaves = clockOut === null ? Number.POSITIVE_INFINITY : Date.parse(clockOut)
  let cursor = Date.parse(clockIn)
  for (const [index, { start, end }] of breaks.entries()) {
    const [from, to] = [Date.parse(start), end === null ? null : Date.parse(end)]
    if (from < cursor || (to !== null && to <= from) || (to ?? from) > leaves) fail('CLOCK_TIME_ORDER', OUTSIDE)
    if (to === null && (clockOut !== null || index < breaks.length - 1)) {
      fail('CLOCK_TIME_ORDER', 'Only the last break of an open entry can be running')
    }
    cursor = to ?? from
  }
  return breaks
}

type Stretch = Pick<TimeEntry, 'id' | 'staffId' | 'clockIn' | 'clockOut'>

function assertAlone(entries: readonly TimeEntry[], entry: Stretch): void {
  const bounds = ({ clockIn, clockOut }: Stretch) =>
    [Date.parse(clockIn), clockOut ? Date.parse(clockOut) : Number.POSITIVE_INFINITY] as const
  const [start, end] = bounds(entry)
  for (const other of entries) {
    // The entry's own id is skipped, because a stored entry is still in the list while its new
    // times are checked.
    if (other.staffId !== entry.staffId || other.id === entry.id || !isLive(other)) continue
    if (!other.clockOut && !entry.clockOut) fail('CLOCK_ALREADY_IN', 'This employee already has an open entry')
    const [from, to] = bounds(other)
    // Ends are exclusive: an entry up to 13:00 and another from 13:00 do not overlap. An open
    // entry reaches to infinity, so it clashes with any that ends after it starts.
    if (start < to && from < end) {
      fail('TIME_ENTRY_OVERLAP', 'This entry overlaps another entry of the same employee')
    }
  }
}

const FIELDS = ['id', 'entryId', 'staffId', 'storeId', 'clockIn', 'clockOut', 'breaks', 'reason', 'void'] as const
type Correction = Partial<Record<(typeof FIELDS)[number], unknown>>

/** What a correction says of an entry, and where it is silent what the entry held. */
function correctedTimes(state: State, data: Correction, entry: TimeEntry | undefined, at: string) {
  const storeId = data.storeId == null ? entry?.storeId : openStoreNamed(state, data.storeId).id
  if (!storeId) return fail('UNKNOWN_STORE', 'Choose the store of this entry')
  const given = data.clockIn ?? entry?.clockIn ?? fail('INVALID_DATE', 'Clock-in time is required')
  const clockIn = assertISODate(given, 'data.clockIn')
  // Null is an answer: the member is still at work.
  const left = data.clockOut === undefined ? (entry?.clockOut ?? null) : data.clockOut
  const clockOut = left === null ? null : assertISODate(left, 'data.clockOut')
  assertOrder(clockIn, clockOut, at)
  // Stored breaks are checked again against the new times, so moving clock-in past one of them
  // fails unless the correction also sends new breaks.
  return { storeId, clockIn, clockOut, breaks: checkedBreaks(data.breaks ?? entry?.breaks ?? [], clockIn, clockOut) }
}

export interface EntryCorrection {
  id?: string
  /** The entry, or whose it is where there is none yet. */
  entryId?: string | null
  /**
   * Read only when no entryId is given; a stored entry keeps its member.
   */
  staffId?: string
  storeId?: string | null
  clockIn?: string | null
  /**
   * Left out, the stored time stays; null opens the entry again.
   */
  clockOut?: string | null
  /**
   * Null or left out keeps the stored breaks; an empty list removes them.
   */
  breaks?: Break[] | null
  reason: string
  void?: boolean
}

export function correctEntry(state: State, command: Command<EntryCorrection>): void {
  const data: Correction = allowKeys(command.data, FIELDS, 'data')
  const actorName = managerName(state, command)
  const reason = correctionReason(data.reason)
  const id = assertId(data.id ?? command.id, 'data.id')
  const cancels = data.void !== undefined && assertBoolean(data.void, 'data.void')
  const entries = recorded(state)
  const stored = data.entryId == null ? undefined : findById(entries, data.entryId)
  if (data.entryId != null && !stored) fail('UNKNOWN_TIME_ENTRY', 'Unknown timeclock entry')
  // The id is sought in the corrections of all entries, so a correction sent twice is refused
  // instead of applied again.
  if (entries.some(({ corrections }) => findById(corrections, id))) {
    fail('TIME_ENTRY_EXISTS', 'This correction was already recorded')
  }
  if (stored?.voided) {
    fail('TIME_ENTRY_VOIDED', cancels ? 'This entry is already cancelled' : 'A cancelled entry cannot be corrected')
  }
  if (cancels && !stored) fail('UNKNOWN_TIME_ENTRY', 'Choose the entry to cancel')

  // Taken before any change, since Object.assign below overwrites the times that the note must
  // show as the earlier ones.
  const before = stored ? snapshotOf(stored) : null
  const entry = stored ? editRow(entries, stored) : unpunched(state, command, data, id)
  // Cancelling only marks the entry: its times stay, and times sent along are not applied.
  if (cancels) entry.voided = true
  else {
    Object.assign(entry, correctedTimes(state, data, stored, command.at))
    // A new entry takes the correction's id, so that id must also be free among the entries.
    if (!stored && findById(entries, id)) fail('TIME_ENTRY_EXISTS', 'This entry already exists')
    assertAlone(entries, entry)
    if (!stored) entries.push(entry)
  }
  // Comes last because the note also records the entry as it stands after the change.
  noteCorrection(entry, command, { id, actorName, reason, before })
}

/** An entry that nobody punched; its times follow. */
function unpunched(state: State, command: Command, data: Correction, id: string): TimeEntry {
  const member = findById(state.staff, assertId(data.staffId, 'data.staffId'))
  if (!member) return fail('UNKNOWN_STAFF', 'Unknown employee')
  return newEntry(command, member, { id, storeId: '', photos: [], source: 'manual' })
}

function entriesOf(value: unknown, path: string): Array<[id: string, value: unknown]> {
  const record: PlainObject = assertPlainObject(value, path)
  return Object.entries(record).map(([id, one]) => [assertId(id, path), one])
}

export type ClockSetup = Partial<TimeclockConfig>

export function configureClock(state: State, command: Command<ClockSetup>): void {
  const data = allowKeys(command.data, ['selfie', 'plannedStart', 'lateGraceMinutes'], 'data')
  // Called for its check alone; the name is not used.
  managerName(state, command)
  const config = clockConfig(state)
  for (const [id, mode] of isGiven(data.selfie) ? entriesOf(data.selfie, 'data.selfie') : []) {
    if (!findById(state.stores, id)) fail('UNKNOWN_STORE', 'Unknown store')
    config.selfie[id] = assertEnum(mode, SELFIE_MODES, `data.selfie.${id}`)
  }
  for (const [id, value] of isGiven(data.plannedStart) ? entriesOf(data.plannedStart, 'data.plannedStart') : []) {
    if (!findById(state.staff, id)) fail('UNKNOWN_STAFF', 'Unknown employee')
    const time = assertString(value, `data.plannedStart.${id}`, { max: 5 })
    if (time && !PLANNED.test(time)) fail('INVALID_PLANNED_START', 'Planned start must be HH:MM')
    // An empty text skips the pattern check and removes the member's planned start.
    if (time) config.plannedStart[id] = time
    else delete config.plannedStart[id]
  }
  if (isGiven(data.lateGraceMinutes)) {
    config.lateGraceMinutes = assertInteger(data.lateGraceMinutes, 'data.lateGraceMinutes', { min: 0, max: MAX_GRACE })
  }
  state.timeclockConfig = config
}
