import type { Dice } from '../../shared/testing/random-day.ts'
import { type Clock, pageContext } from './clock.ts'

/** Simulates the network between tills and their shop: requests and answers get lost, come late, or come twice. */

const USUAL_DELAY_MS = 120
const MAX_DELAY_MS = 45_000

type Fetch = typeof globalThis.fetch

export function createNetwork(clock: Clock, luck: Dice) {
  const network = { isReliable: true }
  const isUnlucky = (odds: number) => luck.chance(odds) && !network.isReliable
  const delay = () => clock.pause(isUnlucky(0.04) ? luck.below(MAX_DELAY_MS) : luck.below(USUAL_DELAY_MS))

  /** Delivers a request even if its page is gone by then. Returns null if request or answer is lost. */
  async function deliver(fetch: Fetch, request: Parameters<Fetch>): Promise<Response | null> {
    await delay()
    if (isUnlucky(0.03)) return null
    const answer = await clock.holdWhile(fetch(...request))
    if (isUnlucky(0.04)) void delay().then(() => clock.holdWhile(fetch(...request)))
    return isUnlucky(0.05) ? null : answer
  }

  function createConnection(fetch: Fetch) {
    let isOn = true
    const unreliableFetch: Fetch = async (...request) => {
      const { signal } = request[1] ?? {}
      const aborted = new Promise<null>((resolve) => signal?.addEventListener('abort', () => resolve(null)))
      const answer = isOn && (await Promise.race([pageContext.exit(() => deliver(fetch, request)), aborted]))
      // If the page has died meanwhile, this never resolves.
      await delay()
      if (!answer || !isOn) throw new TypeError('Failed to fetch')
      return answer
    }
    const setOn = (isNowOn: boolean) => {
      isOn = isNowOn
    }
    return { fetch: unreliableFetch, isOn: () => isOn, setOn }
  }
  return { network, createConnection }
}
export type Connection = ReturnType<ReturnType<typeof createNetwork>['createConnection']>
