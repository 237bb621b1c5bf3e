import { refuse } from '../../call.ts'

/** Work that keeps a processor busy is done one after the other, and each caller in turn: who asks often waits for itself. */

const MOST_OF_ONE = 5
const MOST_CALLERS = 200

export function createFairTurns() {
  const waiting = new Map<string, Array<() => void>>()
  let isBusy = false

  function goOn(): void {
    const [found] = waiting
    isBusy = found !== undefined
    if (!found) return
    const [caller, [start, ...others]] = found
    waiting.delete(caller)
    if (others.length) waiting.set(caller, others)
    start?.()
  }

  return async function takeTurn<T>(caller: string, work: () => Promise<T>): Promise<T> {
    if (isBusy) {
      const own = waiting.get(caller) ?? []
      if (own.length >= MOST_OF_ONE || (!own.length && waiting.size >= MOST_CALLERS)) {
        refuse(429, 'RATE_LIMITED', 'Too many attempts. Wait a moment and try again.')
      }
      await new Promise<void>((resolve) => waiting.set(caller, [...own, resolve]))
    }
    isBusy = true
    try {
      return await work()
    } finally {
      goOn()
    }
  }
}
