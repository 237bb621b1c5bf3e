/*
 * Handles two commands reserved for managers and the business's own key. correctEntry finds the
 * entry or creates one, replaces its values or voids it, and leaves a note with the values before
 * and after. Times are validated from the inside out: first the entry's own limits, then its
 * breaks, then the member's other entries. configureClock updates selfie modes, planned starts and
 * the grace period, touching just the keys that were sent.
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
import { requireOpenStore } from '../../state/require-row.ts'
import { assertTypedTimes, entrySnapshot, noteCorrection, parseCorrectionReason } from './correction-notes.ts'
import type { Break, TimeclockConfig, TimeEntry } from './rows.ts'
import { clockConfig, ensureTimeEntries, isNotVoided, newEntry, SELFIE_MODES } from './time-entries.ts'

/** Managers correct recorded time and configure the time clock. */

const MAX_BREAKS = 20
const MAX_GRACE_MINUTES = 240
const TIME_PATTERN = /^(?:[01]\d|2[0-3]):[0-5]\d$/

/**
 * Serves as the permission check and as the source of the name stored with the correction. A
 * matching member counts before the owner keys: then the role decides, even if the actor is also
 * one of those keys.
 */
function requireManagerName(state: State, { actor }: Command): string {
  const member = findById(state.staff, actor)
  // The business's own key belongs to no member of the team.
  if (!member && OWNER_KEYS.includes(actor)) return 'Administrator'
  return member && member.active !== false && runsShop(member.role)
    ? member.name
    : fail('TIMECLOCK_MANAGER_REQUIRED', 'Only a manager can correct or configure the timeclock')
}

const BREAK_ORDER_MESSAGE = 'Breaks must be ordered inside the entry'

function parseBreak(value: unknown): Break {
  const row = allowKeys(value, ['start', 'end', 'storeId', 'deviceId'], 'break')
  const start = assertISODate(row.start, 'break.start')
  const end = row.end === undefined || row.end === null ? null : assertISODate(row.end, 'break.end')
  const { storeId, deviceId } = row
  return {
    start,
    end,
    ...(storeId ? { storeId: assertString(storeId, 'break.storeId') } : {}),
    ...(deviceId ? { deviceId: assertString(deviceId, 'break.deviceId') } : {}),
  }
}

function parseBreaks(value: unknown, clockIn: string, clockOut: string | null): Break[] {
  const breaks = assertArray(value, 'data.breaks', { max: MAX_BREAKS }).map(parseBreak)
  const clockOutMs = clockOut === null ? Number.POSITIVE_INFINITY : Date.parse(clockOut)
  let cursor = Date.parse(clockIn)
  for (const [index, { start, end }] of breaks.entries()) {
    const [from, to] = [Date.parse(start), end === null ? null : Date.parse(end)]
    // Breaks may touch but must last: 12:00 to 12:00 fails, and so does a break that ends after
    // clock-out.
    if (from < cursor || (to !== null && to <= from) || (to ?? from) > clockOutMs)
      fail('CLOCK_TIME_ORDER', BREAK_ORDER_MESSAGE)
    // With three breaks in an open entry, a null end is accepted at index 2 only; in a closed
    // entry it is not accepted at all.
    if (to === null && (clockOut !== null || index < breaks.length - 1)) {
      fail('CLOCK_TIME_ORDER', 'Only the last break of an open entry can be running')
    }
    cursor = to ?? from
  }
  return breaks
}

type EntrySpan = Pick<TimeEntry, 'id' | 'staffId' | 'clockIn' | 'clockOut'>

/**
 * Expects the entry to carry its new times already. Voided entries and those of other members do
 * not count.
 */
function assertNoOverlap(entries: readonly TimeEntry[], entry: EntrySpan): void {
  const bounds = ({ clockIn, clockOut }: EntrySpan) =>
    [Date.parse(clockIn), clockOut ? Date.parse(clockOut) : Number.POSITIVE_INFINITY] as const
  const [start, end] = bounds(entry)
  for (const existing of entries) {
    if (existing.staffId !== entry.staffId || existing.id === entry.id || !isNotVoided(existing)) continue
    // Two open entries would fail the overlap test below as well; checking them first gives the
    // case its own error code.
    if (!existing.clockOut && !entry.clockOut) fail('CLOCK_ALREADY_IN', 'This employee already has an open entry')
    const [from, to] = bounds(existing)
    // An entry from 08:00 to 12:00 clashes with one from 11:00 to 15:00, since 08:00 is before
    // 15:00 and 11:00 before 12:00.
    if (start < to && from < end) {
      fail('TIME_ENTRY_OVERLAP', 'This entry overlaps another entry of the same employee')
    }
  }
}

const CORRECTION_FIELDS = [
  'id',
  'entryId',
  'staffId',
  'storeId',
  'clockIn',
  'clockOut',
  'breaks',
  'reason',
  'void',
] as const
type Correction = Partial<Record<(typeof CORRECTION_FIELDS)[number], unknown>>

/** Values of the corrected entry. Fields that the correction omits stay as they are. */
function correctedFields(state: State, data: Correction, entry: TimeEntry | undefined, at: string) {
  // Null counts as omitted here, so a correction can change the store but not clear it. A store
  // that is kept is not checked again for being open.
  const storeId = data.storeId == null ? entry?.storeId : requireOpenStore(state, data.storeId).id
  if (!storeId) return fail('UNKNOWN_STORE', 'Choose the store of this entry')
  const clockInInput = data.clockIn ?? entry?.clockIn ?? fail('INVALID_DATE', 'Clock-in time is required')
  const clockIn = assertISODate(clockInInput, 'data.clockIn')
  // Null is a value: the member is still at work.
  const clockOutInput = data.clockOut === undefined ? (entry?.clockOut ?? null) : data.clockOut
  const clockOut = clockOutInput === null ? null : assertISODate(clockOutInput, 'data.clockOut')
  // Runs before parseBreaks, which measures breaks against these two times and does not check
  // their order itself.
  assertTypedTimes(clockIn, clockOut, at)
  return { storeId, clockIn, clockOut, breaks: parseBreaks(data.breaks ?? entry?.breaks ?? [], clockIn, clockOut) }
}

export interface EntryCorrection {
  /**
   * Falls back to the id of the command. It names the correction and, when an entry is created,
   * that entry too.
   */
  id?: string
  /** Without it, the correction creates an entry for `staffId`. */
  entryId?: string | null
  staffId?: string
  storeId?: string | null
  clockIn?: string | null
  /**
   * Null means still at work, which differs from leaving the field out.
   */
  clockOut?: string | null
  breaks?: Break[] | null
  reason: string
  void?: boolean
}

/** Corrects an entry or voids it. Without `entryId`, creates one. */
export function correctEntry(state: State, command: Command<EntryCorrection>): void {
  const data: Correction = allowKeys(command.data, CORRECTION_FIELDS, 'data')
  const actorName = requireManagerName(state, command)
  const reason = parseCorrectionReason(data.reason)
  const id = assertId(data.id ?? command.id, 'data.id')
  const isVoid = data.void !== undefined && assertBoolean(data.void, 'data.void')
  const entries = ensureTimeEntries(state)
  const stored = data.entryId == null ? undefined : findById(entries, data.entryId)
  // Without this check an unknown entryId would be treated like a missing one and lead to a new
  // entry.
  if (data.entryId != null && !stored) fail('UNKNOWN_TIME_ENTRY', 'Unknown timeclock entry')
  if (entries.some(({ corrections }) => findById(corrections, id))) {
    fail('TIME_ENTRY_EXISTS', 'This correction was already recorded')
  }
  // Voiding is final: neither a further correction nor a second void gets past this point.
  if (stored?.voided) {
    fail('TIME_ENTRY_VOIDED', isVoid ? 'This entry is already cancelled' : 'A cancelled entry cannot be corrected')
  }
  if (isVoid && !stored) fail('UNKNOWN_TIME_ENTRY', 'Choose the entry to cancel')

  const previous = stored ? entrySnapshot(stored) : null
  // From here on changes go to the row that editRow returns, not to stored.
  const entry = stored ? editRow(entries, stored) : createManualEntry(state, command, data, id)
  if (isVoid) entry.voided = true
  else {
    // Passes stored rather than entry, so a new entry has nothing to fall back on and the
    // correction must name its store and clock-in.
    Object.assign(entry, correctedFields(state, data, stored, command.at))
    if (!stored && findById(entries, id)) fail('TIME_ENTRY_EXISTS', 'This entry already exists')
    assertNoOverlap(entries, entry)
    // A new entry joins the list only after its checks have passed.
    if (!stored) entries.push(entry)
  }
  noteCorrection(entry, command, { id, actorName, reason, before: previous })
}

/** An entry that nobody punched. The caller sets store and times. */
function createManualEntry(state: State, command: Command, data: Correction, id: string): TimeEntry {
  const member = findById(state.staff, assertId(data.staffId, 'data.staffId'))
  if (!member) return fail('UNKNOWN_STAFF', 'Unknown employee')
  // The store is a placeholder until correctEntry assigns the checked fields.
  return newEntry(command, member, { id, storeId: '', photos: [], source: 'manual' })
}

/**
 * Ids pass assertId before they are used as keys of the config.
 */
function parseRecord(value: unknown, path: string): Array<[id: string, value: unknown]> {
  const record: PlainObject = assertPlainObject(value, path)
  return Object.entries(record).map(([id, entry]) => [assertId(id, path), entry])
}

export type ClockSetup = Partial<TimeclockConfig>

export function configureClock(state: State, command: Command<ClockSetup>): void {
  const data = allowKeys(command.data, ['selfie', 'plannedStart', 'lateGraceMinutes'], 'data')
  requireManagerName(state, command)
  const config = clockConfig(state)
  // A field that is not given yields an empty list, so its settings stay; ids that are not listed
  // keep theirs too.
  for (const [id, mode] of isGiven(data.selfie) ? parseRecord(data.selfie, 'data.selfie') : []) {
    if (!findById(state.stores, id)) fail('UNKNOWN_STORE', 'Unknown store')
    config.selfie[id] = assertEnum(mode, SELFIE_MODES, `data.selfie.${id}`)
  }
  for (const [id, value] of isGiven(data.plannedStart) ? parseRecord(data.plannedStart, 'data.plannedStart') : []) {
    if (!findById(state.staff, id)) fail('UNKNOWN_STAFF', 'Unknown employee')
    const time = assertString(value, `data.plannedStart.${id}`, { max: 5 })
    if (time && !TIME_PATTERN.test(time)) fail('INVALID_PLANNED_START', 'Planned start must be HH:MM')
    if (time) config.plannedStart[id] = time
    else delete config.plannedStart[id]
  }
  if (isGiven(data.lateGraceMinutes)) {
    // Zero is allowed and leaves no grace at all.
    config.lateGraceMinutes = assertInteger(data.lateGraceMinutes, 'data.lateGraceMinutes', {
      min: 0,
      max: MAX_GRACE_MINUTES,
    })
  }
  state.timeclockConfig = config
}
