import { fail } from './errors.ts'

export const DEFAULT_TIME_ZONE = 'Asia/Makassar'

/** Making a formatter takes longer than using it a hundred times. */
const clocks = new Map<string, Intl.DateTimeFormat>()

function wallClock(timeZone: string): Intl.DateTimeFormat {
  const kept = clocks.get(timeZone)
  if (kept) return kept
  try {
    const clock = new Intl.DateTimeFormat('en-CA', { timeZone, year: 'numeric', month: '2-digit', day: '2-digit' })
    clocks.set(timeZone, clock)
    return clock
  } catch {
    return fail('INVALID_TIMEZONE', `Unknown time zone ${timeZone}`)
  }
}

/** The calendar day (YYYY-MM-DD) that a zone's clock shows at an instant. */
export function localDay(instant: number, timeZone: string = DEFAULT_TIME_ZONE): string {
  const parts = wallClock(timeZone).formatToParts(instant)
  const part = (type: string) => parts.find((entry) => entry.type === type)?.value
  return `${part('year')}-${part('month')}-${part('day')}`
}

/** The calendar day that a zone's clock shows when a stored row was written. */
export function zonedDay(instant: string, timeZone: string): string {
  return localDay(Date.parse(instant), timeZone)
}

const DAY = 86_400_000

export function addDays(instant: string, days: number): string {
  return new Date(Date.parse(instant) + days * DAY).toISOString()
}
