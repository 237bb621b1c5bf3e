import { createTestShop } from '../../server/testing.ts'
import type { PlainObject } from '../../shared/core/validate.ts'
import { dice } from '../../shared/testing/random-day.ts'
import { command } from '../../shared/testing/shop.ts'
import { createPlainFetch } from '../plain-shop.ts'
import { createClock } from './clock.ts'
import { createGuests } from './guests.ts'
import { createNetwork } from './network.ts'
import type { Shop } from './shop.ts'
import type { TillPage } from './till.ts'

/** The shared parts of an evening: server, clock, guests and log. */

export interface Fault {
  kind: string
  detail: string
}

/** Tells who used a till from a moment on. */
interface Presence {
  deviceId: string
  from: number
  by: string
}

const RANDOM_STEPS = 1_000_000

export function openHouse(seed: number, shop: Shop) {
  const log: string[] = []
  const faults: Fault[] = []
  const server = createTestShop(shop.state)
  const note = (text: string) => void log.push(`${new Date(server.clock.now).toISOString().slice(11, 19)} ${text}`)
  function reportFault(kind: string, detail: unknown): void {
    faults.push({ kind, detail: String(detail) })
    note(`!! ${kind}: ${detail}`)
  }
  const reportError = (error: unknown) => reportFault(`uncaught: ${(error as Error)?.message}`, (error as Error)?.stack)
  const clock = createClock(server.clock, reportError)
  clock.install()
  const luck = dice(seed)
  Math.random = () => luck.below(RANDOM_STEPS) / RANDOM_STEPS
  const { network, createConnection } = createNetwork(clock, luck)
  const coverage = new Set<string>()

  const owner = server.browser()
  const session = clock.holdWhile(owner('POST /api/session', { token: server.key }))
  async function request(route: string, body?: object): Promise<PlainObject> {
    await session
    return (await clock.holdWhile(owner(route, body)))[1]
  }

  let [parties, slips] = [0, 100_000]
  return {
    shop,
    clock,
    network,
    createConnection: () => createConnection(shop.isPlain ? createPlainFetch(server.newFetch()) : server.newFetch()),
    /** The server's current state. */
    state: () => server.shop().state,
    request,
    ownerKey: server.key,
    /** Sends a command from the office. */
    async sendAsOwner(type: string, data: PlainObject): Promise<void> {
      const at = new Date(clock.now()).toISOString()
      await request('POST /api/commands', { commands: [command(type, data, { deviceId: 'office', at })] })
    },
    guests: createGuests(note, coverage),
    nextTable: () => `T${++parties}`,
    /** Number of the next card slip: no two have the same. */
    nextSlip: () => (slips += 1_237),
    /** Names of tables or customers, by the id of a ticket, a sale or a customer. */
    tables: new Map(shop.state.customers.map(({ id, name }) => [id, name])),
    /** The person who serves a table, by its name. */
    servedBy: new Map<string, string>(),
    /** Functions that return the current page of a till. */
    tills: [] as Array<() => TillPage>,
    presences: [] as Presence[],
    note,
    reportFault,
    log,
    faults,
    /** Events of this evening, so that a test can tell whether it covered them. */
    coverage,
  }
}
export type House = ReturnType<typeof openHouse>
