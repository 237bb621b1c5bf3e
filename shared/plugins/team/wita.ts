import { shiftDay } from '../../core/business-day.ts'
import { DAY_MS } from '../../core/time.ts'

/** The calendar of the time clock: Bali's, UTC+8 all year, whatever time zone the shop uses elsewhere. */

export const WITA_OFFSET_MS = 8 * 3_600_000
export const MINUTE_MS = 60_000
const WALL_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/

type Instant = string | number

const toWitaIso = (instant: Instant) =>
  new Date((typeof instant === 'number' ? instant : Date.parse(instant)) + WITA_OFFSET_MS).toISOString()

export const witaDay = (instant: Instant): string => toWitaIso(instant).slice(0, 10)
export const witaTime = (instant: Instant | null | undefined): string =>
  instant ? toWitaIso(instant).slice(11, 16) : ''
/** Value for a date-time field. */
export const witaInput = (instant: Instant | null | undefined): string =>
  instant ? toWitaIso(instant).slice(0, 16) : ''

/** Reads the value of a date-time field; null if it isn't valid. */
export function fromWitaInput(text: string): string | null {
  const time = WALL_TIME.test(text) ? Date.parse(`${text}:00Z`) : Number.NaN
  // The 31st of February would be read as a day in March.
  if (Number.isNaN(time) || new Date(time).toISOString().slice(0, 16) !== text) return null
  return new Date(time - WITA_OFFSET_MS).toISOString()
}

/** The Monday on or before a day. */
export function weekStartOf(day: string): string {
  return shiftDay(day, -((new Date(`${day}T00:00:00Z`).getUTCDay() + 6) % 7))
}

export const dayStartMs = (day: string): number => Date.parse(`${day}T00:00:00Z`) - WITA_OFFSET_MS

/** Counts both `from` and `to`. */
export const countDays = (from: string, to: string): number =>
  Math.round((Date.parse(`${to}T00:00:00Z`) - Date.parse(`${from}T00:00:00Z`)) / DAY_MS) + 1
