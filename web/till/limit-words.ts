import { offsetOrDefault } from '../../shared/catalogue/business-clock.ts'
import type { LimitReason, SellingLimit } from '../../shared/sale/limits.ts'
import type { State } from '../../shared/state/model.ts'
import { type TextKey, t } from '../i18n.ts'

/** Short reasons why an item can't be sold, to fit into a chip. */

const MINUTE_MS = 60_000

const LIMIT_TEXTS: Readonly<Record<LimitReason, TextKey>> = {
  store: 'menu.notHere',
  hours: 'menu.notNow',
  stock: 'till.outOfStock',
  paused: 'avail.pausedUntil',
  portions: 'avail.ribbonOut',
  ingredient: 'avail.ingredientOut',
}

/** The time of day in the shop's time zone. */
export const clockText = ({ settings }: Pick<State, 'settings'>, instant: string): string =>
  new Date(Date.parse(instant) + offsetOrDefault(settings.utcOffsetMinutes) * MINUTE_MS).toISOString().slice(11, 16)

export function limitReasonText(state: State, limit: SellingLimit | undefined): string {
  if (!limit) return ''
  return t(LIMIT_TEXTS[limit.reason], limit.until ? { time: clockText(state, limit.until) } : {})
}
