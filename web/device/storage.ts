import { isPlainObject } from '../../shared/core/validate.ts'
import { t } from '../i18n.ts'
import { type Bridge, createBridge } from './bridge.ts'
import type { Envelope } from './envelope.ts'

const DATABASE = 'tobrena-pos-v1'
const WORKSPACE = 'workspace'

/** Most of a workspace is its state and frozen catalogues, megabytes that a tap on the basket leaves as they are. */
type Changes = Omit<Envelope, 'state' | 'catalogSnapshots'>

function changesOf({ state: _state, catalogSnapshots: _catalogues, cart, ...changes }: Envelope): Changes {
  return { ...changes, ...(cart && { cart: { ...cart, basketCatalog: null } }) }
}

const basketCatalog = (envelope: Envelope | null | undefined) => envelope?.cart?.basketCatalog ?? null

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

/** A browser's own words for a full disk say nothing to a cashier. */
const saveFailed = (cause: unknown) => new Error(t('storage.saveFailed'), { cause })

/** The device's durable store: one record, in the browser's database or in the Android app. */
export function createStorage({ bridge = createBridge(), databases }: StorageDeps = {}): Required<EnvelopeStorage> {
  let connection: Promise<IDBDatabase> | null = null
  /** The copy in memory of what this window stored or read last. */
  let held: Envelope | null = null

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

  /** The last whole copy, with what changed beside its state since. */
  function findStored(rows: IDBObjectStore, found: (stored: Stored) => void): void {
    const envelope = rows.get('envelope')
    const changes = rows.get('changes')
    const catalog = rows.get('catalog')
    catalog.onsuccess = () => {
      const whole: Stored = envelope.result
      if (!whole || !changes.result) return found(whole)
      const { state, catalogSnapshots } = whole
      const { cart, ...changed }: Changes = changes.result
      const frozen = catalog.result === undefined ? basketCatalog(whole) : catalog.result
      found({
        ...changed,
        ...(cart && { cart: { ...cart, basketCatalog: frozen } }),
        state,
        ...(catalogSnapshots && { catalogSnapshots }),
      })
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
    const known = writeId !== undefined && held?.writeId === writeId ? held : null
    if (next && known?.state === next.state && known.catalogSnapshots === next.catalogSnapshots) {
      rows.put(changesOf(next), 'changes')
      if (basketCatalog(known) !== basketCatalog(next)) rows.put(basketCatalog(next), 'catalog')
    } else {
      rows.put(next, 'envelope')
      rows.delete('changes')
      rows.delete('catalog')
    }
    rows.put(next?.writeId ?? null, 'stamp')
  }

  /** What can't be read is no empty device: a sign-in would write over the sales in it. */
  function loadFromApp(): Envelope | null {
    const stored = bridge.bridgeCall('load') || null
    const { state, error } = isPlainObject(stored) ? stored : {}
    if (stored !== null && !state) throw new Error(String(error || t('boot.storageTitle')))
    return stored as Envelope | null
  }

  async function load(): Promise<Envelope | null> {
    if (bridge.native()) return loadFromApp()
    held = (await read(findStored)) ?? null
    return held
  }

  async function save(envelope: Envelope | null): Promise<void> {
    if (!bridge.native()) {
      held = null
      return write((rows) => put(rows, envelope))
    }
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
      const change = (stored?: Stored, latest?: string) =>
        attempt(() => {
          next = transform(stored)
          put(rows, next, latest)
        })
      const stamp = rows.get('stamp')
      stamp.onsuccess = () => {
        if (!fresh && (stamp.result ?? null) === (writeId ?? null)) return change(undefined, writeId)
        findStored(rows, change)
      }
    })
    held = next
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
