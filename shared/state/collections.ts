import type { CommandPermissionId } from '../schemas/permissions.ts'
import type { State } from './model.ts'
import { type OpenWork, REMOVAL_RULES, type RemovalRule } from './removal.ts'

interface CollectionRow {
  readonly name: string
  /** Entity commands can write its rows. */
  readonly writable?: boolean
  /** The permission to write its rows, or null if only the owner may. */
  readonly needs?: CommandPermissionId | null
  /** Position in the catalogue that is frozen with a sale, or 0 if it isn't part of that. */
  readonly catalog?: number
  /** Rows are never edited, and copies of the state share them. */
  readonly history?: boolean
  readonly remove?: RemovalRule | null
  /** Absent from a state until first written. */
  readonly lazy?: true
  readonly caps?: readonly string[]
}

type CollectionEntry = CollectionRow & Required<Pick<CollectionRow, 'writable' | 'catalog' | 'history' | 'remove'>>

export function defineCollections(...tables: ReadonlyArray<readonly CollectionRow[]>): readonly CollectionEntry[] {
  const names = new Set<string>()
  const entries = tables.flat().map((row): CollectionEntry => {
    if (typeof row?.name !== 'string' || !row.name) throw new Error('Invalid collection registration')
    if (names.has(row.name)) throw new Error(`Collection registered twice: ${row.name}`)
    names.add(row.name)
    return Object.freeze({ writable: false, catalog: 0, history: false, remove: null, ...row })
  })
  return Object.freeze(entries)
}

function configCollection<const Name extends keyof State & keyof typeof REMOVAL_RULES>(
  name: Name,
  needs: CommandPermissionId | null,
  catalog = 0,
  overrides: Partial<CollectionRow> = {},
) {
  return { needs, catalog, remove: REMOVAL_RULES[name], ...overrides, name, writable: true } as const
}

function historyCollection(name: string, overrides: Partial<CollectionRow> = {}): CollectionRow {
  return { name, history: true, ...overrides }
}

/** The order is part of the format: lists, exports and the server's tag follow it. */
export const CORE_COLLECTIONS = [
  configCollection('stores', null, 7),
  configCollection('categories', 'catalog.write', 2),
  configCollection('items', 'catalog.write', 1),
  configCollection('customers', 'customers.write'),
  configCollection('staff', null),
  configCollection('suppliers', 'catalog.write'),
  configCollection('taxes', 'catalog.write', 3),
  configCollection('discounts', 'catalog.write', 4),
  configCollection('promotions', 'catalog.write', 5),
  configCollection('paymentMethods', 'catalog.write', 6),
  configCollection('reasons', 'catalog.write'),
  configCollection('modifierGroups', 'catalog.write', 8),
  configCollection('stations', 'catalog.write'),
  configCollection('roles', null, 0, { caps: ['base', 'limits'] }),
  configCollection('priceLists', 'catalog.write', 9, { lazy: true }),
  configCollection('customerGroups', 'catalog.write', 10, { lazy: true }),
  configCollection('orderTypes', 'catalog.write', 11, { lazy: true }),
  historyCollection('sales'),
  historyCollection('stockMovements'),
  historyCollection('audit'),
  historyCollection('ticketPayments', { lazy: true }),
  historyCollection('paymentCorrections', { lazy: true }),
  { name: 'availability', lazy: true },
  historyCollection('tips', { lazy: true }),
  historyCollection('paymentProofs', { lazy: true }),
  historyCollection('saleCustomers', { lazy: true }),
] as const satisfies readonly CollectionRow[]

/** Collections that entity commands write. Their fields are in `shared/setup/entity-schemas.ts`. */
export type WritableCollection = Extract<(typeof CORE_COLLECTIONS)[number], { writable: true }>['name']

export const COLLECTION_REGISTRY = defineCollections(CORE_COLLECTIONS)

export function findCollection(name: string): CollectionEntry | null {
  return COLLECTION_REGISTRY.find((entry) => entry.name === name) ?? null
}

export function collectionNames(kind: 'writable' | 'history' | 'catalog'): string[] {
  if (kind === 'catalog') {
    return COLLECTION_REGISTRY.filter((entry) => entry.catalog > 0)
      .sort((a, b) => a.catalog - b.catalog)
      .map((entry) => entry.name)
  }
  if (kind !== 'writable' && kind !== 'history') throw new Error(`Unknown collection kind: ${kind}`)
  return COLLECTION_REGISTRY.filter((entry) => entry[kind]).map((entry) => entry.name)
}

/** The reason why a row can't be deleted, or null. Order types throw theirs. */
export function removalBlocker(
  state: State,
  collection: string,
  id: string,
  record: { id: string },
  open: OpenWork,
): string | null {
  const rule = findCollection(collection)?.remove
  return rule ? rule({ state, id, record, open }) : `entity "${collection}" cannot be deleted`
}
