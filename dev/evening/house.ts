import { opened } from '../../server/testing.ts'
import type { PlainObject } from '../../shared/core/validate.ts'
import { dice } from '../../shared/testing/random-day.ts'
import { command } from '../../shared/testing/shop.ts'
import { plainly } from '../plain-shop.ts'
import { createBooks, type Fault } from './books.ts'
import { createClock } from './clock.ts'
import type { Doing, Lost } from './doings.ts'
import { createGuests } from './guests.ts'
import { createNetwork } from './network.ts'
import type { Had, Shop } from './shop.ts'
import type { TillPage } from './till.ts'

/** The shop of an evening: its server, its guests, and what its books say of them. */

const FLOAT = 100_000
const FINE = 1_000_000
const MORE = 6
const HEARD_MS = 35_000

export async function openHouse(seed: number, shop: Shop, isPlain: boolean) {
  const log: string[] = []
  const faults: Fault[] = []
  const server = opened(shop.state)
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
  function surprised(party: string, amount: number): void {
    // A server that somebody else wrote takes no tip with a share.
    if (!shop.isCalm || (isPlain && amount <= guests.tipOnSlip(party))) return
    fault('asked for too much', `${party} gets ${amount} back, and knows no reason`)
  }
  const guests = createGuests({ note, surprised, met, before: shop.kept })

  const owner = server.browser()
  await owner('POST /api/session', { token: server.key })
  const ask = async (call: string, body?: object): Promise<PlainObject> => (await clock.during(owner(call, body)))[1]

  const isJoined = ({ type, data }: PlainObject) =>
    type === 'ticket.pay' &&
    server.shop().state.tickets.some(({ joined }) => joined?.includes(String((data as PlainObject).ticketId)))

  /** The tills as they stand now. */
  const tills: Array<() => TillPage> = []
  const doings: Doing[] = []
  const lost: Lost[] = []
  /** What came to the kitchen since it opened. */
  const brought: Had[] = []
  /** Somebody fetches more of it, and every till hears of that. */
  async function brings(itemId: string): Promise<void> {
    brought.push({ itemId, quantity: MORE })
    const data = { itemId, quantity: MORE, reason: 'Fetched' }
    const at = new Date(clock.now()).toISOString()
    await ask('POST /api/commands', { commands: [command('stock.adjust', data, { deviceId: 'office', at })] })
    await clock.pause(HEARD_MS)
  }

  const atCounter = new Set<string>()
  /** On calm evenings whoever settles what they owe stands at one till alone. */
  async function alone(whose: string, work: () => Promise<unknown>): Promise<void> {
    if (shop.isCalm && atCounter.has(whose)) return
    atCounter.add(whose)
    await work()
    atCounter.delete(whose)
  }

  let parties = 0
  return {
    tills,
    doings,
    /** The lines that stations have got, by their ids. */
    sent: new Set<string>(),
    /** How each table wants its dishes, where somebody has asked. */
    served: new Map<string, string>(),
    lost,
    brought,
    brings,
    /** Parties that are being given money back. */
    atCounter,
    alone,
    /** What somebody counted in a drawer, by its shift. */
    counted: new Map<string, { cash: number; missing: number; isRefused: boolean }>(),
    ...createBooks({ isPlain, shop, server, guests, tills, ask }),
    clock,
    weather,
    newLine: () => newLine(isPlain ? plainly(server.newFetch(), isJoined) : server.newFetch()),
    guests,
    /** Refusals that somebody has dealt with. */
    readBefore: new Set<string>(),
    note,
    fault,
    ask,
    shop,
    isPlain,
    float: FLOAT,
    async setupCode(name: string) {
      const profile = shop.devices.get(name)
      return String((await ask('POST /api/devices/enroll-code', { storeId: 'main', ...(profile && { profile }) })).code)
    },
    nextTable: () => `T${++parties}`,
    state: () => server.shop().state,
    log,
    faults,
    met,
  }
}
export type House = Awaited<ReturnType<typeof openHouse>>
