/*
 * Reads the text of a configuration file and turns it into a typed document, or stops with an
 * error at the first thing that doesn't fit. Text goes through JSON.parse into validateConfig,
 * which checks the version first, then the top-level keys, guarded keys, and finally the rows of
 * each section. Parsed objects enter directly at validateConfig. Rows are matched against
 * ENTITY_SCHEMAS, so a field added there is accepted here too. A document that passes is returned
 * as the same object, with nothing filled in or converted.
 */
import { fail } from '../core/errors.ts'
import { hasOwn, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { RoleLimits } from '../schemas/roles.ts'
import { ENTITY_SCHEMAS } from './entity-schemas.ts'
import { findGuardedKey } from './guarded-keys.ts'

/**
 * The setup of a shop as a file, to open another shop with. It never carries sales, customers, staff, PINs, keys, the
 * fiscal identity, stock or costs.
 */

export const CONFIG_FORMAT = 'tobrena-config/v1'
/**
 * Has to match the number at the end of CONFIG_FORMAT: assertVersion compares the number in a
 * file's format with this one, so both change together.
 */
export const CONFIG_VERSION = 1
/**
 * Applies to each list on its own: 10,000 rows pass, 10,001 are refused.
 */
const ROW_MAX = 10_000

/** Ordered so that most rows come after those that they refer to. */
export const CONFIG_COLLECTIONS = [
  'stores',
  'paymentMethods',
  'taxes',
  'modifierGroups',
  'categories',
  'stations',
  'reasons',
  'orderTypes',
] as const
export type ConfigCollection = (typeof CONFIG_COLLECTIONS)[number]

/**
 * Of a row, only the id is sure to have its type. Any other value is still unchecked and has to be
 * tested before use.
 */
export type ConfigRow = PlainObject & { id: string }

export interface PermissionLine {
  role: string
  permissions: readonly string[]
  approvals?: readonly string[]
  limits?: RoleLimits
}

/**
 * `config` holds values for the whole shop, `stores` the values that differ in a store, by the
 * store ids of the file.
 */
export interface PluginConfigEntry {
  config?: PlainObject
  stores?: Record<string, PlainObject>
}

export interface ConfigDocument extends Partial<Record<ConfigCollection, ConfigRow[]>> {
  format: string
  version?: number
  exportedAt?: string | null
  storeId?: string
  plugins?: Array<{ id: string; stores: string[] }>
  pluginConfig?: Record<string, PluginConfigEntry>
  roles?: ConfigRow[]
  permissions?: PermissionLine[]
  catalogue?: { items?: ConfigRow[] }
}

/**
 * A top-level key that isn't listed here is refused, so a new field of ConfigDocument has to be
 * added here as well. New collections come in through CONFIG_COLLECTIONS.
 */
const TOP_KEYS: readonly string[] = [
  'format',
  'version',
  'exportedAt',
  'storeId',
  'plugins',
  'pluginConfig',
  ...CONFIG_COLLECTIONS,
  'roles',
  'permissions',
  'catalogue',
]
const ROLE_KEYS = ['id', 'name', 'base', 'active']
const PERMISSION_KEYS = ['role', 'permissions', 'approvals', 'limits']

function refuse(detail: string): never {
  return fail('CONFIG_INVALID', detail)
}

/**
 * Takes the number from the format: `tobrena-config/v1` gives 1, while a missing or different
 * format gives NaN, which equals nothing. A separate `version` may be left out, but if present it
 * must be the number 1, not the text "1".
 */
function assertVersion({ format, version }: PlainObject): void {
  const formatVersion = typeof format === 'string' ? /^tobrena-config\/v(\d+)$/.exec(format)?.[1] : undefined
  if (Number(formatVersion) === CONFIG_VERSION && (version === undefined || version === CONFIG_VERSION)) return
  fail(
    'CONFIG_VERSION_UNSUPPORTED',
    `format ${format} (version ${version ?? formatVersion ?? '?'}) is not ${CONFIG_FORMAT}`,
  )
}

/** True for paths whose keys are ids of plugins or stores: these may look like guarded keys. */
const isKeyedById = (path: string) => /^pluginConfig\.([^.]+\.stores\.)?$/.test(path)

function assertNoGuardedKeys(doc: PlainObject): void {
  const guarded = findGuardedKey(doc, ['secret', 'price, plan or offer'], isKeyedById)
  if (guarded) refuse(`${guarded.path}: no ${guarded.kind} in a configuration`)
}

/**
 * Returns the rows once each has a unique, non-empty text key of at most 64 characters. A missing
 * list counts as empty. Uniqueness matters because the import looks rows up by id, where a second
 * one would replace the first.
 */
function assertRows(value: unknown, area: string, key = 'id'): PlainObject[] {
  const rows = value ?? []
  if (!Array.isArray(rows) || rows.length > ROW_MAX) refuse(`${area}: a list is expected`)
  const seenIds = new Set<unknown>()
  return rows.map((row) => {
    // An entry that isn't an object gets no id, so the next check refuses it too.
    const id = isPlainObject(row) ? row[key] : undefined
    if (typeof id !== 'string' || !id || id.length > 64) refuse(`${area}: each row needs a ${key}`)
    if (seenIds.has(id)) refuse(`${area}: duplicate ${id}`)
    seenIds.add(id)
    return row as PlainObject
  })
}

function assertEntityRows(value: unknown, collection: string): void {
  // A collection without a schema has no known fields, so its rows could carry nothing but an id.
  const fields = ENTITY_SCHEMAS[collection]?.fields ?? {}
  for (const row of assertRows(value, collection)) {
    const unknown = Object.keys(row).find((key) => key !== 'id' && !hasOwn(fields, key))
    if (unknown !== undefined) refuse(`${collection}.${row.id}.${unknown} is not a known field`)
  }
}

function assertPermissions(value: unknown): void {
  for (const line of assertRows(value, 'permissions', 'role')) {
    const unknown = Object.keys(line).find((key) => !PERMISSION_KEYS.includes(key))
    if (unknown !== undefined) refuse(`permissions.${line.role}.${unknown}`)
    // `approvals` may be missing, `permissions` may not: without a default it is undefined and
    // fails the check for a list.
    const { permissions, approvals = [] } = line
    if (!Array.isArray(permissions) || !Array.isArray(approvals)) {
      refuse(`permissions.${line.role}: lists expected`)
    }
  }
}

function assertPlugins({ plugins = [], pluginConfig = {} }: PlainObject): void {
  const isText = (value: unknown) => typeof value === 'string'
  const isRow = (row: unknown) =>
    isPlainObject(row) && isText(row.id) && Array.isArray(row.stores) && row.stores.every(isText)
  if (!Array.isArray(plugins) || !plugins.every(isRow)) refuse('plugins: { id, stores } expected')
  if (!isPlainObject(pluginConfig)) refuse('pluginConfig: an object is expected')
  for (const [id, entry] of Object.entries(pluginConfig)) {
    // An entry that isn't an object becomes `config: null`, which fails the check below, so one
    // refusal covers both cases.
    const { config = {}, stores = {} } = isPlainObject(entry) ? entry : { config: null }
    const valid = isPlainObject(config) && isPlainObject(stores) && Object.values(stores).every(isPlainObject)
    if (!valid) refuse(`pluginConfig.${id}`)
  }
}

/** Checks the structure alone: the engine validates values when their commands run. */
export function validateConfig(value: unknown): ConfigDocument {
  if (!isPlainObject(value)) return refuse('an object is expected')
  // Comes before the check of keys, so that a file of another version is refused for its version
  // and not for a field unknown here.
  assertVersion(value)
  const unknown = Object.keys(value).find((key) => !TOP_KEYS.includes(key))
  if (unknown !== undefined) refuse(`${unknown} is not a configuration field`)
  assertNoGuardedKeys(value)
  for (const collection of CONFIG_COLLECTIONS) assertEntityRows(value[collection], collection)
  for (const role of assertRows(value.roles, 'roles')) {
    const key = Object.keys(role).find((name) => !ROLE_KEYS.includes(name))
    if (key !== undefined) refuse(`roles.${role.id}.${key} is not a role field`)
  }
  assertPermissions(value.permissions)
  assertPlugins(value)
  const { catalogue, storeId } = value
  if (catalogue !== undefined) {
    if (!isPlainObject(catalogue) || Object.keys(catalogue).some((key) => key !== 'items')) {
      refuse('catalogue: { items } expected')
    }
    assertEntityRows(catalogue.items, 'items')
  }
  if (storeId !== undefined && typeof storeId !== 'string') refuse('storeId')
  return value as unknown as ConfigDocument
}

export function parseConfigFile(text: string): ConfigDocument {
  let value: unknown
  try {
    // JSON.parse fails on a byte order mark, which some editors put at the start of a file.
    value = JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch {
    refuse('not JSON')
  }
  return validateConfig(value)
}
