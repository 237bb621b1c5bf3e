import { isPlainObject } from '../../../shared/core/validate.ts'
import type { Bridge } from '../../device/hardware/bridge.ts'
import { parseIfJson } from '../../device/parse-if-json.ts'
import { randomId } from '../../device/random-id.ts'

/** Prints to network printers through the app, which reports the result later by an event. */

const TIMEOUT_MS = 20_000
const UNKNOWN_ERROR = 'print failed'
/** The paper may have been printed all the same. */
export const TIMEOUT_ERROR = 'timeout'
export const TIMEOUT_ENDING = /(?<=^|· )timeout$/

export function createNetworkPrinter(bridge: Pick<Bridge, 'offers' | 'bridgeCall'>, app: EventTarget) {
  /** Returns an empty string if the paper was printed. */
  const readError = (answer: unknown): string => {
    const { ok, error } = isPlainObject(answer) ? answer : {}
    return ok === true ? '' : String(error || UNKNOWN_ERROR)
  }

  /**
   * Resolves with the error, or with an empty string. Calls `onLateSuccess` if the paper was printed after the timeout.
   */
  function print(job: object, onLateSuccess: () => void): Promise<string> {
    const id = randomId('kp')
    return new Promise((resolve) => {
      let isWaiting = true
      function resolveWith(problem: string): void {
        isWaiting = false
        clearTimeout(timer)
        resolve(problem)
      }
      function handleResult(event: Event): void {
        const detail = parseIfJson((event as CustomEvent).detail)
        if (!isPlainObject(detail) || detail.id !== id) return
        const problem = readError(parseIfJson(detail.result))
        if (!isWaiting && !problem) onLateSuccess()
        finish(problem)
      }
      function finish(problem: string): void {
        app.removeEventListener('tobrena-print', handleResult)
        resolveWith(problem)
      }
      const timer = setTimeout(resolveWith, TIMEOUT_MS, TIMEOUT_ERROR)
      app.addEventListener('tobrena-print', handleResult)
      try {
        const answer = bridge.bridgeCall('printAsync', id, JSON.stringify(job))
        if (isPlainObject(answer) && answer.ok === false) finish(readError(answer))
      } catch (error) {
        finish((error as Error).message || UNKNOWN_ERROR)
      }
    })
  }

  return { available: () => bridge.offers('printAsync'), print }
}

export type NetworkPrinter = ReturnType<typeof createNetworkPrinter>
