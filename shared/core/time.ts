import { fail } from './errors.ts'

export const DEFAULT_TIME_ZONE = 'Asia/Makassar'

const HOUR_MS = 3_600_000

/** Reads two digits. 528 is 11 times the code of "0". */
const twoDigits = (text: string, index: number) => text.charCodeAt(index) * 10 + text.charCodeAt(index + 1) - 528

/** Four times faster than `Date.parse` for the format of stored rows: reports read a hundred thousand of them. */
export function parseInstant(text: string): number {
  if (text.length !== 24 || !text.endsWith('Z')) return Date.parse(text)
  const year = twoDigits(text, 0) * 100 + twoDigits(text, 2)
  const milliseconds = twoDigits(text, 20) * 10 + text.charCodeAt(22) - 48
  return Date.UTC(
    year,
    twoDigits(text, 5) - 1,
    twoDigits(text, 8),
    twoDigits(text, 11),
    twoDigits(text, 14),
    twoDigits(text, 17),
    milliseconds,
  )
}

const [FIRST_DAY, LAST_DAY] = [Date.parse('0000-01-01'), Date.parse('9999-12-31')] as [number, number]

/**
 * UTC day of an instant, to compare with times in stored rows. Instants outside the calendar give its first or last
 * day.
 */
export const dayInUtc = (instant: number): string =>
  Number.isNaN(instant) ? '' : new Date(Math.min(LAST_DAY, Math.max(FIRST_DAY, instant))).toISOString().slice(0, 10)

/** The UTC day before that of an instant: a day of margin for rows whose time was written in a zone's local time. */
export const previousDayInUtc = (instant: number): string => dayInUtc(instant - 24 * HOUR_MS)

/** Indonesia has no daylight saving time. A known offset is a hundred times faster than a formatter. */
const FIXED_OFFSETS = new Map([
  ['Asia/Jakarta', 7 * HOUR_MS],
  ['Asia/Makassar', 8 * HOUR_MS],
  ['Asia/Jayapura', 9 * HOUR_MS],
])

/** Cached: creating a formatter takes longer than using it a hundred times. */
function createFormatters(
  locale: string,
  options: Intl.DateTimeFormatOptions,
): (timeZone: string) => Intl.DateTimeFormat {
  const cache = new Map<string, Intl.DateTimeFormat>()
  return (timeZone) => {
    const cached = cache.get(timeZone)
    if (cached) return cached
    try {
      const formatter = new Intl.DateTimeFormat(locale, { timeZone, ...options })
      cache.set(timeZone, formatter)
      return formatter
    } catch {
      return fail('INVALID_TIMEZONE', `Unknown time zone ${timeZone}`)
    }
  }
}

const dayFormatter = createFormatters('en-CA', { year: 'numeric', month: '2-digit', day: '2-digit' })

/** Calendar day in a time zone, as YYYY-MM-DD. */
export function localDay(instant: number, timeZone: string = DEFAULT_TIME_ZONE): string {
  const offset = FIXED_OFFSETS.get(timeZone)
  if (offset !== undefined) return new Date(instant + offset).toISOString().slice(0, 10)
  const parts = dayFormatter(timeZone).formatToParts(instant)
  const part = (type: string) => parts.find((entry) => entry.type === type)?.value
  return `${part('year')}-${part('month')}-${part('day')}`
}

const clockFormatter = createFormatters('en-US', {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: 'numeric',
  second: 'numeric',
  hourCycle: 'h23',
})

/** Milliseconds by which a zone's clock is ahead of UTC. */
export function zoneOffset(instant: number, timeZone: string = DEFAULT_TIME_ZONE): number {
  const offset = FIXED_OFFSETS.get(timeZone)
  if (offset !== undefined) return offset
  // Parsing the formatted text takes a third of the time of `formatToParts`.
  const [month = 1, day = 1, year = 0, hour = 0, minute, second] =
    clockFormatter(timeZone).format(instant).match(/\d+/g)?.map(Number) ?? []
  const clockTime = Date.UTC(year, month - 1, day, hour % 24, minute, second)
  return clockTime - Math.floor(instant / 1000) * 1000
}

/** Like `localDay`, for an instant as stored rows write it. */
export function zonedDay(instant: string, timeZone: string): string {
  return localDay(Date.parse(instant), timeZone)
}

export const DAY_MS = 86_400_000

export function addDays(instant: string, days: number): string {
  return new Date(Date.parse(instant) + days * DAY_MS).toISOString()
}
