import { fail } from '../core/errors.ts'
import { parseInstant, zoneOffset } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'

/** The time zone in which the tax office reads the receipts of a store. */
export function fiscalTimeZone(state: Pick<State, 'stores' | 'settings'>, storeId: string): string {
  const store = findById(state.stores, storeId) as { timeZone?: string } | undefined
  return store?.timeZone || shopTimeZone(state)
}

export interface LocalParts {
  /** YYYY-MM-DD */
  date: string
  /** HH:MM:SS */
  time: string
  /** YYYY-MM */
  month: string
}

/** Date and time of an instant in a time zone. */
export function localParts(at: unknown, timeZone: string): LocalParts {
  const instant = typeof at === 'string' ? parseInstant(at) : Number.NaN
  const local = new Date(Number.isNaN(instant) ? instant : instant + zoneOffset(instant, timeZone))
  if (Number.isNaN(local.getTime())) fail('INVALID_REPORT_DATE', 'Receipt has an invalid date')
  const text = local.toISOString()
  return { date: text.slice(0, 10), time: text.slice(11, 19), month: text.slice(0, 7) }
}

/** Returns the calendar month (YYYY-MM), regardless of when business days start. */
export function fiscalMonth(at: string, timeZone: string): string {
  return localParts(at, timeZone).month
}
