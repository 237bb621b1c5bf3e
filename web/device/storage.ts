import { isPlainObject } from '../../shared/core/validate.ts'
import { t } from '../i18n.ts'
import { type Bridge, createBridge } from './bridge.ts'
import type { Envelope } from './envelope.ts'

const DATABASE = 'tobrena-pos-v1'
const WORKSPACE = 'workspace'

/** What was stored: `null` after a sign-out, `undefined` when nothing is there or the caller's copy is the latest. */
export type Stored = Envelope | null | undefined

/** Runs inside the database's transaction, which ends at the first wait: it must return at once. */
export type Transform = (stored?: Stored) => Envelope | null

export interface EnvelopeStorage {
  load(): Promise<Envelope | null>
  save(envelope: Envelope | null): Promise<void>
  /** Reads, changes and writes in one step, so that two windows never overwrite each other. */
  update?(writeId: string | undefined, transform: Transform, options?: { fresh?: boolean }): Promise<Envelope | null>
  /** Id of the last write; none when the device cannot tell, or nothing was ever stored. */
  stamp?(): Promise<string | null | undefined>
}

export interface StorageDeps {
  bridge?: Bridge
  databases?: IDBFactory
}

/** The device's durable store: one record, in the browser's database or in the Android app. */
export function createStorage({ bridge = createBridge(), databases }: StorageDeps = {}): Required<EnvelopeStorage> {
  let connection: Promise<IDBDatabase> | null = null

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

  async function read(key: 'envelope' | 'stamp'): Promise<unknown> {
    const rows = (await open()).transaction(WORKSPACE).objectStore(WORKSPACE)
    return new Promise((resolve, reject) => {
      const request = rows.get(key)
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error)
    })
  }

  /** One transaction that `work` runs in; it resolves once the disk has everything, and a failure writes nothing. */
  async function write(work: (rows: IDBObjectStore, attempt: (step: () => void) => void) => void): Promise<void> {
    const transaction = (await open()).transaction(WORKSPACE, 'readwrite', { durability: 'strict' })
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
      const fail = () => reject(failure ?? transaction.error ?? new Error(t('storage.saveAborted')))
      transaction.oncomplete = () => resolve()
      transaction.onerror = fail
      transaction.onabort = fail
      attempt(() => work(transaction.objectStore(WORKSPACE), attempt))
    })
  }

  function put(rows: IDBObjectStore, envelope: Envelope | null): void {
    rows.put(envelope, 'envelope')
    rows.put(envelope?.writeId ?? null, 'stamp')
  }

  async function load(): Promise<Envelope | null> {
    const stored = bridge.native() ? bridge.bridgeCall('load') : await read('envelope')
    return (stored ?? null) as Envelope | null
  }

  async function save(envelope: Envelope | null): Promise<void> {
    if (!bridge.native()) return write((rows) => put(rows, envelope))
    const answer = bridge.bridgeCall('save', JSON.stringify(envelope))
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
      const change = (stored?: Stored) =>
        attempt(() => {
          next = transform(stored)
          put(rows, next)
        })
      const stamp = rows.get('stamp')
      stamp.onsuccess = () => {
        if (!fresh && (stamp.result ?? null) === (writeId ?? null)) return change()
        const envelope = rows.get('envelope')
        envelope.onsuccess = () => change(envelope.result)
      }
    })
    return next
  }

  async function stamp(): Promise<string | null | undefined> {
    return bridge.native() ? undefined : ((await read('stamp')) as string | null | undefined)
  }

  return { load, save, update, stamp }
}
