import { DAY_MS, DEFAULT_TIME_ZONE, dayInUtc, localDay, zoneOffset } from './time.ts'
import { isDayString } from './validate.ts'

/**
 * A business day runs from the shop's day start to the same time on the next day, so that the night of a bar open until
 * one stays on one day. Its name is the calendar day on which it begins.
 */

export const DIGEST_DEFAULTS = Object.freeze({ dayStartsAt: '00:00', time: '07:00' })

const MINUTE_MS = 60_000

/** Minutes after midnight; 0 unless written as HH:MM. */
export function clockMinutes(time: unknown): number {
  if (typeof time !== 'string' || !/^\d\d:\d\d$/.test(time)) return 0
  return Number(time.slice(0, 2)) * 60 + Number(time.slice(3))
}

/** Moves a day by calendar days, back if below 0. */
export function shiftDay(day: string, days: number): string {
  return dayInUtc(Date.parse(`${day}T00:00:00Z`) + days * DAY_MS)
}

/** True for an existing day, written YYYY-MM-DD. */
export const isDay = isDayString

/** Instant at which a zone's clock shows a time on a day. */
export function zonedTime(day: string, time: string, timeZone: string = DEFAULT_TIME_ZONE): number {
  const local = Date.parse(`${day}T00:00:00Z`) + clockMinutes(time) * MINUTE_MS
  // The offset is read at the resulting instant: the clock may have changed in between.
  return local - zoneOffset(local - zoneOffset(local, timeZone), timeZone)
}

/** Last second of a day in the shops' time zone. */
export const endOfDay = (day: string): string => new Date(zonedTime(day, '23:59') + 59_000).toISOString()

export function businessDay(instant: number, dayStartsAt: string = '00:00', timeZone: string = DEFAULT_TIME_ZONE) {
  return localDay(instant - clockMinutes(dayStartsAt) * MINUTE_MS, timeZone)
}

export function lastCompletedDay(now: number, dayStartsAt: string = '00:00', timeZone: string = DEFAULT_TIME_ZONE) {
  return shiftDay(businessDay(now, dayStartsAt, timeZone), -1)
}

export interface DayWindow {
  /** First instant of the day, and of the next one. */
  start: number
  end: number
  /** First and last instant of the day. */
  from: string
  to: string
}

export function dayWindow(day: string, dayStartsAt: string = '00:00', timeZone: string = DEFAULT_TIME_ZONE): DayWindow {
  const start = zonedTime(day, dayStartsAt, timeZone)
  const end = zonedTime(shiftDay(day, 1), dayStartsAt, timeZone)
  return { start, end, from: new Date(start).toISOString(), to: new Date(end - 1).toISOString() }
}
