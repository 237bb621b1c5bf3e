import { DAY_MS } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { epochMs, localClock, minutesOfDay, offsetOf } from './promotions.ts'

const MINUTE_MS = 60_000

/** How far a store's business day begins after midnight UTC, in minutes. */
function dayShift(state: State, storeId: string): number {
  return minutesOfDay(findById(state.stores, storeId)?.dayStartsAt) - offsetOf(state.settings?.utcOffsetMinutes)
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
