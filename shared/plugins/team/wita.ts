import { shiftDay } from '../../core/business-day.ts'
import { DAY_MS } from '../../core/time.ts'

/** The calendar of the time clock: Bali's, eight hours ahead all year, whatever zone the shop counts its days in. */

export const WITA_OFFSET_MS = 8 * 3_600_000
export const MINUTE_MS = 60_000
const WALL_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/

type Instant = string | number

const wall = (instant: Instant) =>
  new Date((typeof instant === 'number' ? instant : Date.parse(instant)) + WITA_OFFSET_MS).toISOString()

export const witaDay = (instant: Instant): string => wall(instant).slice(0, 10)
export const witaTime = (instant: Instant | null | undefined): string => (instant ? wall(instant).slice(11, 16) : '')
/** As a date-time field holds it. */
export const witaInput = (instant: Instant | null | undefined): string => (instant ? wall(instant).slice(0, 16) : '')

/** The instant of a wall time as a field gives it; null for anything else. */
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

/** How many days lie between two, both counted. */
export const daysIn = (from: string, to: string): number =>
  Math.round((Date.parse(`${to}T00:00:00Z`) - Date.parse(`${from}T00:00:00Z`)) / DAY_MS) + 1
