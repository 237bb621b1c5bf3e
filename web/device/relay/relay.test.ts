/*
 * Runs several tills in one process against a test shop server, and checks that tickets, payments
 * and kitchen slips agree again after the internet, the room or single tills have failed.
 * `openRoom` makes the server, the switches for failures and a factory for tills; `threeTills`
 * adds bar, floor and garden, with bar as the hub. A command goes through `perform` into the
 * till's syncer, which uses the relay and the server, and its effect is read from
 * `screen.envelope`. Messages arrive later than the call that caused them, so tests run
 * `waitUntilIdle` or poll before they compare tills.
 */
import { expect, test } from 'vitest'
import { createRelayApp, newRelayMemory } from '../../../dev/android/relay.ts'
import { createPlainFetch } from '../../../dev/plain-shop.ts'
import { PLAIN_CARRIED } from '../../../dev/plain-words.ts'
import { createTestShop, PIN } from '../../../server/testing.ts'
import type { PlainObject } from '../../../shared/core/validate.ts'
import { COMMAND_TYPES } from '../../../shared/engine/commands.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { accessSpec } from '../../../shared/state/command-table.ts'
import type { State } from '../../../shared/state/model.ts'
import { command } from '../../../shared/testing/shop.ts'
import { isOwnCommand, OWN_CARRIED } from '../../../shared/wire/own-words.ts'
import type { Envelope, TakenEntry } from '../envelope.ts'
import { createMemoryStorage } from '../store/memory-storage.ts'
import { UNSEEN } from '../sync/fake-window.ts'
import { createSync } from '../sync/sync.ts'
import { createTransport } from '../transport.ts'
import { createLocalRelay } from './controller.ts'
import { RelayError } from './protocol.ts'

/** A room with connected tills, whose connection to the shop server can be cut. `isPlain` makes it a third-party one. */
async function openRoom(isPlain = false) {
  // Spreading `false` adds nothing, so `...server` can be used below without a condition. It marks
  // both the shop and the state of its tills as third-party if `isPlain` is set.
  const server = isPlain && { thirdParty: true as const }
  const shop = createTestShop({
    ...server,
    staff: [
      { id: 'owner', name: 'Owner', role: 'owner', active: true },
      { id: 'ana', name: 'Ana', role: 'manager', active: true },
    ],
    customers: [{ id: 'rina', name: 'Rina', active: true }] as State['customers'],
    settings: { orders: { enabled: true } } as State['settings'],
  })
  // Shared by all tills and read at the moment of use, so a test can flip a switch in the middle.
  // `online` and `silent` affect only requests to the server. `ears` are the listeners of the
  // room, which keep working without internet; a single till leaves the room with its own
  // `app.network.off`.
  const room = { online: true, silent: false, ears: [] as Array<(event: MessageEvent) => void> }
  const owner = shop.browser()
  await owner('POST /api/session', { token: shop.key })

  // Enrolls a device and returns it ready for use, though its relay isn't started yet. The order
  // of requests counts: the token from enrolling opens the session, and the grant is put into the
  // commands that `perform` makes. The first state comes from the server, so a till that is made
  // late already has whatever was synced before.
  async function till(id: string) {
    const fetch = isPlain ? createPlainFetch(shop.newFetch()) : shop.newFetch()
    const { request: ask } = createTransport({
      fetch: (...asked) => {
        // Neither resolves nor rejects, like a server that takes the connection and says nothing.
        // It is checked first, so `silent` wins over `online`, and callers have to get on without
        // an answer.
        if (room.silent) return new Promise(() => undefined)
        return room.online ? fetch(...asked) : Promise.reject(new TypeError('Failed to fetch'))
      },
    })
    const request = (method: string, path: string, body?: unknown, options?: object) =>
      ask(method, path, body, 'http://shop', options) as Promise<PlainObject>
    const [, { token }] = await owner('POST /api/devices/enroll', { deviceId: id, name: id, storeId: 'main' })
    await request('POST', '/api/session', { token })
    const { grant } = await request('POST', '/api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: id })
    const { state, principal, etag, ...more } = await request('GET', '/api/bootstrap')
    // Stands for the till's memory. `setEnvelope` puts another object here, so a test that keeps
    // `screen.envelope` in a variable has an earlier state for `restartWith`.
    const screen = {
      envelope: {
        version: 1,
        state: { ...(state as State), ...server },
        outbox: [],
        deviceId: id,
        principal,
        pullTag: etag,
        ...(!isPlain && { shop: more.shop }),
      } as unknown as Envelope,
    }
    const storage = createMemoryStorage(screen.envelope)
    const syncer = createSync({
      ...UNSEEN,
      storage,
      request,
      now: () => new Date(shop.clock.now).toISOString(),
      getEnvelope: () => screen.envelope,
      setEnvelope: (next) => {
        screen.envelope = next as Envelope
      },
    })
    const memory = newRelayMemory()
    const wire = {
      postMessage: (data: unknown) => {
        // Skips the sender's own listener, as a broadcast does. Delivery in a microtask lets the
        // sender finish its step before another till reacts.
        for (const hear of room.ears) if (hear !== own) queueMicrotask(() => hear({ data } as MessageEvent))
      },
      // `own` remembers one listener for each till. If a till added a second one, its first would
      // no longer be skipped and would hear the till's own messages.
      addEventListener: (_: string, hear: unknown) => {
        own = hear as typeof own
        room.ears.push(own)
      },
    }
    // Has to be declared before `createRelayApp` is called, because a listener added during that
    // call assigns to it.
    let own: (event: MessageEvent) => void = () => undefined
    // The app and the relay need each other. The callback looks up `relay` when an event comes, so
    // no event may be raised before the next statement is done.
    const app = createRelayApp(memory, wire as never, (detail) => relay.event(detail as never))
    const relay = createLocalRelay({
      request,
      deviceId: () => id,
      syncer,
      now: () => shop.clock.now,
      nativeCall(op, payload) {
        // A till that is cut off can't join the room, so its relay has to start without one.
        if (op === 'join' && app.network.off) throw new Error('No network')
        return app.call(op, payload as PlainObject)
      },
    })
    // The relay takes the syncer when it is made, so the syncer can get its relay only afterwards.
    // Some tests call this again with a changed copy of the relay.
    syncer.attachRelay(relay)
    let count = 0
    /** Sends a command from this till. Returns `done` or the code of its refusal. */
    const perform = async (type: string, data: object): Promise<string> => {
      // The counter gives each command of a till its own id and a later time: the third one of bar
      // is `bar.3`, 3 ms after the shop's clock.
      count += 1
      const at = new Date(shop.clock.now + count).toISOString()
      const command = { id: `${id}.${count}`, type, data, actor: 'ana', deviceId: id, at, grant } as ClientCommand
      // Turns a refusal into a value, so tests can compare it like a success. An error without a
      // code gives its message, which is what the refused refund is matched against.
      return syncer.enqueue(command).then(
        () => 'done',
        (error) => error.code ?? error.message,
      )
    }
    // A ticket t1 of version 3 with lines of 1 and 2 dishes becomes `t1 3 1,2`. The sorting makes
    // equal tickets give equal lists, whatever their order in the state. Names and line ids aren't
    // part of the text, so tests that depend on them look at `rowOf`.
    const tables = () =>
      screen.envelope.state.tickets
        .map(({ id, version, lines }) => `${id} ${version} ${lines.map((line) => line.quantity)}`)
        .sort()
    /** Restarts the till, whose last writes were lost when it was switched off. */
    async function restartWith(stored: Envelope): Promise<void> {
      // The relay is stopped first, so that it doesn't work on while the envelope is swapped.
      // Storage and screen get the same envelope. The app and its `memory` are not made anew, so
      // what was kept there outlives the restart, unlike the lost writes.
      await relay.stop()
      await storage.save(stored)
      screen.envelope = stored
      await relay.start()
    }
    /** Other tills get what this one has changed only after its own sync. */
    const sync = () => syncer.sync(false)
    return { id, grant: String(grant), screen, syncer, relay, app, perform, tables, restartWith, sync }
  }
  return { shop, room, owner, till }
}

type Till = Awaited<ReturnType<Awaited<ReturnType<typeof openRoom>>['till']>>

/** Waits until no messages are left in the room. */
async function waitUntilIdle(...tills: Till[]): Promise<void> {
  // One pass isn't enough, because a message handled by one till can cause work at a till that was
  // already passed in the same turn. The number of rounds is fixed, so work that takes longer
  // needs another call or `expect.poll`.
  for (let turn = 0; turn < 12; turn++) {
    for (const { relay, app, syncer } of tills) {
      if (turn < 2) app.checkPeers()
      await relay.idle()
      await syncer.flushRelay()
    }
    // A timer gives queued microtasks and pending Web Crypto work a chance to finish before the
    // next round.
    await new Promise((resolve) => setTimeout(resolve, 2))
  }
}

/** Cuts a till off from the room, and lets the others notice. */
async function disconnect({ app: { network } }: Till, tills: readonly Till[]): Promise<void> {
  network.off = true
  // `tills` has to include the till that was cut off, because it must also notice that it is
  // alone. For three tills these are 24 checks before the first wait.
  for (let turn = 0; turn < 8; turn++) for (const { app } of tills) app.checkPeers()
  await waitUntilIdle(...tills)
}

/** The internet fails, and the relay till comes back. It hears from `last` after the others. */
async function returnInOutage(room: { online: boolean }, hub: Till, last: Till, ...others: Till[]): Promise<void> {
  const tills = [hub, last, ...others]
  room.online = false
  // Syncing without internet lets each till find out that the server is gone before the hub comes
  // back.
  for (const till of tills) await till.sync()
  // Both switches change before anything is awaited, so the hub meets the others while `last` is
  // still away. Called with `...tills`, the hub is bar and `last` is floor, so bar hears from
  // garden first, even where garden's commands build on those of floor.
  last.app.network.off = true
  hub.app.network.off = false
  await waitUntilIdle(...tills)
  last.app.network.off = false
  await waitUntilIdle(...tills)
}

const dish = (id: string, quantity = 1) => ({ id, itemId: 'coffee', quantity })
const rowOf = ({ screen }: Till, id: string) => screen.envelope.state.tickets.find((ticket) => ticket.id === id)
/**
 * Saves a ticket the way a screen would, with the revision and version of the till's own copy. If
 * the till doesn't have the ticket, both are undefined and the command expects nothing. The name
 * is 'Table 1' for any id, also for t2, which `tables` doesn't show.
 */
const change = (till: Till, id: string, lines: object[]) => {
  const { revision, version } = rowOf(till, id) ?? {}
  return till.perform('ticket.save', {
    id,
    name: 'Table 1',
    storeId: 'main',
    lines,
    expectedRevision: revision,
    expectedVersion: version,
  })
}

async function threeTills(isPlain = false) {
  const opened = await openRoom(isPlain)
  const tills = [await opened.till('bar'), await opened.till('floor'), await opened.till('garden')] as const
  const [bar] = tills
  // Done once all three are enrolled, because a roster read earlier would lack the tills that came
  // later.
  for (const { relay } of tills) await relay.refreshRoster()
  expect(await opened.owner('POST /api/relay/designate', { hubDeviceId: 'bar' })).toMatchObject([200, { ok: true }])
  for (const { relay } of tills) await relay.start()
  await waitUntilIdle(...tills)
  /** Makes this till the hub. */
  async function lead({ id }: Till): Promise<void> {
    await opened.owner('POST /api/relay/designate', { hubDeviceId: id })
    // All relays stop before the first one starts, so that no till can join the former hub while
    // it is still running.
    for (const { relay } of tills) await relay.stop()
    for (const { relay } of tills) await relay.start()
    for (let turn = 0; turn < 3; turn++) await waitUntilIdle(...tills)
  }
  return { ...opened, tills, bar, lead }
}

test('tills without internet share their tickets through the hub, and the server gets all of them later', async () => {
  const { room, shop, tills } = await threeTills()
  const [bar, floor, garden] = tills
  expect(tills.map(({ relay }) => relay.mode())).toEqual(['relay', 'relay', 'relay'])
  room.online = false

  // One table is opened on the hub, and one on another till.
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await floor.perform('ticket.save', { id: 't2', name: 'Table 2', storeId: 'main', lines: [dish('b')] })
  await waitUntilIdle(...tills)
  // Garden changes a ticket that it knows only from the room, and floor then builds on garden's
  // version. Each step needs the wait before it, as `change` sends the version that the till has
  // at that moment.
  expect(await change(garden, 't1', [dish('a'), dish('c', 2)])).toBe('done')
  await waitUntilIdle(...tills)
  expect(await change(floor, 't1', [dish('a'), dish('c', 2), dish('d')])).toBe('done')
  await waitUntilIdle(...tills)
  expect(floor.tables()).toHaveLength(2)
  for (const till of tills) expect(till.tables()).toEqual(floor.tables())

  // Only this till knows of its shift.
  expect(await garden.perform('shift.open', { id: 's1', storeId: 'main', staffId: 'ana', startingCash: 0 })).toBe(
    'done',
  )
  const { version, lines } = rowOf(garden, 't1') ?? {}
  const sale = { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, shiftId: 's1' }
  const payments = [{ methodId: 'cash', amount: 100_000 }]
  expect(await garden.perform('sale.complete', { ...sale, payments })).toBe('done')
  await waitUntilIdle(...tills)
  expect(tills.map((till) => till.tables().length)).toEqual([1, 1, 1])
  // Bar no longer has t1, so this save carries neither revision nor version. It still has to be
  // refused, or the paid ticket would open again.
  expect(await change(bar, 't1', [dish('a')])).not.toBe('done')

  // Back online, the till with the latest commands syncs first.
  room.online = true
  // Garden's sale depends on orders from bar and floor, which haven't synced yet. The second round
  // brings each till what the others sent in the first.
  for (const till of [garden, floor, bar, garden, floor, bar]) await till.sync()
  expect(tills.flatMap(({ screen }) => screen.envelope.rejected ?? [])).toEqual([])
  expect(tills.flatMap(({ screen }) => screen.envelope.outbox)).toEqual([])
  const { tickets, sales } = shop.shop().state
  expect([tickets.length, sales.length]).toEqual([1, 1])
  // Entries taken from other tills are kept until the server's state covers them, so none may be
  // left now.
  expect(tills.map(({ screen }) => screen.envelope.relay?.peers)).toEqual([[], [], []])
  for (const till of tills) expect(till.tables()).toEqual(tickets.map((row) => `${row.id} ${row.version} 1`))
})

test('a sale at a price that its till changed offline is accepted by the hub, and later by the server', async () => {
  const { room, shop, tills } = await threeTills()
  const [bar, floor, garden] = tills
  room.online = false
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(...tills)
  const { grant } = floor
  // Builds commands with floor's grant for a direct `enqueue`, because `perform` can't pass on a
  // catalog version or a snapshot.
  const made = (type: string, data: PlainObject): ClientCommand => {
    return { ...command(type, data, { deviceId: 'floor', actor: 'ana' }), grant }
  }
  await floor.syncer.enqueue({ ...made('entity.upsert', { id: 'coffee', price: 20_000 }), entity: 'items' })
  // Read after the price change, so that the version and its snapshot hold the price of 20,000.
  // Read before it, they would describe the old catalog, and the payment of 20,000 wouldn't belong
  // to them.
  const { catalogVersion = '', catalogSnapshots } = floor.screen.envelope
  const { version, lines } = rowOf(floor, 't1') ?? {}
  const payments = [{ methodId: 'cash', amount: 20_000 }]
  const sale = made('sale.complete', { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, payments })
  await floor.syncer.enqueue({ ...sale, catalogVersion }, { snapshot: catalogSnapshots?.[catalogVersion] ?? null })
  await waitUntilIdle(...tills)
  expect(tills.map((till) => till.tables())).toEqual([[], [], []])
  const goesBack = {
    saleId: bar.screen.envelope.state.sales[0]?.id,
    lines: [{ lineId: 1, quantity: 1 }],
    reason: 'Cold',
  }
  expect(await bar.perform('sale.refund', goesBack)).toMatch('Only the till that made this sale')
  room.online = true
  for (const till of [garden, floor, bar, floor, garden, bar]) await till.sync()
  // The total is the price that was set offline, so the server took the sale as it was made.
  expect(shop.shop().state.sales.map(({ total }) => total)).toEqual([20_000])
  expect(tills.flatMap(({ screen }) => screen.envelope.rejected ?? [])).toEqual([])
})

test('an order for another day that is made from a ticket offline closes the ticket on every till', async () => {
  const { room, shop, tills } = await threeTills()
  const [bar, floor, garden] = tills
  room.online = false
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(...tills)
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const dueAt = new Date(shop.clock.now + 3_600_000).toISOString()
  const order = { id: 'o1', kind: 'order', customerId: 'rina', dueAt, lines, ticketId: 't1' }
  expect(await floor.perform('engagement.save', { ...order, ticketCopy: { lines: [dish('a')] } })).toBe('done')
  await waitUntilIdle(...tills)
  expect(tills.map((till) => till.tables())).toEqual([[], [], []])

  room.online = true
  // Floor syncs first, so its order reaches the server before bar, which opened the ticket, has
  // synced. The ticket must still end up closed and not come back with bar's sync.
  for (const till of [floor, garden, bar, floor, garden, bar]) await till.sync()
  const { tickets, engagements } = shop.shop().state
  expect([tickets, engagements?.length]).toEqual([[], 1])
  expect(tills.flatMap(({ screen }) => screen.envelope.rejected ?? [])).toEqual([])
})

test('changes made without the hub are merged later, or refused if their ticket is gone', async () => {
  const { room, tills } = await threeTills()
  const [bar, floor, garden] = tills
  room.online = false
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await bar.perform('ticket.save', { id: 't2', name: 'Table 2', storeId: 'main', lines: [dish('b')] })
  await waitUntilIdle(...tills)

  await disconnect(garden, tills)
  expect([garden.relay.mode(), floor.relay.mode()]).toEqual(['alone', 'relay'])
  // Without the hub, only changes that can be undone are allowed.
  expect(await garden.perform('ticket.delete', { id: 't1' })).toBe('OFFLINE_FORBIDDEN')
  // Garden is alone, so these two saves become drafts. They are based on the tickets as garden
  // last saw them: t1 with one a, and t2 with one b.
  expect(await change(garden, 't1', [dish('a'), dish('c')])).toBe('done')
  expect(await change(garden, 't2', [dish('b'), dish('d')])).toBe('done')
  expect(garden.screen.envelope.relay?.drafts).toHaveLength(2)
  // Floor still reaches the hub and changes the same two tickets meanwhile. One draft will meet a
  // changed ticket and the other a deleted one.
  expect(await floor.perform('ticket.delete', { id: 't2', voidReason: { reason: 'Gone' } })).toBe('done')
  expect(await change(floor, 't1', [dish('a', 2)])).toBe('done')

  garden.app.network.off = false
  for (let turn = 0; turn < 3; turn++) await waitUntilIdle(...tills)
  for (const till of tills) expect(till.tables()).toEqual(bar.tables())
  // Both started from one a. Floor made it two, and garden added c but left a alone. The merge
  // keeps both changes, so a is 2 and c is 1; garden's older quantity of 1 must not win.
  expect(rowOf(garden, 't1')?.lines.map((line) => [line.id, line.quantity])).toEqual([
    ['a', 2],
    ['c', 1],
  ])
  // The draft for t2 has no ticket left to merge with. It moves to `rejected`, where it can be
  // shown, and doesn't stay in `drafts` to be tried again.
  expect(garden.screen.envelope.rejected?.map(({ code, status }) => [code, status])).toEqual([['TICKET_CLOSED', 409]])
  expect(garden.screen.envelope.relay?.drafts).toEqual([])
})

test('a hub that comes back during an outage gets the tickets that it missed from the other tills', async () => {
  const { room, shop, tills } = await threeTills()
  const [bar, floor, garden] = tills
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  for (const till of tills) await till.sync()
  await disconnect(bar, tills)
  await floor.perform('ticket.save', { id: 't2', name: 'Table 2', storeId: 'main', lines: [dish('b')] })
  await floor.perform('ticket.lines.add', { id: 't2', lines: [dish('c')] })
  await change(garden, 't1', [dish('a', 2)])
  // Bar is left out on purpose. The internet works, but bar doesn't sync, so it misses both t2 and
  // the change of t1.
  for (const till of [floor, garden, floor]) await till.sync()
  // The empty outbox shows that the server has floor's commands. The hub therefore can't get t2
  // from commands that are still waiting, and has to learn it from what the tills know.
  expect([floor.screen.envelope.outbox, bar.tables().length]).toEqual([[], 1])

  room.online = false
  for (const till of tills) await till.sync()
  bar.app.network.off = false
  await waitUntilIdle(...tills)
  for (const till of tills) expect(till.tables()).toEqual(floor.tables())
  const { version, lines } = rowOf(garden, 't2') ?? {}
  const payments = [{ methodId: 'cash', amount: 50_000 }]
  const sale = { storeId: 'main', lines, ticketId: 't2', expectedVersion: version, payments }
  // The sale goes through the returned hub, so it proves that bar can also work with the ticket
  // that it missed.
  expect(await garden.perform('sale.complete', sale)).toBe('done')

  room.online = true
  for (const till of [...tills, ...tills]) await till.sync()
  const { tickets, sales } = shop.shop().state
  expect([tickets.length, sales.length]).toEqual([1, 1])
  // Only t1 is left, with the two dishes a that garden saved during the hub's absence.
  for (const till of tills) expect(till.tables()).toEqual(tickets.map((row) => `${row.id} ${row.version} 2`))
  expect(tills.flatMap(({ screen }) => screen.envelope.rejected ?? [])).toEqual([])
})

test.each([false, true])(
  'a hub that comes back offline has every dish once, and sends none again (dish added first: %s)',
  async (addsFirst) => {
    const { room, shop, owner, tills } = await threeTills()
    const [bar, floor, garden] = tills
    await owner('POST /api/commands', {
      commands: [command('plugins.enable', { id: 'production' }, { deviceId: 'office' })],
    })
    await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
    shop.clock.now += 60_000
    // The plugin was enabled on the server, so the tills learn of it by this sync. It has to
    // happen before bar is cut off, or bar wouldn't know of kitchen slips.
    for (const till of tills) await till.sync()
    await disconnect(bar, tills)
    await change(floor, 't1', [dish('a'), dish('b')])
    await floor.perform('ticket.lines.add', { id: 't1', lines: [dish('e')] })
    // Floor opens t2 with `ticket.lines.add` and a name. Garden's later addition has no name, so
    // 'Table 2' can only come from this command.
    await floor.perform('ticket.lines.add', { id: 't2', name: 'Table 2', lines: [dish('c')] })
    for (const till of [floor, garden]) await till.sync()
    const send = () => garden.perform('production.send', { ticketId: 't1' })
    const add = () => garden.perform('ticket.lines.add', { id: 't2', lines: [dish('d')] })
    // Both orders are tried, because garden's commands reach bar before the ones of floor that
    // they build on.
    for (const act of addsFirst ? [add, send] : [send, add]) expect(await act()).toBe('done')
    for (const till of [garden, floor]) await till.sync()

    await returnInOutage(room, ...tills)
    const sent = () =>
      bar.screen.envelope.state.kitchenOrders.flatMap(({ lines }) => lines.map(({ quantity }) => quantity))
    // The dishes a, b and e are one coffee each and share a slip line, so the list is one 3. If a
    // dish were missing or sent twice, the number or the length would differ.
    await expect.poll(sent, { timeout: 5_000 }).toEqual([3])
    await expect.poll(() => rowOf(bar, 't2')).toMatchObject({ name: 'Table 2', lines: [{ id: 'c' }, { id: 'd' }] })
  },
)

test('a hub that comes back offline gets all dishes, also of a till that was enrolled meanwhile', async () => {
  const { room, shop, tills, till } = await threeTills()
  const [bar, floor] = tills
  await disconnect(bar, tills)
  await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await floor.sync()
  shop.clock.now += 120_000
  // Enrolled after floor has synced, so the new till gets t1 with its first state and not through
  // the room.
  const late = await till('late')
  // Both rosters are read while the internet works. Bar has to know the new till before the
  // outage, as it can't ask the server then.
  for (const { relay } of [late, bar]) await relay.refreshRoster()
  await late.relay.start()
  await late.sync()
  expect(await late.perform('ticket.lines.add', { id: 't1', lines: [dish('b')] })).toBe('done')
  await late.sync()

  await returnInOutage(room, ...tills, late)
  // The new till sent only the line b, and floor, which has the name and the line a, is heard
  // last. The hub has to put the ticket together although the parts come in the wrong order.
  // Polling is needed because this can go on after the room looks idle.
  await expect
    .poll(() => rowOf(bar, 't1'), { timeout: 5_000 })
    .toMatchObject({ name: 'Table 1', lines: [{ id: 'a' }, { id: 'b' }] })
})

test('a hub that comes back offline gets the new table of guests who moved before they ordered more', async () => {
  const { room, shop, owner, tills } = await threeTills()
  const [bar, floor, garden] = tills
  const ofOffice = { deviceId: 'office' }
  await owner('POST /api/commands', {
    commands: [
      command('plugins.enable', { id: 'restaurant' }, ofOffice),
      command('restaurant.zone.save', { id: 'hall', name: 'Hall' }, ofOffice),
      command('restaurant.table.save', { id: 'window', zoneId: 'hall', name: 'Window', capacity: 4 }, ofOffice),
    ],
  })
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  shop.clock.now += 60_000
  for (const till of tills) await till.sync()
  await disconnect(bar, tills)
  const { revision: expectedRevision } = rowOf(floor, 't1') ?? {}
  expect(await floor.perform('restaurant.table.move', { id: 't1', toTableId: 'window', expectedRevision })).toBe('done')
  for (const till of [floor, garden]) await till.sync()
  // Puts garden's order a second after the move, so the times of the commands tell their order
  // even though bar hears them the other way round.
  shop.clock.now += 1_000
  expect(await garden.perform('ticket.lines.add', { id: 't1', lines: [dish('b')] })).toBe('done')
  await garden.sync()

  await returnInOutage(room, ...tills)
  // The name 'Window' comes from the move alone. Keeping 'Table 1' would mean that the move was
  // lost behind the later order.
  await expect
    .poll(() => rowOf(bar, 't1'), { timeout: 5_000 })
    .toMatchObject({ name: 'Window', lines: [{ id: 'a' }, { id: 'b' }] })
})

test('a kitchen slip sent just before an outage reaches the other tills, though the server got it first', async () => {
  const { room, owner, tills } = await threeTills()
  const [, floor] = tills
  await owner('POST /api/commands', {
    commands: [command('plugins.enable', { id: 'production' }, { deviceId: 'office' })],
  })
  for (const till of tills) await till.sync()
  const { call } = floor.app
  // Holds back floor's signatures until the server has everything, so that the room hears of the
  // order last. Replacing `call` works because the relay looks it up on `app` each time. `perform`
  // and `sync` mustn't wait for a signature here, or `sent` would wait for itself.
  floor.app.call = async (op, payload) => {
    if (op === 'sign') await sent
    return call(op, payload)
  }
  async function sendOrder(): Promise<void> {
    await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
    await floor.perform('production.send', { ticketId: 't1' })
    await floor.sync()
  }
  const sent = sendOrder()
  await sent
  await waitUntilIdle(...tills)
  room.online = false
  for (const till of tills) await till.sync()
  await waitUntilIdle(...tills)
  // Exactly one slip on each till: the late message must neither be dropped as known nor add a
  // second slip.
  expect(tills.map(({ screen }) => screen.envelope.state.kitchenOrders.length)).toEqual([1, 1, 1])
})

test.each([true, false])(
  'a payment counts once if the hub’s answer is lost (the hub got the payment: %s)',
  async (arrives) => {
    const { room, shop, tills } = await threeTills()
    const [bar, floor] = tills
    await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
    await waitUntilIdle(...tills)
    room.online = false
    let isLost = true
    // Replaces only `submit` and leaves the rest of the relay as it is. The first call loses its
    // answer, either after the hub got the payment or before; later calls go through.
    floor.syncer.attachRelay({
      ...floor.relay,
      async submit(asked) {
        const verdict = !isLost || arrives ? await floor.relay.submit(asked) : null
        if (!isLost && verdict) return verdict
        isLost = false
        // The last argument sets `isOpen`, which says that the hub may have accepted the command.
        // The till can't treat it as refused then.
        throw new RelayError('RELAY_UNREACHABLE', 'local relay did not answer', true)
      },
    })
    const { version, lines } = rowOf(floor, 't1') ?? {}
    const payments = [{ methodId: 'cash', amount: 25_000 }]
    const sale = { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, payments }
    // The waiter sees the payment as done though no answer came. Trying again later must not make
    // a second sale, whichever of the two cases it was.
    expect(await floor.perform('sale.complete', sale)).toBe('done')
    await waitUntilIdle(...tills)
    expect(tills.map((till) => till.tables())).toEqual([[], [], []])
    room.online = true
    for (const till of [...tills, ...tills]) await till.sync()
    expect(shop.shop().state.sales).toHaveLength(1)
    expect(floor.screen.envelope).toMatchObject({ outbox: [], relay: { drafts: [] } })
  },
)

test('a demo shares no tickets with other tills, and a command that the hub forged is ignored', async () => {
  const { tills } = await threeTills()
  const [bar, floor, garden] = tills
  const real = floor.screen.envelope
  // Only floor turns into a demo, while its relay stays connected. This shows that tickets are
  // kept apart by the envelope and not by a missing connection.
  floor.screen.envelope = { ...real, demo: true }
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await floor.syncer.enqueue({ ...command('ticket.save'), data: { id: 't9', storeId: 'main', lines: [dish('x')] } })
  await waitUntilIdle(...tills)
  expect(floor.tables().join()).toMatch(/^t9 /)
  expect(bar.tables().join()).toMatch(/^t1 /)
  expect(() => floor.syncer.validate(command('ticket.save') as ClientCommand)).toThrow('unreachable')

  // Forged by the hub in the name of another till.
  const forged = { ...command('ticket.delete', { id: 't1' }), deviceId: 'floor' } as ClientCommand
  // The sender and the command's device agree, so the entry looks like one of floor's. Only the
  // signature, which wasn't made with floor's key, gives it away.
  const entry = {
    lseq: 2,
    id: forged.id,
    from: 'floor',
    at: forged.at,
    cmd: forged,
    sig: 'AAAA',
    unproven: true as const,
  }
  await garden.syncer.ingest(entry)
  expect(garden.tables()).toEqual(bar.tables())
  // The entry is counted as missed and not applied, so t1 stays open on garden.
  expect(garden.screen.envelope.relay).toMatchObject({ missed: 1 })
})

test('a till that is back online sends its queue at once, without waiting for other tills', async () => {
  const { room, shop, tills } = await threeTills()
  const [bar, floor, garden] = tills
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a'), dish('b')] })
  for (const till of tills) await till.sync()
  await waitUntilIdle(...tills)
  room.online = false
  const { version } = rowOf(floor, 't1') ?? {}
  const half = { id: 't1', newId: 't2', name: 'Table 2', lineIds: ['b'], expectedVersion: version }
  expect(await floor.perform('ticket.split', half)).toBe('done')
  await waitUntilIdle(...tills)
  expect(await garden.perform('ticket.save', { id: 't3', name: 'Table 3', storeId: 'main', lines: [dish('c')] })).toBe(
    'done',
  )
  await waitUntilIdle(...tills)
  room.online = true
  // Garden also has floor's split from the room, and floor hasn't synced yet. Garden's own t3 must
  // not wait for that, so its outbox has to be empty after this single sync.
  await garden.sync()
  expect(garden.syncer.status().lastError).toBe('')
  expect(garden.screen.envelope.outbox).toEqual([])
  expect(shop.shop().state.tickets.map(({ id }) => id)).toContain('t3')
})

test('an order that the server refused from one till disappears from the other tills', async () => {
  const { room, owner, tills } = await threeTills()
  const [bar, floor, garden] = tills
  await bar.perform('ticket.save', { id: 't0', name: 'Table 0', storeId: 'main', lines: [dish('a')] })
  for (const till of tills) await till.sync()
  await waitUntilIdle(...tills)
  room.online = false
  await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(...tills)
  expect(garden.tables()).toHaveLength(2)
  room.online = true
  // Sent before floor syncs, so the server refuses the order that Ana made offline. The other way
  // round, the order would be accepted.
  const gone = command('entity.upsert', { id: 'ana', active: false }, { entity: 'staff' })
  await owner('POST /api/commands', { commands: [gone] })
  await floor.sync()
  await garden.sync()
  // The remaining ticket is t0. Garden had t1 only from the room, so it has to drop it without
  // offering anything to put back.
  expect([garden.tables().length, garden.screen.envelope.putBack]).toEqual([1, undefined])
})

test('a kitchen slip sent offline stays with its order after its waiter was deactivated', async () => {
  const { room, owner, shop, tills } = await threeTills()
  const [, floor, garden] = tills
  room.online = false
  await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await floor.perform('kitchen.send', { ticketId: 't1' })
  await waitUntilIdle(...tills)
  room.online = true
  await owner('POST /api/commands', {
    commands: [command('entity.upsert', { id: 'ana', active: false }, { entity: 'staff' })],
  })
  // Garden syncs before floor, so the server first hears from a till that only knows the order
  // from the room. The ticket and its slip must be kept or dropped together, and here both stay.
  await garden.sync()
  await floor.sync()
  await garden.sync()
  const slips = [garden.screen.envelope.state, shop.shop().state].map(({ kitchenOrders }) => kitchenOrders.length)
  expect([slips, garden.tables().length]).toEqual([[1, 1], 1])
})

test.each([
  ['served', 'production.send', false],
  ['cancelled', 'production.send', false],
  ['served', 'production.release', true],
])(
  'a slip that was %s offline keeps its status if the kitchen syncs first (%s, third-party: %s)',
  async (status, send, isPlain) => {
    const { room, owner, shop, tills } = await threeTills(isPlain)
    const [, floor, kitchen] = tills
    const enabled = command('plugins.enable', { id: 'production' }, { deviceId: 'office' })
    await owner('POST /api/commands', { commands: [enabled] })
    for (const till of tills) await till.sync()
    room.online = false
    // The dish is held back only for the case with `production.release`, which then sends it;
    // `production.send` takes a dish that isn't held.
    const lines = [{ ...dish('a'), ext: { production: { held: send === 'production.release' } } }]
    await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines })
    await floor.perform(send, { ticketId: 't1' })
    await waitUntilIdle(...tills)
    const [slip] = kitchen.screen.envelope.state.kitchenOrders
    // A slip becomes ready before it is served, while it can be cancelled straight away.
    if (status === 'served') await kitchen.perform('kitchen.status', { id: slip?.id, status: 'ready' })
    await kitchen.perform('kitchen.status', { id: slip?.id, status })
    await waitUntilIdle(...tills)
    room.online = true
    // The kitchen syncs before floor, which sent the slip, so the status arrives at the server
    // ahead of floor's own sync.
    for (const till of [kitchen, floor, kitchen, kitchen]) await till.sync()
    const slips = [kitchen.screen.envelope.state, shop.shop().state].flatMap(({ kitchenOrders }) => kitchenOrders)
    // One slip from the kitchen till and one from the server. A second copy of the slip on either
    // side would make the list longer.
    expect(slips.map((row) => row.status)).toEqual([status, status])
  },
)

test('a third-party server gets commands from other tills only if their type may be carried', async () => {
  const { room, owner, shop, tills } = await threeTills(true)
  const [bar, floor, kitchen] = tills
  await owner('POST /api/commands', {
    commands: [command('plugins.enable', { id: 'production' }, { deviceId: 'office' })],
  })
  for (const till of tills) await till.sync()
  room.online = false
  await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await floor.perform('production.send', { ticketId: 't1' })
  await waitUntilIdle(...tills)
  const [slip] = kitchen.screen.envelope.state.kitchenOrders
  expect(await kitchen.perform('production.printed', { orderId: slip?.id, ok: true, transport: 'tcp' })).toBe('done')
  await waitUntilIdle(...tills)
  expect(await bar.perform('ticket.lines.add', { id: 't1', lines: [dish('b')] })).toBe('done')
  await waitUntilIdle(...tills)

  room.online = true
  // Bar goes first and floor, which opened the ticket, second. All three must end with nothing
  // waiting and nothing refused, although some of the commands may be sent by their own till
  // alone.
  for (const till of [bar, floor, kitchen, bar]) await till.sync()
  expect(tills.map(({ screen }) => [screen.envelope.outbox, screen.envelope.rejected ?? []])).toEqual([
    [[], []],
    [[], []],
    [[], []],
  ])
  const { tickets, kitchenOrders } = shop.shop().state
  expect([tickets[0]?.lines.length, kitchenOrders.map((row) => row.id)]).toEqual([2, [slip?.id]])

  const isCarriedHereOnly = (type: string) => accessSpec(type)?.relayed?.carried && !PLAIN_CARRIED.includes(type)
  // Keeps the lists in step: a carried command type that is neither in `PLAIN_CARRIED` nor an own
  // command has to be in `OWN_CARRIED`. That list must also be sorted, because it is compared in
  // order.
  expect(COMMAND_TYPES.filter((type) => isCarriedHereOnly(type) && !isOwnCommand(type)).sort()).toEqual(OWN_CARRIED)
})

test('a restored server gets a till’s sales again, also if another till sent its tickets first', async () => {
  const { room, shop, tills } = await threeTills()
  const [bar, , garden] = tills
  await bar.perform('ticket.save', { id: 't0', name: 'Table 0', storeId: 'main', lines: [dish('a')] })
  for (const till of tills) await till.sync()
  await waitUntilIdle(...tills)
  // The number of journal rows at the time of the backup. Cutting the journal back to it and
  // restarting the shop gives a server that has forgotten everything after this point.
  const copy = shop.journal.rows.length
  room.online = false
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  await bar.perform('sale.complete', { id: 's', storeId: 'main', lines: [dish('b')], payments })
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('c')] })
  await waitUntilIdle(...tills)
  room.online = true
  await bar.sync()
  ;(shop.journal.rows as unknown[]).splice(copy)
  shop.restart()
  // Garden knows t1 from the room, so it can change a ticket that the restored server has lost. It
  // syncs before bar, which has the sale.
  expect(await change(garden, 't1', [dish('c'), dish('d')])).toBe('done')
  await garden.sync()
  await bar.sync()
  await bar.sync()
  const { sales, tickets } = shop.shop().state
  // Bar's sale is back once, t0 has its one line, and t1 has both c from bar and d from garden.
  expect([sales.map(({ id }) => id), tickets.map(({ lines }) => lines.length)]).toEqual([['s'], [1, 2]])
})

test('a claim on a ticket expires on the other tills, though the restored server doesn’t know it', async () => {
  const { shop, tills } = await threeTills()
  const [bar, floor, garden] = tills
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  for (const till of tills) await till.sync()
  await waitUntilIdle(...tills)
  const copy = shop.journal.rows.length
  expect(await floor.perform('ticket.claim', { id: 't1', minutes: 10, storeId: 'main' })).toBe('done')
  await floor.sync()
  await waitUntilIdle(...tills)
  ;(shop.journal.rows as unknown[]).splice(copy)
  shop.restart()
  await garden.sync()
  // The server has forgotten the claim, but it was made for 10 minutes and none have passed, so it
  // still holds.
  expect(rowOf(garden, 't1')?.claim).toBeDefined()
  // 31 minutes are well past the 10 of the claim. It has to end by its own time, as the restored
  // server has no record of it to take back.
  shop.clock.now += 31 * 60_000
  await garden.sync()
  expect(rowOf(garden, 't1')?.claim).toBeUndefined()
})

test('a till with a newer relay key joins a hub that still has the older one', async () => {
  const { shop, room, tills } = await threeTills()
  const [bar, floor, garden] = tills
  shop.revoke('floor')
  floor.app.network.off = true
  shop.clock.now += 120_000
  // Only garden restarts and so asks for the current key. Bar keeps running with the one it has,
  // and the two must still understand each other.
  await garden.relay.stop()
  await garden.relay.start()
  await waitUntilIdle(bar, garden)
  await waitUntilIdle(bar, garden)
  expect([bar, garden].map(({ relay }) => relay.mode())).toEqual(['relay', 'relay'])
  room.online = false
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(bar, garden)
  expect(garden.tables()).toHaveLength(1)
})

test('a hub that no other till reaches can still change tickets, and shares them later', async () => {
  const { room, tills } = await threeTills()
  const [bar, floor, garden] = tills
  await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(...tills)
  room.online = false
  await bar.sync()
  expect(bar.relay.mode()).toBe('relay')
  await disconnect(bar, tills)
  // The hub's mode stays 'relay' with nobody connected, because it needs no other till to accept a
  // command. The mode therefore doesn't tell whether anyone hears it, which is what `inRoom` is
  // for.
  expect(tills.map(({ relay }) => relay.mode())).toEqual(['relay', 'alone', 'alone'])
  // Otherwise it would tell its waiter that the kitchen has the order.
  expect(bar.syncer.inRoom()).toBe(false)
  expect(await change(bar, 't1', [dish('a'), dish('b')])).toBe('done')
  bar.app.network.off = false
  for (let turn = 0; turn < 3; turn++) await waitUntilIdle(...tills)
  for (const till of tills) expect(till.tables()).toEqual(garden.tables())
  expect(rowOf(garden, 't1')?.lines).toHaveLength(2)
})

test('a ticket paid at another till stays closed on a hub that lost its last writes', async () => {
  const { owner, tills } = await threeTills()
  const [bar, floor] = tills
  const order = command('ticket.save', { id: 't1', lines: [dish('a')] }, { deviceId: 'office' })
  await owner('POST /api/commands', { commands: [order] })
  for (const till of tills) await till.sync()
  // Taken before the payment, so t1 is still open in it. Bar accepts the sale as the hub and then
  // restarts with this copy.
  const before = bar.screen.envelope
  const { version, lines } = rowOf(floor, 't1') ?? {}
  const payments = [{ methodId: 'cash', amount: 100_000 }]
  const sale = { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, payments }
  expect(await floor.perform('sale.complete', sale)).toBe('done')
  await waitUntilIdle(...tills)
  await bar.restartWith(before)
  await waitUntilIdle(...tills)
  expect(tills.map((till) => till.tables())).toEqual([[], [], []])
})

test('a ticket paid offline in a closed shift isn’t open on the till that closed the shift', async () => {
  const { room, tills } = await threeTills()
  const [, floor, garden] = tills
  await floor.perform('shift.open', { id: 's1', storeId: 'main', staffId: 'ana', startingCash: 0 })
  await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  for (const till of [floor, ...tills]) await till.sync()
  room.online = false
  // Garden closes the shift without knowing that floor will still take a payment in it. The sale
  // then names a shift that is closed on garden, and must close the ticket there all the same.
  expect(await garden.perform('shift.close', { id: 's1', actualCash: 0 })).toBe('done')
  const { version, lines } = rowOf(floor, 't1') ?? {}
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const sale = { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, shiftId: 's1', payments }
  expect(await floor.perform('sale.complete', sale)).toBe('done')
  await waitUntilIdle(...tills)
  await garden.sync()
  await expect.poll(() => tills.map((till) => till.tables())).toEqual([[], [], []])

  // The internet is back too briefly for the till that has the payment.
  room.online = true
  await garden.sync()
  // The server hasn't got floor's payment, so its state still has t1, and garden shows it again
  // for now.
  expect(garden.tables()).toHaveLength(1)
  room.online = false
  await garden.sync()
  // Without internet the room counts again, so the payment that garden already knew has to close
  // the ticket a second time.
  await expect.poll(garden.tables).toEqual([])
})

test('a till that comes back in an outage doesn’t show a ticket that was paid before the hub changed', async () => {
  const { owner, room, tills } = await threeTills()
  const [bar, floor, garden] = tills
  await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  for (const till of [floor, ...tills]) await till.sync()
  // With all relays stopped, the payment goes to the server alone, and no hub has it in its log.
  for (const { relay } of tills) await relay.stop()
  const { version, lines } = rowOf(floor, 't1') ?? {}
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  await floor.perform('sale.complete', { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, payments })
  for (const till of [floor, garden]) await till.sync()
  await owner('POST /api/relay/designate', { hubDeviceId: 'garden' })
  for (const { relay } of [garden, floor]) await relay.start()
  // Bar learns who the new hub is but doesn't sync, so it still has the paid ticket when the
  // internet fails.
  await bar.relay.refreshRoster()
  room.online = false
  expect(bar.tables()).toHaveLength(1)
  await bar.relay.start()
  await waitUntilIdle(...tills)
  await bar.sync()
  await expect.poll(bar.tables).toEqual([])
})

test('a till that got an outdated ticket from the hub asks for the tickets again, but only once', async () => {
  const { room, tills } = await threeTills()
  const [, floor, garden] = tills
  await floor.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  for (const till of [floor, ...tills]) await till.sync()
  const { tickets, kitchenOrders } = garden.screen.envelope.state
  const { version, lines } = rowOf(floor, 't1') ?? {}
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  await floor.perform('sale.complete', { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, payments })
  await waitUntilIdle(...tills)
  // The entry of the payment, read before the syncs below, because entries that the server has are
  // removed from `peers`.
  const entry = garden.screen.envelope.relay?.peers?.at(-1) as TakenEntry
  for (const till of [...tills, ...tills]) await till.sync()
  room.online = false
  // Hands garden the tickets from before the payment, as a hub with outdated data would, so t1
  // opens again.
  await garden.syncer.ingestSnapshot({ storeId: 'main', tickets, kitchenOrders })
  expect(garden.tables()).toHaveLength(1)
  let requests = 0
  // Counts the requests and still passes them on, as the ticket can close only if the hub really
  // answers.
  const resync = () => {
    requests += 1
    garden.relay.resync()
  }
  garden.syncer.attachRelay({ ...garden.relay, resync })
  // The same entry comes three times and shows each time that t1 is outdated. One request has to
  // be enough, or a hub with old data would be asked without end.
  for (let entries = 0; entries < 3; entries++) await garden.syncer.ingest(entry)
  await garden.sync()
  await expect.poll(garden.tables).toEqual([])
  expect(requests).toBe(1)
})

test.each([
  ['the hub', 0, false],
  ['the hub, with its relay log,', 0, true],
  ['another till', 1, false],
  ['another till, with its relay log,', 1, true],
])('%s can change a ticket after a restart without its last order', async (_, place, hasEntry) => {
  const { tills } = await threeTills()
  const till = tills[place] as Till
  // Garden opens the ticket because it is neither of the tills that restart, which are at places 0
  // and 1.
  await tills[2].perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(...tills)
  const before = till.screen.envelope
  expect(await change(till, 't1', [dish('a'), dish('b')])).toBe('done')
  await waitUntilIdle(...tills)
  // With `hasEntry`, the till keeps its relay data but has the older tickets. Its notes then say
  // that it knows the last order while its ticket lacks the line b, so it can't go by the notes
  // alone.
  await till.restartWith(hasEntry ? ({ ...before, relay: till.screen.envelope.relay } as Envelope) : before)
  await waitUntilIdle(...tills)
  // `change` sends the version of the till's own copy, so this succeeds only if the till has
  // caught up with its lost order first.
  expect(await change(till, 't1', [dish('a'), dish('b'), dish('c')])).toBe('done')
  await waitUntilIdle(...tills)
  expect(rowOf(tills[2], 't1')?.lines).toHaveLength(3)
  for (const { tables } of tills) expect(tables()).toEqual(till.tables())
  for (const { sync } of tills) await sync()
  expect(tills.flatMap(({ screen }) => [...screen.envelope.outbox, ...(screen.envelope.rejected ?? [])])).toEqual([])
})

test('the only till of a shop can delete a ticket offline, though it is named as the hub', async () => {
  const { owner, room, till } = await openRoom()
  const bar = await till('bar')
  await bar.relay.refreshRoster()
  await owner('POST /api/relay/designate', { hubDeviceId: 'bar' })
  await bar.relay.start()
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await bar.sync()
  room.online = false
  await bar.sync()
  // A till that lost its hub may not delete tickets. Here no other till exists that could work on
  // t1, so being alone is no reason to refuse.
  expect(await bar.perform('ticket.delete', { id: 't1', voidReason: { reason: 'Gone' } })).toBe('done')
})

test('a former hub that starts while the server doesn’t answer joins the new hub', async () => {
  const { room, owner, shop, tills } = await threeTills()
  const [bar, floor] = tills
  await bar.relay.stop()
  shop.clock.now += 360_000
  await owner('POST /api/relay/designate', { hubDeviceId: 'floor' })
  // Bar is left out, so it still takes itself for the hub when it starts.
  for (const till of tills.slice(1)) await till.sync()
  await expect.poll(() => floor.relay.role()).toBe('hub')
  room.silent = true
  // Not awaited yet, because the server doesn't answer and the start may depend on messages from
  // the room. These are handled by the wait on the next line.
  const started = bar.relay.start()
  await waitUntilIdle(...tills)
  await started
  for (let turn = 0; turn < 2; turn++) await waitUntilIdle(...tills)
  expect(tills.map(({ relay }) => `${relay.role()} ${relay.mode()}`)).toEqual([
    'client relay',
    'hub relay',
    'client relay',
  ])
})

test.each([true, false])(
  'a former hub that reached nobody joins the new hub once the server is back (restarted: %s)',
  async (isRestarted) => {
    const { room, owner, shop, tills } = await threeTills()
    const [bar] = tills
    // In the other case the relay is still running, and `start` below is called on it once more.
    if (isRestarted) await bar.relay.stop()
    await owner('POST /api/relay/designate', { hubDeviceId: 'floor' })
    room.online = false
    bar.app.network.off = true
    await bar.relay.start()
    await bar.sync()
    // Bar reaches neither the server nor the room, so it can't know that floor was named and goes
    // on as the hub.
    expect(bar.relay.role()).toBe('hub')
    room.online = true
    bar.app.network.off = false
    shop.clock.now += 60_000
    await bar.sync()
    // The role may change after `sync` has returned, so it is polled.
    await expect.poll(() => bar.relay.role()).toBe('client')
  },
)

test('a phone doesn’t show a paid ticket again after the hub changed back', async () => {
  const { lead, tills } = await threeTills()
  const [bar, phone, garden] = tills
  await phone.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(...tills)
  await lead(garden)
  await garden.perform('shift.open', { id: 's1', storeId: 'main', staffId: 'ana', startingCash: 0 })
  const { version, lines } = rowOf(garden, 't1') ?? {}
  const payments = [{ methodId: 'cash', amount: 100_000 }]
  const sale = { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, shiftId: 's1', payments }
  expect(await garden.perform('sale.complete', sale)).toBe('done')
  await waitUntilIdle(...tills)
  for (const till of [phone, garden, bar, phone, garden, bar]) await till.sync()
  const { envelope } = phone.screen
  // The phone restarts as a waiter's device with an empty audit, so it can't find out from there
  // that t1 was paid.
  const principal = { ...envelope.principal, profile: 'waiter' }
  await phone.restartWith({ ...envelope, principal, state: { ...envelope.state, audit: [] } } as Envelope)
  await lead(bar)
  // Bar leads again with what it knew and learned since. Neither it nor the phone may bring back
  // t1 from the time before garden led.
  expect(tills.map((till) => till.tables())).toEqual([[], [], []])
})

test('a new hub gets a payment that the former hub took while no other till reached it', async () => {
  const { lead, tills } = await threeTills()
  const [bar, , garden] = tills
  await garden.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(...tills)
  // Set directly and not with `disconnect`, so the other tills aren't given time to notice. Bar
  // then accepts the payment as a hub that nobody hears.
  bar.app.network.off = true
  const { version, lines } = rowOf(bar, 't1') ?? {}
  const payments = [{ methodId: 'cash', amount: 100_000 }]
  const sale = { storeId: 'main', lines, ticketId: 't1', expectedVersion: version, payments }
  expect(await bar.perform('sale.complete', sale)).toBe('done')
  bar.app.network.off = false
  // Garden was never told of the payment, so it has to get it from bar when bar joins as a client.
  await lead(garden)
  expect(tills.map((till) => till.tables())).toEqual([[], [], []])
})

test('an order saved from an outdated copy of its ticket is refused by the hub', async () => {
  const { tills } = await threeTills()
  const [bar, floor] = tills
  await bar.perform('ticket.save', { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a')] })
  await waitUntilIdle(...tills)
  // Remembered before bar's change. Floor gets that change soon after, so `change` would send the
  // current marks; the old ones have to be passed by hand, like a screen that was opened earlier.
  const { revision, version } = rowOf(floor, 't1') ?? {}
  expect(await change(bar, 't1', [dish('a'), dish('b')])).toBe('done')
  await waitUntilIdle(...tills)
  const marks = { expectedRevision: revision, expectedVersion: version }
  const late = { id: 't1', name: 'Table 1', storeId: 'main', lines: [dish('a'), dish('c')], ...marks }
  // Drafts made without the hub are merged, but a save that reaches the hub with an old revision
  // is refused. Bar's b stays, and floor's c isn't added.
  expect(await floor.perform('ticket.save', late)).toBe('TICKET_REVISION_CONFLICT')
  expect(rowOf(bar, 't1')?.lines.map(({ id }) => id)).toEqual(['a', 'b'])
})
