/*
 * Plays a random day on three tills with five open pages, and checks that no change is lost or
 * counted twice. After enrolling the tills, simulate draws one event per step, such as work, a
 * delivered request, a reload or a server crash. The pages share the waiting requests, the clock
 * and the server, and windows of one till share its storage too. In the end the faults stop and
 * the pages sync, so that the test can compare them with the server.
 */
import { pbkdf2Sync } from 'node:crypto'
import { expect, test } from 'vitest'
import { serverFetch } from '../../dev/shop-server/fetch.ts'
import { type Journal, memoryJournal } from '../../dev/shop-server/journal.ts'
import { createShopServer } from '../../dev/shop-server/server.ts'
import { applyWithCatalog, buildCatalogSnapshot } from '../../shared/catalogue/snapshot.ts'
import { applyCommand } from '../../shared/engine/apply.ts'
import type { ClientCommand } from '../../shared/engine/command.ts'
import type { State } from '../../shared/engine/model.ts'
import { busyShop, dice, nextCommand } from '../../shared/testing/random-day.ts'
import { command } from '../../shared/testing/shop.ts'
import type { Envelope } from './envelope.ts'
import { createMemoryStorage } from './memory-storage.ts'
import { receiptPrefix } from './numbering.ts'
import type { Transform } from './storage.ts'
import { createSync, type SyncEngine } from './sync.ts'
import { createTransport } from './transport.ts'

/** A day of several tills on a network and a server that fail all the time, drawn from a seed. */

const PIN = '4711'
const SALT = Buffer.from('sixteen bytes ok').toString('base64')
/**
 * The whole team gets this one PIN. Enrolling signs in with it, so hash and salt must fit the way
 * the server derives them.
 */
const HASH = pbkdf2Sync(PIN, Buffer.from(SALT, 'base64'), 100_000, 32, 'sha256').toString('hex')
/** Two ids with the same first receipt prefix, so that the server has to give one of them another. */
const TILLS = { 'till-149': 'main', 'till-365': 'main', 'till-3': 'annex' }

function firstState(): State {
  const state = busyShop('standard')
  return { ...state, staff: state.staff.map((member) => ({ ...member, pinHash: HASH, pinSalt: SALT })) }
}

interface Till {
  id: string
  storage: ReturnType<typeof createMemoryStorage>
  fetch: typeof globalThis.fetch
  grant: string
}

interface Page {
  till: Till
  alive: boolean
  envelope: Envelope | null
  engine: SyncEngine
}

const settle = () => new Promise((resolve) => setImmediate(resolve))
/**
 * What a closed page waits for: its code neither goes on nor fails, like that of a tab that is
 * gone.
 */
const never = new Promise<never>(() => undefined)

async function simulate(seed: number, steps: number) {
  const draw = dice(seed)
  let clock = Date.parse('2026-03-02T04:00:00.000Z')
  const now = () => {
    clock += 100
    return clock
  }
  /** The tills' clocks jump; the server's doesn't. */
  let jump = 0
  const iso = () => new Date(now() + jump).toISOString()

  // ----- the server, which can die between any two rows of its journal -----
  const rows = memoryJournal()
  // How many rows the journal still takes. With 2, two go in, and the third throws and leaves -1;
  // below zero, the network treats the server as dead. Infinity stays as it is when counted down.
  let rowsLeft = Number.POSITIVE_INFINITY
  const journal: Journal = {
    ...rows,
    append(row) {
      if (rowsLeft-- <= 0) throw new Error('The server was killed')
      rows.append(row)
    },
  }
  // A new server gets the same journal, so what a restart can bring back are the rows that got in.
  const start = () => createShopServer({ journal, firstState, now, report: () => undefined })
  let server = start()
  const ownerKey = server.newOwnerKey()

  // ----- the network: each request waits for its turn, and may be lost, repeated, also late, or get no answer -----
  const waiting: Array<() => void> = []
  let broken = true
  const flaky = (fetch: typeof globalThis.fetch): typeof globalThis.fetch => {
    const turn = () => (broken ? new Promise<void>((resolve) => waiting.push(resolve)) : undefined)
    return async (...request) => {
      // Of 8 fates, 0 loses the request, 1 loses the answer after the server has acted, 2 sends it
      // twice and returns the second answer, 3 leaves a copy to arrive late, and the rest deliver
      // it once.
      const fate = broken ? draw.below(8) : 7
      await turn()
      if (fate === 0) throw new TypeError('Failed to fetch')
      const answer = await fetch(...request)
      if (fate === 1 || rowsLeft < 0) throw new TypeError('Failed to fetch')
      await turn()
      if (fate === 3) waiting.push(() => void fetch(...request))
      return fate === 2 ? fetch(...request) : answer
    }
  }

  const listeners = new Map<string, Set<(event: MessageEvent) => void>>()
  function openPage(till: Till, envelope: Envelope | null): Page {
    const { request } = createTransport({ fetch: flaky(till.fetch) })
    const heard = listeners.get(till.id) ?? new Set()
    listeners.set(till.id, heard)
    const page = { till, alive: true, envelope } as Page
    const whileOpen = <T>(work: Promise<T>) => (page.alive ? work : never)
    page.engine = createSync({
      storage: {
        load: () => whileOpen(till.storage.load()),
        save: (next) => (page.alive ? till.storage.save(next) : never),
        update: (writeId, transform, options) => {
          if (!page.alive) return never
          // About one write in twelve fails. This is drawn outside the transform, so that a second
          // run of the same write would fail too.
          const full = broken && draw.below(12) === 0
          const change: Transform = (stored) => {
            const next = transform(stored)
            if (full) throw new Error('The disk is full')
            return next
          }
          return till.storage.update(writeId, change, options)
        },
        stamp: () => whileOpen(till.storage.stamp()),
      },
      request: (method, path, body, options) => request(method, path, body, 'http://shop', options),
      getEnvelope: () => page.envelope,
      setEnvelope: (next) => {
        page.envelope = next
      },
      apply: (state, command, snapshot) => applyWithCatalog(state, command, snapshot, applyCommand),
      buildSnapshot: buildCatalogSnapshot,
      now: iso,
      channel: {
        postMessage: (data) => {
          for (const listener of heard) listener({ data } as MessageEvent)
        },
        addEventListener: (_type: string, listener: unknown) => heard.add(listener as () => void),
      } as Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>,
      onExternalWrite: () => void (page.alive && !page.engine.status().running && page.engine.refresh()),
    })
    return page
  }

  async function enrol([id, storeId]: [string, string]): Promise<Till> {
    // Takes a function rather than the server, since a restart replaces it.
    const fetch = serverFetch(() => server)
    const { request } = createTransport({ fetch })
    const post = (path: string, body: object) => request('POST', path, body, 'http://shop') as Promise<never>
    // The order matters: the owner's session enrols the device, and the device's own session then
    // asks for the staff grant and the state.
    await post('/api/session', { token: ownerKey })
    const { token } = (await post('/api/devices/enroll', { deviceId: id, name: id, storeId })) as { token: string }
    await post('/api/session', { token })
    const { grant } = (await post('/api/staff/grant', { staffId: 'owner', pin: PIN, deviceId: id })) as {
      grant: string
    }
    const answer = (await request('GET', '/api/bootstrap', undefined, 'http://shop')) as Envelope
    const { state, principal, catalogVersion } = answer
    const storage = createMemoryStorage({
      version: 1,
      state,
      outbox: [],
      deviceId: id,
      principal,
      catalogVersion,
    } as Envelope)
    return { id, storage, fetch, grant }
  }

  // ----- the cashiers -----
  const sent = new Map<string, ClientCommand>()
  const approval = { staffId: 'owner', actions: ['comp', 'discount', 'refund', 'void'], self: true, offline: false }

  function newPrice(state: State) {
    const cake = state.items.find((item) => item.id === 'cake')
    return command('entity.upsert', { ...cake, price: 10_000 + draw.below(20_000) }, { entity: 'items', at: iso() })
  }

  async function work({ engine, envelope, till }: Page): Promise<void> {
    if (!envelope) return
    const { catalogVersion } = envelope
    const drawn = draw.chance(0.1) ? newPrice(envelope.state) : nextCommand(envelope.state, draw, iso())
    const sale = drawn.type === 'sale.complete'
    const storeId = TILLS[till.id as keyof typeof TILLS]
    // Drawing the command has moved the clock on, so the id is new even if an earlier enqueue
    // failed and sent didn't grow.
    const made = {
      ...drawn,
      id: `${till.id}.${sent.size}.${clock}`,
      deviceId: till.id,
      approval,
      grant: till.grant,
      ...(sale && { catalogVersion, data: { ...drawn.data, storeId, number: 'A-1' } }),
    } as ClientCommand
    const snapshot = envelope.catalogSnapshots?.[catalogVersion ?? ''] ?? buildCatalogSnapshot(envelope.state)
    const options = sale ? { snapshot, receiptPrefix: receiptPrefix(envelope) } : {}
    // Only what the queue took counts as sent. A command refused here, or lost to a full disk,
    // must not turn up on the server.
    await engine.enqueue(made, options).then(
      () => sent.set(made.id, made),
      () => undefined,
    )
  }

  async function sendAgain({ engine, envelope }: Page): Promise<void> {
    const { id = '' } = envelope?.rejected?.[draw.below(envelope.rejected.length)] ?? {}
    await engine.requeue(id).catch(() => undefined)
  }

  const tills: Till[] = []
  for (const entry of Object.entries(TILLS)) tills.push(await enrol(entry))
  const pages: Page[] = []
  // Two tills have two windows.
  for (const till of [...tills, ...tills.slice(0, 2)]) pages.push(openPage(till, await till.storage.load()))

  for (let step = 0; step < steps; step++) {
    // Out of 100, 35 work, 15 sync, 2 send a refusal again, 42 let a random waiting request go on,
    // so that they overtake each other, 1 sets the tills' clocks up to 2 hours off, 2 reload a
    // page, 1 limits the journal and 2 restart the server.
    const event = draw.below(100)
    const at = draw.below(pages.length)
    const page = pages[at]!
    // Syncing isn't awaited below: it may hang until a later step lets its request through.
    if (event < 35) await work(page)
    else if (event < 50) void page.engine.sync(false)
    else if (event < 52) await sendAgain(page)
    else if (event < 94) waiting.splice(draw.below(waiting.length), 1)[0]?.()
    else if (event < 95) jump = (draw.below(5) - 2) * 3_600_000
    else if (event < 97) {
      page.alive = false
      // The new page knows only what was stored; the old one's unfinished work stops at its next
      // call to storage.
      pages[at] = openPage(page.till, await page.till.storage.load())
    } else if (event < 98) rowsLeft = draw.below(4)
    else {
      rowsLeft = Number.POSITIVE_INFINITY
      server = start()
    }
    await settle()
  }

  // ----- the evening: everything works again -----
  broken = false
  rowsLeft = Number.POSITIVE_INFINITY
  server = start()
  // Requests drawn earlier keep their fate, and may still add a late copy while the queue empties.
  while (waiting.length) {
    waiting.shift()?.()
    await settle()
  }
  // One round isn't enough: the first page pulls before the last has sent its queue, and learns of
  // that in a later round.
  for (let round = 0; round < 4; round++) {
    for (const page of pages) {
      await page.engine.refresh()
      await page.engine.sync(false)
      await settle()
    }
  }
  return { server, pages, sent }
}

/** Refusals that only a fault of this system can cause. */
const FAULTS = ['RECEIPT_NUMBER_TAKEN', 'RECEIPT_PREFIX_TAKEN', 'COMMAND_CONFLICT', 'COMMAND_EXISTS', 'INTERNAL_ERROR']

test.each([11, 12, 21])(
  'whatever fails, each change counts once or waits in quarantine with its reason (%i)',
  async (seed) => {
    const { server, pages, sent } = await simulate(seed, 320)
    const { audit, sales } = server.shop.state
    // Windows of one till share a storage, so the map keeps one envelope for each till; otherwise
    // its refusals would count twice.
    const tills = new Map(pages.map(({ till, envelope }) => [till.id, envelope!]))
    const refused = [...tills.values()].flatMap((envelope) => envelope.rejected ?? [])

    expect(sent.size).toBeGreaterThan(60)
    expect(refused.length).toBeGreaterThan(0)
    // Both lists keep their duplicates: a command that was lost makes the left one shorter, and
    // one that counted twice, or also waits as refused, makes it longer.
    expect([...audit, ...refused].map((row) => row.id).sort()).toEqual([...sent.keys()].sort())
    expect(refused.filter((row) => !row.code || FAULTS.includes(row.code))).toEqual([])

    const numbers = sales.flatMap((sale) => (sale.type === 'SALE' ? [sale.number] : []))
    // Every sale was made as 'A-1', so the numbers had to be given out on the way, also to the two
    // tills whose prefixes clash at first.
    expect(new Set(numbers).size).toBe(numbers.length)

    for (const { envelope, engine } of pages) {
      expect(envelope?.outbox).toEqual([])
      expect(envelope?.state).toEqual(server.shop.state)
      expect(engine.status().running).toBe(false)
    }
  },
)
