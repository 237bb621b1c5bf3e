/*
 * Builds a configuration document from the state of a shop. exportConfig reads each area with
 * currentRows, reduces its rows with strip, and adds the plugins, their settings, and the roles
 * that differ from the defaults. The import uses currentRows, strip, effectiveRights and
 * exportableSetting too, to bring the shop's data into the form of a file before comparing them. A
 * change to what these leave out or fill in therefore affects both directions: an export imported
 * again into the same shop should show no differences.
 */
import { fail } from '../core/errors.ts'
import { clone, isEqualJson, omit } from '../core/json.ts'
import { findById, hasOwn, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { LoadedPlugin } from '../plugins/bundle.ts'
import { findLoadedPlugin, loadedPlugins } from '../plugins/loader.ts'
import { pluginConfig, pluginStoreOverrides } from '../plugins/switches.ts'
import { pluginActive } from '../schemas/hooks.ts'
import { orderTypeList } from '../schemas/order-types.ts'
import { PAYMENT_PRESETS } from '../schemas/payment-methods.ts'
import { DEFAULT_ROLES, isSeededRole, roleApprovals, roleList, rolePermissions } from '../schemas/role-rights.ts'
import type { Role } from '../schemas/roles.ts'
import { stationList } from '../schemas/stations.ts'
import type { State } from '../state/model.ts'
import { stateReasons } from '../state/reasons.ts'
import {
  CONFIG_FORMAT,
  CONFIG_VERSION,
  type ConfigCollection,
  type ConfigDocument,
  type ConfigRow,
  type PermissionLine,
  type PluginConfigEntry,
} from './config-document.ts'
import { ENTITY_SCHEMAS } from './entity-schemas.ts'
import { isSecretKey } from './guarded-keys.ts'

/** Fields that never leave their shop: in all collections (`*`), then in each. */
export const DROPPED_FIELDS: Readonly<Record<string, readonly string[]>> = {
  '*': ['createdAt', 'updatedAt', 'createdBy', 'ext'],
  stores: ['address', 'phone', 'taxRegistration', 'digestRecipients', 'favorites'],
  paymentMethods: ['qrImage', 'provider'],
  orderTypes: ['priceListId', 'settlementCustomerId'],
  items: ['cost', 'stockByStore', 'supplierId', 'reorder', 'image'],
}

/** Lists inside rows whose entries have costs and stock, which aren't exported either. */
export const INNER_LISTS: Readonly<Record<string, readonly string[]>> = {
  modifierGroups: ['options'],
  items: ['variants', 'modifiers'],
}
/**
 * The import uses this list as well, to put the stored values back into entries that a file
 * replaces.
 */
export const INNER_DROPPED_FIELDS: readonly string[] = ['cost', 'stock', 'stockByStore']

/** The shop's rows of one area; the default rows if it has stored none. */
export function currentRows(state: State, area: ConfigCollection | 'items'): readonly ConfigRow[] {
  // Functions, so that only the requested list is built. Areas without an entry here, such as
  // taxes, are read from the state under their own name; the cast to 'stores' only satisfies the
  // type.
  const lists = {
    paymentMethods: () => state.paymentMethods ?? PAYMENT_PRESETS,
    stations: () => stationList(state),
    reasons: () => stateReasons(state),
    orderTypes: () => orderTypeList(state),
    items: () => state.items.filter((item) => !item.deleted),
  }
  const rows = hasOwn(lists, area) ? lists[area as keyof typeof lists]() : state[area as 'stores']
  return rows ?? []
}

const stripInnerRow = (row: unknown) => (isPlainObject(row) ? omit(row, INNER_DROPPED_FIELDS) : row)

/** Returns a copy with only the fields that a file may contain, and with the defaults of missing ones. */
export function strip(area: string, row: ConfigRow): ConfigRow {
  // An area without a schema keeps nothing but the id.
  const fields = ENTITY_SCHEMAS[area]?.fields ?? {}
  const dropped = [...(DROPPED_FIELDS['*'] ?? []), ...(DROPPED_FIELDS[area] ?? [])]
  // A field has to pass all three tests: known to the schema, not dropped for this area or for
  // all, and not named like a secret. The loop over defaults uses the same test, so a dropped
  // field can't come back through its default.
  const isExported = (key: string) => hasOwn(fields, key) && !dropped.includes(key) && !isSecretKey(key)
  const copy: ConfigRow = { id: row.id }
  for (const [key, value] of Object.entries(row)) {
    // An undefined value is skipped here and so can still get its default below. A stored null is
    // kept.
    if (!isExported(key) || value === undefined) continue
    const hasInnerRows = INNER_LISTS[area]?.includes(key) && Array.isArray(value)
    copy[key] = clone(hasInnerRows ? value.map(stripInnerRow) : value)
  }
  // Writes defaults out, so that a row that lacks a field equals one that states its default.
  // Without this, the import would report such rows as changed.
  for (const [key, field] of Object.entries(fields)) {
    if (isExported(key) && !hasOwn(copy, key) && field.default !== undefined) copy[key] = clone(field.default)
  }
  return copy
}

/** Keeps the rows that apply to a store, and limits them to it. */
function limitToStore(rows: readonly ConfigRow[], storeId: string | null): ConfigRow[] {
  // A row without store ids applies everywhere and stays as it is. For store `a`, a row with `[a,
  // b]` becomes `[a]`, and one with `[b]` is left out.
  if (storeId === null) return [...rows]
  return rows.flatMap((row) => {
    const storeIds = row.storeIds as string[] | undefined
    if (!storeIds?.length) return [row]
    return storeIds.includes(storeId) ? [{ ...row, storeIds: [storeId] }] : []
  })
}

/**
 * False for settings that stay with their shop: tax numbers, and those marked as secret, such as what was already done
 * there.
 */
export function exportableSetting(id: string, key: string): boolean {
  // A plugin that isn't loaded has no settings here, so none of its values pass. The pattern
  // matches anywhere in the key and in any case: `storeTaxId` is held back as well.
  const settings = findLoadedPlugin(id)?.manifest.settings ?? {}
  if (!hasOwn(settings, key) || settings[key]?.secret) return false
  return !isSecretKey(key) && !/npwp|nitku|taxid|tax_id/i.test(key)
}

function exportPluginConfig(
  state: State,
  { id, manifest }: LoadedPlugin,
  storeIds: readonly string[],
): PluginConfigEntry {
  // For a store, the keys come from its overrides and the values from its configuration. Taking
  // all keys instead would turn values shared by the shop into overrides of that store.
  const exportableValues = (values: PlainObject, keys = Object.keys(values)) =>
    Object.fromEntries(keys.filter((key) => exportableSetting(id, key)).map((key) => [key, clone(values[key])]))
  const config = exportableValues(state.settings.plugins?.[id]?.config ?? {})
  const overrides = storeIds.map(
    (storeId) =>
      [
        storeId,
        exportableValues(pluginConfig(state, manifest, storeId), pluginStoreOverrides(state, id, storeId)),
      ] as const,
  )
  // Stores left without an exportable value are removed. The conditions below then add no key for
  // an empty part, since spreading 0 adds nothing, and exportConfig can drop plugins whose entry
  // is empty.
  const stores = overrides.filter(([, values]) => Object.keys(values).length)
  return {
    ...(Object.keys(config).length && { config }),
    ...(stores.length && { stores: Object.fromEntries(stores) }),
  }
}

/**
 * The permissions, approvals and limits of a role, with the defaults that apply today and that a stored role may lack.
 */
export function effectiveRights(role: Role): Omit<PermissionLine, 'role'> {
  // `limits` is left out if the role has none.
  return {
    permissions: [...rolePermissions(role)],
    approvals: [...roleApprovals(role)],
    ...(role.limits && { limits: clone(role.limits) }),
  }
}

/** The setup of the whole shop, or of one store, as a document. It has the items only if `catalogue` is set. */
export function exportConfig(
  state: State,
  {
    storeId = null,
    catalogue = false,
    at = null,
  }: { storeId?: string | null; catalogue?: boolean; at?: string | null } = {},
): ConfigDocument {
  // An unknown store stops the export, where an empty list would otherwise produce a document
  // without stores.
  const stores = currentRows(state, 'stores').filter((store) => storeId === null || store.id === storeId)
  if (storeId !== null && !stores.length) fail('UNKNOWN_STORE', `exportConfig: unknown store ${storeId}`)
  const storeIds = stores.map((store) => store.id)
  const exportRows = (area: ConfigCollection | 'items') => currentRows(state, area).map((row) => strip(area, row))
  const entries = loadedPlugins().map((plugin) => [plugin.id, exportPluginConfig(state, plugin, storeIds)] as const)
  const roles = roleList(state)
  // Compares rights only, so a default role with just a new name isn't listed. A role without a
  // default counts as changed, which gives each custom role its line of permissions unless its
  // base is owner.
  const isChanged = (role: Role) => {
    const seed = findById(DEFAULT_ROLES, role.id)
    return !seed || !isEqualJson(effectiveRights(role), effectiveRights(seed))
  }
  // With a store given, taxes and order types are limited to it by their store ids, and plugins
  // and overrides by `storeIds`. The other collections and the items are written in full, since
  // they may be needed by any store.
  return {
    format: CONFIG_FORMAT,
    version: CONFIG_VERSION,
    exportedAt: at,
    ...(storeId !== null && { storeId }),
    plugins: loadedPlugins()
      .map(({ id }) => ({ id, stores: storeIds.filter((store) => pluginActive(state, id, store)) }))
      .filter((plugin) => plugin.stores.length),
    pluginConfig: Object.fromEntries(entries.filter(([, entry]) => Object.keys(entry).length)),
    stores: stores.map((row) => strip('stores', row)),
    paymentMethods: exportRows('paymentMethods'),
    taxes: limitToStore(exportRows('taxes'), storeId),
    modifierGroups: exportRows('modifierGroups'),
    categories: exportRows('categories'),
    stations: exportRows('stations'),
    reasons: exportRows('reasons'),
    orderTypes: limitToStore(exportRows('orderTypes'), storeId),
    roles: roles
      .filter(({ id }) => !isSeededRole(id))
      .map(({ id, name, base, active }) => ({ id, name: name ?? '', base, active: active !== false })),
    permissions: roles
      .filter((role) => role.base !== 'owner' && isChanged(role))
      .map((role) => ({ role: role.id, ...effectiveRights(role) })),
    ...(catalogue && { catalogue: { items: exportRows('items') } }),
  }
}
