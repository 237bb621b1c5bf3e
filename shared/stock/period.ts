import { isDay, shiftDay, zonedTime } from '../core/business-day.ts'
import { zoneOffset } from '../core/time.ts'

/** In milliseconds, both ends included; infinite if an end wasn't given. */
interface Period {
  from: number
  to: number
}

function timeZoneOrUtc(timeZone: string): string {
  try {
    zoneOffset(0, timeZone)
    return timeZone
  } catch {
    return 'UTC'
  }
}

/** Parses days in the shop's time zone. The last day is included to its end. */
export function parsePeriod(from: string | null | undefined, to: string | null | undefined, timeZone: string): Period {
  const zone = timeZoneOrUtc(timeZone)
  const start = (bound: string) => (isDay(bound) ? zonedTime(bound, '00:00', zone) : Date.parse(bound))
  const end = (bound: string) => (isDay(bound) ? zonedTime(shiftDay(bound, 1), '00:00', zone) - 1 : Date.parse(bound))
  return { from: from ? start(from) : -Infinity, to: to ? end(to) : Infinity }
}
