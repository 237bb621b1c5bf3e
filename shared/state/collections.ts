import type { CommandPermissionId } from '../schemas/permissions.ts'
import type { State } from './model.ts'
import { type OpenWork, REMOVAL_RULES, type RemovalRule } from './removal.ts'

interface CollectionRow {
  readonly name: string
  /** The entity commands accept it. */
  readonly writable?: boolean
  /** The permission to write its rows; null where that is the owner's alone. */
  readonly needs?: CommandPermissionId | null
  /** Its place in the catalogue frozen with a sale; 0 when it is not part of it. */
  readonly catalog?: number
  /** Append-only rows, shared between copies of the state. */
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

function configured<const Name extends keyof State & keyof typeof REMOVAL_RULES>(
  name: Name,
  needs: CommandPermissionId | null,
  catalog = 0,
  more: Partial<CollectionRow> = {},
) {
  return { needs, catalog, remove: REMOVAL_RULES[name], ...more, name, writable: true } as const
}

function history(name: string, more: Partial<CollectionRow> = {}): CollectionRow {
  return { name, history: true, ...more }
}

/** The order is part of the format: lists, exports and the server's tag follow it. */
export const CORE_COLLECTIONS = [
  configured('stores', null, 7),
  configured('categories', 'catalog.write', 2),
  configured('items', 'catalog.write', 1),
  configured('customers', 'customers.write'),
  configured('staff', null),
  configured('suppliers', 'catalog.write'),
  configured('taxes', 'catalog.write', 3),
  configured('discounts', 'catalog.write', 4),
  configured('promotions', 'catalog.write', 5),
  configured('paymentMethods', 'catalog.write', 6),
  configured('reasons', 'catalog.write'),
  configured('modifierGroups', 'catalog.write', 8),
  configured('stations', 'catalog.write'),
  configured('roles', null, 0, { caps: ['base', 'limits'] }),
  configured('priceLists', 'catalog.write', 9, { lazy: true }),
  configured('customerGroups', 'catalog.write', 10, { lazy: true }),
  configured('orderTypes', 'catalog.write', 11, { lazy: true }),
  history('sales'),
  history('stockMovements'),
  history('audit'),
  history('ticketPayments', { lazy: true }),
  history('paymentCorrections', { lazy: true }),
  { name: 'availability', lazy: true },
  history('tips', { lazy: true }),
  history('paymentProofs', { lazy: true }),
  history('saleCustomers', { lazy: true }),
] as const satisfies readonly CollectionRow[]

/** What the entity commands write: each has its fields in `shared/setup/entity-schemas.ts`. */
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

/** The reason that keeps a row from being deleted, or null. */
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
