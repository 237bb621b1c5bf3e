import { isPlainObject } from '../../../shared/core/validate.ts'
import type { Bridge } from '../../device/hardware/bridge.ts'
import { parseIfJson } from '../../device/parse-if-json.ts'
import { randomId } from '../../device/random-id.ts'

/** A printer that every till of the shop reaches. The app prints in its own time, and tells by an event how it went. */

const PATIENCE = 20_000
const NO_REASON = 'print failed'
/** Nobody knows whether the paper came out. */
export const SILENCE = 'timeout'

export function createNetworkPrinter(bridge: Pick<Bridge, 'offers' | 'bridgeCall'>, app: EventTarget) {
  /** What went wrong; empty when the paper is out. */
  const problemOf = (answer: unknown): string => {
    const { ok, error } = isPlainObject(answer) ? answer : {}
    return ok === true ? '' : String(error || NO_REASON)
  }

  /** Resolves with what went wrong. `late` hears of a paper that came out after all, when nobody waited any more. */
  function print(job: object, late: () => void): Promise<string> {
    const id = randomId('kp')
    return new Promise((resolve) => {
      let waiting = true
      function end(problem: string): void {
        waiting = false
        clearTimeout(timer)
        resolve(problem)
      }
      function heard(event: Event): void {
        const detail = parseIfJson((event as CustomEvent).detail)
        if (!isPlainObject(detail) || detail.id !== id) return
        const problem = problemOf(parseIfJson(detail.result))
        if (!waiting && !problem) late()
        answered(problem)
      }
      function answered(problem: string): void {
        app.removeEventListener('tobrena-print', heard)
        end(problem)
      }
      const timer = setTimeout(end, PATIENCE, SILENCE)
      app.addEventListener('tobrena-print', heard)
      try {
        const answer = bridge.bridgeCall('printAsync', id, JSON.stringify(job))
        if (isPlainObject(answer) && answer.ok === false) answered(problemOf(answer))
      } catch (error) {
        answered((error as Error).message || NO_REASON)
      }
    })
  }

  return { available: () => bridge.offers('printAsync'), print }
}

export type NetworkPrinter = ReturnType<typeof createNetworkPrinter>
