import { DAY_MS } from '../../../shared/core/time.ts'
import { isPlainObject } from '../../../shared/core/validate.ts'
import { t } from '../../i18n.ts'
import type { Envelope, StoredEnvelope } from '../envelope.ts'
import { type Bridge, createBridge } from '../hardware/bridge.ts'
import { openDatabase, WORKSPACE } from './database.ts'
import { type Entry, leaveOutUnreadable, readWorkspace, writeWorkspace } from './stored-workspace.ts'
import { prepareText, workspaceText } from './workspace-text.ts'

/** Runs inside the database's transaction, which ends at the first wait: it must return at once. */
export type Transform = (stored?: StoredEnvelope) => Envelope | null

export interface EnvelopeStorage {
  load(): Promise<Envelope | null>
  save(envelope: Envelope | null): Promise<void>
  /** Reads, changes and writes in one step, so that two windows never overwrite each other. */
  update(writeId: string | undefined, transform: Transform, options?: { fresh?: boolean }): Promise<Envelope | null>
  /** What can still be read of a workspace that doesn't open, by its place. */
  readable(): Promise<Record<string, unknown>>
  /** Lets the device open again without what can't be read of its queue: a file has it by then. */
  leaveOut(): Promise<void>
  /** Id of the last write; none when the device cannot tell, or nothing was ever stored. */
  stamp(): Promise<string | null | undefined>
}

interface StorageDeps {
  bridge?: Bridge
  databases?: IDBFactory
  /** Something real is stored: at first, then once a day, and after each time that the disk had no room. */
  stored?(): void
}

/** A disk that was full may have room again. */
const TRY_AGAIN = 15_000

/** The device's durable store: one record, in the browser's database or in the Android app. */
export function createStorage({ bridge = createBridge(), databases, stored }: StorageDeps = {}): EnvelopeStorage {
  let connection: Promise<IDBDatabase> | null = null
  /** What this window stored or read last; it tells which pieces a write has to change. */
  let last: Envelope | null = null
  /** How each transaction under way fails. */
  const underWay = new Set<(reason: Error) => void>()
  let toldAt = Number.NEGATIVE_INFINITY
  let retry: ReturnType<typeof setTimeout> | undefined
  /** How often something unreadable was found, and how much of that the last write put right. */
  const damage = { found: 0, mended: 0 }
  const damaged = () => {
    damage.found += 1
  }

  function tellStored({ demo }: Envelope): void {
    if (demo || Math.abs(Date.now() - toldAt) < DAY_MS) return
    toldAt = Date.now()
    stored?.()
  }

  /** With a full disk the browser may empty the store too. Until this succeeds, what was sold is in this window alone. */
  function storeAgain(): void {
    const own = last
    if (own) update(own.writeId, (left) => (left === undefined ? own : left)).catch(console.error)
  }

  /** A browser's own words for a full disk say nothing to a cashier. */
  function saveFailed(cause: unknown): Error {
    toldAt = Number.NEGATIVE_INFINITY
    clearTimeout(retry)
    retry = setTimeout(storeAgain, TRY_AGAIN)
    return new Error(t('storage.saveFailed'), { cause })
  }

  function open(): Promise<IDBDatabase> {
    connection ??= openDatabase(databases)
      .then((database) => {
        // The browser may close the database, as on a full disk: the next call opens it again.
        database.onclose = () => {
          connection = null
          const closed = saveFailed('The browser closed the database')
          for (const fail of underWay) fail(closed)
        }
        return database
      })
      .catch((error) => {
        connection = null
        throw error.name === 'SecurityError' ? new Error(t('storage.refused'), { cause: error }) : error
      })
    return connection
  }

  /** A transaction that was under way when the browser closed the database ends with neither answer. */
  async function ended<T>(run: (resolve: (value: T) => void, reject: (reason: unknown) => void) => void): Promise<T> {
    let fail = (_reason: Error): void => undefined
    try {
      return await new Promise<T>((resolve, reject) => {
        fail = reject
        underWay.add(fail)
        run(resolve, reject)
      })
    } finally {
      underWay.delete(fail)
    }
  }

  async function read<T>(find: (rows: IDBObjectStore, found: (value: T) => void) => void): Promise<T> {
    const transaction = (await open()).transaction(WORKSPACE)
    return ended((resolve, reject) => {
      transaction.onabort = () => reject(transaction.error)
      find(transaction.objectStore(WORKSPACE), resolve)
    })
  }

  /** All entries in the order of their keys. One that the disk lost spoils the reading of all: the others come one by one. */
  function findEntries(rows: IDBObjectStore, found: (entries: Entry[]) => void): void {
    const keys = rows.getAllKeys()
    const values = rows.getAll()
    values.onsuccess = () => found(keys.result.map((key, index) => [key, values.result[index]]))
    values.onerror = (event) => {
      event.preventDefault()
      const entries: Entry[] = []
      for (const key of keys.result) {
        const value = rows.get(key)
        const next = (text: unknown) => entries.push([key, text]) === keys.result.length && found(entries)
        value.onsuccess = () => next(value.result)
        value.onerror = (lost) => {
          lost.preventDefault()
          next('')
        }
      }
    }
  }

  function take(entries: readonly Entry[]): StoredEnvelope {
    const { stored, current } = readWorkspace(entries, damaged)
    // Where nothing is left, what this window stored last still counts.
    if (stored !== undefined) last = current ? stored : null
    return stored
  }

  async function begin(): Promise<IDBTransaction> {
    try {
      return (await open()).transaction(WORKSPACE, 'readwrite', { durability: 'strict' })
    } catch (cause) {
      throw saveFailed(cause)
    }
  }

  /** One transaction that `work` runs in; it resolves once the disk has everything, and a failure writes nothing. */
  async function write(work: (rows: IDBObjectStore, attempt: (step: () => void) => void) => void): Promise<void> {
    const transaction = await begin()
    let failure: unknown
    const attempt = (step: () => void) => {
      try {
        step()
      } catch (error) {
        failure = error
        transaction.abort()
      }
    }
    await ended<void>((resolve, reject) => {
      const aborted = () => (transaction.error ? saveFailed(transaction.error) : new Error(t('storage.saveAborted')))
      transaction.oncomplete = () => resolve()
      transaction.onabort = () => reject(failure ?? aborted())
      attempt(() => work(transaction.objectStore(WORKSPACE), attempt))
    })
  }

  /** Writes the workspace, and gives it as stored. After damage it writes all of it, and the next pull brings what was lost. */
  function put(rows: IDBObjectStore, next: Envelope | null, writeId?: string): Envelope | null {
    const known = writeId !== undefined && last?.writeId === writeId ? last : null
    for (;;) {
      const { found, mended } = damage
      const isWhole = found === mended
      const stored = isWhole || !next ? next : { ...next, pullTag: null }
      writeWorkspace(rows, stored, isWhole ? known : null)
      // A long list is read when it is first compared: damage may only be found by this write.
      if (damage.found === found) return stored
    }
  }

  /** What can't be read is no empty device: a sign-in would write over the sales in it. */
  function loadFromApp(): Envelope | null {
    const stored = bridge.bridgeCall('load') || null
    const { state, error } = isPlainObject(stored) ? stored : {}
    if (stored !== null && !state) throw new Error(String(error || t('boot.storageTitle')))
    if (state) prepareText(stored as Envelope)
    return stored as Envelope | null
  }

  async function load(): Promise<Envelope | null> {
    if (bridge.native()) return loadFromApp()
    return take(await read(findEntries)) ?? null
  }

  async function save(envelope: Envelope | null): Promise<void> {
    if (!bridge.native()) {
      last = null
      return write((rows) => put(rows, envelope))
    }
    const answer = bridge.bridgeCall('save', workspaceText(envelope))
    if (isPlainObject(answer) && answer.ok === true) return
    throw new Error((isPlainObject(answer) && String(answer.error || '')) || t('storage.saveFailed'))
  }

  async function update(writeId: string | undefined, transform: Transform, { fresh = false } = {}) {
    if (bridge.native()) {
      // The app has a single page, so nobody else writes.
      const next = fresh ? transform(await load()) : transform()
      await save(next)
      return next
    }
    let next: Envelope | null = null
    let seen = 0
    await write((rows, attempt) => {
      const change = (stored?: StoredEnvelope, latest?: string) => {
        next = put(rows, transform(stored), latest)
        seen = damage.found
      }
      const stamp = rows.get('stamp')
      stamp.onsuccess = () => {
        const isLatest = !fresh && (stamp.result ?? null) === (writeId ?? null)
        if (isLatest) return attempt(() => change(undefined, writeId))
        findEntries(rows, (entries) =>
          attempt(() => {
            const stored = take(entries)
            change(stored, stored?.writeId)
          }),
        )
      }
    })
    last = next
    damage.mended = seen
    clearTimeout(retry)
    if (next) tellStored(next)
    return next
  }

  async function stamp(): Promise<string | null | undefined> {
    if (bridge.native()) return undefined
    return read((rows, found) => {
      const row = rows.get('stamp')
      row.onsuccess = () => found(row.result)
    })
  }

  async function readable(): Promise<Record<string, unknown>> {
    if (bridge.native()) return { workspace: bridge.bridgeCall('load') }
    const entries = await read(findEntries)
    return Object.fromEntries(entries.map(([key, value]) => [[key].flat().join('.'), value]))
  }

  async function leaveOut(): Promise<void> {
    if (bridge.native()) return
    await write((rows, attempt) => {
      findEntries(rows, (entries) => attempt(() => leaveOutUnreadable(rows, entries)))
    })
  }

  return { load, save, update, readable, leaveOut, stamp }
}
