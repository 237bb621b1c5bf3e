import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { failure } from './failure.ts'

/** The clock of this device dates every sale, and tells when a member's access ends. */

const MOST_ERROR_MS = 86_400_000

type Sold = { readonly at: string }

/** A sale would stand in the books of another day. */
export const isClockWrong = (error: number): boolean => Math.abs(error) >= MOST_ERROR_MS

const dayText = (instant: number) => formatDate(instant, { day: 'numeric', month: 'long', year: 'numeric' })

/**
 * Takes the device's time in epoch milliseconds, and by how much it is ahead of the server's, where that tells: then either of
 * the two may be wrong, and whoever reads both knows which.
 */
export const clockFailure = (now: number, error: number): Error =>
  failure(
    isClockWrong(error) ? 'pin.clocksDiffer' : 'pin.clockWrong',
    { code: 'CLOCK_WRONG' },
    { time: dayText(now), server: dayText(now - error) },
  )

/** Sales that tell together: a single till may have been ahead by itself. */
const SOME = 10

const daysOf = (sales: readonly Sold[]) => new Set(sales.map(({ at }) => at.slice(0, 10))).size

/** The last sale, where it lies after this clock: an empty battery or a power cut set that back. */
export function soldLater(sales: readonly Sold[], now: number): number | null {
  const tomorrow = new Date(now + MOST_ERROR_MS).toISOString()
  const isLater = ({ at }: Sold) => at >= tomorrow
  const later = sales.filter(isLater)
  const last = later.at(-1)
  if (!last) return null
  // Also once some were sold by the wrong date.
  const together = sales.slice(-SOME).every(isLater) || daysOf(later) * 2 >= daysOf(sales)
  return together ? Date.parse(last.at) : null
}

/** The till sells on by a clock that is behind, and says so until somebody sets it. */
export function clockBanner(error: number, now: number, sales: readonly Sold[]): Markup | false {
  // Where shop and till are one computer, both clocks agree.
  const sold = isClockWrong(error) ? null : soldLater(sales, now)
  if (!isClockWrong(error) && sold === null) return false
  const text =
    sold === null ? clockFailure(now, error).message : t('pin.soldLater', { time: dayText(now), sold: dayText(sold) })
  return html`<div class="banner is-warn" role="alert">${uiIcon('alert')}<span>${text}</span></div>`
}
