import { isPlainObject } from '../../../shared/core/validate.ts'
import { type Bridge, parsed } from '../../device/bridge.ts'
import { randomId } from '../../device/random-id.ts'

/** A printer that every till of the shop reaches. The app prints in its own time, and tells by an event how it went. */

const PATIENCE = 20_000
const NO_REASON = 'print failed'

export function createNetworkPrinter(bridge: Pick<Bridge, 'offers' | 'bridgeCall'>, app: EventTarget) {
  /** What went wrong; empty when the paper is out. */
  const problemOf = (answer: unknown): string => {
    const { ok, error } = isPlainObject(answer) ? answer : {}
    return ok === true ? '' : String(error || NO_REASON)
  }

  function print(job: object): Promise<string> {
    const id = randomId('kp')
    return new Promise((resolve) => {
      function end(problem: string): void {
        clearTimeout(timer)
        app.removeEventListener('tobrena-print', heard)
        resolve(problem)
      }
      function heard(event: Event): void {
        const detail = parsed((event as CustomEvent).detail)
        if (isPlainObject(detail) && detail.id === id) end(problemOf(parsed(detail.result)))
      }
      const timer = setTimeout(end, PATIENCE, 'timeout')
      app.addEventListener('tobrena-print', heard)
      try {
        const answer = bridge.bridgeCall('printAsync', id, JSON.stringify(job))
        if (isPlainObject(answer) && answer.ok === false) end(problemOf(answer))
      } catch (error) {
        end((error as Error).message || NO_REASON)
      }
    })
  }

  return { available: () => bridge.offers('printAsync'), print }
}

export type NetworkPrinter = ReturnType<typeof createNetworkPrinter>
