import { isDay, shiftDay, zonedTime } from '../core/business-day.ts'
import { zoneOffset } from '../core/time.ts'

/** A stretch of time as milliseconds, both ends included; open where none was given. */
interface Period {
  from: number
  to: number
}

function usableZone(timeZone: string): string {
  try {
    zoneOffset(0, timeZone)
    return timeZone
  } catch {
    return 'UTC'
  }
}

/** Reads days as the shop's clock shows them: a day that ends a period belongs to it whole. */
export function periodOf(from: string | null | undefined, to: string | null | undefined, timeZone: string): Period {
  const zone = usableZone(timeZone)
  const start = (bound: string) => (isDay(bound) ? zonedTime(bound, '00:00', zone) : Date.parse(bound))
  const end = (bound: string) => (isDay(bound) ? zonedTime(shiftDay(bound, 1), '00:00', zone) - 1 : Date.parse(bound))
  return { from: from ? start(from) : -Infinity, to: to ? end(to) : Infinity }
}
