import type { Command } from './command.ts'
import type { State } from './model.ts'
import { type OpenWork, REMOVAL_RULES, type RemovalRule } from './removal.ts'

/** Runs one command on the working copy of the state, which it changes in place; what it returns is ignored. */
export type Handler = (state: State, command: Command) => unknown

export interface CommandOptions {
  /** `staff`: the audit row names no entity and only the data's own id. */
  audit?: 'staff'
  plugin?: string
}

export type CommandRow = readonly [types: readonly string[], run: Handler, options?: CommandOptions]
export type CommandTable = readonly CommandRow[]

export interface CommandEntry {
  readonly type: string
  readonly run: Handler
  readonly audit: 'default' | 'staff'
  readonly plugin: string | null
}

export type CommandRegistry = ReadonlyMap<string, CommandEntry>

/** The commands of the engine and of its plugins; a type registered twice stops the load. */
export function defineCommands(...tables: readonly CommandTable[]): CommandRegistry {
  const registry = new Map<string, CommandEntry>()
  for (const [types, run, options = {}] of tables.flat()) {
    for (const type of types) {
      if (typeof type !== 'string' || !type || typeof run !== 'function') {
        throw new Error(`Invalid command registration: ${type}`)
      }
      if (registry.has(type)) throw new Error(`Command type registered twice: ${type}`)
      registry.set(
        type,
        Object.freeze({ type, run, audit: options.audit ?? 'default', plugin: options.plugin ?? null }),
      )
    }
  }
  return registry
}

/** The entry of this very type, else of the longest namespace that holds it. */
export function findCommand(registry: CommandRegistry, type: string): CommandEntry | null {
  const exact = registry.get(type)
  if (exact) return exact
  const words = type.split('.')
  for (let length = words.length - 1; length > 0; length--) {
    const namespace = registry.get(`${words.slice(0, length).join('.')}.*`)
    if (namespace) return namespace
  }
  return null
}

export interface CollectionRow {
  readonly name: string
  /** The entity commands accept it. */
  readonly writable?: boolean
  /** Its place in the catalogue frozen with a sale; 0 when it is not part of it. */
  readonly catalog?: number
  /** Append-only rows, shared between copies of the state. */
  readonly history?: boolean
  readonly remove?: RemovalRule | null
  /** Absent from a state until first written. */
  readonly lazy?: true
  readonly caps?: readonly string[]
}

export interface CollectionEntry extends CollectionRow {
  readonly writable: boolean
  readonly catalog: number
  readonly history: boolean
  readonly remove: RemovalRule | null
}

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

function configured(name: string, catalog = 0, more: Partial<CollectionRow> = {}): CollectionRow {
  return { name, writable: true, catalog, remove: REMOVAL_RULES[name] ?? null, ...more }
}

function history(name: string, more: Partial<CollectionRow> = {}): CollectionRow {
  return { name, history: true, ...more }
}

/** The order is part of the format: lists, exports and the server's tag follow it. */
export const CORE_COLLECTIONS: readonly CollectionRow[] = [
  configured('stores', 7),
  configured('categories', 2),
  configured('items', 1),
  configured('customers'),
  configured('staff'),
  configured('suppliers'),
  configured('taxes', 3),
  configured('discounts', 4),
  configured('promotions', 5),
  configured('paymentMethods', 6),
  configured('reasons'),
  configured('modifierGroups', 8),
  configured('stations'),
  configured('roles', 0, { caps: ['base', 'limits'] }),
  configured('priceLists', 9, { lazy: true }),
  configured('customerGroups', 10, { lazy: true }),
  configured('orderTypes', 11, { lazy: true }),
  history('sales'),
  history('stockMovements'),
  history('audit'),
  history('ticketPayments', { lazy: true }),
  history('paymentCorrections', { lazy: true }),
  { name: 'availability', lazy: true },
  history('tips', { lazy: true }),
  history('paymentProofs', { lazy: true }),
  history('saleCustomers', { lazy: true }),
]

export const COLLECTION_REGISTRY = defineCollections(CORE_COLLECTIONS)

export function findCollection(name: string): CollectionEntry | null {
  return COLLECTION_REGISTRY.find((entry) => entry.name === name) ?? null
}

export function collectionNames(kind: 'writable' | 'history' | 'catalog'): string[] {
  if (kind === 'catalog') {
    return COLLECTION_REGISTRY.filter((entry) => entry.catalog > 0)
      .sort((one, other) => one.catalog - other.catalog)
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
