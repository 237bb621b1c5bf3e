import { isDay, shiftDay, zonedTime } from '../../core/business-day.ts'
import { fail } from '../../core/errors.ts'
import { DAY_MS } from '../../core/time.ts'
import { fiscalMonth } from '../../receipts/fiscal-month.ts'

/** Calendar months, as the tax office counts them. They ignore the hour at which business days begin. */

export const FISCAL_MONTH = /^\d{4}-(0[1-9]|1[0-2])$/
export const FISCAL_DAY = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/
/** The longest period of one export. */
export const FISCAL_MAX_DAYS = 366

export function assertMonth(value: unknown, path = 'month'): string {
  if (typeof value === 'string' && FISCAL_MONTH.test(value)) return value
  return fail('INVALID_FILTER', `${path} must be YYYY-MM`)
}

/** December 9999: later months don't fit into YYYY-MM. */
const LAST_MONTH = 9999 * 12 + 11

/** Adds a number of months; a negative count goes back. */
export function shiftMonth(month: string, count: number): string {
  const [year = 0, number = 0] = month.split('-').map(Number)
  const monthIndex = Math.min(year * 12 + number - 1 + count, LAST_MONTH)
  return `${String(Math.floor(monthIndex / 12)).padStart(4, '0')}-${String((((monthIndex % 12) + 12) % 12) + 1).padStart(2, '0')}`
}
export const nextMonth = (month: string): string => shiftMonth(month, 1)
export const previousMonth = (month: string): string => shiftMonth(month, -1)

/** The instant at which a day begins in a time zone. */
export const zonedStart = (day: string, timeZone: string): string =>
  new Date(zonedTime(day, '00:00', timeZone)).toISOString()

/** The first instant of a month and that of the next one. */
export function monthRange(month: string, timeZone: string): { from: string; to: string } {
  return { from: zonedStart(`${month}-01`, timeZone), to: zonedStart(`${nextMonth(month)}-01`, timeZone) }
}

/** True if the month is over in this time zone. */
export function monthEnded(month: string, now: number, timeZone: string): boolean {
  return fiscalMonth(new Date(now).toISOString(), timeZone) > month
}

/** Includes both days. */
interface FiscalPeriod {
  from: string
  to: string
}

export const monthDays = (month: string): FiscalPeriod => ({
  from: `${month}-01`,
  to: shiftDay(`${nextMonth(month)}-01`, -1),
})

function assertDay(value: unknown, name: string): string {
  if (typeof value === 'string' && FISCAL_DAY.test(value) && isDay(value)) return value
  return fail('INVALID_FILTER', `${name} must be a calendar date YYYY-MM-DD`)
}

/** Parses the period of an export, given as a month or as its first and last day. */
export function fiscalPeriod(query: { month?: unknown; from?: unknown; to?: unknown }): FiscalPeriod {
  if (query.month) return monthDays(assertMonth(query.month))
  const [from, to] = [assertDay(query.from, 'from'), assertDay(query.to, 'to')]
  if (from > to) fail('INVALID_FILTER', 'The period ends before it starts')
  if ((Date.parse(to) - Date.parse(from)) / DAY_MS >= FISCAL_MAX_DAYS) {
    fail('FISCAL_EXPORT_RANGE', `A fiscal export covers at most ${FISCAL_MAX_DAYS} days`)
  }
  return { from, to }
}
