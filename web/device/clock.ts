import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { failure } from './failure.ts'

/** Checks this device's clock, which dates every sale and tells when a staff member's access ends. */

const MAX_ERROR_MS = 86_400_000

type Sold = { readonly at: string }

/** True if the clocks differ by a day or more: sales would be booked on another day. */
export const isDayApart = (errorMs: number): boolean => Math.abs(errorMs) >= MAX_ERROR_MS

const dayText = (instant: number) => formatDate(instant, { day: 'numeric', month: 'long', year: 'numeric' })

/**
 * `now` is the device's time in epoch milliseconds, and `errorMs` how far it is ahead of the server's. Either clock may
 * be wrong, so the message shows both.
 */
export const clockFailure = (now: number, errorMs: number): Error =>
  failure(
    isDayApart(errorMs) ? 'pin.clocksDiffer' : 'pin.clockWrong',
    { code: 'CLOCK_WRONG' },
    { time: dayText(now), server: dayText(now - errorMs) },
  )

/** Recent sales to check: a single one may come from a till whose clock is ahead. */
const SAMPLE_SIZE = 10

const countDays = (sales: readonly Sold[]) => new Set(sales.map(({ at }) => at.slice(0, 10))).size

/** The time of the last sale if it is a day or more ahead of this clock, which a power cut may have set back. */
export function lastSaleAhead(sales: readonly Sold[], now: number): number | null {
  const tomorrow = new Date(now + MAX_ERROR_MS).toISOString()
  const isLater = ({ at }: Sold) => at >= tomorrow
  const salesAhead = sales.filter(isLater)
  const last = salesAhead.at(-1)
  if (!last) return null
  // Also if some sales were already made with the wrong date.
  const isClockBehind = sales.slice(-SAMPLE_SIZE).every(isLater) || countDays(salesAhead) * 2 >= countDays(sales)
  return isClockBehind ? Date.parse(last.at) : null
}

/** Sales go on with a wrong clock, under this warning. */
export function clockBanner(errorMs: number, now: number, sales: readonly Sold[]): Markup | false {
  // If the shop server runs on this computer, both clocks agree.
  const lastSale = isDayApart(errorMs) ? null : lastSaleAhead(sales, now)
  if (!isDayApart(errorMs) && lastSale === null) return false
  const text =
    lastSale === null
      ? clockFailure(now, errorMs).message
      : t('pin.soldLater', { time: dayText(now), sold: dayText(lastSale) })
  return html`<div class="banner is-warn" role="alert">${uiIcon('alert')}<span>${text}</span></div>`
}
