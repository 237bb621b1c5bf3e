/*
 * Records clock-ins, breaks and clock-outs as changes to one time entry per stay. Each punch
 * checks the member and the store, then finds the member's open entry: `clockIn` needs that there
 * is none, and the other punches need one. Times within an entry must not go backwards, which
 * `editOpenEntry` checks for breaks and clock-outs alike.
 */
import { fail } from '../../core/errors.ts'
import { proofPhotos } from '../../core/photos.ts'
import { editRow } from '../../core/row-index.ts'
import { allowKeys, assertId, assertISODate, findById } from '../../core/validate.ts'
import type { Staff } from '../../schemas/people.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { requireOpenStore } from '../../state/require-row.ts'
import { assertTypedTimes, entrySnapshot, noteCorrection, parseCorrectionReason } from './correction-notes.ts'
import type { TimeEntry } from './rows.ts'
import { ensureTimeEntries, isNotVoided, newEntry, openBreakOf, openEntryOf, selfieMode } from './time-entries.ts'

/** Punches: members record their own time, each with their own PIN. */

const PUNCH_ORDER_MESSAGE = 'This punch is earlier than the previous one'

/**
 * The actor of the command is the member who punches. A profile without an `active` field counts
 * as active.
 */
function requireActiveMember(state: State, { actor }: Command): Staff {
  const member = findById(state.staff, actor)
  return member && member.active !== false
    ? member
    : fail('TIMECLOCK_STAFF_REQUIRED', 'Only an active staff profile can clock in or out')
}

/**
 * With selfies off, an empty or missing list passes, but a photo is refused instead of being
 * dropped silently.
 */
function parseSelfies(state: State, storeId: string, value: unknown): string[] {
  const mode = selfieMode(state, storeId)
  if (mode === 'off') {
    if (Array.isArray(value) && value.length) fail('SELFIE_DISABLED', 'Selfies are not enabled for this store')
    return []
  }
  const photos = proofPhotos(value, 'data.photos', 1, 'The selfie must be a local encoded image')
  if (mode === 'required' && !photos.length) fail('SELFIE_REQUIRED', 'Take a selfie to clock in')
  return photos
}

export interface ClockingIn {
  id?: string
  storeId: string
  photos?: string[]
}

export function clockIn(state: State, command: Command<ClockingIn>): void {
  const data = allowKeys(command.data, ['id', 'storeId', 'photos'], 'data')
  const member = requireActiveMember(state, command)
  const storeId = requireOpenStore(state, data.storeId).id
  const entries = ensureTimeEntries(state)
  // Falls back on the id of the command, so the same command sent twice meets the existing entry
  // and is refused, not recorded as a second stay.
  const id = assertId(data.id ?? command.id, 'data.id')
  if (findById(entries, id)) fail('TIME_ENTRY_EXISTS', 'This punch was already recorded')
  // Looks at the member alone, not the store: someone still clocked in elsewhere cannot start a
  // second stay here.
  if (openEntryOf(state, member.id)) fail('CLOCK_ALREADY_IN', 'Already clocked in')
  const previousEntries = entries.filter((entry) => entry.staffId === member.id && isNotVoided(entry))
  // An entry without a clock-out parses to NaN and never compares as later. After a clock-out at
  // 17:00, a punch at 16:59 is refused and one at 17:00 passes.
  if (previousEntries.some(({ clockOut }) => Date.parse(clockOut ?? '') > Date.parse(command.at)))
    fail('CLOCK_TIME_ORDER', PUNCH_ORDER_MESSAGE)
  const photos = parseSelfies(state, storeId, data.photos)
  entries.push(newEntry(command, member, { id, storeId, photos, source: 'pin' }))
}

/** The member's open entry, ready to be written to. Refuses an `at` before the last punch in it. */
function editOpenEntry(state: State, command: Command, at: string): TimeEntry {
  const entry = openEntryOf(state, requireActiveMember(state, command).id) ?? fail('CLOCK_NOT_IN', 'Clock in first')
  const lastBreak = entry.breaks.at(-1)
  // The latest punch is the start of a running break, else the end of the last break, else the
  // clock-in. With a break from 12:00 to 12:30, nothing before 12:30 is accepted.
  const lastPunchAt = openBreakOf(entry)?.start ?? lastBreak?.end ?? entry.clockIn
  if (Date.parse(at) < Date.parse(lastPunchAt)) fail('CLOCK_TIME_ORDER', PUNCH_ORDER_MESSAGE)
  return editRow(ensureTimeEntries(state), entry)
}

export interface Pausing {
  storeId: string
}

/**
 * `editOpenEntry` checks the member again; the check here comes first so that a missing profile is
 * reported before a problem with the store.
 */
function editEntryForBreak(state: State, command: Command<Pausing>): { entry: TimeEntry; storeId: string } {
  const { storeId } = allowKeys(command.data, ['storeId'], 'data')
  requireActiveMember(state, command)
  const openStoreId = requireOpenStore(state, storeId).id
  const entry = editOpenEntry(state, command, command.at)
  entry.updatedAt = command.at
  return { entry, storeId: openStoreId }
}

export function startBreak(state: State, command: Command<Pausing>): void {
  const { entry, storeId } = editEntryForBreak(state, command)
  if (openBreakOf(entry)) fail('BREAK_ALREADY_STARTED', 'A break is already running')
  // The null `end` marks the break as running until `endBreak` or `clockOut` fills it.
  entry.breaks.push({ start: command.at, end: null, storeId, deviceId: command.deviceId })
}

export function endBreak(state: State, command: Command<Pausing>): void {
  // The break belongs to the entry returned for editing, so setting its `end` changes the stored
  // entry.
  const openBreak =
    openBreakOf(editEntryForBreak(state, command).entry) ?? fail('BREAK_NOT_STARTED', 'No break is running')
  openBreak.end = command.at
}

export interface ClockingOut extends Pausing {
  /** Set if the member forgot to punch, with the reason. */
  clockOut?: string
  reason?: string
}

/**
 * Members who forgot to clock out type the time when they come next. It is recorded like a manager's correction, under
 * their own name, so that payroll sees that nobody punched it.
 */
export function clockOut(state: State, command: Command<ClockingOut>): void {
  const data = allowKeys(command.data, ['storeId', 'clockOut', 'reason'], 'data')
  const member = requireActiveMember(state, command)
  const storeId = requireOpenStore(state, data.storeId).id
  const typedAt = data.clockOut === undefined ? null : assertISODate(data.clockOut, 'data.clockOut')
  // Stays null for a normal punch, and a `reason` sent without a typed time is ignored.
  const reason = typedAt && parseCorrectionReason(data.reason)
  const at = typedAt ?? command.at
  const entry = editOpenEntry(state, command, at)
  // Must be taken before the lines below change the entry, or the correction would show the new
  // values as the old ones.
  const previous = entrySnapshot(entry)
  if (typedAt) assertTypedTimes(entry.clockIn, typedAt, command.at)
  const openBreak = openBreakOf(entry)
  // Someone who leaves during a break ends it too: a break begun at 12:00 and a clock-out at 17:00
  // leave a pause of five hours.
  if (openBreak) openBreak.end = at
  entry.clockOut = at
  entry.outStoreId = storeId
  entry.outDeviceId = command.deviceId
  // The time of the command, even if the clock-out was typed, so the entry shows when it was
  // really changed.
  entry.updatedAt = command.at
  if (reason) noteCorrection(entry, command, { id: command.id, actorName: member.name, reason, before: previous })
}
