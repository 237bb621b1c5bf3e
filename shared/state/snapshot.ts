import { EngineError } from '../core/errors.ts'
import { clone, isEqualJson } from '../core/json.ts'
import { copyRows, rowById, shareIdIndex } from '../core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { FrozenComponent } from '../sale/rows.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import { collectionNames, findCollection } from './collections.ts'
import type { ClientCommand } from './command.ts'
import { cloneState } from './copies.ts'
import type { State } from './model.ts'

/** The catalogue and settings frozen when a basket's first line was rung up. */
export type CatalogSnapshot = Partial<State>

/** Item fields that always come from the live state, never from a snapshot. */
export const stockKeys = ['stockByStore', 'stock', 'reorder'] as const
const UNFROZEN_KEYS: readonly string[] = [...stockKeys, 'image', 'imageUrl', 'createdAt', 'updatedAt', 'createdBy']
/** How an item is sold, on those that say so: a frozen one without these never had them. */
const TERMS_OF_SALE: ReadonlyArray<keyof Item> = [
  'availability',
  'components',
  'kind',
  'menu',
  'modifierGroupIds',
  'soldByWeight',
  'taxClass',
  'taxIds',
  'value',
  'variablePrice',
  'variants',
]
/** Rules of the shop floor rather than of a price: the ones in force when the sale is made decide. */
const LIVE_SETTINGS = ['allowNegativeStock', 'requireShift', 'blindClose'] as const
/** These never come from today's catalogue, also where the frozen one is older than they are. */
const NEVER_LIVE: readonly string[] = ['promotions', 'modifierGroups']

/** Every collection that pricing reads, but for the items. */
const CATALOG = collectionNames('catalog').filter((name) => name !== 'items')

const isLazy = (name: string) => findCollection(name)?.lazy === true

function without(row: PlainObject, keys: readonly string[]): PlainObject {
  const rest: PlainObject = {}
  for (const key of Object.keys(row)) if (!keys.includes(key)) rest[key] = row[key]
  return rest
}

/** Rows are replaced, never edited, so an item that did not change is frozen once for all catalogues. */
const frozenItems = new WeakMap<object, PlainObject>()

function frozenOnce(item: Item): PlainObject {
  const known = frozenItems.get(item)
  if (known) return known
  const frozen = without(item, UNFROZEN_KEYS)
  frozenItems.set(item, frozen)
  return frozen
}

/** Items as a catalogue freezes them. */
export const freezeItems = (items: readonly Item[]): Item[] => items.map((item) => frozenOnce(item) as Item)

/** For each list of items, the frozen list that says the same. */
const alike = new WeakMap<readonly Item[], readonly Item[]>()

/** Whether frozen items are still those of the shop, where at most the stock moved since. */
export function saysTheSame(frozen: readonly Item[], items: readonly Item[]): boolean {
  if (alike.get(items) === frozen) return true
  const isAlike = (item: Item, place: number): boolean => {
    const [own, known] = [frozenOnce(item), frozen[place]]
    if (own === known) return true
    if (!known || !isEqualJson(own, known)) return false
    frozenItems.set(item, known)
    return true
  }
  if (frozen.length !== items.length || !items.every(isAlike)) return false
  alike.set(items, frozen)
  return true
}

/** A frozen copy of all that pricing reads, without stock and pictures, so that it stays small. */
export function buildCatalogSnapshot(state: State): CatalogSnapshot {
  const live: PlainObject = state
  const snapshot: PlainObject = { items: freezeItems(state.items ?? []) }
  for (const name of CATALOG) {
    const rows = live[name]
    if (!Array.isArray(rows) && isLazy(name)) continue
    const kept = name === 'paymentMethods' ? ['qrImage'] : []
    snapshot[name] = Array.isArray(rows) ? rows.map((row) => clone(kept.length ? without(row, kept) : row)) : []
  }
  snapshot.settings = clone(live.settings ?? {})
  return snapshot
}

const hex = (value: number) => (value >>> 0).toString(16).padStart(8, '0')

/** A key for a snapshot on a device that has no version from the server: the same catalogue gives the same key. */
export function localCatalogVersion(snapshot: CatalogSnapshot | null | undefined): string {
  const text = JSON.stringify(snapshot ?? null)
  const prime = 0x01000193
  let one = 0x811c9dc5
  let other = 0x050c5d1f
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    one = Math.imul(one ^ unit, prime)
    other = Math.imul(other ^ unit, prime) ^ (other >>> 13)
  }
  return `local:${hex(one)}${hex(other)}${text.length.toString(16)}`
}

/** Puts the stock of an item's current row on a definition of another moment, which it changes. */
function putStock(item: Item, current: Item | undefined): Item {
  const target: PlainObject = item
  for (const key of stockKeys) {
    const value = current?.[key]
    if (value !== undefined) target[key] = value
    else if (target[key] !== undefined) delete target[key]
  }
  if (item.stockByStore === undefined && item.stock === undefined) item.stockByStore = {}
  return item
}

/** A copy of an item's definition with the stock that its current row holds. */
export function carryStock(definition: Item, current?: Item): Item {
  return clone(putStock({ ...definition }, current))
}

/** Whether an item's stock is counted by size or ingredient since it was frozen: a sale of then names neither. */
function isCountedOtherwise(frozen: Item, { components, stockByStore = {} }: Item): boolean {
  if (frozen.components?.length || frozen.variants?.length) return false
  return Boolean(components?.length) || Object.values(stockByStore).some(isPlainObject)
}

/** An item as it was frozen. What only its current row has, such as a photo, stays, unless it would change the sale. */
function frozenItem(frozen: Item, row: Item | undefined): Item {
  // Most items are sold as they stand.
  if (row?.stockByStore && frozenOnce(row) === frozen && !isCountedOtherwise(frozen, row)) return row
  const item = { ...row, ...frozen }
  for (const key of TERMS_OF_SALE) if (frozen[key] === undefined && row?.[key] !== undefined) delete item[key]
  if (row && isCountedOtherwise(frozen, row)) item.trackStock = false
  return putStock(item, row)
}

/** The items of a catalogue as they were sold last, and the current rows that they were put together with. */
const soldBefore = new WeakMap<readonly Item[], { rows: Array<Item | undefined>; items: Item[] }>()

/** From one sale to the next few items change, and there are thousands: all others are only compared. */
function itemsAsSold(frozen: readonly Item[], rows: readonly Item[]): Item[] {
  const known = soldBefore.get(frozen) ?? { rows: [], items: [] }
  soldBefore.set(frozen, known)
  let isAligned = frozen.length === rows.length
  for (let place = 0; place < frozen.length; place++) {
    const current = rows[place]
    if (current && current === known.rows[place]) continue
    const definition = frozen[place] as Item
    const isHere = current?.id === definition.id
    isAligned &&= isHere
    const row = isHere ? current : rowById(rows, definition.id)
    if (known.items[place] && known.rows[place] === row) continue
    known.rows[place] = row
    known.items[place] = frozenItem(definition, row)
  }
  // Items that came later are sold as they stand.
  const later = isAligned ? [] : rows.filter((item) => !rowById(frozen, item.id))
  return shareIdIndex(frozen, known.items.concat(later))
}

/** Payments need no photo that the shop no longer asks for, also in a basket that was begun before. */
const asProvedToday = (frozen: readonly PaymentMethod[], live: readonly PaymentMethod[]): readonly PaymentMethod[] =>
  frozen.map((method) =>
    method.proofPhoto === 'required' && findById(live, method.id)?.proofPhoto !== 'required'
      ? { ...method, proofPhoto: 'optional' }
      : method,
  )

function priceView(live: State, snapshot: CatalogSnapshot): State {
  const view: PlainObject = { ...live, items: itemsAsSold(snapshot.items ?? [], live.items) }
  for (const name of CATALOG) {
    const rows = (snapshot as PlainObject)[name]
    if (Array.isArray(rows)) view[name] = rows
    else if (NEVER_LIVE.includes(name) || (isLazy(name) && view[name] !== undefined)) view[name] = []
  }
  view.paymentMethods = asProvedToday(view.paymentMethods as PaymentMethod[], live.paymentMethods)
  const settings: PlainObject = { ...live.settings, ...snapshot.settings }
  for (const key of LIVE_SETTINGS) if (live.settings?.[key] !== undefined) settings[key] = live.settings[key]
  view.settings = settings
  return view as State
}

const views = new WeakMap<State, { snapshot: CatalogSnapshot; view: State }>()

/**
 * The live state with the catalogue of a snapshot in place of its own. It copies no row, so only readers may take it;
 * the last view of each state is kept, for the till prices at every tap.
 */
export function pricingState(live: State, snapshot?: CatalogSnapshot | null): State {
  if (!snapshot || !isPlainObject(live)) return live
  const known = views.get(live)
  if (known?.snapshot === snapshot) return known.view
  const view = priceView(live, snapshot)
  views.set(live, { snapshot, view })
  return view
}

/** The view of `pricingState` as a copy of its own, for callers that change it. */
export function stateWithCatalog(live: State, snapshot?: CatalogSnapshot | null): State {
  return cloneState(pricingState(live, snapshot))
}

/** Whether a command freezes prices: it does so at those that the till showed, whenever it arrives. */
export const freezesPrices = (type: unknown): boolean => type === 'sale.complete' || type === 'engagement.save'

/** Keys that a till keeps on its records; the engine knows none of them. */
const CLIENT_KEYS = ['grant', 'catalogVersion']

/** The items that the lines of a record name; what is malformed is left for the engine to refuse. */
function namedItems(record: PlainObject): unknown[] {
  const lines = isPlainObject(record.data) ? record.data.lines : undefined
  return Array.isArray(lines) ? lines.filter(isPlainObject).map((line) => line.itemId) : []
}

function assertFrozen(catalog: CatalogSnapshot, itemIds: readonly unknown[]): void {
  if (itemIds.every((id) => rowById(catalog.items, id))) return
  // The code stands beside this message, not in it.
  const message = 'An item is missing from the sale catalogue snapshot'
  throw Object.assign(new EngineError('CATALOG_ITEM_MISSING'), { message })
}

/** Every item whose stock a sale may have moved: those sold, and the ingredients it counted. */
function movedItems(sold: State, itemIds: readonly unknown[]): Set<unknown> {
  const moved = new Set(itemIds)
  const add = (component: FrozenComponent) => component.tracked && moved.add(component.itemId)
  for (const line of sold.sales.at(-1)?.lines ?? []) {
    line.stockComponents?.forEach(add)
    line.optionComponents?.forEach(add)
  }
  return moved
}

/** A size removed since the basket began comes back switched off, so that what it took from stock can be put right. */
function withSoldSizes(item: Item, { variants: frozen = [] }: Item): Item {
  const { variants = [], stockByStore = {} } = item
  if (!variants.length) return item
  const isCounted = ({ id }: Variant) =>
    Object.values(stockByStore).some((entry) => typeof entry === 'object' && entry[id])
  const gone = frozen.filter((variant) => !findById(variants, variant.id) && isCounted(variant))
  return gone.length ? { ...item, variants: [...variants, ...gone.map((row) => ({ ...row, active: false }))] } : item
}

/** The state after a command, with the live catalogue back in the place of the one it was priced with. */
function restoreCatalog(live: State, priced: readonly Item[], sold: State, named: ReadonlySet<unknown>): State {
  const items = copyRows(live.items)
  for (const row of sold.items.filter((item, place) => item !== priced[place])) {
    const item = rowById(items, row.id)
    const moved = item && stockKeys.some((key) => item[key] !== row[key])
    if (moved) items[items.indexOf(item)] = withSoldSizes(carryStock(item, row), row)
  }
  // An item deleted since the basket began comes back switched off, so that its movements keep their item.
  const gone = [...named].filter((id) => !rowById(items, id))
  if (gone.length) for (const row of sold.items) if (gone.includes(row.id)) items.push({ ...row, active: false })

  const next: PlainObject = { ...sold, items }
  for (const name of [...CATALOG, 'settings']) {
    const current = (live as PlainObject)[name]
    if (current === undefined) delete next[name]
    else next[name] = current
  }
  return next as State
}

/**
 * The one way in which the client applies a command: a sale or an order is priced with the catalogue of its basket, so that it
 * replays at the price the till showed, while the stored state keeps the live one.
 */
export function applyWithCatalog(
  live: State,
  command: ClientCommand,
  snapshot: CatalogSnapshot | null | undefined,
  apply: (state: State, command: unknown) => State,
): State {
  if (!isPlainObject(live) || !isPlainObject(command)) return apply(live, command)
  const record = without(command, CLIENT_KEYS)
  if (!freezesPrices(record.type)) return apply(live, record)
  const itemIds = namedItems(record)
  assertFrozen(snapshot ?? live, itemIds)
  // Without a snapshot the live catalogue is the one to price with, and there is nothing to put back.
  if (!snapshot) return apply(live, record)
  const priced = pricingState(live, snapshot)
  const before = [...priced.items]
  const after = apply(priced, record)
  // An order moves no stock before it is picked up.
  const named = record.type === 'sale.complete' ? movedItems(after, itemIds) : new Set(itemIds)
  return restoreCatalog(live, before, after, named)
}
