import { omit } from '../core/json.ts'
import { findById, hasOwn, isPlainObject, type PlainObject } from '../core/validate.ts'
import { REGULATED_SURCHARGE_TYPES } from '../schemas/payment-methods.ts'
import { isSeededRole } from '../schemas/role-rights.ts'
import type { State } from '../state/model.ts'
import { CONFIG_COLLECTIONS, type ConfigDocument, type ConfigRow } from './config-document.ts'
import { currentRows, DROPPED_FIELDS } from './config-export.ts'
import { resolveRow } from './config-references.ts'
import type { IgnoredEntry } from './plan.ts'

/**
 * Adapts the rows of a file to this shop: replaces the file's stores by the shop's, and drops references to missing
 * rows.
 */

export type RowArea = (typeof CONFIG_COLLECTIONS)[number] | 'items'

/** Maps the stores of the file to those of this shop. */
export interface StoreMap {
  pairs: ReadonlyArray<readonly [source: string, target: string]>
  targetFor(id: string): string | undefined
}

/**
 * For the whole shop, stores keep their ids. A single store gets the values of the file's store with its id, or else of
 * the first one.
 */
export function mapStores(state: State, doc: ConfigDocument, storeId: string | null): StoreMap {
  const stores = doc.stores ?? []
  if (storeId === null) {
    const findStore = (id: string) => findById(stores, id) ?? findById(state.stores, id)
    return { pairs: stores.map(({ id }) => [id, id]), targetFor: (id) => findStore(id)?.id }
  }
  const source = findById(stores, storeId) ?? stores[0]
  return { pairs: source ? [[source.id, storeId]] : [], targetFor: (id) => (id === source?.id ? storeId : undefined) }
}

interface StoreLimited extends PlainObject {
  storeIds?: unknown
}

const storeIdsOf = (row: StoreLimited | undefined): string[] => (Array.isArray(row?.storeIds) ? row.storeIds : [])

/**
 * Maps the stores that a row is limited to. Null if this shop has none of them: without a limit, the row would apply to
 * all. An import into one store keeps the other stores of an existing row.
 */
function mapStoreIds<T extends StoreLimited>(
  row: T,
  current: StoreLimited | undefined,
  stores: StoreMap,
  isWholeShop: boolean,
): T | null {
  const fileStoreIds = storeIdsOf(row)
  if (!fileStoreIds.length) return row
  const storeIds = [...new Set(fileStoreIds.flatMap((id) => stores.targetFor(id) ?? []))]
  if (!storeIds.length) return null
  if (isWholeShop || !current) return { ...row, storeIds }
  const { storeIds: _named, ...rest } = row
  const currentStoreIds = storeIdsOf(current)
  return (currentStoreIds.length ? { ...row, storeIds: [...new Set([...currentStoreIds, ...storeIds])] } : rest) as T
}

interface Incoming {
  rows: Record<RowArea, ConfigRow[]>
  ignored: IgnoredEntry[]
}

export function incomingRows(state: State, doc: ConfigDocument, storeId: string | null, stores: StoreMap): Incoming {
  const isWholeShop = storeId === null
  const ignored: IgnoredEntry[] = []

  function adaptStore([source, target]: readonly [string, string]): ConfigRow {
    const row = { ...findById(doc.stores, source), id: target } as ConfigRow
    if (typeof row.replenishFrom !== 'string') return row
    const { replenishFrom, ...rest } = row
    const supplyingStoreId = stores.targetFor(replenishFrom)
    if (supplyingStoreId !== undefined) return { ...row, replenishFrom: supplyingStoreId }
    ignored.push({ area: 'stores', ref: target, field: 'replenishFrom' })
    return rest
  }

  /** Maps the stores in which an item is sold. Null if this shop has none of them. */
  function mapItemStores(row: ConfigRow, current: ConfigRow | undefined): ConfigRow | null {
    if (!isPlainObject(row.availability)) return row
    const currentAvailability = current && ((current.availability ?? {}) as StoreLimited)
    const availability = mapStoreIds(row.availability, currentAvailability, stores, isWholeShop)
    if (!availability) return null
    const { availability: _window, ...rest } = row
    return Object.keys(availability).length ? { ...row, availability } : rest
  }

  /**
   * The engine would refuse a surcharge that has been forbidden since, and stop the whole import. It accepts one that
   * this shop's method already has.
   */
  function dropForbiddenSurcharge(row: ConfigRow, current: ConfigRow | undefined): ConfigRow {
    const { surchargePercent, ...rest } = row
    const isForbidden = surchargePercent && REGULATED_SURCHARGE_TYPES.some((type) => type === row.type)
    const isUnchanged = current?.type === row.type && current?.surchargePercent === surchargePercent
    if (!isForbidden || isUnchanged) return row
    ignored.push({ area: 'paymentMethods', ref: row.id, field: 'surchargePercent' })
    return rest
  }

  /** A file written by hand may contain fields that must not leave their shop, such as its payment code. */
  function dropShopFields(area: RowArea, row: ConfigRow): ConfigRow {
    const dropped = [...(DROPPED_FIELDS['*'] ?? []), ...(DROPPED_FIELDS[area] ?? [])].filter((key) => hasOwn(row, key))
    ignored.push(...dropped.map((field) => ({ area, ref: row.id, field })))
    return omit(row, dropped) as ConfigRow
  }

  function adaptRows(area: RowArea): ConfigRow[] {
    if (area === 'stores') return stores.pairs.map((pair) => dropShopFields(area, adaptStore(pair)))
    const rows = ((area === 'items' ? doc.catalogue?.items : doc[area]) ?? []).map((row) => dropShopFields(area, row))
    const currentById = new Map(currentRows(state, area).map((row) => [row.id, row]))
    return rows.flatMap((row) => {
      const current = currentById.get(row.id)
      const adapted = area === 'items' ? mapItemStores(row, current) : mapStoreIds(row, current, stores, isWholeShop)
      if (!adapted) ignored.push({ area, ref: row.id, reason: 'store' })
      // The settlement customer of a delivery platform isn't exported, and without one nothing could be charged to it.
      const isNewPlatform = area === 'orderTypes' && row.kind === 'platform' && !current
      if (adapted && isNewPlatform) ignored.push({ area, ref: row.id, reason: 'customer' })
      if (!adapted || isNewPlatform) return []
      return [area === 'paymentMethods' ? dropForbiddenSurcharge(adapted, current) : adapted]
    })
  }

  const areas: readonly RowArea[] = [...CONFIG_COLLECTIONS, 'items']
  const rows = Object.fromEntries(areas.map((area) => [area, adaptRows(area)])) as Incoming['rows']
  const ids = Object.fromEntries(
    areas.map((area) => [area, new Set([...currentRows(state, area), ...rows[area]].map(({ id }) => id))]),
  )
  const exists = (collection: string, id: string) => ids[collection]?.has(id) ?? false
  for (const area of areas) {
    rows[area] = rows[area].flatMap((row) => {
      const resolved = resolveRow(area, row, exists)
      ignored.push(...resolved.unresolved.map((field) => ({ area, ref: row.id, field })))
      return resolved.row ? [resolved.row] : []
    })
  }
  return { rows, ignored }
}

/** The custom roles of the file, with their permissions. */
export function incomingRoles({ roles = [], permissions = [] }: ConfigDocument): ConfigRow[] {
  return roles
    .filter(({ id }) => !isSeededRole(id))
    .map((role) => {
      const { role: _id, ...line } = permissions.find((row) => row.role === role.id) ?? { role: role.id }
      return { ...role, ...line }
    })
}

/** The permissions of the default roles, without the owner's. */
export function incomingPermissions({ permissions = [] }: ConfigDocument): ConfigRow[] {
  return permissions
    .filter(({ role }) => isSeededRole(role) && role !== 'owner')
    .map(({ role, ...line }) => ({ id: role, ...line }))
}
