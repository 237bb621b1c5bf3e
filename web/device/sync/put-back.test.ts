/*
 * Runs two tills against a server that is replaced by one started from an earlier copy of its
 * journal, and checks that the shop's data comes back from what the tills had sent. `room` holds
 * the clock and the current server, which both tills share. A typical test takes a copy, does some
 * work, puts the copy back, and then syncs the tills in an order that makes one wait for the
 * other. The copy must be taken before the work that is to be lost. Some tests call the functions
 * directly with an envelope made by hand.
 */
import { expect, test } from 'vitest'
import { memoryJournal } from '../../../server/journal.ts'
import type { JournalRow } from '../../../server/records.ts'
import { createShopServer } from '../../../server/server.ts'
import { serverFetch } from '../../../server/test-fetch.ts'
import type { PlainObject } from '../../../shared/core/validate.ts'
import type { State } from '../../../shared/state/model.ts'
import { command, item, NOON, shop } from '../../../shared/testing/shop.ts'
import type { PushRequest } from '../../../shared/wire/exchange.ts'
import type { Envelope } from '../envelope.ts'
import { withCarried } from '../relay/carried.ts'
import { createMemoryStorage } from '../store/memory-storage.ts'
import { createWaitReasons } from '../wait-reasons.ts'
import { openSyncingTill, openWindow } from './fake-window.ts'
import { missingRows, requeueLost, withSent } from './put-back.ts'

const MINUTE = 60_000
const firstState = () =>
  shop({
    items: [item('coffee', 20_000), item('cake', 30_000)],
    customers: [{ id: 'dewi', name: 'Dewi' }],
    staff: [{ id: 'owner', name: 'Owner', role: 'owner', active: true }],
  })
const coffee = { id: 'c', itemId: 'coffee', quantity: 1 }
const cake = { id: 'k', itemId: 'cake', quantity: 1 }
/**
 * Counts the lines of each ticket, then of each sale: [[1], [2]] means one open ticket with one
 * line and one sale with two.
 */
const dishes = ({ tickets, sales }: State) => [tickets, sales].map((rows) => rows.map(({ lines }) => lines.length))

/** Two tills of a shop whose server can be restored from a copy of its journal. */
async function room() {
  // The server and both tills read this clock, so a test can let the waiting time pass at once.
  const clock = { now: Date.parse(NOON) }
  const iso = () => new Date(clock.now).toISOString()
  const start = (journal = memoryJournal()) => ({
    journal,
    server: createShopServer({ journal, firstState, now: () => clock.now, mail: () => undefined }),
  })
  // `putBack` replaces this. The tills and `state` look it up at each call, so they reach the
  // restored server without being opened again.
  let now = start()
  // Created before any copy is taken, so a server restored from a copy still accepts it.
  const key = now.server.newOwnerKey()
  const open = (id: string) =>
    openSyncingTill(
      id,
      serverFetch(() => now.server),
      key,
      iso,
    )
  const [one, two] = [await open('one'), await open('two')] as const
  const sync = async (...tills: Array<typeof one>) => {
    // One till after the other, so the order of the arguments decides whose commands reach the
    // server first.
    for (const { engine } of tills) await engine.sync(false)
  }
  function putBack(rows: JournalRow[]) {
    clock.now += 5 * MINUTE
    // The server gets an array of its own, so that a test can put the same copy back twice.
    now = start(memoryJournal(rows.slice()))
  }
  return {
    one,
    two,
    clock,
    sync,
    putBack,
    state: () => now.server.shop.state,
    copy: () => now.journal.rows.slice(),
    /** One till is off for longer than the other waits. */
    async putBackWithout({ till }: typeof one, other: typeof one, rows: JournalRow[]) {
      putBack(rows)
      till.offline = true
      // With this sync, the till notices the restore and starts to wait. An hour is longer than
      // the half hour that it waits for others, so the next two syncs send what it held back.
      await sync(other)
      clock.now += 60 * MINUTE
      await sync(other, other)
    },
    async work({ id, engine }: typeof one, type: string, data: PlainObject) {
      // The id contains the time. Without this step, two commands of the same till could get the
      // same id.
      clock.now += MINUTE / 2
      await engine.enqueue(command(type, data, { id: `${id}-${clock.now}`, deviceId: id, at: iso() }))
      await sync(one, two)
    },
    // For each till, the number of queued commands and the refused rows.
    left: () => [one, two].map(({ till: { envelope } }) => [envelope?.outbox.length, envelope?.rejected ?? []]),
  }
}

/** Both tills serve two tables, and one of them takes the money for the first. */
async function serveTables({ one, two, work, sync }: Awaited<ReturnType<typeof room>>) {
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee] })
  await work(two, 'ticket.lines.add', { id: 't', lines: [cake] })
  await work(one, 'ticket.save', { id: 'u', name: 'M2', lines: [cake] })
  // The sale names the version of the ticket that till two has seen, with the lines of both tills.
  const expectedVersion = two.till.envelope?.state.tickets[0]?.version
  const payments = [{ methodId: 'cash', amount: 50_000 }]
  const sale = { id: 's', ticketId: 't', expectedVersion, lines: [coffee, cake], payments, customerId: 'dewi' }
  await work(two, 'sale.complete', sale)
  // `work` syncs till one before till two, so till one hasn't seen the sale yet.
  await sync(one)
}

const NOTHING_LEFT = [
  [0, []],
  [0, []],
]

test('a restored server gets back all commands that the tills had sent, in their old order', async () => {
  // This copy is from before the first ticket, so the restored server has neither tables nor sales
  // and depends on the tills for all of them.
  const all = await room()
  const { one, two, work, sync, state } = all
  const copy = all.copy()
  await serveTables(all)
  expect(dishes(state())).toEqual([[1], [2]])
  all.putBack(copy)
  // The till that took the money syncs before the one that opened the table, with another order.
  await work(two, 'ticket.lines.add', { id: 'u', lines: [coffee] })
  await sync(two, one, two)
  // Table `u` has its cake from before the restore and the coffee ordered after it. The sale has
  // both its lines again, and its ticket is closed.
  expect(dishes(state())).toEqual([[2], [2]])
  expect(all.left()).toEqual(NOTHING_LEFT)
})

test('a till keeps its last 500 sent commands, also if they are more than a week old', () => {
  const sent = Array.from({ length: 1_001 }, (_, at) => command('cash.move', {}, { id: `done-${at}` }))
  const today = command('cash.move', {}, { id: 'today', at: '2026-03-12T04:00:00.000Z' })
  // Of `done-0` to `done-1000`, the last 500 begin with `done-501`. Together with `today`, that
  // makes 501.
  const kept = withSent({ sent } as unknown as Envelope, [today], today.at).sent?.map(({ id }) => id)
  expect([kept?.length, kept?.[0], kept?.at(-1)]).toEqual([501, 'done-501', 'today'])
})

test('a till keeps no PIN hashes in its sent commands, but the owner’s browser does', () => {
  const hired = command('entity.upsert', { id: 'ana', name: 'Ana', pinHash: 'a'.repeat(64), pinSalt: 'salt' })
  const sentBy = (kind: string) => withSent({ principal: { kind } } as unknown as Envelope, [hired], hired.at).sent
  // The salt goes with the hash. The rest of the command stays as it was sent, so it can still be
  // sent again.
  expect(sentBy('device')).toEqual([{ ...hired, data: { id: 'ana', name: 'Ana' } }])
  // The owner's own browser gives it back to a server that was restored from a copy.
  expect(sentBy('owner')).toEqual([hired])
})

test('a sale waits after a restore until the server has its seller’s new PIN again', () => {
  const pin = {
    id: 'pin',
    type: 'entity.upsert',
    entity: 'staff',
    refId: 'ana',
    actor: 'owner',
    deviceId: 'office',
    at: NOON,
  }
  const sold = ['ana', 'budi'].map((actor) => command('sale.complete', {}, { id: `by-${actor}`, actor }))
  const state = shop({ audit: [pin] })
  const envelope = { version: 1, deviceId: 'till-1', state, outbox: [], sent: sold } as unknown as Envelope
  // The old state lists the change to `ana`, and the restored shop doesn't. So her sale goes
  // behind the row `pin`, which another device has to bring back. Nothing that `budi` needs is
  // lost, so his list is empty.
  const { putBack } = requeueLost(envelope, shop(), { known: new Set(), refused: new Set() }, NOON)
  expect(putBack?.behind).toEqual({ 'by-ana': ['pin'], 'by-budi': [] })
})

test('commands that need another till’s order wait for that till after a restore', async () => {
  const all = await room()
  const { one, two, clock, sync, state } = all
  const copy = all.copy()
  await serveTables(all)
  all.putBack(copy)
  one.till.offline = true
  await sync(two)
  // The server lacks commands at this point, but the till still waits for their sender, so they
  // don't count as missing yet.
  expect(missingRows(two.till.envelope, new Date(clock.now).toISOString())).toEqual([])
  clock.now += 60 * MINUTE
  await sync(two, two)
  // The wait is over, but the ticket that till two's commands need is still absent, so the server
  // refuses them.
  expect(two.engine.status().lastError).toMatch(/refused/)
  clock.now += 12 * 60 * MINUTE
  one.till.offline = false
  // Till one brings the tables back first. Then till two sends its refused commands again by
  // itself, and the error disappears.
  await sync(one, one, two, two)
  expect(dishes(state())).toEqual([[1], [2]])
  expect(all.left()).toEqual(NOTHING_LEFT)
  expect(two.engine.status().lastError).toBe('')
})

test('a till waits half an hour for the others after a restore, also if its clock was set back', async () => {
  const all = await room()
  const { two, clock, sync, left } = all
  const copy = all.copy()
  await serveTables(all)
  all.putBack(copy)
  all.one.till.offline = true
  clock.now += 20 * MINUTE
  await sync(two)
  const waits = () => left()[1]?.[0]
  expect(waits()).toBeGreaterThan(0)
  // The clock is now earlier than when the till noticed the restore. Another 31 minutes lead to
  // only 11 minutes after that moment. If the till still counted from there, it would go on
  // waiting, so the wait has to start again from the earlier time.
  clock.now -= 20 * MINUTE
  await sync(two)
  clock.now += 31 * MINUTE
  await sync(two, two)
  expect(waits()).toBe(0)
})

test('a sale closes its ticket after a restore, though the ticket’s till returns much later', async () => {
  const all = await room()
  const { one, two, clock, sync, state, work } = all
  const sell = (id: string, shiftId: string, more: PlainObject) =>
    work(two, 'sale.complete', { id, shiftId, payments: [{ methodId: 'cash', amount: 20_000 }], ...more })
  await work(two, 'shift.open', { id: 'early', staffId: 'owner', startingCash: 0 })
  // Shift `early` is open in this copy. Its closing, the next shift and both sales are lost with
  // the restore.
  const copy = all.copy()
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee] })
  await sell('table', 'early', { ticketId: 't', lines: [coffee] })
  await work(two, 'shift.close', { id: 'early', actualCash: 20_000 })
  await work(two, 'shift.open', { id: 'late', staffId: 'owner', startingCash: 0 })
  await sell('counter', 'late', { lines: [{ ...coffee, id: 'd' }] })
  all.putBack(copy)
  one.till.offline = true
  await sync(two, two)
  // During the wait, the sale of the absent ticket is held back and not sent, so there is nothing
  // to refuse.
  expect(two.till.envelope?.rejected ?? []).toEqual([])
  clock.now += 60 * MINUTE
  await sync(two, two)
  // The counter sale needs nothing from till one and gets in. The table's sale does need its
  // ticket, so it is still absent.
  expect(state().sales.map(({ id }) => id)).toEqual(['counter'])
  // The table arrives after a second restore, while the tills wait for each other.
  all.putBack(copy)
  await sync(two)
  one.till.offline = false
  await sync(one, one, two, two)
  // The ticket came back and its sale closed it, so no table is open and each of the two sales has
  // one line.
  expect(dishes(state())).toEqual([[], [1, 1]])
  expect(all.left()).toEqual(NOTHING_LEFT)
})

test('a shift that another till closed is closed again after a restore, before the next one opens', async () => {
  const all = await room()
  const { one, two, sync, state, work } = all
  await work(two, 'shift.open', { id: 'early', staffId: 'owner', startingCash: 0 })
  await sync(one)
  const copy = all.copy()
  await work(one, 'shift.close', { id: 'early', actualCash: 0 })
  await work(two, 'shift.open', { id: 'late', staffId: 'owner', startingCash: 0 })
  all.putBack(copy)
  // Till two syncs first, when the server still has `early` open and only till one can close it.
  // Its opening of `late` has to wait for that.
  await sync(two)
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee] })
  await sync(one, two)
  expect(state().shifts.map(({ status }) => status)).toEqual(['closed', 'open'])
  expect(all.left()).toEqual(NOTHING_LEFT)
})

test('tills whose commands came in another order don’t wait again after a second restore', async () => {
  const all = await room()
  const { one, two, clock, sync, state, work } = all
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee] })
  const copy = all.copy()
  await work(one, 'ticket.save', { id: 'v', name: 'M3', lines: [coffee] })
  // No till can send this again.
  await one.engine.persist((latest) => ({ ...latest, sent: [] }))
  await work(one, 'ticket.lines.add', { id: 't', lines: [cake] })
  // The line needs an id of its own, because till one has just added a cake with the id `k` to the
  // same ticket.
  await work(two, 'ticket.lines.add', { id: 't', lines: [{ ...cake, id: 'l' }] })
  all.putBack(copy)
  one.till.offline = true
  await sync(two)
  // Till two gives up waiting and sends its cake before till one's. From now on, the server has
  // the two orders the other way round.
  clock.now += 60 * MINUTE
  await sync(two)
  one.till.offline = false
  await work(one, 'ticket.save', { id: 'u', name: 'M2', lines: [coffee] })
  await sync(one, two)
  // Ticket `t` has its coffee and both cakes, and `u` has one line. Ticket `v` stays lost, because
  // its command was removed from the sent ones.
  expect(dishes(state())).toEqual([[3, 1], []])
  // Only five minutes pass from here on, so a till that waited half an hour again would leave
  // lines out of the result.
  all.putBack(copy)
  await sync(two, one, two, one, two)
  expect(dishes(state())).toEqual([[3, 1], []])
  expect(all.left()).toEqual(NOTHING_LEFT)
})

test('an order for a split bill waits for the split after a restore', async () => {
  const all = await room()
  const { one, two, sync, state, work } = all
  const copy = all.copy()
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee, cake] })
  await work(two, 'ticket.split', { id: 't', newId: 'u', lineIds: ['k'] })
  await sync(one)
  // The three commands form a chain across the tills: till one's ticket, till two's split, till
  // one's order for the new ticket. Each needs the one before it, so the tills have to take turns
  // after the restore.
  await work(one, 'ticket.lines.add', { id: 'u', lines: [{ ...coffee, id: 'late' }] })
  all.putBack(copy)
  // News that arrive during a sync are handled by the next one.
  await sync(one, two, one, two, one)
  expect(dishes(state())).toEqual([[1, 2], []])
  expect(all.left()).toEqual(NOTHING_LEFT)
})

test('a removed dish stays removed after a restore, though a later order arrived first', async () => {
  const all = await room()
  const { one, two, sync, state, work } = all
  const copy = all.copy()
  await work(one, 'ticket.lines.add', { id: 't', name: 'M1', lines: [coffee, cake] })
  const { revision: expectedRevision } = two.till.envelope?.state.tickets[0] ?? {}
  // This save removes the cake by leaving it out, and names the revision of the ticket that still
  // had it.
  await work(two, 'ticket.save', { id: 't', name: 'M1', lines: [coffee], expectedRevision })
  await work(two, 'ticket.lines.add', { id: 't', lines: [{ ...coffee, id: 'late' }] })
  await all.putBackWithout(one, two, copy)
  one.till.offline = false
  await sync(one, one, two, two, one)
  // The two lines are the first coffee and the late one. Three would mean that till one's order
  // had brought the removed cake back.
  expect(dishes(state())).toEqual([[2], []])
  // By now, the till has the commands in another order.
  all.putBack(copy)
  await sync(one, two, one, two, one, two)
  expect(dishes(state())).toEqual([[2], []])
  expect(all.left()).toEqual(NOTHING_LEFT)
})

test('a dish removed from a split bill stays removed after a restore, though its ticket comes later', async () => {
  const all = await room()
  const { one, two, sync, state, work } = all
  const copy = all.copy()
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee, { ...cake, quantity: 2 }] })
  await work(two, 'ticket.split', { id: 't', newId: 'u', lineIds: ['k'] })
  // The split has added a second ticket, `u`, to the list. The next save lowers its cake from two
  // to one.
  const { revision: expectedRevision } = two.till.envelope?.state.tickets[1] ?? {}
  await work(two, 'ticket.save', { id: 'u', name: 'M1', lines: [cake], expectedRevision })
  await all.putBackWithout(one, two, copy)
  one.till.offline = false
  await sync(one, one, two, two)
  // One coffee and one cake are left. A 2 would mean that the split had been applied again without
  // the later change.
  expect(state().tickets.flatMap(({ lines }) => lines.map(({ quantity }) => quantity))).toEqual([1, 1])
  expect(all.left()).toEqual(NOTHING_LEFT)
})

test('an order waits after a restore until the server, and not only the hub, has the previous one', async () => {
  const all = await room()
  const { one, two, sync, state, work } = all
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee] })
  const copy = all.copy()
  await work(one, 'ticket.lines.add', { id: 't', lines: [{ ...coffee, id: 'next' }] })
  const round = one.till.envelope?.sent?.at(-1)
  await work(two, 'ticket.lines.add', { id: 't', lines: [cake] })
  all.putBack(copy)
  one.till.offline = true
  await sync(two)
  // Gives till two the order as another till would pass it on. Till two now knows the command, but
  // the server still lacks it.
  if (round) await two.engine.ingest({ id: round.id, from: 'one', cmd: round, at: round.at, lseq: 1, sig: '' })
  await sync(two)
  // The server has just the first coffee, and till two's cake is still queued. Knowing the
  // previous order from a peer doesn't end the wait.
  expect([dishes(state()), all.left()[1]]).toEqual([
    [[1], []],
    [1, []],
  ])
  one.till.offline = false
  await work(one, 'ticket.save', { id: 'u', name: 'M2', lines: [cake] })
  await sync(one, two)
  expect(dishes(state())).toEqual([[3, 1], []])
  expect(all.left()).toEqual(NOTHING_LEFT)
})

test('a refused command that another till had sent instead is also resent after a restore', async () => {
  const all = await room()
  const { one, two, sync, state, work } = all
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee] })
  const copy = all.copy()
  const round = command('ticket.lines.add', { id: 't', lines: [cake] }, { deviceId: 'two' })
  const refused = { id: round.id, command: round, code: 'UNKNOWN_TICKET', message: '', status: 409, at: NOON }
  // The same command is refused at till two and queued at till one, so till one can get it
  // accepted in till two's name.
  await two.engine.persist((latest) => ({ ...latest, rejected: [refused] }))
  await one.engine.persist((latest) => ({ ...latest, outbox: [round] }))
  await sync(one, two)
  // The pull drops the refusal, because the server now lists the command with the same id and
  // device.
  expect([dishes(state()), two.till.envelope?.rejected]).toEqual([[[2], []], []])
  // Till one can't send the command again, so it can only come back from till two, where it was
  // once refused.
  await one.engine.persist((latest) => ({ ...latest, sent: [] }))
  all.putBack(copy)
  await work(two, 'ticket.save', { id: 'u', name: 'M2', lines: [coffee] })
  await sync(two)
  expect(dishes(state())).toEqual([[2, 1], []])
})

test('a kitchen status waits after a restore until the server has its order again', async () => {
  const all = await room()
  const { one, two, work, sync, state, left } = all
  await work(one, 'plugins.enable', { id: 'production' })
  const copy = all.copy()
  await work(one, 'ticket.save', { id: 't', name: 'M1', lines: [coffee] })
  await work(one, 'production.send', { ticketId: 't' })
  // The status names the kitchen order by its id, so it can't be applied before till one has sent
  // that order again.
  await work(two, 'kitchen.status', { id: state().kitchenOrders[0]?.id, status: 'ready' })
  await sync(one)
  all.putBack(copy)
  await sync(two, one, two, two)
  expect([state().kitchenOrders.map(({ status }) => status), left()]).toEqual([['ready'], NOTHING_LEFT])
})

test('commands carried for other tills follow this till’s own after a restore', () => {
  const [own, theirs] = [
    command('ticket.lines.add', { id: 't', lines: [coffee] }, { id: 'own', deviceId: 'one' }),
    command('ticket.merge', { ids: ['t', 'u'], targetId: 'u' }, { id: 'theirs', deviceId: 'two' }),
  ]
  const entry = { id: 'theirs', from: 'two', cmd: theirs, at: NOON, lseq: 1, sig: '' }
  // `behind` lists what each command waits for, here nothing. `again` names the commands that the
  // till sends once more.
  const putBack = { at: NOON, gone: [], behind: { own: [] }, again: ['own'] }
  const till = { version: 1, state: firstState(), deviceId: 'one', outbox: [own], relay: { peers: [entry] }, putBack }
  expect(withCarried(till, [own]).carried).toMatchObject([{ command: { id: 'theirs' }, after: 'own' }])
  const late = command('cash.move', { shiftId: 'd' }, { id: 'late', deviceId: 'one' })
  const both = { ...putBack, behind: { own: [], late: [] } }
  // `late` is last in the batch but isn't in `again`, so the carried command still follows `own`.
  expect(withCarried({ ...till, putBack: both }, [own, late]).carried).toMatchObject([{ after: 'own' }])
  // A third till hasn't sent its order for one of these tables.
  const round = { id: 'r', type: 'ticket.save', entity: null, actor: 'owner', deviceId: 'three', at: NOON, refId: 'u' }
  const waitReasonOf = createWaitReasons({ ...till, putBack: { ...putBack, gone: [round] } }, NOON)
  // The lost row concerns table `u`. The merge includes that table and has to wait, while `own`
  // only adds to `t` and can go.
  expect([own, theirs].map(waitReasonOf)).toEqual([null, 'lost'])
})

test('a till lists the commands that a restored server lacks and that it can no longer send', async () => {
  const all = await room()
  const { one, two, clock, sync, state } = all
  const copy = all.copy()
  await serveTables(all)
  all.putBack(copy)
  // With their sent commands gone, neither till can repair the server, so the lost work can only
  // be listed.
  for (const { engine } of [one, two]) await engine.persist((latest) => ({ ...latest, sent: [] }))
  await sync(one, two)
  clock.now += 60 * MINUTE
  await sync(one, two)
  expect(dishes(state())).toEqual([[], []])
  const missing = missingRows(one.till.envelope, new Date(clock.now).toISOString())
  // The rows come from what the till still knows. The sale shows its total and the customer's
  // name, found by the id `dewi`.
  expect(missing.map(({ type, total, customer }) => [type, total, customer])).toEqual([
    ['ticket.save', undefined, undefined],
    ['ticket.lines.add', undefined, undefined],
    ['ticket.save', undefined, undefined],
    ['sale.complete', 50_000, 'Dewi'],
  ])
  expect(one.engine.status().lastError).toMatch(/4 operations are missing/)
})

test('a till sends nothing to the server of another shop, and keeps its own data', async () => {
  const all = await room()
  const { one, sync, state } = all
  await serveTables(all)
  const before = one.till.envelope?.state
  // The server still accepts the same key.
  all.putBack(all.copy().filter(({ kind }) => kind === 'secret'))
  one.till.offline = true
  await all.work(one, 'ticket.save', { id: 'v', name: 'M3', lines: [coffee] })
  one.till.offline = false
  await sync(one)
  expect(dishes(state())).toEqual([[], []])
  // Only the new ticket is queued. The commands sent earlier aren't put back into the queue for a
  // shop that they don't belong to.
  expect(one.till.envelope?.outbox).toHaveLength(1)
  expect(one.till.envelope?.state.sales).toEqual(before?.sales)
  expect(one.engine.status().lastError).toMatch(/another shop/)
  expect(one.till.envelope?.elsewhere).toBe(true)
})

test('a sale at changed prices counts after a restore once those prices are entered again', async () => {
  const all = await room()
  const { one, two, clock, sync, state } = all
  const copy = all.copy()
  const change = async (id: string, price: number) => {
    await one.engine.enqueue(command('entity.upsert', { id, price }, { entity: 'items', deviceId: 'one' }))
    await sync(one, two)
  }
  await change('coffee', 25_000)
  const sell = async (line: typeof coffee, amount: number) => {
    const { catalogVersion = '', catalogSnapshots } = two.till.envelope ?? {}
    const payments = [{ methodId: 'cash', amount }]
    clock.now += MINUTE
    const at = new Date(clock.now).toISOString()
    const sale = command('sale.complete', { id: line.id, lines: [line], payments }, { deviceId: 'two', at })
    // The sale names the catalogue that the till used, and the snapshot holds its prices.
    await two.engine.enqueue({ ...sale, catalogVersion }, { snapshot: catalogSnapshots?.[catalogVersion] ?? null })
    await sync(two)
  }
  await sell(coffee, 25_000)
  await sell(cake, 30_000)
  expect(state().sales).toHaveLength(2)
  // No till has the earlier catalogue any more.
  await change('cake', 35_000)
  all.putBack(copy)
  await one.engine.persist((latest) => ({ ...latest, sent: [] }))
  await sync(two)
  clock.now += 60 * MINUTE
  await sync(two, two)
  // The restored server has coffee at 20,000 and cake at 30,000. The cake was sold at that price
  // and counts. The coffee was sold at 25,000, which the server no longer knows, so that sale is
  // refused.
  expect(state().sales.map(({ total }) => total)).toEqual([30_000])
  expect(two.till.envelope?.rejected).toMatchObject([{ code: 'CATALOG_VERSION_UNKNOWN', sale: { total: 25_000 } }])
  await change('coffee', 25_000)
  await sync(two, two)
  // With coffee at 25,000 again, the refused sale is sent once more without anyone asking for it,
  // and comes after the cake.
  expect(state().sales.map(({ total }) => total)).toEqual([30_000, 25_000])
  expect(two.till.envelope?.rejected).toEqual([])
})

test('each sale counts at the prices of its own till after two tills changed prices offline', async () => {
  const { one, two, sync, state, left } = await room()
  const price = ({ id, engine }: typeof one, itemId: string, amount: number) =>
    engine.enqueue(command('entity.upsert', { id: itemId, price: amount }, { entity: 'items', deviceId: id }))
  const sell = async ({ id, till, engine }: typeof one, amount: number) => {
    const { catalogVersion = '', catalogSnapshots } = till.envelope ?? {}
    const payments = [{ methodId: 'cash', amount }]
    const sale = command('sale.complete', { lines: [coffee, cake], payments }, { deviceId: id })
    await engine.enqueue({ ...sale, catalogVersion }, { snapshot: catalogSnapshots?.[catalogVersion] ?? null })
  }
  for (const { till } of [one, two]) till.offline = true
  await price(one, 'cake', 40_000)
  await price(two, 'coffee', 25_000)
  // Coffee at the new 25,000 and cake at the old 30,000, since this till doesn't know the other's
  // change. The next sale has coffee at 15,000 and comes to 45,000.
  await sell(two, 55_000)
  await price(two, 'coffee', 15_000)
  await sell(two, 45_000)
  await sell(one, 60_000)
  for (const { till } of [one, two]) till.offline = false
  // The second sync of till one fetches the coffee price of till two. Its next sale combines
  // 15,000 for coffee with its own 40,000 for cake.
  await sync(one, two, one)
  await sell(one, 55_000)
  await sync(one)
  // Till one synced first, so its 60,000 comes before the two sales of till two. No total was
  // worked out again with the other till's prices.
  expect(state().sales.map(({ total }) => total)).toEqual([60_000, 55_000, 45_000, 55_000])
  expect(left()).toEqual(NOTHING_LEFT)
})

/** One till deletes a table that the other opened. */
async function deleteTable({ one, two, work, sync }: Awaited<ReturnType<typeof room>>) {
  await work(two, 'ticket.save', { id: 't', name: 'M1', lines: [coffee] })
  await sync(one)
  const { revision: expectedRevision } = one.till.envelope?.state.tickets[0] ?? {}
  const approval = { staffId: 'owner', self: true, actions: [{ action: 'ticket.delete' as const, lines: 1 }] }
  const gone = { id: 't', expectedRevision, voidReason: { reason: 'Gone' } }
  await one.engine.enqueue(command('ticket.delete', gone, { actor: 'owner', deviceId: 'one', approval }))
  await sync(one)
}

test('a deleted ticket stays deleted after a restore, though its till sends the order later', async () => {
  const all = await room()
  const { one, two, sync, state, left } = all
  const copy = all.copy()
  await deleteTable(all)
  expect(dishes(state())).toEqual([[], []])
  await all.putBackWithout(two, one, copy)
  // The server has no such ticket while till two is away, so the deletion is refused. It has to be
  // kept, or the table would stay open once till two sends its order.
  expect(one.till.envelope?.rejected).toMatchObject([{ code: 'UNKNOWN_TICKET' }])
  two.till.offline = false
  await sync(two, one, one, two)
  expect(dishes(state())).toEqual([[], []])
  expect(left()).toEqual(NOTHING_LEFT)
})

test('a deleted ticket stays deleted after a restore, though its order was refused at first', async () => {
  const all = await room()
  const { one, two, clock, sync, state, left } = all
  const copy = all.copy()
  await deleteTable(all)
  all.putBack(copy)
  two.till.offline = true
  const offer = (active: boolean) =>
    one.engine.enqueue(command('entity.upsert', { id: 'coffee', active }, { entity: 'items', deviceId: 'one' }))
  // Makes the server refuse till two's order, which contains this item.
  await offer(false)
  await sync(one)
  two.till.offline = false
  await sync(two, one, one)
  const [refused] = two.till.envelope?.rejected ?? []
  expect(refused).toMatchObject({ code: 'ITEM_INACTIVE', command: { type: 'ticket.save' } })
  clock.now += 60 * MINUTE
  await offer(true)
  await sync(one, one)
  // The refused order is queued again by hand. Once it is accepted, till one's deletion has to
  // follow, though its wait ended long ago.
  await two.engine.requeue(refused?.id ?? '')
  await sync(two, one, one, two)
  expect(dishes(state())).toEqual([[], []])
  expect(left()).toEqual(NOTHING_LEFT)
})

test('the queue is sent though the server answers SERVER_PUT_BACK for a command that it listed itself', async () => {
  // The till and the server both have this state, so the till sees no sign of a restore in it.
  const told = { ...firstState(), audit: [{ id: 'x', type: 'shift.open', deviceId: 'two' }] } as unknown as State
  const waits = command('shift.open')
  const till = { version: 1, state: told, outbox: [waits], deviceId: 'one', shop: 's' }
  const window = await openWindow(createMemoryStorage(till), {
    '/api/bootstrap': () => ({ state: told, shop: 's', etag: 's.1' }),
    '/api/commands': (body) => {
      // `after` names commands that the server must already have. This server turns down each push
      // that names one, so the queue only empties if the till sends it again without that list.
      if ((body as PushRequest).after?.length) throw Object.assign(new Error('Lacks x'), { code: 'SERVER_PUT_BACK' })
      return { accepted: [waits.id], rejected: [] }
    },
  })
  await window.sync(false)
  expect(window.screen.envelope?.outbox).toEqual([])
})
