import { findById, hasOwn, isPlainObject, type PlainObject } from '../core/validate.ts'
import { REGULATED_SURCHARGE_TYPES } from '../schemas/payment-methods.ts'
import { isSeededRole } from '../schemas/role-rights.ts'
import type { State } from '../state/model.ts'
import { CONFIG_COLLECTIONS, type ConfigDocument, type ConfigRow } from './config-document.ts'
import { currentRows, DROPPED_FIELDS } from './config-export.ts'
import { resolveRow } from './config-references.ts'
import type { IgnoredEntry } from './plan.ts'

/** The rows of a file as they would stand in this shop: its stores are those here, and nothing names what isn't. */

export type RowArea = (typeof CONFIG_COLLECTIONS)[number] | 'items'

/** Which store here each store of the file stands for. */
export interface StoreMap {
  pairs: ReadonlyArray<readonly [source: string, target: string]>
  of(id: string): string | undefined
}

export function mapStores(state: State, doc: ConfigDocument, storeId: string | null): StoreMap {
  const stores = doc.stores ?? []
  if (storeId === null) {
    const here = (id: string) => findById(stores, id) ?? findById(state.stores, id)
    return { pairs: stores.map(({ id }) => [id, id]), of: (id) => here(id)?.id }
  }
  const source = findById(stores, storeId) ?? stores[0]
  return { pairs: source ? [[source.id, storeId]] : [], of: (id) => (id === source?.id ? storeId : undefined) }
}

interface Reaching extends PlainObject {
  storeIds?: unknown
}

const storesOf = (row: Reaching | undefined): string[] => (Array.isArray(row?.storeIds) ? row.storeIds : [])

/**
 * A row for some stores keeps those that are here, and is never widened to all. One that this shop has already goes on
 * in its other stores.
 */
function reach<T extends Reaching>(row: T, current: Reaching | undefined, stores: StoreMap, whole: boolean): T | null {
  const named = storesOf(row)
  if (!named.length) return row
  const storeIds = [...new Set(named.flatMap((id) => stores.of(id) ?? []))]
  if (!storeIds.length) return null
  if (whole || !current) return { ...row, storeIds }
  const { storeIds: _named, ...rest } = row
  const here = storesOf(current)
  return (here.length ? { ...row, storeIds: [...new Set([...here, ...storeIds])] } : rest) as T
}

interface Incoming {
  rows: Record<RowArea, ConfigRow[]>
  ignored: IgnoredEntry[]
}

export function incomingRows(state: State, doc: ConfigDocument, storeId: string | null, stores: StoreMap): Incoming {
  const whole = storeId === null
  const ignored: IgnoredEntry[] = []

  function storeRow([source, target]: readonly [string, string]): ConfigRow {
    const row = { ...findById(doc.stores, source), id: target } as ConfigRow
    if (typeof row.replenishFrom !== 'string') return row
    const { replenishFrom, ...rest } = row
    const from = stores.of(replenishFrom)
    if (from !== undefined) return { ...row, replenishFrom: from }
    ignored.push({ area: 'stores', ref: target, field: 'replenishFrom' })
    return rest
  }

  function itemRow(row: ConfigRow, current: ConfigRow | undefined): ConfigRow | null {
    if (!isPlainObject(row.availability)) return row
    const here = current && ((current.availability ?? {}) as Reaching)
    const availability = reach(row.availability, here, stores, whole)
    if (!availability) return null
    const { availability: _window, ...rest } = row
    return Object.keys(availability).length ? { ...row, availability } : rest
  }

  /** A surcharge from before it was forbidden stays in its own shop: refused here, it would stop the whole import. */
  function methodRow(row: ConfigRow, current: ConfigRow | undefined): ConfigRow {
    const { surchargePercent, ...rest } = row
    const forbidden = surchargePercent && REGULATED_SURCHARGE_TYPES.some((type) => type === row.type)
    const kept = current?.type === row.type && current?.surchargePercent === surchargePercent
    if (!forbidden || kept) return row
    ignored.push({ area: 'paymentMethods', ref: row.id, field: 'surchargePercent' })
    return rest
  }

  /** A file that was written by hand may hold what stays with its shop: its payment code, or who reads its summary. */
  function withoutTheirs(area: RowArea, row: ConfigRow): ConfigRow {
    const theirs = [...(DROPPED_FIELDS['*'] ?? []), ...(DROPPED_FIELDS[area] ?? [])].filter((key) => hasOwn(row, key))
    ignored.push(...theirs.map((field) => ({ area, ref: row.id, field })))
    return Object.fromEntries(Object.entries(row).filter(([key]) => !theirs.includes(key))) as ConfigRow
  }

  function rowsOf(area: RowArea): ConfigRow[] {
    if (area === 'stores') return stores.pairs.map((pair) => withoutTheirs(area, storeRow(pair)))
    const rows = ((area === 'items' ? doc.catalogue?.items : doc[area]) ?? []).map((row) => withoutTheirs(area, row))
    const here = new Map(currentRows(state, area).map((row) => [row.id, row]))
    return rows.flatMap((row) => {
      const current = here.get(row.id)
      const reached = area === 'items' ? itemRow(row, current) : reach(row, current, stores, whole)
      if (!reached) ignored.push({ area, ref: row.id, reason: 'store' })
      // Its settlement customer stays in the other shop, and without one nothing could be charged.
      const platform = area === 'orderTypes' && row.kind === 'platform' && !current
      if (reached && platform) ignored.push({ area, ref: row.id, reason: 'customer' })
      if (!reached || platform) return []
      return [area === 'paymentMethods' ? methodRow(reached, current) : reached]
    })
  }

  const areas: readonly RowArea[] = [...CONFIG_COLLECTIONS, 'items']
  const rows = Object.fromEntries(areas.map((area) => [area, rowsOf(area)])) as Incoming['rows']
  const ids = Object.fromEntries(
    areas.map((area) => [area, new Set([...currentRows(state, area), ...rows[area]].map(({ id }) => id))]),
  )
  const exists = (collection: string, id: string) => ids[collection]?.has(id) ?? false
  for (const area of areas) {
    rows[area] = rows[area].flatMap((row) => {
      const resolved = resolveRow(area, row, exists)
      ignored.push(...resolved.lost.map((field) => ({ area, ref: row.id, field })))
      return resolved.row ? [resolved.row] : []
    })
  }
  return { rows, ignored }
}

/** The shop's own roles, each with what it may do. */
export function incomingRoles({ roles = [], permissions = [] }: ConfigDocument): ConfigRow[] {
  return roles
    .filter(({ id }) => !isSeededRole(id))
    .map((role) => {
      const { role: _id, ...line } = permissions.find((row) => row.role === role.id) ?? { role: role.id }
      return { ...role, ...line }
    })
}

/** What the file changes of the roles that every shop has, the owner's apart. */
export function incomingPermissions({ permissions = [] }: ConfigDocument): ConfigRow[] {
  return permissions
    .filter(({ role }) => isSeededRole(role) && role !== 'owner')
    .map(({ role, ...line }) => ({ id: role, ...line }))
}
