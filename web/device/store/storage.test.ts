/*
 * Runs the device's storage against databases in memory: ordinary changes, damaged pieces, a full
 * disk and a lost connection. To see what was really stored, the tests read through a new storage
 * on the same databases, since the first one could answer from what it remembers. Damage is made
 * by writing over single pieces after `writeWorkspace` has stored a complete workspace. Where the
 * amount written matters, the characters handed to `put` are counted.
 */
import { expect, test, vi } from 'vitest'
import { buildCatalogSnapshot } from '../../../shared/state/snapshot.ts'
import { dice } from '../../../shared/testing/random-day.ts'
import { command, shop } from '../../../shared/testing/shop.ts'
import type { Envelope } from '../envelope.ts'
import { createBridge } from '../hardware/bridge.ts'
import { createMemoryDatabases, LOST } from './memory-storage.ts'
import { type Path, type PieceStore, readPieces, writePieces } from './pieces.ts'
import { createStorage } from './storage.ts'
import { writeWorkspace } from './stored-workspace.ts'
import { workspaceText } from './workspace-text.ts'

const state = shop()
const basketCatalog = buildCatalogSnapshot(state)
const cart = { basket: [{ id: 'l1', itemId: 'tea', quantity: 1 }], basketCatalog } as Envelope['cart'] & object
const whole: Envelope = { version: 1, state, outbox: [], deviceId: 'till-1', cart, writeId: 'w1' }
const changes = { outbox: [command('shift.open')], writeId: 'w2' }
/**
 * Shares `state` and `cart` with `whole` by identity, so only the queue and the write id differ.
 */
const changed = { ...whole, ...changes }

test('a workspace that is stored as one record opens, and stays complete after a change', async () => {
  const databases = createMemoryDatabases((entries) => {
    entries.put(whole, 'envelope')
    entries.put('w1', 'stamp')
  })
  const window = () => createStorage({ bridge: createBridge({}), databases })
  const storage = window()
  expect(await storage.load()).toEqual(whole)
  await storage.update(whole.writeId, () => ({ ...whole, currentStaff: 'ana', writeId: 'w2' }))
  expect(await window().load()).toEqual({ ...whole, currentStaff: 'ana', writeId: 'w2' })
})

test('writePieces stores the latest state after any change, and writes little for a new row', () => {
  const { below, chance } = dice(5)
  const stored = new Map<string, [Path, string]>()
  let written = 0
  const store: PieceStore = {
    put: (text, path) => {
      written += text.length
      // Numbers are padded so that sorting these keys as text gives the order that `readPieces`
      // expects: the piece at 32 comes before the one at 256. `delete` has to build its key in the
      // same way.
      stored.set(path.map((part) => String(part).padStart(9, '0')).join(' '), [path, text])
    },
    delete: (path) => stored.delete(path.map((part) => String(part).padStart(9, '0')).join(' ')),
  }
  const row = () => ({ id: `row${below(1e9)}`, text: 'x'.repeat(100) })
  let known: { state: Record<string, unknown>; note?: unknown } = { state: { sales: Array.from({ length: 700 }, row) } }
  writePieces(store, known)
  written = 0
  for (let step = 0; step < 300; step++) {
    const sales = [...(known.state.sales as unknown[])]
    if (chance(0.1)) sales[below(sales.length)] = row()
    // Rows dropped at the front move all later ones to other indexes, so pieces with unchanged
    // rows have to be written again too.
    if (chance(0.05)) sales.splice(0, below(40))
    else sales.push(row())
    // The note changes between a list, which is stored under an index, and a plain value, which is
    // stored under the name alone. The old form has to be deleted, or both would be read back.
    const note = [undefined, [], [1], { on: true }, null][below(5)]
    const next = { state: { ...known.state, sales, [`list${below(3)}`]: below(2) ? [row()] : 'text' }, note }
    writePieces(store, next, known)
    known = next
    const pieces = [...stored].sort(([one], [other]) => (one < other ? -1 : 1)).map(([, piece]) => piece)
    expect(readPieces(pieces)).toEqual(known)
  }
  const one = { state: { ...known.state, sales: [...(known.state.sales as unknown[]), row()] }, note: known.note }
  written = 0
  writePieces(store, one, known)
  // A new row rewrites only the last piece, at most 16 rows of about 130 characters, or some 2,100
  // in all. The exception is a list that reaches a multiple of 256 rows: its recent pieces are
  // then joined into one of 256.
  expect(written).toBeLessThan(2_500)
})

test('workspaceText gives the same text as JSON.stringify after each change', () => {
  const catalogSnapshots = { v1: basketCatalog }
  const first = { ...whole, catalogSnapshots, staffDrafts: undefined } as unknown as Envelope
  const next = { ...first, state: { ...state, items: state.items.slice(1) }, outbox: changes.outbox, cart: null }
  // `first` comes up again after `next`, so text from an earlier call may only be used again where
  // the value is still the same.
  for (const envelope of [first, next, first, { ...next, cart }, null]) {
    expect(workspaceText(envelope)).toBe(JSON.stringify(envelope))
  }
})

test.each([
  ['missing', LOST],
  ['cut short', '[{"id":'],
  ['with an empty row', '[null]'],
])('a stored list that can’t be read is downloaded again, and the queue is kept: %s', async (_name, text) => {
  const catalogSnapshots = { v1: { ...basketCatalog, items: basketCatalog.items!.slice(1) } }
  const queued = { ...changed, pullTag: 'known', catalogSnapshots }
  const databases = createMemoryDatabases((entries) => {
    writeWorkspace(entries, queued, null)
    // These replace pieces under the keys that `writeWorkspace` has just used: the first rows of
    // the items, and the settings.
    entries.put(text, ['state', 'items', 0])
    entries.put(text, ['state', 'settings'])
  })
  const window = () => createStorage({ bridge: createBridge({}), databases })
  const storage = window()
  const opened = await storage.load()
  expect([opened?.outbox, opened?.state.stores, opened?.state.items]).toEqual([queued.outbox, state.stores, []])
  const written = await storage.update('w2', () => ({ ...opened!, writeId: 'w3' }))
  // The tag was stored as 'known', but it can't stand for data that has lost a list.
  expect(written?.pullTag).toBeNull()
  // Brings the full list back. A new window must then find nothing left of the damage.
  await storage.update('w3', () => ({ ...queued, writeId: 'w4' }))
  expect(await window().load()).toEqual({ ...queued, writeId: 'w4' })
})

/**
 * Twenty commands make two pieces, rows 0 to 15 and rows 16 to 19. Losing the first leaves the
 * last four. Cutting nine characters off the second spoils only its last command, so 19 remain.
 */
const queue = Array.from({ length: 20 }, (_, at) => command('shift.open', {}, { id: `c${at}` }))
const principal = { kind: 'device', deviceId: 'till-1' } as const
const till: Envelope = { ...changed, outbox: queue, principal, grants: {}, demo: false, pullTag: 'known' }
const practice: Envelope = { ...whole, demo: true, training: { sessionId: 'x', storeId: 'main' }, trainingOf: till }

// Each row names the damaged part, the stored workspace, the path and new text of the piece, and
// what opens after the repair. The device id is also in the sign-in, and losing either still gives
// back the whole till. A practice workspace without its session falls back to the real data in
// `trainingOf`. If that is lost, the result is null.
test.each<[string, Envelope, Path, unknown, Partial<Envelope> | null]>([
  ['list of refused commands', till, ['rejected', 0], LOST, { ...till, rejected: [] }],
  ['start of the queue', till, ['outbox', 0], LOST, { ...till, outbox: queue.slice(16) }],
  [
    'last queued command',
    till,
    ['outbox', 16],
    JSON.stringify(queue.slice(16)).slice(0, -9),
    { ...till, outbox: queue.slice(0, 19) },
  ],
  ['device id', till, ['deviceId'], LOST, till],
  ['sign-in', till, ['principal'], '{"kind', till],
  ['demo flag', till, ['demo'], LOST, till],
  ['training session', practice, ['training'], LOST, till],
  ['real data during a training, without which nothing opens', practice, ['trainingOf'], LOST, null],
])(
  'a workspace with a damaged part can be exported, and then opens with the rest: %s',
  async (_name, stored, path, text, left) => {
    const databases = createMemoryDatabases((entries) => {
      writeWorkspace(entries, stored, null)
      entries.put(text, path)
    })
    const storage = createStorage({ bridge: createBridge({}), databases })
    // The copy reads every member. Lists are parsed on first use, so a damaged one might otherwise
    // go unnoticed here.
    await expect(storage.load().then((envelope) => ({ ...envelope }))).rejects.toThrow('Export a backup')
    // The name is passed in an array because it contains a dot, as in 'outbox.0', which in a plain
    // string would mean a nested member.
    expect(await storage.salvage()).toHaveProperty([path.join('.')], text === LOST ? '' : text)
    await storage.repair()
    const opened = await storage.load()
    // The tag is left out of the comparison by setting it to the same value on this side.
    expect(opened && { ...opened, pullTag: 'known' }).toEqual(left)
    if (!opened) return
    // Sent commands don't reappear.
    await storage.update(opened.writeId, () => ({ ...opened, outbox: [] }))
    expect((await createStorage({ bridge: createBridge({}), databases }).load())?.outbox).toEqual([])
  },
)

/**
 * A disk that gets full. The browser closes the database during a write, which gets no event, and may also delete it.
 */
function fullDisk() {
  const disk = { isFull: false, databases: createMemoryDatabases() }
  const open = () => {
    const request = disk.databases.open('') as unknown as { result: IDBDatabase & { onclose(): void } }
    const { result } = request
    const { transaction } = result
    result.transaction = (...asked) => {
      if (disk.isFull) setTimeout(() => result.onclose())
      // The request from `get` never calls a handler, so the writer learns of the failure only
      // from `onclose` or by its own time limit.
      return disk.isFull ? ({ objectStore: () => ({ get: () => ({}) }) } as never) : transaction(...asked)
    }
    return request
  }
  return { disk, databases: { open } as unknown as IDBFactory }
}

test('a write to a full disk fails, and all confirmed changes are stored again once there is room', async () => {
  vi.useFakeTimers()
  const { disk, databases } = fullDisk()
  const onStored = vi.fn()
  const storage = createStorage({ bridge: createBridge({}), databases, onStored })
  await storage.update(undefined, () => ({ ...whole, demo: true }))
  expect(onStored).not.toHaveBeenCalled()
  // Both rounds store the same envelope, and `onStored` is called for the first alone. The demo
  // write before them didn't count.
  for (let sale = 0; sale < 2; sale++) await storage.update('w1', () => changed)
  expect(onStored).toHaveBeenCalledTimes(1)

  // The new databases are empty, as if the browser had deleted everything, so the confirmed data
  // has to come from the storage itself.
  Object.assign(disk, { isFull: true, databases: createMemoryDatabases() })
  // The rejection is caught at once, since it happens while the timers below advance.
  const sale = storage.update('w2', () => ({ ...changed, outbox: [], writeId: 'w3' })).catch(String)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await sale).toContain('Saving on this device failed')
  disk.isFull = false
  // Nothing calls `update` here: the storage has to write again by itself. It stores `changed`
  // with 'w2', and not the sale that was reported as failed.
  await vi.advanceTimersByTimeAsync(20_000)
  vi.useRealTimers()
  expect(await createStorage({ bridge: createBridge({}), databases }).load()).toEqual(changed)
  expect(onStored).toHaveBeenCalledTimes(2)
})

test('storage goes on in a new frame if the browser disconnects the page from its database', async () => {
  const databases = createMemoryDatabases()
  // Its `onsuccess` fires in the next microtask, so nothing may be awaited between this line and
  // the first update.
  const first = databases.open('')
  const lost = {
    // Fails as soon as a handler is set, so each later attempt to open the page's own database
    // ends in an error.
    set onerror(fail: () => void) {
      queueMicrotask(fail)
    },
  }
  const ofPage = { open: vi.fn().mockReturnValue(lost).mockReturnValueOnce(first) } as unknown as IDBFactory
  // Has only what opening one frame needs. A second frame would first call `remove` on this one.
  const createElement = () => ({ contentWindow: { indexedDB: databases } })
  vi.stubGlobal('document', { createElement, body: { append: () => undefined } })
  const storage = createStorage({ bridge: createBridge({}), databases: ofPage })
  await storage.update(undefined, () => whole)
  first.result.onclose?.(new Event('close'))
  await storage.update(whole.writeId, () => changed)
  vi.unstubAllGlobals()
  expect(await createStorage({ bridge: createBridge({}), databases }).load()).toEqual(changed)
})

test('saving one item writes little, and keeps the older catalogues that queued sales need', async () => {
  const items = Array.from({ length: 600 }, (_, at) => ({ id: `i${at}`, name: `Item ${at}`, price: 5_000 }))
  const at = (version: string, price: number, frozen = {}) => {
    // `with` copies the list but keeps the other 599 row objects, which is how unchanged pieces
    // are recognised.
    const now = { ...state, items: items.with(3, { ...items[3]!, price }) } as typeof state
    return { ...whole, state: now, cart: null, catalogSnapshots: { ...frozen, [version]: buildCatalogSnapshot(now) } }
  }
  const before = at('v1', 5_000)
  const after = at('v2', 6_000, before.catalogSnapshots)
  const waits = at('v3', 7_000, after.catalogSnapshots)
  const put = vi.fn()
  const databases = createMemoryDatabases((entries) => {
    writeWorkspace(entries, before, null)
    // The mock returns undefined, so `??` goes on to the real `put`. Only this middle write is
    // counted.
    writeWorkspace({ ...entries, put: (text, key) => put(text) ?? entries.put(text, key) }, after, before)
    writeWorkspace(entries, waits, after)
  })
  // Item 3 is in the first piece of 256 rows, about 11,000 characters. The whole list takes about
  // 27,000, so the limit has no room for writing it in full twice.
  expect(put.mock.calls.join('').length).toBeLessThan(30_000)
  expect(await createStorage({ bridge: createBridge({}), databases }).load()).toEqual(waits)
})
