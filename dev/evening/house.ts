import { createTestShop } from '../../server/testing.ts'
import type { PlainObject } from '../../shared/core/validate.ts'
import { dice } from '../../shared/testing/random-day.ts'
import { command } from '../../shared/testing/shop.ts'
import { plainly } from '../plain-shop.ts'
import { createClock } from './clock.ts'
import { createGuests } from './guests.ts'
import { createNetwork } from './network.ts'
import type { Shop } from './shop.ts'
import type { TillPage } from './till.ts'

/** The house of an evening: its server, its clock, its guests, and the log of what everybody did. */

export interface Fault {
  kind: string
  detail: string
}

/** Somebody at a till, from a moment on. */
interface Doing {
  deviceId: string
  from: number
  by: string
}

const FINE = 1_000_000

export function openHouse(seed: number, shop: Shop) {
  const log: string[] = []
  const faults: Fault[] = []
  const server = createTestShop(shop.state)
  const note = (text: string) => void log.push(`${new Date(server.clock.now).toISOString().slice(11, 19)} ${text}`)
  function fault(kind: string, detail: unknown): void {
    faults.push({ kind, detail: String(detail) })
    note(`!! ${kind}: ${detail}`)
  }
  const failed = (error: unknown) => fault(`uncaught: ${(error as Error)?.message}`, (error as Error)?.stack)
  const clock = createClock(server.clock, failed)
  clock.install()
  const luck = dice(seed)
  Math.random = () => luck.below(FINE) / FINE
  const { weather, newLine } = createNetwork(clock, luck)
  const met = new Set<string>()

  const owner = server.browser()
  const session = clock.during(owner('POST /api/session', { token: server.key }))
  async function ask(call: string, body?: object): Promise<PlainObject> {
    await session
    return (await clock.during(owner(call, body)))[1]
  }

  let [parties, slips] = [0, 100_000]
  return {
    shop,
    clock,
    weather,
    newLine: () => newLine(shop.isPlain ? plainly(server.newFetch()) : server.newFetch()),
    /** What the server has in its books. */
    state: () => server.shop().state,
    ask,
    ownerKey: server.key,
    /** The owner does something in the office. */
    async decides(type: string, data: PlainObject): Promise<void> {
      const at = new Date(clock.now()).toISOString()
      await ask('POST /api/commands', { commands: [command(type, data, { deviceId: 'office', at })] })
    },
    guests: createGuests(note, met),
    nextTable: () => `T${++parties}`,
    /** No two slips have the same number. */
    nextSlip: () => (slips += 1_237),
    /** Whose bill it was, by the id of a ticket, a sale or a customer. */
    tables: new Map(shop.state.customers.map(({ id, name }) => [id, name])),
    /** At which till guests sit, by their table. */
    places: new Map<string, string>(),
    /** The tills as they stand now. */
    tills: [] as Array<() => TillPage>,
    doings: [] as Doing[],
    note,
    fault,
    log,
    faults,
    /** What came about, so that a test can tell whether it saw anything. */
    met,
  }
}
export type House = ReturnType<typeof openHouse>
