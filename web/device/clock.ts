import { formatDate } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { failure } from './failure.ts'

/** The clock of this device dates every sale, and tells when a member's access ends. */

const MOST_ERROR_MS = 86_400_000

/** A sale would stand in the books of another day. */
export const isClockWrong = (error: number): boolean => Math.abs(error) >= MOST_ERROR_MS

/** Takes the device's time in epoch milliseconds. */
export const clockFailure = (now: number): Error => {
  const time = formatDate(now, { day: 'numeric', month: 'long', year: 'numeric' })
  return failure('pin.clockWrong', { code: 'CLOCK_WRONG' }, { time })
}

/** The till sells on by a clock that is behind, and says so until somebody sets it. */
export const clockBanner = (error: number, now: number): Markup | false =>
  isClockWrong(error) &&
  html`<div class="banner is-warn" role="alert">${uiIcon('alert')}<span>${clockFailure(now).message}</span></div>`
