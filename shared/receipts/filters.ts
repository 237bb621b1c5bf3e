import { isDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { localDay } from '../core/time.ts'
import { findById, isPlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'

/** What a report is asked for. Whatever else it holds reaches the plugins as it came. */
export interface ReportFilters {
  /** One store, or every store. */
  storeId?: string | null
  /** A business day (YYYY-MM-DD) or an instant, both included; empty is open. */
  from?: string | null
  to?: string | null
  timeZone?: string | null
  /** Takes the place of every store's own day start. */
  dayStartsAt?: string | null
  /** "week" puts the same days one week earlier beside the report. */
  compare?: string | null
  kind?: string | null
}

/** One end of the window; open when both are null. */
interface Bound {
  day: string | null
  instant: number | null
}

const OPEN: Bound = { day: null, instant: null }
const DAY_FORM = /^\d{4}-\d\d-\d\d$/

export function assertFilters(filters: unknown): void {
  if (!isPlainObject(filters)) fail('INVALID_FILTER', 'Report filters must be an object')
}

function knownZone(timeZone: string): string {
  try {
    localDay(0, timeZone)
    return timeZone
  } catch {
    return fail('INVALID_TIMEZONE', 'Invalid report timezone')
  }
}

function boundOf(value: unknown, name: string): Bound {
  if (!value) return OPEN
  if (typeof value !== 'string') return fail('INVALID_FILTER', `${name} must be a date`)
  if (DAY_FORM.test(value)) {
    return isDay(value) ? { day: value, instant: null } : fail('INVALID_FILTER', `${name} is not a calendar date`)
  }
  const instant = Date.parse(value)
  return Number.isNaN(instant) ? fail('INVALID_FILTER', `${name} must be an ISO date`) : { day: null, instant }
}

const after = <T extends string | number>(a: T | null, b: T | null) => a !== null && b !== null && a > b

export function checkedFilters(state: State, filters: ReportFilters) {
  assertFilters(filters)
  const storeId = filters.storeId || null
  if (storeId !== null && !findById(state.stores, storeId)) fail('UNKNOWN_STORE', 'Unknown report store')
  const timeZone = knownZone(filters.timeZone || shopTimeZone(state))
  const from = boundOf(filters.from, 'from')
  const to = boundOf(filters.to, 'to')
  if (after(from.day, to.day) || after(from.instant, to.instant)) {
    fail('INVALID_FILTER', 'Report end precedes its start')
  }
  return { storeId, timeZone, from, to }
}

export type CheckedFilters = ReturnType<typeof checkedFilters>
