import { DAY_MS } from '../../../shared/core/time.ts'
import { isPlainObject } from '../../../shared/core/validate.ts'
import { t } from '../../i18n.ts'
import type { Envelope, StoredEnvelope } from '../envelope.ts'
import { type Bridge, createBridge } from '../hardware/bridge.ts'
import { openDatabase, runningTransactions, WORKSPACE_STORE } from './database.ts'
import { dropUnreadable, type Entry, readWorkspace, writeWorkspace } from './stored-workspace.ts'
import { prepareText, workspaceText } from './workspace-text.ts'

/**
 * `stored` is undefined if nothing was written since `knownWriteId`, or nothing is stored. Must be synchronous, since
 * the database ends its transaction at the first wait.
 */
export type Transform = (stored?: StoredEnvelope) => Envelope | null

export interface EnvelopeStorage {
  load(): Promise<Envelope | null>
  save(envelope: Envelope | null): Promise<void>
  /**
   * Reads, changes and writes in one transaction, so that windows never overwrite each other. With `fresh`, `transform`
   * always gets what is stored.
   */
  update(
    knownWriteId: string | undefined,
    transform: Transform,
    options?: { fresh?: boolean },
  ): Promise<Envelope | null>
  /** Returns what can still be read of a workspace that doesn't open, by key. */
  salvage(): Promise<Record<string, unknown>>
  /** Drops unreadable parts of the queue so that the device opens again. They should be saved to a file before. */
  repair(): Promise<void>
  /** The id of the last write. Null after a sign-out. Undefined if the device can't tell or nothing was ever stored. */
  stamp(): Promise<string | null | undefined>
}

interface StorageDeps {
  bridge?: Bridge
  databases?: IDBFactory
  /** Called after the first write that isn't of a demo, then once a day, and after a full disk has room again. */
  onStored?(): void
}

/** A full disk may have room by then. */
const RETRY_MS = 15_000

/** Stores the workspace in the browser's database, or in the Android app. */
export function createStorage({ bridge = createBridge(), databases, onStored }: StorageDeps = {}): EnvelopeStorage {
  let connection: Promise<IDBDatabase> | null = null
  /** The envelope that this window last wrote or read. The next write only stores differences to it. */
  let lastEnvelope: Envelope | null = null
  /** Reject the transactions that are under way. */
  const rejecters = new Set<(reason: Error) => void>()
  let reportedAt = Number.NEGATIVE_INFINITY
  let retry: ReturnType<typeof setTimeout> | undefined
  /** Counts unreadable pieces: all that were found, and those that a later write has replaced. */
  const damage = { found: 0, mended: 0 }
  const countDamage = () => {
    damage.found += 1
  }

  function reportStored({ demo }: Envelope): void {
    if (demo || Math.abs(Date.now() - reportedAt) < DAY_MS) return
    reportedAt = Date.now()
    onStored?.()
  }

  /**
   * Writes the last envelope again. A browser with a full disk may also delete the store. Until a write succeeds,
   * recent sales are only in this window.
   */
  function retryWrite(): void {
    const envelope = lastEnvelope
    if (envelope) update(envelope.writeId, (stored) => (stored === undefined ? envelope : stored)).catch(console.error)
  }

  /** Returns an error that a cashier understands, unlike the browser's, and schedules another write. */
  function createSaveError(cause: unknown): Error {
    reportedAt = Number.NEGATIVE_INFINITY
    clearTimeout(retry)
    retry = setTimeout(retryWrite, RETRY_MS)
    return new Error(t('storage.saveFailed'), { cause })
  }

  function open(): Promise<IDBDatabase> {
    connection ??= openDatabase(databases)
      .then((database) => {
        // Browsers may close a database, for example if the disk is full. The next call opens it again.
        database.onclose = () => {
          connection = null
          const error = createSaveError('The browser closed the database')
          for (const fail of rejecters) fail(error)
        }
        return database
      })
      .catch((error) => {
        connection = null
        throw error.name === 'SecurityError' ? new Error(t('storage.refused'), { cause: error }) : error
      })
    return connection
  }

  /** A transaction gets no event if the browser closes the database, so it is rejected here. */
  async function rejectIfClosed<T>(
    transaction: IDBTransaction,
    run: (resolve: (value: T) => void, reject: (reason: unknown) => void) => void,
  ): Promise<T> {
    let fail = (_reason: Error): void => undefined
    runningTransactions.add(transaction)
    try {
      return await new Promise<T>((resolve, reject) => {
        fail = reject
        rejecters.add(fail)
        run(resolve, reject)
      })
    } finally {
      rejecters.delete(fail)
      runningTransactions.delete(transaction)
    }
  }

  async function read<T>(find: (rows: IDBObjectStore, resolve: (value: T) => void) => void): Promise<T> {
    const transaction = (await open()).transaction(WORKSPACE_STORE)
    return rejectIfClosed(transaction, (resolve, reject) => {
      transaction.onabort = () => reject(transaction.error)
      find(transaction.objectStore(WORKSPACE_STORE), resolve)
    })
  }

  /**
   * Reads all entries, ordered by key. A single lost entry makes reading them together fail, so they are then read one
   * by one.
   */
  function readEntries(rows: IDBObjectStore, resolve: (entries: Entry[]) => void): void {
    const keys = rows.getAllKeys()
    const values = rows.getAll()
    values.onsuccess = () => resolve(keys.result.map((key, index) => [key, values.result[index]]))
    values.onerror = (event) => {
      event.preventDefault()
      const entries: Entry[] = []
      for (const key of keys.result) {
        const value = rows.get(key)
        const addEntry = (text: unknown) => entries.push([key, text]) === keys.result.length && resolve(entries)
        value.onsuccess = () => addEntry(value.result)
        value.onerror = (lost) => {
          lost.preventDefault()
          addEntry('')
        }
      }
    }
  }

  /** Reads the workspace from these entries, and remembers it as the last one. */
  function adoptEntries(entries: readonly Entry[]): StoredEnvelope {
    const { stored, isInPieces } = readWorkspace(entries, countDamage)
    // If the store is empty, this window's last envelope stays valid.
    if (stored !== undefined) lastEnvelope = isInPieces ? stored : null
    return stored
  }

  async function beginWrite(): Promise<IDBTransaction> {
    try {
      return (await open()).transaction(WORKSPACE_STORE, 'readwrite', { durability: 'strict' })
    } catch (cause) {
      throw createSaveError(cause)
    }
  }

  /** Runs `work` in one transaction. Resolves once the disk has everything. A failure writes nothing. */
  async function write(work: (rows: IDBObjectStore, attempt: (step: () => void) => void) => void): Promise<void> {
    const transaction = await beginWrite()
    let failure: unknown
    const attempt = (step: () => void) => {
      try {
        step()
      } catch (error) {
        failure = error
        transaction.abort()
      }
    }
    await rejectIfClosed<void>(transaction, (resolve, reject) => {
      const aborted = () =>
        transaction.error ? createSaveError(transaction.error) : new Error(t('storage.saveAborted'))
      transaction.oncomplete = () => resolve()
      transaction.onabort = () => reject(failure ?? aborted())
      attempt(() => work(transaction.objectStore(WORKSPACE_STORE), attempt))
    })
  }

  /** Returns the envelope as stored. After damage it writes everything, and the next pull restores what was lost. */
  function writeEnvelope(rows: IDBObjectStore, next: Envelope | null, writeId?: string): Envelope | null {
    const previous = writeId !== undefined && lastEnvelope?.writeId === writeId ? lastEnvelope : null
    for (;;) {
      const { found, mended } = damage
      const isIntact = found === mended
      const stored = isIntact || !next ? next : { ...next, pullTag: null }
      writeWorkspace(rows, stored, isIntact ? previous : null)
      // Long lists are read only when they are compared, so this write may find new damage.
      if (damage.found === found) return stored
    }
  }

  /**
   * Throws if the workspace can't be read. If the device seemed empty instead, the next sign-in would overwrite its
   * sales.
   */
  function loadFromApp(): Envelope | null {
    const stored = bridge.bridgeCall('load') || null
    const { state, error } = isPlainObject(stored) ? stored : {}
    if (stored !== null && !state) throw new Error(String(error || t('boot.storageTitle')))
    if (state) prepareText(stored as Envelope)
    return stored as Envelope | null
  }

  async function load(): Promise<Envelope | null> {
    if (bridge.native()) return loadFromApp()
    return adoptEntries(await read(readEntries)) ?? null
  }

  async function save(envelope: Envelope | null): Promise<void> {
    if (!bridge.native()) {
      lastEnvelope = null
      return write((rows) => writeEnvelope(rows, envelope))
    }
    const answer = bridge.bridgeCall('save', workspaceText(envelope))
    if (isPlainObject(answer) && answer.ok === true) return
    throw new Error((isPlainObject(answer) && String(answer.error || '')) || t('storage.saveFailed'))
  }

  async function update(knownWriteId: string | undefined, transform: Transform, { fresh = false } = {}) {
    if (bridge.native()) {
      // The app has only one window.
      const next = fresh ? transform(await load()) : transform()
      await save(next)
      return next
    }
    let next: Envelope | null = null
    let damageSeen = 0
    await write((rows, attempt) => {
      const change = (stored?: StoredEnvelope, latestWriteId?: string) => {
        next = writeEnvelope(rows, transform(stored), latestWriteId)
        damageSeen = damage.found
      }
      const stamp = rows.get('stamp')
      stamp.onsuccess = () => {
        const isLatest = !fresh && (stamp.result ?? null) === (knownWriteId ?? null)
        if (isLatest) return attempt(() => change(undefined, knownWriteId))
        readEntries(rows, (entries) =>
          attempt(() => {
            const stored = adoptEntries(entries)
            change(stored, stored?.writeId)
          }),
        )
      }
    })
    lastEnvelope = next
    damage.mended = damageSeen
    clearTimeout(retry)
    if (next) reportStored(next)
    return next
  }

  async function stamp(): Promise<string | null | undefined> {
    if (bridge.native()) return undefined
    return read((rows, resolve) => {
      const row = rows.get('stamp')
      row.onsuccess = () => resolve(row.result)
    })
  }

  async function salvage(): Promise<Record<string, unknown>> {
    if (bridge.native()) return { workspace: bridge.bridgeCall('load') }
    const entries = await read(readEntries)
    return Object.fromEntries(entries.map(([key, value]) => [[key].flat().join('.'), value]))
  }

  async function repair(): Promise<void> {
    if (bridge.native()) return
    await write((rows, attempt) => {
      readEntries(rows, (entries) => attempt(() => dropUnreadable(rows, entries)))
    })
  }

  return { load, save, update, salvage, repair, stamp }
}
