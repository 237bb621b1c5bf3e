/*
 * Derives who is at work from the time entries and fills in missing settings of the time clock. An
 * entry or a break without an end counts as open: clockStatus looks for the open entry of a member
 * with openEntryOf, then for an open break in it with openBreakOf. Voided entries are skipped on
 * the way, or a cancelled one could keep a member clocked in. Settings are read through selfieMode
 * and clockConfig, which put defaults in place of unusable values.
 */
import { sum } from '../../core/money.ts'
import { valueById } from '../../core/validate.ts'
import type { Staff } from '../../schemas/people.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import type { Break, TimeclockConfig, TimeEntry } from './rows.ts'
import { witaDay } from './wita.ts'

/** Time entries, and the status of members that follows from them. */

export const SELFIE_MODES = ['off', 'optional', 'required'] as const
type SelfieMode = (typeof SELFIE_MODES)[number]
const DEFAULT_GRACE_MINUTES = 5
/** After this time, an open entry of an earlier day means that somebody forgot to clock out. */
const MAX_SHIFT_MS = 14 * 3_600_000

export type ClockState = Partial<Pick<State, 'timeEntries' | 'timeclockConfig'>>
type ClockStatus = 'out' | 'in' | 'break'

/** Creates the list, which a shop lacks until somebody clocks in. */
export function ensureTimeEntries(state: State): TimeEntry[] {
  state.timeEntries ??= []
  return state.timeEntries
}

export function newEntry(
  { at, deviceId }: Command,
  { id: staffId, name: staffName }: Staff,
  { id, storeId, photos, source }: Pick<TimeEntry, 'id' | 'storeId' | 'photos' | 'source'>,
): TimeEntry {
  return {
    id,
    staffId,
    staffName,
    storeId,
    deviceId,
    clockIn: at,
    clockOut: null,
    breaks: [],
    photos,
    source,
    corrections: [],
    createdAt: at,
    updatedAt: at,
  }
}

export const isNotVoided = (entry: TimeEntry): boolean => !entry.voided

export function openEntryOf({ timeEntries }: ClockState, staffId: string): TimeEntry | null {
  return timeEntries?.find((entry) => entry.staffId === staffId && isNotVoided(entry) && !entry.clockOut) ?? null
}

export function openBreakOf(entry: TimeEntry | null): Break | null {
  return entry?.breaks.find((pause) => !pause.end) ?? null
}

/** Break time between two instants; a break that still runs lasts until `to`. */
export const pausedMs = ({ breaks }: TimeEntry, from: number, to: number): number =>
  sum(breaks, ({ start, end }) =>
    Math.max(0, Math.min(end ? Date.parse(end) : to, to) - Math.max(Date.parse(start), from)),
  )

export function clockStatus(state: ClockState, staffId: string): ClockStatus {
  const entry = openEntryOf(state, staffId)
  if (!entry) return 'out'
  return openBreakOf(entry) ? 'break' : 'in'
}

/**
 * Both the day and the length have to fit. An entry begun at 00:00 UTC on 2 March is forgotten 24
 * hours later, but a night shift of 8 hours across midnight is not.
 */
export function isClockOutForgotten({ clockIn, clockOut, voided }: TimeEntry, now: number): boolean {
  return !clockOut && !voided && witaDay(clockIn) !== witaDay(now) && now - Date.parse(clockIn) > MAX_SHIFT_MS
}

/**
 * A stored value outside SELFIE_MODES, such as 'always', counts as 'off'.
 */
export function selfieMode({ timeclockConfig }: ClockState, storeId: string): SelfieMode {
  const mode = valueById(timeclockConfig?.selfie, storeId)
  return SELFIE_MODES.find((option) => option === mode) ?? 'off'
}

/**
 * The maps are copied, so adding a key to the result does not change the stored settings. A grace
 * of 0 is an integer and stays 0, while a missing one or 2.5 becomes 5.
 */
export function clockConfig({ timeclockConfig }: ClockState): TimeclockConfig {
  const { selfie, plannedStart, lateGraceMinutes } = timeclockConfig ?? {}
  return {
    selfie: { ...selfie },
    plannedStart: { ...plannedStart },
    lateGraceMinutes: Number.isInteger(lateGraceMinutes) ? (lateGraceMinutes as number) : DEFAULT_GRACE_MINUTES,
  }
}
