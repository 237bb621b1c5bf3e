import { fail } from '../../core/errors.ts'
import { proofPhotos } from '../../core/photos.ts'
import { editRow } from '../../core/row-index.ts'
import { allowKeys, assertId, assertISODate, findById } from '../../core/validate.ts'
import type { Staff } from '../../schemas/people.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import { openStoreNamed } from '../../state/named.ts'
import { assertOrder, correctionReason, noteCorrection, snapshotOf } from './correction-notes.ts'
import type { TimeEntry } from './rows.ts'
import { isLive, newEntry, openBreakOf, openEntryOf, recorded, selfieMode } from './time-entries.ts'

/** What people record of their own time, each with their own PIN. */

const EARLIER = 'This punch is earlier than the previous one'

function puncher(state: State, { actor }: Command): Staff {
  const member = findById(state.staff, actor)
  return member && member.active !== false
    ? member
    : fail('TIMECLOCK_STAFF_REQUIRED', 'Only an active staff profile can clock in or out')
}

function selfies(state: State, storeId: string, value: unknown): string[] {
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
  const member = puncher(state, command)
  const storeId = openStoreNamed(state, data.storeId).id
  const entries = recorded(state)
  const id = assertId(data.id ?? command.id, 'data.id')
  if (findById(entries, id)) fail('TIME_ENTRY_EXISTS', 'This punch was already recorded')
  if (openEntryOf(state, member.id)) fail('CLOCK_ALREADY_IN', 'Already clocked in')
  const left = entries.filter((entry) => entry.staffId === member.id && isLive(entry))
  if (left.some(({ clockOut }) => Date.parse(clockOut ?? '') > Date.parse(command.at)))
    fail('CLOCK_TIME_ORDER', EARLIER)
  const photos = selfies(state, storeId, data.photos)
  entries.push(newEntry(command, member, { id, storeId, photos, source: 'pin' }))
}

/** The member's open entry, ready to be written to, after the last thing that happened in it. */
function openEntry(state: State, command: Command, at: string): TimeEntry {
  const open = openEntryOf(state, puncher(state, command).id) ?? fail('CLOCK_NOT_IN', 'Clock in first')
  const last = open.breaks.at(-1)
  const before = openBreakOf(open)?.start ?? last?.end ?? open.clockIn
  if (Date.parse(at) < Date.parse(before)) fail('CLOCK_TIME_ORDER', EARLIER)
  return editRow(recorded(state), open)
}

export interface Pausing {
  storeId: string
}

function pausing(state: State, command: Command<Pausing>): { entry: TimeEntry; storeId: string } {
  const { storeId } = allowKeys(command.data, ['storeId'], 'data')
  puncher(state, command)
  const store = openStoreNamed(state, storeId).id
  const entry = openEntry(state, command, command.at)
  entry.updatedAt = command.at
  return { entry, storeId: store }
}

export function startBreak(state: State, command: Command<Pausing>): void {
  const { entry, storeId } = pausing(state, command)
  if (openBreakOf(entry)) fail('BREAK_ALREADY_STARTED', 'A break is already running')
  entry.breaks.push({ start: command.at, end: null, storeId, deviceId: command.deviceId })
}

export function endBreak(state: State, command: Command<Pausing>): void {
  const running = openBreakOf(pausing(state, command).entry) ?? fail('BREAK_NOT_STARTED', 'No break is running')
  running.end = command.at
}

export interface ClockingOut extends Pausing {
  /** When they left, and why nobody punched it. */
  clockOut?: string
  reason?: string
}

/**
 * Who forgot to clock out types when they left, the next time they come. It is written down like a manager's correction,
 * under their own name: whoever pays the hours sees that nobody punched it.
 */
export function clockOut(state: State, command: Command<ClockingOut>): void {
  const data = allowKeys(command.data, ['storeId', 'clockOut', 'reason'], 'data')
  const member = puncher(state, command)
  const storeId = openStoreNamed(state, data.storeId).id
  const typed = data.clockOut === undefined ? null : assertISODate(data.clockOut, 'data.clockOut')
  const reason = typed && correctionReason(data.reason)
  const at = typed ?? command.at
  const entry = openEntry(state, command, at)
  const before = snapshotOf(entry)
  if (typed) assertOrder(entry.clockIn, typed, command.at)
  const running = openBreakOf(entry)
  if (running) running.end = at
  entry.clockOut = at
  entry.outStoreId = storeId
  entry.outDeviceId = command.deviceId
  entry.updatedAt = command.at
  if (reason) noteCorrection(entry, command, { id: command.id, actorName: member.name, reason, before })
}
