import { offsetOf } from '../../shared/catalogue/business-clock.ts'
import type { LimitReason, SellingLimit } from '../../shared/sale/limits.ts'
import type { State } from '../../shared/state/model.ts'
import { type TextKey, t } from '../i18n.ts'

/** Why something can't be sold now, in the few words that a choice has room for. */

const MINUTE_MS = 60_000

const WORDS: Readonly<Record<LimitReason, TextKey>> = {
  store: 'menu.notHere',
  hours: 'menu.notNow',
  stock: 'till.outOfStock',
  paused: 'avail.pausedUntil',
  portions: 'avail.ribbonOut',
  ingredient: 'avail.ingredientOut',
}

/** A time of day as the shop's clock shows it. */
export const clockText = ({ settings }: Pick<State, 'settings'>, instant: string): string =>
  new Date(Date.parse(instant) + offsetOf(settings.utcOffsetMinutes) * MINUTE_MS).toISOString().slice(11, 16)

export function limitWords(state: State, limit: SellingLimit | undefined): string {
  if (!limit) return ''
  return t(WORDS[limit.reason], limit.until ? { time: clockText(state, limit.until) } : {})
}
