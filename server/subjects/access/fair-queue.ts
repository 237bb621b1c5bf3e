/*
 * Work starts at once if nothing runs; otherwise takeTurn parks the call under its caller's key
 * until startNext, called as the running work ends, resolves it.
 */
import { refuse } from '../../call.ts'

/** Runs CPU-heavy work one at a time, and serves callers in turn, so that frequent callers wait only for themselves. */

const MAX_PER_CALLER = 5
const MAX_CALLERS = 200

export function createFairQueue() {
  const waiting = new Map<string, Array<() => void>>()
  let isBusy = false

  function startNext(): void {
    const [next] = waiting
    // Stays true while the turn is handed over, so that a newcomer can't slip in.
    isBusy = next !== undefined
    if (!next) return
    const [caller, [start, ...others]] = next
    // Setting the caller again puts them last: a with jobs 1 and 2 and b with job 3 run as 1, 3,
    // 2.
    waiting.delete(caller)
    if (others.length) waiting.set(caller, others)
    start?.()
  }

  return async function takeTurn<T>(caller: string, work: () => Promise<T>): Promise<T> {
    if (isBusy) {
      const ownQueue = waiting.get(caller) ?? []
      if (ownQueue.length >= MAX_PER_CALLER || (!ownQueue.length && waiting.size >= MAX_CALLERS)) {
        refuse(429, 'RATE_LIMITED', 'Too many attempts. Wait a moment and try again.')
      }
      await new Promise<void>((resolve) => waiting.set(caller, [...ownQueue, resolve]))
    }
    isBusy = true
    try {
      return await work()
    } finally {
      // Needed after a failure too, or those waiting would never start.
      startNext()
    }
  }
}
