import { fail } from '../../core/errors.ts'
import { clone } from '../../core/json.ts'
import { assertString } from '../../core/validate.ts'
import type { Command } from '../../state/command.ts'
import type { TimeCorrection, TimeEntry, TimeSnapshot } from './rows.ts'

/** Corrections are recorded in the time entry: who made them, why, and the values before and after. */

const MAX_ENTRY_MS = 48 * 3_600_000
/** Clocks of two devices differ a little. */
const CLOCK_TOLERANCE_MS = 60_000
const MAX_REASON = 500

export function parseCorrectionReason(value: unknown): string {
  const reason = assertString(value, 'data.reason', { min: 1, max: MAX_REASON }).trim()
  return reason || fail('CORRECTION_REASON_REQUIRED', 'A reason is required to correct the timeclock')
}

export function entrySnapshot({ storeId, clockIn, clockOut, breaks, voided }: TimeEntry): TimeSnapshot {
  return { storeId, clockIn, clockOut, breaks: clone(breaks), voided: voided === true }
}

type CorrectionNote = Pick<TimeCorrection, 'id' | 'actorName' | 'reason' | 'before'>

export function noteCorrection(entry: TimeEntry, { at, actor, deviceId }: Command, note: CorrectionNote): void {
  const { id, actorName, reason, before: previous } = note
  entry.corrected = true
  entry.updatedAt = at
  entry.corrections.push({ id, at, actor, actorName, deviceId, reason, before: previous, after: entrySnapshot(entry) })
}

/** Checks times that somebody typed, as of `at`, the time of the command. */
export function assertTypedTimes(clockIn: string, clockOut: string | null, at: string): void {
  const [start, end, now] = [Date.parse(clockIn), Date.parse(clockOut ?? clockIn), Date.parse(at)]
  if (Math.max(start, end) > now + CLOCK_TOLERANCE_MS)
    fail('CLOCK_TIME_IN_FUTURE', 'A corrected time cannot be in the future')
  if (clockOut === null) return
  if (end <= start) fail('CLOCK_TIME_ORDER', 'Clock-out must be after clock-in')
  if (end - start > MAX_ENTRY_MS) fail('TIME_ENTRY_TOO_LONG', 'An entry cannot last more than 48 hours')
}
