import { isDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { localDay } from '../core/time.ts'
import { findById, isPlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'

/** Other members are passed on to plugins unchanged. */
export interface ReportFilters {
  /** All stores if null or omitted. */
  storeId?: string | null
  /** A business day (YYYY-MM-DD) or an instant, inclusive. Unlimited if empty. */
  from?: string | null
  to?: string | null
  timeZone?: string | null
  /** Overrides the day start of every store. */
  dayStartsAt?: string | null
  /** "week" adds the figures of the same days one week earlier. */
  compare?: string | null
  kind?: string | null
}

/** One end of the report's window, unlimited if both are null. */
interface Bound {
  day: string | null
  instant: number | null
}

const OPEN_BOUND: Bound = { day: null, instant: null }
const DAY_FORM = /^\d{4}-\d\d-\d\d$/

export function assertFilters(filters: unknown): void {
  if (!isPlainObject(filters)) fail('INVALID_FILTER', 'Report filters must be an object')
}

function assertTimeZone(timeZone: string): string {
  try {
    localDay(0, timeZone)
    return timeZone
  } catch {
    return fail('INVALID_TIMEZONE', 'Invalid report timezone')
  }
}

function parseBound(value: unknown, name: string): Bound {
  if (!value) return OPEN_BOUND
  if (typeof value !== 'string') return fail('INVALID_FILTER', `${name} must be a date`)
  if (DAY_FORM.test(value)) {
    return isDay(value) ? { day: value, instant: null } : fail('INVALID_FILTER', `${name} is not a calendar date`)
  }
  const instant = Date.parse(value)
  return Number.isNaN(instant) ? fail('INVALID_FILTER', `${name} must be an ISO date`) : { day: null, instant }
}

const isAfter = <T extends string | number>(a: T | null, b: T | null) => a !== null && b !== null && a > b

export function checkedFilters(state: State, filters: ReportFilters) {
  assertFilters(filters)
  const storeId = filters.storeId || null
  if (storeId !== null && !findById(state.stores, storeId)) fail('UNKNOWN_STORE', 'Unknown report store')
  const timeZone = assertTimeZone(filters.timeZone || shopTimeZone(state))
  const from = parseBound(filters.from, 'from')
  const to = parseBound(filters.to, 'to')
  if (isAfter(from.day, to.day) || isAfter(from.instant, to.instant)) {
    fail('INVALID_FILTER', 'Report end precedes its start')
  }
  return { storeId, timeZone, from, to }
}

export type CheckedFilters = ReturnType<typeof checkedFilters>
