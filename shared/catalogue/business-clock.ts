import { clockMinutes } from '../core/business-day.ts'
import { DAY_MS } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'

/** The fixed clock of the business, and the days that pauses and portions count in. */

const DEFAULT_OFFSET_MINUTES = 480
const MINUTE_MS = 60_000

/** No daylight saving, whatever the device says. */
export interface LocalClock {
  readonly date: string
  readonly day: number
  readonly minutes: number
}

/** Milliseconds since the epoch; anything that names no instant gives NaN. */
export function epochMs(instant: unknown): number {
  if (typeof instant === 'string') return Date.parse(instant)
  return typeof instant === 'number' ? instant : Number.NaN
}

export function offsetOf(offsetMinutes: unknown): number {
  return Number.isFinite(offsetMinutes) ? (offsetMinutes as number) : DEFAULT_OFFSET_MINUTES
}

function readClock(instant: unknown, offsetMinutes: number): LocalClock | null {
  const local = new Date(epochMs(instant) + offsetMinutes * MINUTE_MS)
  if (Number.isNaN(local.getTime())) return null
  return {
    date: local.toISOString().slice(0, 10),
    day: local.getUTCDay(),
    minutes: local.getUTCHours() * 60 + local.getUTCMinutes(),
  }
}

/** A screen of two thousand tiles asks about one instant: the last reading answers all but the first. */
let last = { instant: undefined as unknown, offset: Number.NaN, clock: null as LocalClock | null }

export function localClock(instant: unknown, offsetMinutes: unknown = DEFAULT_OFFSET_MINUTES): LocalClock | null {
  const offset = offsetOf(offsetMinutes)
  if (last.instant !== instant || last.offset !== offset) {
    last = { instant, offset, clock: readClock(instant, offset) }
  }
  return last.clock
}

/** How far a store's business day begins after midnight UTC, in minutes. */
function dayShift(state: State, storeId: string): number {
  return clockMinutes(findById(state.stores, storeId)?.dayStartsAt) - offsetOf(state.settings?.utcOffsetMinutes)
}

/** The day that pauses and portions count in: it starts when the store says so, on the fixed business clock. */
export function businessDay(state: State, storeId: string, instant: unknown): string | null {
  return localClock(instant, -dayShift(state, storeId))?.date ?? null
}

/** The start of the store's next business day. */
export function endOfBusinessDay(state: State, storeId: string, instant: unknown): string | null {
  const shift = dayShift(state, storeId) * MINUTE_MS
  const end = (Math.floor((epochMs(instant) - shift) / DAY_MS) + 1) * DAY_MS + shift
  return Number.isNaN(end) ? null : new Date(end).toISOString()
}

/** Tells for many instants whether they fall in one business day. */
export function withinBusinessDay(state: State, storeId: string, day: string): (instant: unknown) => boolean {
  const start = Date.parse(`${day}T00:00:00Z`) + dayShift(state, storeId) * MINUTE_MS
  return (instant) => {
    const time = epochMs(instant)
    return time >= start && time < start + DAY_MS
  }
}
