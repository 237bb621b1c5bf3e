import { applyDiff, diffJson, type JsonDiff } from '../../../shared/core/json-diff.ts'
import type { Item } from '../../../shared/schemas/items.ts'
import type { State } from '../../../shared/state/model.ts'
import { type CatalogSnapshot, freezeItems, matchesFrozenItems } from '../../../shared/state/snapshot.ts'
import type { Envelope, StoredEnvelope } from '../envelope.ts'
import { failure } from '../failure.ts'
import { randomId } from '../random-id.ts'
import { type Path, readPieces, writePieces } from './pieces.ts'

/** Converts a workspace to and from the entries of the device's database. */

export type Entry = readonly [key: unknown, value: unknown]

export interface Entries {
  put(value: unknown, key: Path | string): unknown
  delete(key: Path | string): unknown
  clear(): unknown
}

/**
 * Stored instead of a catalogue's items if they follow from the shop's, so that saving one item doesn't store thousands
 * again.
 */
const SHOP_ITEMS = 'of the shop'

/** Changes that turn the shop's items into those of an earlier catalogue. Older versions ignore them. */
interface ShortCatalogue extends Omit<CatalogSnapshot, 'items'> {
  items: typeof SHOP_ITEMS
  itemsBefore?: JsonDiff
}

/** Cached by the shop's items and by catalogue. */
const shortCatalogues = new WeakMap<readonly Item[], WeakMap<CatalogSnapshot, ShortCatalogue>>()

function shorten(snapshot: CatalogSnapshot, frozen: readonly Item[], items: readonly Item[]): ShortCatalogue {
  const itemsBefore = matchesFrozenItems(frozen, items) ? null : diffJson(freezeItems(items), frozen)
  return { ...snapshot, items: SHOP_ITEMS, ...(itemsBefore && { itemsBefore }) }
}

function shortenCatalogue(snapshot: CatalogSnapshot, { items }: State): object {
  if (!snapshot.items) return snapshot
  const cache = shortCatalogues.get(items) ?? new WeakMap<CatalogSnapshot, ShortCatalogue>()
  const short = cache.get(snapshot) ?? shorten(snapshot, snapshot.items, items)
  shortCatalogues.set(items, cache.set(snapshot, short))
  return short
}

function restoreItems(items: readonly Item[], change: JsonDiff | undefined): unknown {
  const current = freezeItems(items)
  try {
    return change ? applyDiff(current, change) : current
  } catch {
    // The disk lost some of the shop's items.
    return current
  }
}

/** Restores the items on their first use, so that the till opens sooner. */
function restoreCatalogue(stored: object, state: State): CatalogSnapshot {
  const { itemsBefore, ...snapshot }: Partial<ShortCatalogue> = stored
  if (snapshot.items !== SHOP_ITEMS) return snapshot as object
  return Object.defineProperty(snapshot as object, 'items', {
    configurable: true,
    get() {
      const value = restoreItems(state.items, itemsBefore)
      Object.defineProperty(snapshot, 'items', { value, writable: true })
      return value
    },
  })
}

function mapCatalogues(
  { state, catalogSnapshots = {} }: Envelope,
  change: typeof restoreCatalogue | typeof shortenCatalogue,
) {
  const changed = Object.entries(catalogSnapshots).map(([version, snapshot]) => [version, change(snapshot, state)])
  return { catalogSnapshots: Object.fromEntries(changed) }
}

/**
 * The envelope as it is stored, with short catalogues. Of the basket's catalogue it has only the version, if the
 * catalogue is also among the others.
 */
function toStored(envelope: Envelope | null): object | undefined {
  if (!envelope) return undefined
  const { cart, catalogSnapshots: catalogues = {} } = envelope
  const stored = { ...envelope, ...(envelope.catalogSnapshots && mapCatalogues(envelope, shortenCatalogue)) }
  const basketCatalog = cart?.basketCatalog
  if (!basketCatalog) return stored
  const version = Object.keys(catalogues).find((name) => catalogues[name] === basketCatalog)
  const saved = { ...stored, cart: { ...cart, basketCatalog: version ?? '' } }
  return version === undefined ? { ...saved, basketCatalog } : saved
}

function fromStored(stored: Record<string, unknown>): Envelope {
  const { basketCatalog: ownCatalogue, ...envelope } = stored as unknown as Envelope & { basketCatalog?: unknown }
  if (envelope.catalogSnapshots) Object.assign(envelope, mapCatalogues(envelope, restoreCatalogue))
  const version = envelope.cart?.basketCatalog as unknown
  if (typeof version !== 'string') return envelope
  const basketCatalog = ownCatalogue ?? envelope.catalogSnapshots?.[version] ?? null
  return { ...envelope, cart: { ...envelope.cart, basketCatalog } } as Envelope
}

/** Writes the changes since `previous`, which must be the stored envelope, or everything if it is null. */
export function writeWorkspace(entries: Entries, next: Envelope | null, previous: Envelope | null): void {
  if (!previous) entries.clear()
  writePieces(entries, toStored(next), toStored(previous))
  // A window with an older version reads this as a sign-out. Otherwise it would overwrite data that it can't read.
  entries.put(null, 'envelope')
  entries.put(next?.writeId ?? null, 'stamp')
}

/** Known only to this device, so they can't be pulled again if they are unreadable. */
const LOCAL_MEMBERS: readonly unknown[] = [
  ...['outbox', 'rejected', 'principal', 'deviceId', 'demo', 'shared', 'training', 'trainingOf'],
]

/** Skips and reports unreadable pieces that the server also has. Throws for others. */
const createTolerantReader =
  (onDamage: () => void) =>
  (text: string, path: Path): unknown => {
    try {
      const value = JSON.parse(text)
      const rows = Array.isArray(value) && value.filter((row) => row !== null)
      if (!rows || rows.length === value.length) return value
      onDamage()
      return rows
    } catch (error) {
      if (LOCAL_MEMBERS.includes(path[0])) throw failure('storage.unreadable', { cause: error })
      onDamage()
      return undefined
    }
  }

const PRACTICE_MEMBERS: readonly unknown[] = ['demo', 'training', 'trainingOf']

function tryParse(text: unknown) {
  try {
    return JSON.parse(String(text))
  } catch {
    return undefined
  }
}

/** Returns the complete rows of a truncated text. */
function intactRows(text = ''): Array<{ deviceId?: string }> {
  for (let end = text.lastIndexOf('}'); end > 0; end = text.lastIndexOf('}', end - 1)) {
    const rows = tryParse(`${text.slice(0, end + 1)}]`)
    if (rows) return rows
  }
  return []
}

type Piece = readonly [Path, string]
const isUnreadable = ([[name], text]: Piece) => LOCAL_MEMBERS.includes(name) && tryParse(text) === undefined

/**
 * Rebuilds a workspace with unreadable local members: its identity from other pieces, and its queue from complete rows.
 */
function rebuildFromReadable(pieces: readonly Piece[]): StoredEnvelope {
  const textOf = (name: string) => pieces.findLast(([path]) => path[0] === name)?.[1]
  // Ends practice, and restores the real workspace.
  if (
    textOf('trainingOf') !== undefined &&
    pieces.some((piece) => PRACTICE_MEMBERS.includes(piece[0][0]) && isUnreadable(piece))
  ) {
    return tryParse(textOf('trainingOf')) ?? null
  }
  const principal = tryParse(textOf('principal'))
  const lastCommand = [...intactRows(textOf('sent')), ...intactRows(textOf('outbox'))].at(-1)
  const deviceId = tryParse(textOf('deviceId')) ?? principal?.deviceId ?? lastCommand?.deviceId ?? randomId('device')
  const defaults: Record<string, unknown> = {
    deviceId,
    // Grants for PINs exist on tills, and on an owner's device that is shared. The next pull brings the shop.
    principal: { kind: textOf('grants') && !textOf('shared') ? 'device' : 'owner', deviceId },
    shared: true,
    demo: textOf('principal') === undefined,
  }
  const repaired = pieces.map((piece): [Path, string] => {
    const [path, text] = piece
    return [path, isUnreadable(piece) ? JSON.stringify(defaults[String(path[0])] ?? intactRows(text)) : text]
  })
  return readWorkspace(repaired, () => undefined).stored
}

/** If pieces are unreadable, writes the workspace anew from the others. */
export function dropUnreadable(store: Entries, entries: readonly Entry[]): void {
  const pieces = entries.filter((entry): entry is [Path, string] => Array.isArray(entry[0]))
  if (!pieces.some(isUnreadable)) return
  const readable = rebuildFromReadable(pieces)
  // The next pull brings the whole state, without the effects of dropped commands.
  writeWorkspace(store, readable ? { ...readable, pullTag: null } : null, null)
}

interface StoredWorkspace {
  stored: StoredEnvelope
  /** The workspace is stored in pieces, so that a write may replace some of them. */
  isInPieces: boolean
}

/** Expects the entries in the order of their keys. */
export function readWorkspace(entries: readonly Entry[], onDamage: () => void): StoredWorkspace {
  const pieces = entries.filter((entry): entry is [Path, string] => Array.isArray(entry[0]))
  if (pieces.length) return { stored: fromStored(readPieces(pieces, createTolerantReader(onDamage))), isInPieces: true }
  // An older version stored a single record. The next write replaces it by pieces.
  const { envelope } = Object.fromEntries(entries) as { envelope?: Envelope | null }
  return { stored: envelope ?? (entries.length ? null : undefined), isInPieces: false }
}
