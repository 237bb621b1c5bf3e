import { formatDate } from '../i18n.ts'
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
