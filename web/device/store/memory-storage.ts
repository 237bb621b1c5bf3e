/*
 * Provides the device's storage over rows kept in memory, so that tests can fill, damage and
 * reread them. A transaction collects its requests, waits for the earlier transactions to finish,
 * works on a copy of the rows and replaces the originals only if it wasn't aborted. Storages
 * created on the same databases therefore see each other's finished writes.
 */
import type { Envelope } from '../envelope.ts'
import { createBridge } from '../hardware/bridge.ts'
import { createStorage, type EnvelopeStorage } from './storage.ts'
import { type Entries, type Entry, writeWorkspace } from './stored-workspace.ts'

type Request = { result: unknown; onsuccess?: () => void; onerror?: (event: object) => void }

/** Stands for a value that the disk lost. Reading it fails, alone or among others. */
export const LOST = Symbol('lost')

function assertReadable<T>(value: T): T {
  if (value === LOST) throw new Error('The disk lost it')
  return value
}

/** Entries are sorted by key, and numbers in keys by value. */
const sortKey = ([key]: Entry) =>
  [key]
    .flat()
    .map((part) => String(part).padStart(9, '0'))
    .join(' ')

/** Microtasks before a transaction starts, so that its first requests are there. */
const START_TICKS = 5

/** An in-memory IndexedDB with only what a device uses. Transactions run one after the other, and are atomic. */
export function createMemoryDatabases(fill: (entries: Entries) => void = () => undefined): IDBFactory {
  let stored = new Map<string, Entry>()
  let turn = Promise.resolve()

  const entriesOf = (rows: Map<string, Entry>): Entries => ({
    put: (value, key) => rows.set(JSON.stringify(key), [key, value]),
    delete: (key) => rows.delete(JSON.stringify(key)),
    clear: () => rows.clear(),
  })
  fill(entriesOf(stored))

  function transaction() {
    // Requests look up `rows` when they run, and by then it is the transaction's own copy.
    let rows = stored
    let aborted = false
    const requests: Array<() => void> = []
    const addRequest = (run: () => unknown): Request => {
      const request: Request = { result: undefined }
      requests.push(() => {
        try {
          request.result = run()
        } catch {
          // A failed read only reaches its own handler and doesn't end the transaction, so
          // `preventDefault` has nothing to do.
          return request.onerror?.({ preventDefault: () => undefined })
        }
        request.onsuccess?.()
      })
      return request
    }
    // `getAll` and `getAllKeys` share this order, so a value and its key have the same index. One
    // lost value fails the whole `getAll`, while the keys can still be listed.
    const sorted = () => [...rows.values()].sort((a, b) => (sortKey(a) < sortKey(b) ? -1 : 1))
    const objectStore = () => ({
      get: (key: string) => addRequest(() => assertReadable(rows.get(JSON.stringify(key))?.[1])),
      getAll: () => addRequest(() => sorted().map(([, value]) => assertReadable(value))),
      getAllKeys: () => addRequest(() => sorted().map(([key]) => key)),
      put: (value: unknown, key: never) => addRequest(() => entriesOf(rows).put(value, key)),
      delete: (key: never) => addRequest(() => entriesOf(rows).delete(key)),
      clear: () => addRequest(() => entriesOf(rows).clear()),
    })
    const opened = {
      error: null,
      objectStore,
      abort: () => {
        aborted = true
      },
      oncomplete: () => undefined,
      onabort: () => undefined,
    }
    turn = turn.then(async () => {
      for (let tick = 0; tick < START_TICKS; tick++) await null
      rows = new Map(stored)
      // A handler may add requests while this runs, such as a `put` after a `get`. They still
      // belong to this transaction.
      while (requests.length && !aborted) requests.shift()?.()
      if (aborted) return opened.onabort()
      stored = rows
      opened.oncomplete()
    })
    return opened
  }

  function open() {
    const request: Request = { result: { transaction } }
    // Waits for a microtask, so that the caller can first set `onsuccess` on the request it gets.
    queueMicrotask(() => request.onsuccess?.())
    return request
  }
  return { open } as unknown as IDBFactory
}

/**
 * Undefined leaves the database empty, while null goes through `writeWorkspace` like an envelope.
 */
export function createMemoryStorage(initial?: Envelope | null): EnvelopeStorage {
  const databases = createMemoryDatabases((entries) => initial !== undefined && writeWorkspace(entries, initial, null))
  return createStorage({ bridge: createBridge({}), databases })
}
