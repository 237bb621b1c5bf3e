import type { Dice } from '../../shared/testing/random-day.ts'
import { type Clock, pages } from './clock.ts'

/** Between a till and its shop: requests and answers get lost, come late, or come twice. */

const SOON_MS = 120
const LATE_MS = 45_000

type Fetch = typeof globalThis.fetch

export function createNetwork(clock: Clock, luck: Dice) {
  const weather = { isFair: true }
  const befalls = (odds: number) => luck.chance(odds) && !weather.isFair
  const hop = () => clock.pause(befalls(0.04) ? luck.below(LATE_MS) : luck.below(SOON_MS))

  /** What is on its way arrives, also where its page is gone. */
  async function arrives(fetch: Fetch, request: Parameters<Fetch>): Promise<Response | null> {
    await hop()
    if (befalls(0.03)) return null
    const answer = await clock.during(fetch(...request))
    if (befalls(0.04)) void hop().then(() => clock.during(fetch(...request)))
    return befalls(0.05) ? null : answer
  }

  function newLine(fetch: Fetch) {
    let isOn = true
    const through: Fetch = async (...request) => {
      const { signal } = request[1] ?? {}
      const aborted = new Promise<null>((done) => signal?.addEventListener('abort', () => done(null)))
      const answer = isOn && (await Promise.race([pages.exit(() => arrives(fetch, request)), aborted]))
      // Nobody is told where a page died meanwhile.
      await hop()
      if (!answer || !isOn) throw new TypeError('Failed to fetch')
      return answer
    }
    const turn = (on: boolean) => {
      isOn = on
    }
    return { fetch: through, isOn: () => isOn, turn }
  }
  return { weather, newLine }
}
export type Line = ReturnType<ReturnType<typeof createNetwork>['newLine']>
