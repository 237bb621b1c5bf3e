import { DAY_MS, DEFAULT_TIME_ZONE, dayIn, localDay, zoneOffset } from './time.ts'
import { isDayString } from './validate.ts'

/**
 * A shop's business day runs from its day start to the same time on the next day, so that a bar open until one in the
 * morning keeps its night on one day. It has the name of the calendar day on which it begins.
 */

export const DIGEST_DEFAULTS = Object.freeze({ dayStartsAt: '00:00', time: '07:00' })

const MINUTE = 60_000

/** Minutes after midnight; whatever is not written as HH:MM is midnight. */
export function clockMinutes(time: unknown): number {
  if (typeof time !== 'string' || !/^\d\d:\d\d$/.test(time)) return 0
  return Number(time.slice(0, 2)) * 60 + Number(time.slice(3))
}

/** The day so many calendar days later, or earlier. */
export function shiftDay(day: string, days: number): string {
  return dayIn(Date.parse(`${day}T00:00:00Z`) + days * DAY_MS)
}

/** Whether a value names a day that exists, as YYYY-MM-DD. */
export const isDay = isDayString

/** The instant at which a zone's clock shows a time on a day. */
export function zonedTime(day: string, time: string, timeZone: string = DEFAULT_TIME_ZONE): number {
  const local = Date.parse(`${day}T00:00:00Z`) + clockMinutes(time) * MINUTE
  // The offset at that very instant, which may differ where the clock changed in between.
  return local - zoneOffset(local - zoneOffset(local, timeZone), timeZone)
}

/** The last second of a day that somebody chose, by the clock of the shops. */
export const endOfDay = (day: string): string => new Date(zonedTime(day, '23:59') + 59_000).toISOString()

export function businessDay(instant: number, dayStartsAt: string = '00:00', timeZone: string = DEFAULT_TIME_ZONE) {
  return localDay(instant - clockMinutes(dayStartsAt) * MINUTE, timeZone)
}

/** The newest business day that is over. */
export function lastCompletedDay(now: number, dayStartsAt: string = '00:00', timeZone: string = DEFAULT_TIME_ZONE) {
  return shiftDay(businessDay(now, dayStartsAt, timeZone), -1)
}

export interface DayWindow {
  /** The first instant of the day, and the first of the next. */
  start: number
  end: number
  /** The first and the last instant of the day. */
  from: string
  to: string
}

export function dayWindow(day: string, dayStartsAt: string = '00:00', timeZone: string = DEFAULT_TIME_ZONE): DayWindow {
  const start = zonedTime(day, dayStartsAt, timeZone)
  const end = zonedTime(shiftDay(day, 1), dayStartsAt, timeZone)
  return { start, end, from: new Date(start).toISOString(), to: new Date(end - 1).toISOString() }
}
