import { formatDate } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { failure } from './failure.ts'

/** The clock of this device dates every sale, and tells when a member's access ends. */

const MOST_ERROR_MS = 86_400_000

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

/** The till sells on by a clock that is behind, and says so until somebody sets it. */
export const clockBanner = (error: number, now: number): Markup | false =>
  isClockWrong(error) &&
  html`<div class="banner is-warn" role="alert">${uiIcon('alert')}<span>${clockFailure(now, error).message}</span></div>`
