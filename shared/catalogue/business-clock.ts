import { clockMinutes } from '../core/business-day.ts'
import { DAY_MS } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'

/** The business clock, at a fixed offset from UTC, and the business days of pauses and portions. */

const DEFAULT_OFFSET_MINUTES = 480
const MINUTE_MS = 60_000

/** Has no daylight saving, and ignores the device's time zone. */
export interface LocalClock {
  readonly date: string
  readonly day: number
  readonly minutes: number
}

/** NaN if the value isn't an instant. */
export function epochMs(instant: unknown): number {
  if (typeof instant === 'string') return Date.parse(instant)
  return typeof instant === 'number' ? instant : Number.NaN
}

export function offsetOrDefault(offsetMinutes: unknown): number {
  return Number.isFinite(offsetMinutes) ? (offsetMinutes as number) : DEFAULT_OFFSET_MINUTES
}

function toLocalClock(instant: unknown, offsetMinutes: number): LocalClock | null {
  const local = new Date(epochMs(instant) + offsetMinutes * MINUTE_MS)
  if (Number.isNaN(local.getTime())) return null
  return {
    date: local.toISOString().slice(0, 10),
    day: local.getUTCDay(),
    minutes: local.getUTCHours() * 60 + local.getUTCMinutes(),
  }
}

/** Cached, since a screen of 2,000 tiles asks about the same instant. */
let lastReading = { instant: undefined as unknown, offset: Number.NaN, clock: null as LocalClock | null }

export function localClock(instant: unknown, offsetMinutes: unknown = DEFAULT_OFFSET_MINUTES): LocalClock | null {
  const offset = offsetOrDefault(offsetMinutes)
  if (lastReading.instant !== instant || lastReading.offset !== offset) {
    lastReading = { instant, offset, clock: toLocalClock(instant, offset) }
  }
  return lastReading.clock
}

/** Minutes from midnight UTC to the start of the store's business day. */
function dayStartOffset(state: State, storeId: string): number {
  return clockMinutes(findById(state.stores, storeId)?.dayStartsAt) - offsetOrDefault(state.settings?.utcOffsetMinutes)
}

/** The date of the business day, which starts at the store's `dayStartsAt`. Null if the instant isn't valid. */
export function businessDay(state: State, storeId: string, instant: unknown): string | null {
  return localClock(instant, -dayStartOffset(state, storeId))?.date ?? null
}

/** The start of the store's next business day. */
export function endOfBusinessDay(state: State, storeId: string, instant: unknown): string | null {
  const dayStartMs = dayStartOffset(state, storeId) * MINUTE_MS
  const end = (Math.floor((epochMs(instant) - dayStartMs) / DAY_MS) + 1) * DAY_MS + dayStartMs
  return Number.isNaN(end) ? null : new Date(end).toISOString()
}

/** Returns a fast check for many instants. */
export function withinBusinessDay(state: State, storeId: string, day: string): (instant: unknown) => boolean {
  const start = Date.parse(`${day}T00:00:00Z`) + dayStartOffset(state, storeId) * MINUTE_MS
  return (instant) => {
    const time = epochMs(instant)
    return time >= start && time < start + DAY_MS
  }
}
