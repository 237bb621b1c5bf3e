import { opened } from '../../server/testing.ts'
import type { PlainObject } from '../../shared/core/validate.ts'
import { dice } from '../../shared/testing/random-day.ts'
import { item } from '../../shared/testing/shop.ts'
import { plainly } from '../plain-shop.ts'
import { createBooks, type Fault } from './books.ts'
import { createClock } from './clock.ts'
import { createGuests } from './guests.ts'
import { createNetwork } from './network.ts'
import type { TillPage } from './till.ts'

/** The café of an evening: its shop server, its guests, and what its books say of them. */

const FLOAT = 100_000
const FINE = 1_000_000
const PRICES = { coffee: 25_000, tea: 12_000, satay: 41_000, cake: 31_000 }
const person = (id: string, role: string) => ({ id, name: id, role, active: true })

export const PEOPLE = ['ana', 'budi', 'citra', 'mila']
/** Runs the shop. */
export const MANAGER = 'mila'

export async function openHouse(seed: number, isPlain: boolean) {
  const log: string[] = []
  const faults: Fault[] = []
  const server = opened({
    settings: { onboarding: 'skipped', requireShift: true } as never,
    stores: [{ id: 'main', name: 'Main', tipsEnabled: true }],
    staff: [person('owner', 'owner'), ...PEOPLE.map((id) => person(id, id === MANAGER ? 'manager' : 'cashier'))],
    items: Object.entries(PRICES).map(([id, price]) => item(id, price)),
    paymentMethods: [
      { id: 'cash', name: 'Cash', type: 'cash', active: true },
      { id: 'qris', name: 'QRIS', type: 'qris', active: true },
      { id: 'card', name: 'EDC', type: 'card', active: true },
      { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true },
    ],
  })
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
  const guests = createGuests(note, met)

  const owner = server.browser()
  await owner('POST /api/session', { token: server.key })
  const ask = async (call: string, body?: object): Promise<PlainObject> => (await clock.during(owner(call, body)))[1]

  const isJoined = ({ type, data }: PlainObject) =>
    type === 'ticket.pay' &&
    server.shop().state.tickets.some(({ joined }) => joined?.includes(String((data as PlainObject).ticketId)))

  /** The tills as they stand now. */
  const tills: Array<() => TillPage> = []
  let parties = 0
  return {
    tills,
    ...createBooks({ isPlain, server, guests, tills, ask }),
    clock,
    weather,
    newLine: () => newLine(isPlain ? plainly(server.newFetch(), isJoined) : server.newFetch()),
    guests,
    /** Refusals that somebody has dealt with. */
    readBefore: new Set<string>(),
    note,
    fault,
    ask,
    dishes: Object.keys(PRICES),
    float: FLOAT,
    setupCode: async () => String((await ask('POST /api/devices/enroll-code', { storeId: 'main' })).code),
    nextTable: () => `T${++parties}`,
    state: () => server.shop().state,
    log,
    faults,
    met,
  }
}
export type House = Awaited<ReturnType<typeof openHouse>>
