import { isPlainObject } from '../../shared/core/validate.ts'
import { t } from '../i18n.ts'
import { type Bridge, createBridge } from './bridge.ts'
import type { Envelope, Stored } from './envelope.ts'
import { readWorkspace, writeWorkspace } from './stored-workspace.ts'
import { prepareText, workspaceText } from './workspace-text.ts'

const DATABASE = 'tobrena-pos-v1'
const WORKSPACE = 'workspace'

/** Runs inside the database's transaction, which ends at the first wait: it must return at once. */
export type Transform = (stored?: Stored) => Envelope | null

export interface EnvelopeStorage {
  load(): Promise<Envelope | null>
  save(envelope: Envelope | null): Promise<void>
  /** Reads, changes and writes in one step, so that two windows never overwrite each other. */
  update(writeId: string | undefined, transform: Transform, options?: { fresh?: boolean }): Promise<Envelope | null>
  /** Id of the last write; none when the device cannot tell, or nothing was ever stored. */
  stamp(): Promise<string | null | undefined>
}

export interface StorageDeps {
  bridge?: Bridge
  databases?: IDBFactory
}

/** A browser's own words for a full disk say nothing to a cashier. */
const saveFailed = (cause: unknown) => new Error(t('storage.saveFailed'), { cause })

/** The device's durable store: one record, in the browser's database or in the Android app. */
export function createStorage({ bridge = createBridge(), databases }: StorageDeps = {}): EnvelopeStorage {
  let connection: Promise<IDBDatabase> | null = null
  /** What this window stored or read last; it tells which pieces a write has to change. */
  let held: Envelope | null = null
  let spared = false

  /** A browser that runs out of space empties what it may, with all the sales that still wait. */
  function spare({ demo }: Envelope): void {
    if (demo || spared) return
    spared = true
    globalThis.navigator?.storage?.persist?.().catch(console.error)
  }

  function open(): Promise<IDBDatabase> {
    connection ??= new Promise<IDBDatabase>((resolve, reject) => {
      const request = (databases ?? globalThis.indexedDB).open(DATABASE, 1)
      request.onupgradeneeded = () => request.result.createObjectStore(WORKSPACE)
      request.onerror = () => reject(request.error)
      request.onsuccess = () => {
        // The browser may close it, when the user clears the site's data: the next call opens it again.
        request.result.onclose = () => {
          connection = null
        }
        resolve(request.result)
      }
    }).catch((error) => {
      connection = null
      throw error
    })
    return connection
  }

  async function read<T>(find: (rows: IDBObjectStore, found: (value: T) => void) => void): Promise<T> {
    const transaction = (await open()).transaction(WORKSPACE)
    return new Promise((resolve, reject) => {
      transaction.onabort = () => reject(transaction.error)
      find(transaction.objectStore(WORKSPACE), resolve)
    })
  }

  function findStored(rows: IDBObjectStore, found: (stored: Stored) => void): void {
    const keys = rows.getAllKeys()
    const values = rows.getAll()
    values.onsuccess = () => {
      const { stored, current } = readWorkspace(keys.result.map((key, index) => [key, values.result[index]]))
      held = current ? (stored ?? null) : null
      found(stored)
    }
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
    await new Promise<void>((resolve, reject) => {
      const aborted = () => (transaction.error ? saveFailed(transaction.error) : new Error(t('storage.saveAborted')))
      transaction.oncomplete = () => resolve()
      transaction.onabort = () => reject(failure ?? aborted())
      attempt(() => work(transaction.objectStore(WORKSPACE), attempt))
    })
  }

  function put(rows: IDBObjectStore, next: Envelope | null, writeId?: string): void {
    writeWorkspace(rows, next, writeId !== undefined && held?.writeId === writeId ? held : null)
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
    return (await read(findStored)) ?? null
  }

  async function save(envelope: Envelope | null): Promise<void> {
    if (!bridge.native()) {
      held = null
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
    await write((rows, attempt) => {
      const change = (stored?: Stored, latest?: string) =>
        attempt(() => {
          next = transform(stored)
          put(rows, next, latest)
        })
      const stamp = rows.get('stamp')
      stamp.onsuccess = () => {
        if (!fresh && (stamp.result ?? null) === (writeId ?? null)) return change(undefined, writeId)
        findStored(rows, (stored) => change(stored, stored?.writeId))
      }
    })
    held = next
    if (next) spare(next)
    return next
  }

  async function stamp(): Promise<string | null | undefined> {
    if (bridge.native()) return undefined
    return read((rows, found) => {
      const row = rows.get('stamp')
      row.onsuccess = () => found(row.result)
    })
  }

  return { load, save, update, stamp }
}
