import { fail } from '../core/errors.ts'
import { parseInstant, zoneOffset } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'

/** The clock by which the tax office reads the receipts of a store. */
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

/** What the clock of a zone shows at an instant. */
export function localParts(at: unknown, timeZone: string): LocalParts {
  const instant = typeof at === 'string' ? parseInstant(at) : Number.NaN
  const shown = new Date(Number.isNaN(instant) ? instant : instant + zoneOffset(instant, timeZone))
  if (Number.isNaN(shown.getTime())) fail('INVALID_REPORT_DATE', 'Receipt has an invalid date')
  const text = shown.toISOString()
  return { date: text.slice(0, 10), time: text.slice(11, 19), month: text.slice(0, 7) }
}

/** The calendar month (YYYY-MM) of an instant, never that of the business day. */
export function fiscalMonth(at: string, timeZone: string): string {
  return localParts(at, timeZone).month
}
