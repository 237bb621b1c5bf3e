/*
 * Runs a random but seeded day of tills against a shop server and then checks that nothing was
 * lost or counted twice. `simulate` draws one event per step: a cashier's action, a sync, a
 * released request, a closed window, a crash. The world object carries the shared clock, dice and
 * fault switches that the network, disks and journal consult. `sent` records what the cashiers
 * did, and the test compares it with the server's audit and the refused commands once the faults
 * have stopped and the tills have synced.
 */
import { pbkdf2Sync } from 'node:crypto'
import { expect, test } from 'vitest'
import { type Journal, memoryJournal } from '../../../server/journal.ts'
import { createShopServer } from '../../../server/server.ts'
import { serverFetch } from '../../../server/test-fetch.ts'
import type { PlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { buildCatalogSnapshot } from '../../../shared/state/snapshot.ts'
import { busyShop, dice, nextCommand } from '../../../shared/testing/random-day.ts'
import { command } from '../../../shared/testing/shop.ts'
import { receiptPrefix } from '../../../shared/wire/receipt-prefix.ts'
import type { Envelope } from '../envelope.ts'
import { createBridge } from '../hardware/bridge.ts'
import { createMemoryDatabases } from '../store/memory-storage.ts'
import { createStorage, type EnvelopeStorage, type Transform } from '../store/storage.ts'
import { writeWorkspace } from '../store/stored-workspace.ts'
import { createTransport } from '../transport.ts'
import { UNSEEN } from './fake-window.ts'
import { createSync, type SyncEngine } from './sync.ts'

/** Simulates a day of several tills with a network and a server that often fail, from a seed. */

const PIN = '4711'
const SALT = Buffer.from('sixteen bytes ok').toString('base64')
/**
 * `enrol` asks for the owner's grant with the plain PIN, so this has to be derived from the same
 * PIN and the decoded bytes of the same salt.
 */
const HASH = pbkdf2Sync(PIN, Buffer.from(SALT, 'base64'), 100_000, 32, 'sha256').toString('hex')
/** The first two ids lead to the same receipt prefix, so the server has to assign another one. */
const TILLS = { 'till-149': 'main', 'till-365': 'main', 'till-3': 'annex' }

function firstState(): State {
  const state = busyShop('standard')
  return { ...state, staff: state.staff.map((member) => ({ ...member, pinHash: HASH, pinSalt: SALT })) }
}

/** The random numbers, clock and faults of a day. */
function createWorld(seed: number) {
  const world = {
    draw: dice(seed),
    clock: Date.parse('2026-03-02T04:00:00.000Z'),
    /** How far the tills' clocks are from the server's. */
    jump: 0,
    /** The network and the disks may fail. False in the evening. */
    broken: true,
    /** The number of rows that the server writes before it crashes. */
    rowsLeft: Number.POSITIVE_INFINITY,
    // Each reading moves the time on by 100 ms, so no two readings are equal and a day doesn't
    // depend on how fast it runs.
    now(): number {
      world.clock += 100
      return world.clock
    },
    // Only the tills read the time with the jump. The server gets `now`, so the two can be hours
    // apart.
    iso: (): string => new Date(world.now() + world.jump).toISOString(),
  }
  return world
}
type World = ReturnType<typeof createWorld>

/** A server that can crash between any two rows of its journal. */
function createServer(world: World) {
  // Lives outside `start`, so a restarted server is built from the rows that the earlier one
  // managed to write.
  const rows = memoryJournal()
  const journal: Journal = {
    ...rows,
    append(row) {
      // With 2 rows left, two appends pass and the third throws, leaving -1. A negative count
      // marks the server as crashed until `restart`, and the network checks for it. Infinity stays
      // infinite when decremented.
      if (world.rowsLeft-- <= 0) throw new Error('The server was killed')
      rows.append(row)
    },
  }
  const start = () =>
    createShopServer({ journal, firstState, now: world.now, mail: () => undefined, report: () => undefined })
  let server = start()
  const restart = () => {
    world.rowsLeft = Number.POSITIVE_INFINITY
    server = start()
  }
  // `current` is a function because `restart` replaces the server, and a fetch made before that
  // has to reach the new one.
  return { current: () => server, restart }
}

/** A network that may delay, lose or repeat requests, or lose their answers. */
function createNetwork(world: World) {
  // Holds the continuations of requests and answers under way. The simulation releases them in
  // random order, so a later request can overtake an earlier one.
  const waiting: Array<() => void> = []
  const turn = () => (world.broken ? new Promise<void>((resolve) => waiting.push(resolve)) : undefined)
  const through = (fetch: typeof globalThis.fetch): typeof globalThis.fetch => {
    return async (...request) => {
      // Drawn once per request: 0 loses it before the server sees it, 1 loses only the answer, 2
      // sends it twice and returns the second answer, 3 repeats it at some later time, and 4 to 7
      // let it pass.
      const fate = world.broken ? world.draw.below(8) : 7
      await turn()
      if (fate === 0) throw new TypeError('Failed to fetch')
      const answer = await fetch(...request)
      // A crashed server may have written part of its rows, but its answer must not get out, so
      // the till can't know what was kept.
      if (fate === 1 || world.rowsLeft < 0) throw new TypeError('Failed to fetch')
      await turn()
      if (fate === 3) waiting.push(() => void fetch(...request))
      return fate === 2 ? fetch(...request) : answer
    }
  }
  return { waiting, through }
}

/**
 * What outlasts a page: a reopened window finds the same databases, grant and basket line, and two
 * windows of one till share them.
 */
interface Till {
  id: string
  databases: IDBFactory
  fetch: typeof globalThis.fetch
  grant: string
  /** The line in the last saved basket, with which each window opens. */
  line: string
  /** The listeners of its windows. */
  windows: Set<(event: MessageEvent) => void>
}

/**
 * One open window. `line` starts as a copy of the till's, so two windows can hold the same basket
 * and both try to sell it.
 */
interface Page {
  till: Till
  alive: boolean
  line: string
  envelope: Envelope | null
  engine: SyncEngine
}

/**
 * An immediate runs after the pending promise callbacks, so work that is ready gets on before the
 * next event is drawn.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve))
/**
 * Whatever awaits this stops there for good, without an error, as code does when its page is
 * closed.
 */
const never = new Promise<never>(() => undefined)

/**
 * The order matters: the owner's session enrols the device, the token from that opens the device's
 * own session, and the grant and first state are asked for in it.
 */
async function enrol(id: string, storeId: string, ownerKey: string, fetch: typeof globalThis.fetch): Promise<Till> {
  const { request } = createTransport({ fetch })
  const ask = (method: string, path: string, body?: object) =>
    request(method, path, body, 'http://shop') as Promise<PlainObject>
  await ask('POST', '/api/session', { token: ownerKey })
  const { token } = await ask('POST', '/api/devices/enroll', { deviceId: id, name: id, storeId })
  await ask('POST', '/api/session', { token })
  const { grant } = await ask('POST', '/api/staff/grant', { staffId: 'owner', pin: PIN, deviceId: id })
  const { state, principal, catalogVersion, etag } = await ask('GET', '/api/bootstrap')
  const workspace = {
    version: 1,
    state,
    outbox: [],
    deviceId: id,
    principal,
    catalogVersion,
    pullTag: etag,
  } as Envelope
  const databases = createMemoryDatabases((entries) => writeWorkspace(entries, workspace, null))
  return { id, databases, fetch, grant: String(grant), line: `${id} first`, windows: new Set() }
}

/** The till's disk for one page. It may be full, and never answers once the page was closed, even during a write. */
function diskOf(page: Page, storage: EnvelopeStorage, world: World): EnvelopeStorage {
  const whileOpen = <T>(work: Promise<T>) => (page.alive ? work : never)
  return {
    load: () => whileOpen(storage.load()),
    save: (next) => (page.alive ? storage.save(next) : never),
    update: async (writeId, transform, options) => {
      if (!page.alive) return never
      const full = world.broken && world.draw.below(12) === 0
      // The page dies during the write. In half of these cases the write is still carried out, so
      // a reopened page has to cope with finding it or not.
      if (world.broken && world.draw.below(60) === 0) {
        page.alive = false
        if (world.draw.chance(0.5)) await storage.update(writeId, transform, options).catch(() => undefined)
        return never
      }
      // Throws only after the real transform has run, so the failure comes in the middle of the
      // storage's update and not before it.
      const change: Transform = (stored) => {
        const next = transform(stored)
        if (full) throw new Error('The disk is full')
        return next
      }
      return storage.update(writeId, change, options)
    },
    salvage: storage.salvage,
    repair: storage.repair,
    stamp: () => whileOpen(storage.stamp()),
  }
}

async function openPage(till: Till, world: World, fetch: typeof globalThis.fetch): Promise<Page> {
  const { request } = createTransport({ fetch })
  const storage = createStorage({ bridge: createBridge({}), databases: till.databases })
  // The cast is needed because the engine is added just below: its callbacks refer to this same
  // object, and read the envelope from it.
  const page = { till, alive: true, line: till.line, envelope: await storage.load() } as Page
  page.engine = createSync({
    ...UNSEEN,
    storage: diskOf(page, storage, world),
    request: (method, path, body, options) => request(method, path, body, 'http://shop', options),
    getEnvelope: () => page.envelope,
    setEnvelope: (next) => {
      page.envelope = next
    },
    now: world.iso,
    channel: {
      postMessage: (data) => {
        // Calls the listeners of all windows of the till at once, the sender's included.
        for (const listener of till.windows) listener({ data } as MessageEvent)
      },
      addEventListener: (_type: string, listener: unknown) => till.windows.add(listener as () => void),
    } as Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>,
    // Listeners of closed pages stay in `till.windows`, so a dead page has to be left out here.
    onExternalWrite: () => void (page.alive && !page.engine.status().running && page.engine.refresh()),
  })
  return page
}

/** By command, the basket line that it sold, and whether the cashier saw it succeed. */
type Sent = Map<string, { line: string; told: boolean }>

const approval = { staffId: 'owner', actions: ['comp', 'discount', 'refund', 'void'], self: true, offline: false }

/**
 * Changes only the price, to between 10,000 and 29,999, and keeps the cake's other fields.
 */
function newPrice(state: State, { draw, iso }: World): ClientCommand {
  const cake = state.items.find((item) => item.id === 'cake')
  return command('entity.upsert', { ...cake, price: 10_000 + draw.below(20_000) }, { entity: 'items', at: iso() })
}

/**
 * Performs an action of the cashier. Adds its command to `sent` if the till accepted it, or may have before a crash.
 */
async function work(page: Page, world: World, sent: Sent): Promise<void> {
  const { engine, envelope, till, line } = page
  if (!envelope) return
  const { catalogVersion, state } = envelope
  const drawn = world.draw.chance(0.1) ? newPrice(state, world) : nextCommand(state, world.draw, world.iso())
  const sale = drawn.type === 'sale.complete'
  const storeId = TILLS[till.id as keyof typeof TILLS]
  // The clock has moved since the last command, because drawing one reads it, so ids stay unique
  // even when a deletion makes `sent.size` repeat. Every sale carries the number A-1, though the
  // test expects distinct numbers in the end.
  const made = {
    ...drawn,
    id: `${till.id}.${sent.size}.${world.clock}`,
    deviceId: till.id,
    approval,
    grant: till.grant,
    ...(sale && { catalogVersion, data: { ...drawn.data, storeId, number: 'A-1' } }),
  } as ClientCommand
  const snapshot = envelope.catalogSnapshots?.[catalogVersion ?? ''] ?? buildCatalogSnapshot(state)
  const basket = { basket: [{ id: line, itemId: 'tea', quantity: 1 }] }
  const options = sale ? { snapshot, basket, receiptPrefix: receiptPrefix(envelope) } : {}
  // Noted before the attempt, because `enqueue` never returns if the page dies in it. The entry
  // then stays with `told` false: the command may turn up or not, and both are right.
  sent.set(made.id, { line: sale ? line : made.id, told: false })
  try {
    await engine.enqueue(made, options)
    sent.set(made.id, { line: sale ? line : made.id, told: true })
    // The till gets the new line too, so a window opened later doesn't start with the basket just
    // sold.
    if (sale) till.line = page.line = `${till.id} ${made.id}`
  } catch (error) {
    // A refused command must not turn up anywhere later. After a full disk the line stays, so the
    // same basket can be sold again under a new id.
    sent.delete(made.id)
    // The basket was sold in another window, so this one starts a new one.
    if (/another window/.test(String(error))) page.line = `${till.id} ${made.id}`
  }
}

async function sendAgain({ engine, envelope }: Page, { draw }: World): Promise<void> {
  const { id = '' } = envelope?.rejected?.[draw.below(envelope.rejected.length)] ?? {}
  await engine.requeue(id).catch(() => undefined)
}

async function simulate(seed: number, steps: number) {
  const world = createWorld(seed)
  const { draw } = world
  const server = createServer(world)
  const { waiting, through } = createNetwork(world)
  const sent: Sent = new Map()
  const open = (till: Till) => openPage(till, world, through(till.fetch))

  const ownerKey = server.current().newOwnerKey()
  const tills: Till[] = []
  for (const [id, storeId] of Object.entries(TILLS)) {
    // Enrols past the faulty network: its requests would wait in a queue that nobody releases yet.
    tills.push(await enrol(id, storeId, ownerKey, serverFetch(server.current)))
  }
  const pages: Page[] = []
  // Two of the tills have two windows.
  for (const till of [...tills, ...tills.slice(0, 2)]) pages.push(await open(till))

  for (let step = 0; step < steps; step++) {
    // Of 100 draws, 35 are cashier's actions, 15 syncs, 2 resendings, 42 releases of a waiting
    // request, 1 a clock jump of up to two hours either way, 2 reopenings, 1 a coming crash and 2
    // restarts. The actions aren't awaited, since they may hang on requests that only later steps
    // release.
    const event = draw.below(100)
    const at = draw.below(pages.length)
    const page = pages[at]!
    // A page that died during a write is reopened in place of the drawn event.
    if (!page.alive) pages[at] = await open(page.till)
    else if (event < 35) void work(page, world, sent)
    else if (event < 50) void page.engine.sync(false)
    else if (event < 52) void sendAgain(page, world)
    else if (event < 94) waiting.splice(draw.below(waiting.length), 1)[0]?.()
    else if (event < 95) world.jump = (draw.below(5) - 2) * 3_600_000
    else if (event < 97) {
      // Set before the new page opens, so that the old one gets no more answers from its disk.
      page.alive = false
      pages[at] = await open(page.till)
    } else if (event < 98) {
      const left = draw.below(4)
      // After a crash it knows rows that it never wrote, so it answers nothing before a restart.
      if (world.rowsLeft >= 0) world.rowsLeft = left
    } else server.restart()
    await settle()
  }

  // In the evening everything works again.
  world.broken = false
  server.restart()
  // Requests keep the fate drawn for them earlier, so some still fail or add a repeat to the
  // queue. Hence the loop runs until it is empty.
  while (waiting.length) {
    waiting.shift()?.()
    await settle()
  }
  for (const [at, { alive, till }] of pages.entries()) if (!alive) pages[at] = await open(till)
  // Several rounds, because what one till sends reaches a till that synced before it only in the
  // next round.
  for (let round = 0; round < 4; round++) {
    for (const page of pages) {
      await page.engine.refresh()
      await page.engine.sync(false)
      await settle()
    }
  }
  return { server: server.current(), pages, sent }
}

/** Refusals that only a bug can cause. */
const FAULTS = ['RECEIPT_NUMBER_TAKEN', 'RECEIPT_PREFIX_TAKEN', 'COMMAND_CONFLICT', 'COMMAND_EXISTS', 'INTERNAL_ERROR']

test.each([11, 12, 21])(
  'each command counts once or is refused with a reason, whatever fails (seed %i)',
  async (seed) => {
    const { server, pages, sent } = await simulate(seed, 320)
    const { audit, sales } = server.shop.state
    // Windows of one till share a key, so its refused commands are counted once. Counted per page,
    // they would look like duplicates below.
    const tills = new Map(pages.map(({ till, envelope }) => [till.id, envelope!]))
    const refused = [...tills.values()].flatMap((envelope) => envelope.rejected ?? [])

    // Without enough commands and some refusals, the checks below would hold for a day on which
    // little happened.
    expect(sent.size).toBeGreaterThan(60)
    expect(refused.length).toBeGreaterThan(0)
    const taken = [...audit, ...refused].map((row) => row.id)
    // Finds ids that no cashier sent and ids that occur twice, such as a command both accepted and
    // refused.
    expect(taken.filter((id, index) => !sent.has(id) || taken.indexOf(id) !== index)).toEqual([])
    // A command that the cashier saw succeed has to be in the audit or among the refusals. One
    // with `told` false may be missing.
    expect([...sent].filter(([id, { told }]) => told && !taken.includes(id))).toEqual([])
    const sold = taken.map((id) => sent.get(id)?.line)
    // No basket line may be used by two commands, even from two windows that both opened with
    // `till-149 first`. Commands other than sales have their own id as line.
    expect(new Set(sold).size).toBe(sold.length)
    expect(refused.filter((row) => !row.code || FAULTS.includes(row.code))).toEqual([])

    const numbers = sales.flatMap((sale) => (sale.type === 'SALE' ? [sale.number] : []))
    expect(new Set(numbers).size).toBe(numbers.length)

    for (const { envelope, engine } of pages) {
      expect(envelope?.outbox).toEqual([])
      // `history` is set aside and not compared. The rest has to match the server's state in every
      // window.
      const { history: _window, ...own } = envelope?.state ?? {}
      // Nobody changes the team here, whose PINs tills aren't told.
      expect({ ...own, staff: server.shop.state.staff }).toEqual(server.shop.state)
      expect(engine.status().running).toBe(false)
    }
  },
)
