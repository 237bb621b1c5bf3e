import type { Envelope } from '../envelope.ts'
import { createBridge } from '../hardware/bridge.ts'
import { createStorage, type EnvelopeStorage } from './storage.ts'
import { type Entries, type Entry, writeWorkspace } from './stored-workspace.ts'

type Request = { result: unknown; onsuccess?: () => void; onerror?: (event: object) => void }

/** In the place of what the disk lost: whoever asks for it is refused, alone or among others. */
export const LOST = Symbol('lost')

function found<T>(value: T): T {
  if (value === LOST) throw new Error('The disk lost it')
  return value
}

/** A database keeps its entries in the order of their keys, with numbers by their size. */
const sortKey = ([key]: Entry) =>
  [key]
    .flat()
    .map((part) => String(part).padStart(9, '0'))
    .join(' ')

/** A transaction begins once whoever opened it has asked for something, some moments later. */
const PATIENCE = 5

/** What a device uses of a browser's database, in memory: each transaction in its turn, and all of it or nothing. */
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
    let rows = stored
    let aborted = false
    const waiting: Array<() => void> = []
    const ask = (run: () => unknown): Request => {
      const request: Request = { result: undefined }
      waiting.push(() => {
        try {
          request.result = run()
        } catch {
          return request.onerror?.({ preventDefault: () => undefined })
        }
        request.onsuccess?.()
      })
      return request
    }
    const sorted = () => [...rows.values()].sort((a, b) => (sortKey(a) < sortKey(b) ? -1 : 1))
    const objectStore = () => ({
      get: (key: string) => ask(() => found(rows.get(JSON.stringify(key))?.[1])),
      getAll: () => ask(() => sorted().map(([, value]) => found(value))),
      getAllKeys: () => ask(() => sorted().map(([key]) => key)),
      put: (value: unknown, key: never) => ask(() => entriesOf(rows).put(value, key)),
      delete: (key: never) => ask(() => entriesOf(rows).delete(key)),
      clear: () => ask(() => entriesOf(rows).clear()),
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
      for (let moment = 0; moment < PATIENCE; moment++) await null
      rows = new Map(stored)
      while (waiting.length && !aborted) waiting.shift()?.()
      if (aborted) return opened.onabort()
      stored = rows
      opened.oncomplete()
    })
    return opened
  }

  function open() {
    const request: Request = { result: { transaction } }
    queueMicrotask(() => request.onsuccess?.())
    return request
  }
  return { open } as unknown as IDBFactory
}

/** A device's store without a device. */
export function createMemoryStorage(first?: Envelope | null): EnvelopeStorage {
  const databases = createMemoryDatabases((entries) => first !== undefined && writeWorkspace(entries, first, null))
  return createStorage({ bridge: createBridge({}), databases })
}
