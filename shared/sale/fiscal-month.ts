import { DEFAULT_TIME_ZONE, localDay } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'

/** The clock by which the tax office reads the receipts of a store. */
export function fiscalTimeZone(state: State, storeId: string): string {
  const store = findById(state.stores, storeId) as { timeZone?: string } | undefined
  return store?.timeZone || state.settings.timeZone || DEFAULT_TIME_ZONE
}

/** The calendar month (YYYY-MM) of an instant, never that of the business day. */
export function fiscalMonth(at: string, timeZone: string): string {
  return localDay(Date.parse(at), timeZone).slice(0, 7)
}
