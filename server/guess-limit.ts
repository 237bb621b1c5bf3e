import { createHash } from 'node:crypto'
import { type RefusalCode, refuse } from './call.ts'

/** Limits guessing: after several failures for a name, further attempts must wait. */

const TOO_MANY_GUESSES: { code: RefusalCode; message: string } = {
  code: 'RATE_LIMITED',
  message: 'Too many attempts. Wait a moment and try again.',
}

const MAX_FAILURES = 10
const WAIT_MS = 10 * 60_000
const MAX_WAIT_MS = 86_400_000
/**
 * The oldest names are dropped, since callers can invent any number. That also ends the wait of a dropped name, so count
 * invented names apart from real ones.
 */
const MAX_NAMES = 10_000

interface Failures {
  count: number
  until: number
}

/**
 * Returns a function that counts an attempt, or refuses it after too many failures. It counts before the result is
 * known, since several may run at once, and returns a function that clears the count after a right guess.
 */
export function createGuessCounter(
  now: () => number,
  { code, message } = TOO_MANY_GUESSES,
  nextFailures = withFixedWait,
  maxFailures = MAX_FAILURES,
) {
  const failures = new Map<string, Failures>()

  return function countGuess(name: string): () => void {
    // Hashed, since callers may send names of any length.
    const key = createHash('sha256').update(name).digest('base64url')
    const saved = failures.get(key)
    // A longer wait means that the clock was ahead and has been corrected.
    const previous = saved && saved.until <= now() + MAX_WAIT_MS ? saved : undefined
    if (previous && previous.count >= maxFailures && previous.until > now()) refuse(429, code, message)
    failures.delete(key)
    failures.set(key, nextFailures(previous, now()))
    if (failures.size > MAX_NAMES) failures.delete(failures.keys().next().value ?? '')
    return () => void failures.delete(key)
  }
}

/** Returns a function that runs `work`, or refuses after too many failures. `work` returns null for a wrong guess. */
export function createGuessLimit(...options: Parameters<typeof createGuessCounter>) {
  const countGuess = createGuessCounter(...options)

  return function runLimited<T>(name: string, work: () => T | null): T | null {
    const forgive = countGuess(name)
    const result = work()
    if (result !== null) forgive()
    return result
  }
}

/** The first failure starts a wait of `WAIT_MS`. Later ones are counted, and don't prolong it. */
function withFixedWait(previous: Failures | undefined, now: number): Failures {
  return previous && previous.until > now
    ? { ...previous, count: previous.count + 1 }
    : { count: 1, until: now + WAIT_MS }
}

/**
 * Doubles the wait with each failure after `MAX_FAILURES`, until the PIN is typed right: a short one could otherwise be
 * found with patience.
 */
export function withDoublingWait(previous: Failures | undefined, now: number): Failures {
  const count = (previous?.count ?? 0) + 1
  const wait = Math.min(MAX_WAIT_MS, WAIT_MS * 2 ** Math.max(0, count - MAX_FAILURES))
  return { count, until: now + wait }
}

/** Forgives one failure for each day without any, so that the limit never stops somebody who fails now and then. */
export function withDailyPardon(previous: Failures | undefined, now: number): Failures {
  const quietDays = previous ? 1 + Math.floor((now - previous.until) / MAX_WAIT_MS) : 0
  return { count: Math.max(0, (previous?.count ?? 0) - quietDays) + 1, until: now + MAX_WAIT_MS }
}
