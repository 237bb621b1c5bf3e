import { DEFAULT_TIME_ZONE } from '../core/time.ts'
import type { State } from './model.ts'

/** The time zone of the shop's business days. */
export function shopTimeZone(state: Pick<State, 'settings'>): string {
  return state.settings.timeZone || DEFAULT_TIME_ZONE
}
