import { EngineError } from '../core/errors.ts'
import { clone, isEqualJson, omit } from '../core/json.ts'
import { copyRows, rowById, shareIdIndex } from '../core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { FrozenComponent } from '../sale/rows.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import { collectionNames, findCollection } from './collections.ts'
import type { ClientCommand } from './command.ts'
import { cloneState } from './copies.ts'
import type { State } from './model.ts'

/** Catalogue and settings as they were when the first line of a basket was added. */
export type CatalogSnapshot = Partial<State>

/** Item fields that always come from the live state. */
export const stockKeys = ['stockByStore', 'stock', 'reorder'] as const
const UNFROZEN_KEYS: readonly string[] = [...stockKeys, 'image', 'imageUrl', 'createdAt', 'updatedAt', 'createdBy']
/**
 * Optional fields that decide how an item is sold. If the frozen item lacks one, it had none, and the live one is
 * ignored.
 */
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
/** Settings that don't affect prices: the live ones apply. */
const LIVE_SETTINGS = ['allowNegativeStock', 'requireShift', 'blindClose'] as const
/** Never taken from the live catalogue, even if the frozen one is from before they existed. */
const NEVER_LIVE: readonly string[] = ['promotions', 'modifierGroups']

/** Collections that pricing reads, except items. */
const CATALOG = collectionNames('catalog').filter((name) => name !== 'items')

const isLazy = (name: string) => findCollection(name)?.lazy === true

/** Frozen copies by item. Rows are replaced and never edited, so all catalogues share the copy of an unchanged item. */
const frozenItems = new WeakMap<object, PlainObject>()

/** The item as snapshots store it: without stock, pictures and times of changes. */
function freezeItem(item: Item): PlainObject {
  const cached = frozenItems.get(item)
  if (cached) return cached
  const frozen = omit(item, UNFROZEN_KEYS)
  frozenItems.set(item, frozen)
  return frozen
}

export const freezeItems = (items: readonly Item[]): Item[] => items.map((item) => freezeItem(item) as Item)

/** For each list of items, the frozen list that was found equal. */
const matchingLists = new WeakMap<readonly Item[], readonly Item[]>()

/** True if the shop's items have changed in nothing but their stock since they were frozen. */
export function matchesFrozenItems(frozen: readonly Item[], items: readonly Item[]): boolean {
  if (matchingLists.get(items) === frozen) return true
  const isUnchanged = (item: Item, index: number): boolean => {
    const [current, stored] = [freezeItem(item), frozen[index]]
    if (current === stored) return true
    if (!stored || !isEqualJson(current, stored)) return false
    frozenItems.set(item, stored)
    return true
  }
  if (frozen.length !== items.length || !items.every(isUnchanged)) return false
  matchingLists.set(items, frozen)
  return true
}

/** A copy of all that pricing reads, without stock and pictures to keep it small. */
export function buildCatalogSnapshot(state: State): CatalogSnapshot {
  const live: PlainObject = state
  const snapshot: PlainObject = { items: freezeItems(state.items ?? []) }
  for (const name of CATALOG) {
    const rows = live[name]
    if (!Array.isArray(rows) && isLazy(name)) continue
    const omitted = name === 'paymentMethods' ? ['qrImage'] : []
    snapshot[name] = Array.isArray(rows) ? rows.map((row) => clone(omitted.length ? omit(row, omitted) : row)) : []
  }
  snapshot.settings = clone(live.settings ?? {})
  return snapshot
}

const hex = (value: number) => (value >>> 0).toString(16).padStart(8, '0')

/** A fingerprint that identifies a snapshot on devices without a version from the server. */
export function localCatalogVersion(snapshot: CatalogSnapshot | null | undefined): string {
  const text = JSON.stringify(snapshot ?? null)
  const prime = 0x01000193
  let hashA = 0x811c9dc5
  let hashB = 0x050c5d1f
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    hashA = Math.imul(hashA ^ unit, prime)
    hashB = Math.imul(hashB ^ unit, prime) ^ (hashB >>> 13)
  }
  return `local:${hex(hashA)}${hex(hashB)}${text.length.toString(16)}`
}

/** Replaces the stock of `item`, which may be a frozen one, by that of its current row. */
function assignStock(item: Item, current: Item | undefined): Item {
  const target: PlainObject = item
  for (const key of stockKeys) {
    const value = current?.[key]
    if (value !== undefined) target[key] = value
    else if (target[key] !== undefined) delete target[key]
  }
  if (item.stockByStore === undefined && item.stock === undefined) item.stockByStore = {}
  return item
}

/** A copy of an item with the stock of its current row. */
export function carryStock(definition: Item, current?: Item): Item {
  return clone(assignStock({ ...definition }, current))
}

/**
 * True if the item's stock is counted by variant or ingredient since it was frozen. Lines of a frozen catalogue name
 * neither.
 */
function isCountedDifferently(frozen: Item, { components, stockByStore = {} }: Item): boolean {
  if (frozen.components?.length || frozen.variants?.length) return false
  return Boolean(components?.length) || Object.values(stockByStore).some(isPlainObject)
}

/**
 * The frozen item with its current stock. Fields that only the current row has, such as a photo, are added unless they
 * would change the sale.
 */
function itemAsSold(frozen: Item, row: Item | undefined): Item {
  // Most items haven't changed.
  if (row?.stockByStore && freezeItem(row) === frozen && !isCountedDifferently(frozen, row)) return row
  const item = { ...row, ...frozen }
  for (const key of TERMS_OF_SALE) if (frozen[key] === undefined && row?.[key] !== undefined) delete item[key]
  if (row && isCountedDifferently(frozen, row)) item.trackStock = false
  return assignStock(item, row)
}

/** Last result of `itemsAsSold` for each frozen list, with the rows that it was made from. */
const soldItemsCache = new WeakMap<readonly Item[], { rows: Array<Item | undefined>; items: Item[] }>()

/**
 * Merges frozen items with their current rows. Only items that changed since the last call are merged again: there are
 * thousands, and few change between two sales.
 */
function itemsAsSold(frozen: readonly Item[], rows: readonly Item[]): Item[] {
  const cache = soldItemsCache.get(frozen) ?? { rows: [], items: [] }
  soldItemsCache.set(frozen, cache)
  let isAligned = frozen.length === rows.length
  for (let index = 0; index < frozen.length; index++) {
    const current = rows[index]
    if (current && current === cache.rows[index]) continue
    const definition = frozen[index] as Item
    const isSamePlace = current?.id === definition.id
    isAligned &&= isSamePlace
    const row = isSamePlace ? current : rowById(rows, definition.id)
    if (cache.items[index] && cache.rows[index] === row) continue
    cache.rows[index] = row
    cache.items[index] = itemAsSold(definition, row)
  }
  // Items that were added since are sold as they are now.
  const newItems = isAligned ? [] : rows.filter((item) => !rowById(frozen, item.id))
  return shareIdIndex(frozen, cache.items.concat(newItems))
}

/** If the shop no longer requires photos of payments, baskets from before don't either. */
const relaxPhotoProof = (frozen: readonly PaymentMethod[], live: readonly PaymentMethod[]): readonly PaymentMethod[] =>
  frozen.map((method) =>
    method.proofPhoto === 'required' && findById(live, method.id)?.proofPhoto !== 'required'
      ? { ...method, proofPhoto: 'optional' }
      : method,
  )

function createPricingView(live: State, snapshot: CatalogSnapshot): State {
  const view: PlainObject = { ...live, items: itemsAsSold(snapshot.items ?? [], live.items) }
  for (const name of CATALOG) {
    const rows = (snapshot as PlainObject)[name]
    if (Array.isArray(rows)) view[name] = rows
    else if (NEVER_LIVE.includes(name) || (isLazy(name) && view[name] !== undefined)) view[name] = []
  }
  view.paymentMethods = relaxPhotoProof(view.paymentMethods as PaymentMethod[], live.paymentMethods)
  const settings: PlainObject = { ...live.settings, ...snapshot.settings }
  for (const key of LIVE_SETTINGS) if (live.settings?.[key] !== undefined) settings[key] = live.settings[key]
  view.settings = settings
  return view as State
}

const pricingViews = new WeakMap<State, { snapshot: CatalogSnapshot; view: State }>()

/**
 * The live state with the catalogue of a snapshot. Rows aren't copied, so the result must not be changed. The last view
 * of each state is cached, since the till computes prices at every tap.
 */
export function pricingState(live: State, snapshot?: CatalogSnapshot | null): State {
  if (!snapshot || !isPlainObject(live)) return live
  const cached = pricingViews.get(live)
  if (cached?.snapshot === snapshot) return cached.view
  const view = createPricingView(live, snapshot)
  pricingViews.set(live, { snapshot, view })
  return view
}

/** Like `pricingState`, as a copy that may be changed. */
export function stateWithCatalog(live: State, snapshot?: CatalogSnapshot | null): State {
  return cloneState(pricingState(live, snapshot))
}

/** True for commands that store prices: those that the till showed, however late they arrive. */
export const freezesPrices = (type: unknown): boolean => type === 'sale.complete' || type === 'engagement.save'

/** Members that only tills add to commands. The engine refuses them. */
const CLIENT_KEYS = ['grant', 'catalogVersion']

/** Item ids of the lines. Malformed lines are skipped here, and refused by the engine. */
export function lineItemIds({ data }: { data?: unknown }): unknown[] {
  const lines = isPlainObject(data) ? data.lines : undefined
  return Array.isArray(lines) ? lines.filter(isPlainObject).map((line) => line.itemId) : []
}

function assertItemsInCatalog(catalog: CatalogSnapshot, itemIds: readonly unknown[]): void {
  if (itemIds.every((id) => rowById(catalog.items, id))) return
  // The code stands beside this message, not in it.
  const message = 'An item is missing from the sale catalogue snapshot'
  throw Object.assign(new EngineError('CATALOG_ITEM_MISSING'), { message })
}

/** Ids of all items whose stock a sale may have changed: those sold, and their ingredients. */
function movedItemIds(stateAfter: State, itemIds: readonly unknown[]): Set<unknown> {
  const moved = new Set(itemIds)
  const add = (component: FrozenComponent) => component.tracked && moved.add(component.itemId)
  for (const line of stateAfter.sales.at(-1)?.lines ?? []) {
    line.stockComponents?.forEach(add)
    line.optionComponents?.forEach(add)
  }
  return moved
}

/**
 * Adds variants back, as inactive, that were removed since the basket was started and whose stock isn't zero, so that
 * it can be corrected.
 */
function restoreSoldVariants(item: Item, { variants: frozen = [] }: Item): Item {
  const { variants = [], stockByStore = {} } = item
  if (!variants.length) return item
  const isCounted = ({ id }: Variant) =>
    Object.values(stockByStore).some((entry) => typeof entry === 'object' && entry[id])
  const removed = frozen.filter((variant) => !findById(variants, variant.id) && isCounted(variant))
  return removed.length
    ? { ...item, variants: [...variants, ...removed.map((row) => ({ ...row, active: false }))] }
    : item
}

/** Replaces the frozen catalogue by the live one in the state after a command, and keeps the new stock. */
function restoreCatalog(
  live: State,
  pricedItems: readonly Item[],
  stateAfter: State,
  neededItemIds: ReadonlySet<unknown>,
): State {
  const items = copyRows(live.items)
  for (const row of stateAfter.items.filter((item, index) => item !== pricedItems[index])) {
    const item = rowById(items, row.id)
    const hasStockChange = item && stockKeys.some((key) => item[key] !== row[key])
    if (hasStockChange) items[items.indexOf(item)] = restoreSoldVariants(carryStock(item, row), row)
  }
  // Items deleted since the basket was started are added back as inactive, so that stock movements have their item.
  const removedIds = [...neededItemIds].filter((id) => !rowById(items, id))
  if (removedIds.length)
    for (const row of stateAfter.items) if (removedIds.includes(row.id)) items.push({ ...row, active: false })

  const next: PlainObject = { ...stateAfter, items }
  for (const name of [...CATALOG, 'settings']) {
    const current = (live as PlainObject)[name]
    if (current === undefined) delete next[name]
    else next[name] = current
  }
  return next as State
}

/**
 * Tills and the shop server apply all commands through this function. Sales and orders are priced with the catalogue of
 * their basket, so that a replay gives the price that the till showed. The stored state keeps the live catalogue.
 */
export function applyWithCatalog(
  live: State,
  command: ClientCommand,
  snapshot: CatalogSnapshot | null | undefined,
  apply: (state: State, command: unknown) => State,
): State {
  if (!isPlainObject(live) || !isPlainObject(command)) return apply(live, command)
  const record: PlainObject = omit(command, CLIENT_KEYS)
  if (!freezesPrices(record.type)) return apply(live, record)
  const itemIds = lineItemIds(record)
  assertItemsInCatalog(snapshot ?? live, itemIds)
  // Without a snapshot, the live catalogue is used, and there is nothing to restore.
  if (!snapshot) return apply(live, record)
  const priced = pricingState(live, snapshot)
  const pricedItems = [...priced.items]
  const after = apply(priced, record)
  // An order has no sale to read ingredients from: only its own items are needed.
  const neededItemIds = record.type === 'sale.complete' ? movedItemIds(after, itemIds) : new Set(itemIds)
  return restoreCatalog(live, pricedItems, after, neededItemIds)
}
