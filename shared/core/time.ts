import { fail } from './errors.ts'

export const DEFAULT_TIME_ZONE = 'Asia/Makassar'

const HOUR = 3_600_000

/** The number that two digits of a text make. */
const pair = (text: string, at: number) => text.charCodeAt(at) * 10 + text.charCodeAt(at + 1) - 528

/** `Date.parse` in a quarter of its time for the form that rows are written in: reports read a hundred thousand. */
export function instantAt(at: string): number {
  if (at.length !== 24 || !at.endsWith('Z')) return Date.parse(at)
  const year = pair(at, 0) * 100 + pair(at, 2)
  const milliseconds = pair(at, 20) * 10 + at.charCodeAt(22) - 48
  return Date.UTC(year, pair(at, 5) - 1, pair(at, 8), pair(at, 11), pair(at, 14), pair(at, 17), milliseconds)
}

const [FIRST_DAY, LAST_DAY] = [Date.parse('0000-01-01'), Date.parse('9999-12-31')] as [number, number]

/** The day of an instant in UTC, to compare with times as rows write them. One that no calendar has becomes its first or last. */
export const dayIn = (instant: number): string =>
  Number.isNaN(instant) ? '' : new Date(Math.min(LAST_DAY, Math.max(FIRST_DAY, instant))).toISOString().slice(0, 10)

/** The day before it: some rows write their time with the clock of a zone. */
export const dayBefore = (instant: number): string => dayIn(instant - 24 * HOUR)

/** Indonesia never changes its clocks. Where the offset is known, a day costs a hundredth of what a formatter takes. */
const FIXED_OFFSETS = new Map([
  ['Asia/Jakarta', 7 * HOUR],
  ['Asia/Makassar', 8 * HOUR],
  ['Asia/Jayapura', 9 * HOUR],
])

/** Making a formatter takes longer than using it a hundred times. */
function formatters(locale: string, options: Intl.DateTimeFormatOptions): (timeZone: string) => Intl.DateTimeFormat {
  const made = new Map<string, Intl.DateTimeFormat>()
  return (timeZone) => {
    const kept = made.get(timeZone)
    if (kept) return kept
    try {
      const formatter = new Intl.DateTimeFormat(locale, { timeZone, ...options })
      made.set(timeZone, formatter)
      return formatter
    } catch {
      return fail('INVALID_TIMEZONE', `Unknown time zone ${timeZone}`)
    }
  }
}

const wallClock = formatters('en-CA', { year: 'numeric', month: '2-digit', day: '2-digit' })

/** The calendar day (YYYY-MM-DD) that a zone's clock shows at an instant. */
export function localDay(instant: number, timeZone: string = DEFAULT_TIME_ZONE): string {
  const offset = FIXED_OFFSETS.get(timeZone)
  if (offset !== undefined) return new Date(instant + offset).toISOString().slice(0, 10)
  const parts = wallClock(timeZone).formatToParts(instant)
  const part = (type: string) => parts.find((entry) => entry.type === type)?.value
  return `${part('year')}-${part('month')}-${part('day')}`
}

const reading = formatters('en-US', {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: 'numeric',
  second: 'numeric',
  hourCycle: 'h23',
})

/** How far a zone's clock is ahead of UTC at an instant, in milliseconds. */
export function zoneOffset(instant: number, timeZone: string = DEFAULT_TIME_ZONE): number {
  const offset = FIXED_OFFSETS.get(timeZone)
  if (offset !== undefined) return offset
  // One text with six numbers in it takes a third of the time of the same in parts.
  const [month = 1, day = 1, year = 0, hour = 0, minute, second] =
    reading(timeZone).format(instant).match(/\d+/g)?.map(Number) ?? []
  const shown = Date.UTC(year, month - 1, day, hour % 24, minute, second)
  return shown - Math.floor(instant / 1000) * 1000
}

/** The calendar day that a zone's clock shows when a stored row was written. */
export function zonedDay(instant: string, timeZone: string): string {
  return localDay(Date.parse(instant), timeZone)
}

export const DAY_MS = 86_400_000

export function addDays(instant: string, days: number): string {
  return new Date(Date.parse(instant) + days * DAY_MS).toISOString()
}
