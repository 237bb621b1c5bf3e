import { DIGEST_DEFAULTS, dayWindow, isDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'

/** The first and the last instant of a store's business days. Null for an end that isn't given. @public */
export function periodWindow(
  state: State,
  { storeId, from, to }: { storeId?: string | null; from?: string | null; to?: string | null },
) {
  const dayStartsAt = findById(state.stores, storeId)?.dayStartsAt || DIGEST_DEFAULTS.dayStartsAt
  const timeZone = shopTimeZone(state)
  if ([from, to].some((day) => day && !isDay(day))) {
    fail('INVALID_FILTER', 'A period is made of calendar dates (YYYY-MM-DD)')
  }
  const windowOf = (day: string) => dayWindow(day, dayStartsAt, timeZone)
  return { dayStartsAt, timeZone, from: from ? windowOf(from).from : null, to: to ? windowOf(to).to : null }
}
