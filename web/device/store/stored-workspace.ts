import { applyDiff, diffJson, type JsonDiff } from '../../../shared/core/changes.ts'
import type { Item } from '../../../shared/schemas/items.ts'
import type { State } from '../../../shared/state/model.ts'
import { type CatalogSnapshot, freezeItems, saysTheSame } from '../../../shared/state/snapshot.ts'
import type { Envelope, StoredEnvelope } from '../envelope.ts'
import { failure } from '../failure.ts'
import { randomId } from '../random-id.ts'
import { type Path, readPieces, writePieces } from './pieces.ts'

/** How a workspace stands in the device's database. */

export type Entry = readonly [key: unknown, value: unknown]

export interface Entries {
  put(value: unknown, key: Path | string): unknown
  delete(key: Path | string): unknown
  clear(): unknown
}

/** In the place of frozen items that are those of the shop: who saves one item needn't store thousands twice. */
const OF_SHOP = 'of the shop'

/** What makes the shop's items those of an earlier catalogue. An older version that doesn't know it takes the shop's. */
interface ShortCatalogue extends Omit<CatalogSnapshot, 'items'> {
  items: typeof OF_SHOP
  itemsBefore?: JsonDiff
}

/** Each catalogue as it is stored beside a list of the shop's items. */
const shortened = new WeakMap<readonly Item[], WeakMap<CatalogSnapshot, ShortCatalogue>>()

function shorten(snapshot: CatalogSnapshot, frozen: readonly Item[], items: readonly Item[]): ShortCatalogue {
  const itemsBefore = saysTheSame(frozen, items) ? null : diffJson(freezeItems(items), frozen)
  return { ...snapshot, items: OF_SHOP, ...(itemsBefore && { itemsBefore }) }
}

function shortCatalogue(snapshot: CatalogSnapshot, { items }: State): object {
  if (!snapshot.items) return snapshot
  const known = shortened.get(items) ?? new WeakMap<CatalogSnapshot, ShortCatalogue>()
  const short = known.get(snapshot) ?? shorten(snapshot, snapshot.items, items)
  shortened.set(items, known.set(snapshot, short))
  return short
}

function itemsOf(items: readonly Item[], before: JsonDiff | undefined): unknown {
  const own = freezeItems(items)
  try {
    return before ? applyDiff(own, before) : own
  } catch {
    // The disk lost some of the shop's.
    return own
  }
}

/** The items are frozen when somebody first asks for them: the till opens before. */
function wholeCatalogue(stored: object, state: State): CatalogSnapshot {
  const { itemsBefore, ...snapshot }: Partial<ShortCatalogue> = stored
  if (snapshot.items !== OF_SHOP) return snapshot as object
  return Object.defineProperty(snapshot as object, 'items', {
    configurable: true,
    get() {
      const value = itemsOf(state.items, itemsBefore)
      Object.defineProperty(snapshot, 'items', { value, writable: true })
      return value
    },
  })
}

function eachCatalogue(
  { state, catalogSnapshots = {} }: Envelope,
  change: typeof wholeCatalogue | typeof shortCatalogue,
) {
  const changed = Object.entries(catalogSnapshots).map(([version, snapshot]) => [version, change(snapshot, state)])
  return { catalogSnapshots: Object.fromEntries(changed) }
}

/** The catalogue of the open basket is kept among the others most of the time: it is named then, and stored once. */
function named(envelope: Envelope | null): object | undefined {
  if (!envelope) return undefined
  const { cart, catalogSnapshots: known = {} } = envelope
  const stored = { ...envelope, ...(envelope.catalogSnapshots && eachCatalogue(envelope, shortCatalogue)) }
  const basketCatalog = cart?.basketCatalog
  if (!basketCatalog) return stored
  const version = Object.keys(known).find((name) => known[name] === basketCatalog)
  const saved = { ...stored, cart: { ...cart, basketCatalog: version ?? '' } }
  return version === undefined ? { ...saved, basketCatalog } : saved
}

function unnamed(stored: Record<string, unknown>): Envelope {
  const { basketCatalog: own, ...envelope } = stored as unknown as Envelope & { basketCatalog?: unknown }
  if (envelope.catalogSnapshots) Object.assign(envelope, eachCatalogue(envelope, wholeCatalogue))
  const version = envelope.cart?.basketCatalog as unknown
  if (typeof version !== 'string') return envelope
  const basketCatalog = own ?? envelope.catalogSnapshots?.[version] ?? null
  return { ...envelope, cart: { ...envelope.cart, basketCatalog } } as Envelope
}

/** Writes what changed since `known`, which must be what is stored; without it, everything. */
export function writeWorkspace(entries: Entries, next: Envelope | null, known: Envelope | null): void {
  if (!known) entries.clear()
  writePieces(entries, named(next), named(known))
  // A window of an older version takes it for a sign-out, instead of writing its own copy over what it can't read.
  entries.put(null, 'envelope')
  entries.put(next?.writeId ?? null, 'stamp')
}

/** What only this device knows: without it, another read would take its place. */
const VITAL: readonly unknown[] = [
  ...['outbox', 'rejected', 'principal', 'deviceId', 'demo', 'shared', 'training', 'trainingOf'],
]

/** The server has everything else too. What can't be read of it is left out, and told. */
const sparing =
  (damaged: () => void) =>
  (text: string, path: Path): unknown => {
    try {
      const value = JSON.parse(text)
      const rows = Array.isArray(value) && value.filter((row) => row !== null)
      if (!rows || rows.length === value.length) return value
      damaged()
      return rows
    } catch (error) {
      if (VITAL.includes(path[0])) throw failure('storage.unreadable', { cause: error })
      damaged()
      return undefined
    }
  }

const PRACTICE: readonly unknown[] = ['demo', 'training', 'trainingOf']

function parsed(text: unknown) {
  try {
    return JSON.parse(String(text))
  } catch {
    return undefined
  }
}

/** The rows that are whole before the place where a text was cut. */
function wholeRows(text = ''): Array<{ deviceId?: string }> {
  for (let end = text.lastIndexOf('}'); end > 0; end = text.lastIndexOf('}', end - 1)) {
    const rows = parsed(`${text.slice(0, end + 1)}]`)
    if (rows) return rows
  }
  return []
}

type Piece = readonly [Path, string]
const isLost = ([[name], text]: Piece) => VITAL.includes(name) && parsed(text) === undefined

/** A device whose own part can't be read: the rest tells who it is, and the rows that are whole still leave. */
function withoutUnreadable(pieces: readonly Piece[]): StoredEnvelope {
  const textOf = (name: string) => pieces.findLast(([path]) => path[0] === name)?.[1]
  // Practice ends, and the workspace comes back that it had laid aside.
  if (textOf('trainingOf') !== undefined && pieces.some((piece) => PRACTICE.includes(piece[0][0]) && isLost(piece))) {
    return parsed(textOf('trainingOf')) ?? null
  }
  const principal = parsed(textOf('principal'))
  const made = [...wholeRows(textOf('sent')), ...wholeRows(textOf('outbox'))].at(-1)
  const deviceId = parsed(textOf('deviceId')) ?? principal?.deviceId ?? made?.deviceId ?? randomId('device')
  const known: Record<string, unknown> = {
    deviceId,
    // What opens with a PIN is kept by a till, or by an owner's device that others work on. The next pull tells its shop.
    principal: { kind: textOf('grants') && !textOf('shared') ? 'device' : 'owner', deviceId },
    shared: true,
    demo: textOf('principal') === undefined,
  }
  const mended = pieces.map((piece): [Path, string] => {
    const [path, text] = piece
    return [path, isLost(piece) ? JSON.stringify(known[String(path[0])] ?? wholeRows(text)) : text]
  })
  return readWorkspace(mended, () => undefined).stored
}

export function leaveOutUnreadable(store: Entries, entries: readonly Entry[]): void {
  const pieces = entries.filter((entry): entry is [Path, string] => Array.isArray(entry[0]))
  if (!pieces.some(isLost)) return
  const left = withoutUnreadable(pieces)
  // What was sold and left out must not stand here as if it had been sent: the next pull brings the whole state.
  writeWorkspace(store, left ? { ...left, pullTag: null } : null, null)
}

interface Found {
  stored: StoredEnvelope
  /** Stored as this version does it, so that a write may change single pieces. */
  current: boolean
}

/** What the entries hold, in the order of their keys. */
export function readWorkspace(entries: readonly Entry[], damaged: () => void): Found {
  const pieces = entries.filter((entry): entry is [Path, string] => Array.isArray(entry[0]))
  if (pieces.length) return { stored: unnamed(readPieces(pieces, sparing(damaged))), current: true }
  // One record, of a till that hasn't opened since it was stored so: the next write has it in pieces.
  const { envelope } = Object.fromEntries(entries) as { envelope?: Envelope | null }
  return { stored: envelope ?? (entries.length ? null : undefined), current: false }
}
