import { createHash } from 'node:crypto'
import { type RefusalCode, refuse } from './call.ts'

/** Slows guessing down: after some failures for one name, it waits. */

const TOO_MANY: { code: RefusalCode; message: string } = {
  code: 'RATE_LIMITED',
  message: 'Too many attempts. Wait a moment and try again.',
}

const MOST_FAILURES = 10
const WAIT_MS = 10 * 60_000
const LONGEST_WAIT_MS = 86_400_000
/** Strangers make up names without end, so the oldest are forgotten. To push out one that waits takes longer than its wait. */
const MOST_NAMES = 10_000

interface Failures {
  count: number
  until: number
}

/** Counts a guess before anybody knows whether it is right, as several may come at once, and gives what forgives it. */
export function createCount(now: () => number, { code, message } = TOO_MANY, next = forgetting) {
  const failures = new Map<string, Failures>()

  return function count(name: string): () => void {
    // Of a name that is megabytes long, too, a few letters are kept.
    const key = createHash('sha256').update(name).digest('base64url')
    const found = failures.get(key)
    // No wait is that long: the clock was ahead, and has been put right.
    const known = found && found.until <= now() + LONGEST_WAIT_MS ? found : undefined
    if (known && known.count >= MOST_FAILURES && known.until > now()) refuse(429, code, message)
    failures.delete(key)
    failures.set(key, next(known, now()))
    if (failures.size > MOST_NAMES) failures.delete(failures.keys().next().value ?? '')
    return () => void failures.delete(key)
  }
}

/** The same around work that tells at once: it gives null for a wrong guess. */
export function createGuard(...options: Parameters<typeof createCount>) {
  const count = createCount(...options)

  return function guarded<T>(name: string, work: () => T | null): T | null {
    const forgive = count(name)
    const result = work()
    if (result !== null) forgive()
    return result
  }
}

/** Failures count for a while. */
function forgetting(known: Failures | undefined, now: number): Failures {
  return known && known.until > now ? { ...known, count: known.count + 1 } : { count: 1, until: now + WAIT_MS }
}

/** For a short PIN, which patience would find: the wait doubles with each failure until it is typed right. */
export function doubling(known: Failures | undefined, now: number): Failures {
  const count = (known?.count ?? 0) + 1
  const wait = Math.min(LONGEST_WAIT_MS, WAIT_MS * 2 ** Math.max(0, count - MOST_FAILURES))
  return { count, until: now + wait }
}
