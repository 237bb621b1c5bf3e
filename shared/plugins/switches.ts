import { refuseOtherShop } from '../access/command-rules.ts'
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import {
  allowKeys,
  assertBoolean,
  assertEnum,
  assertId,
  assertInteger,
  assertPlainObject,
  assertString,
  hasOwn,
  isPlainObject,
  type PlainObject,
} from '../core/validate.ts'
import { normalizePluginSettings, type PluginSettings, type PluginStoreRow } from '../schemas/features.ts'
import type { Rows } from '../schemas/fields.ts'
import { pluginActive } from '../schemas/hooks.ts'
import type { Command } from '../state/command.ts'
import type { CommandEntry, CommandTable } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { requireAnyStore } from '../state/require-row.ts'
import { anyShop } from '../state/shops.ts'
import type { LoadedPlugin, SettingSpec, SettingSpecs, SettingValues } from './bundle.ts'
import { findLoadedPlugin, loadedPlugins } from './loader.ts'

/** Turns plugins on and off for each store, and keeps their settings. Both are stored in the shop's settings. */

/** Returns null if the command names no store: it then counts for the whole shop. */
export function commandStore(command: Command): string | null {
  const { storeId } = command.data
  return typeof storeId === 'string' && storeId ? storeId : null
}

/**
 * A command without a store is checked against the whole shop. So a slip that is printed while its store turns the
 * stations off can still be marked as printed. Otherwise it would be cooked again once they are back on.
 */
export function assertPluginActive(state: State, { plugin }: CommandEntry, command: Command): void {
  if (plugin && !pluginActive(state, plugin, commandStore(command))) {
    fail('PLUGIN_DISABLED', `The ${plugin} plugin is turned off for this store`)
  }
}

function storedEntry(state: Rows, id: string): PluginSettings | null {
  const plugins = (state.settings as { plugins?: unknown } | undefined)?.plugins
  const entry = isPlainObject(plugins) && hasOwn(plugins, id) ? plugins[id] : null
  return isPlainObject(entry) ? (entry as unknown as PluginSettings) : null
}

function storeRow(entry: PluginSettings | null, storeId: string | null): PluginStoreRow | null {
  const stores = entry?.stores
  const row = storeId !== null && isPlainObject(stores) && hasOwn(stores, storeId) ? stores[storeId] : null
  return isPlainObject(row) ? row : null
}

/**
 * The part of a store's row with its own settings, or an empty row. It stays when the plugin is turned on or off there.
 */
function storeConfigOf(row: PluginStoreRow | null): PluginStoreRow {
  return isPlainObject(row?.config) && Object.keys(row.config).length ? { config: row.config } : {}
}

/** The part of a store's row that turns the plugin on or off, or an empty row if the store follows the shop. */
function storeSwitch(row: PluginStoreRow | null): PluginStoreRow {
  return typeof row?.enabled === 'boolean' ? { enabled: row.enabled } : {}
}

/** Returns `shop` if stores can't change the setting for themselves. */
export function settingScope(id: string, key: string): 'store' | 'shop' {
  const settings = findLoadedPlugin(id)?.manifest.settings ?? {}
  return (hasOwn(settings, key) && settings[key]?.scope) || 'store'
}

/** Drops values that the manifest doesn't declare, and sorts the others in its order. */
function declaredSettings(id: string, values: unknown): PlainObject {
  if (!isPlainObject(values)) return {}
  const keys = Object.keys(findLoadedPlugin(id)?.manifest.settings ?? {}).filter((key) => hasOwn(values, key))
  return Object.fromEntries(keys.map((key) => [key, values[key]]))
}

/** The store's own values, without settings that only the whole shop has. */
function storeValues(state: Rows, id: string, storeId: string | null): PlainObject {
  const values = declaredSettings(id, storeRow(storedEntry(state, id), storeId)?.config)
  return Object.fromEntries(Object.entries(values).filter(([key]) => settingScope(id, key) !== 'shop'))
}

/** Keys of the settings that a store has changed for itself. */
export function pluginStoreOverrides(state: Rows, id: string, storeId: string | null = null): string[] {
  return Object.keys(storeValues(state, id, storeId))
}

/** Resolves each setting of the manifest: the store's value, else the shop's, else the default. */
export function pluginConfig<Specs extends SettingSpecs>(
  state: Rows,
  { id, settings }: { id: string; settings?: Specs },
  storeId: string | null = null,
): SettingValues<Specs> {
  const defaults = Object.fromEntries(Object.entries(settings ?? {}).map(([key, spec]) => [key, spec.default]))
  const stored = { ...declaredSettings(id, storedEntry(state, id)?.config), ...storeValues(state, id, storeId) }
  return { ...defaults, ...stored } as SettingValues<Specs>
}

/** Validates a value by the kind of its setting. */
function configValue(spec: SettingSpec, value: unknown, path: string): unknown {
  switch (spec.kind) {
    case 'bool':
      return assertBoolean(value, path)
    case 'int':
      return assertInteger(value, path, { min: spec.min ?? 0, max: spec.max ?? 1_000_000 })
    case 'enum':
      return assertEnum(value, spec.values, path)
    default:
      return assertString(value, path, { max: spec.max ?? 200 })
  }
}

/** Replaces the rows of all stores, and leaves out empty ones. Without any row, `stores` is removed. */
function rewriteStores(entry: PluginSettings, stores: Record<string, PluginStoreRow>): void {
  const rows = Object.entries(stores).filter(([, row]) => Object.keys(row).length)
  if (rows.length) entry.stores = Object.fromEntries(rows)
  else delete entry.stores
}

/** Removes the switches of single stores, so that all follow the shop's again, and keeps their settings. */
function keepStoreConfigs(entry: PluginSettings): void {
  const ids = Object.keys(entry.stores ?? {})
  rewriteStores(entry, Object.fromEntries(ids.map((id) => [id, storeConfigOf(storeRow(entry, id))])))
}

/** Turns the plugin on or off for one store. */
function setStore(entry: PluginSettings, storeId: string, enabled: boolean): void {
  const row = { enabled, ...storeConfigOf(storeRow(entry, storeId)) }
  rewriteStores(entry, { ...entry.stores, [storeId]: row })
}

/**
 * Normalizes an entry for storage. The stores' own settings were validated when written, so only their switches are
 * checked here.
 */
function normalizeEntry(id: string, entry: PluginSettings): PluginSettings {
  const rows = Object.keys(entry.stores ?? {}).map((storeId) => [storeId, storeRow(entry, storeId)] as const)
  const switches = rows
    .map(([storeId, row]) => [storeId, storeSwitch(row)] as const)
    .filter(([, row]) => 'enabled' in row)
  const { stores: _stores, ...rest } = entry
  const checkedPart = { ...rest, ...(switches.length && { stores: Object.fromEntries(switches) }) }
  const normal = normalizePluginSettings({ [id]: checkedPart })[id] ?? entry
  rewriteStores(
    normal,
    Object.fromEntries(rows.map(([key, row]) => [key, { ...storeSwitch(row), ...storeConfigOf(row) }])),
  )
  return normal
}

interface Change {
  state: State
  plugin: LoadedPlugin
  entry: PluginSettings
  storeId: string | null
}

/** Brings the plugin's data up to date if an older version has stored it. */
function migrateData({ state, plugin, entry }: Change): void {
  const { dataVersion } = plugin.manifest
  const fromVersion = Number.isInteger(entry.dataVersion) ? (entry.dataVersion as number) : dataVersion
  if (fromVersion < dataVersion) plugin.engine.migrate?.(state, fromVersion)
  entry.dataVersion = dataVersion
}

function enablePlugin(change: Change): void {
  const { state, plugin, entry, storeId } = change
  const missing = Object.keys(plugin.manifest.requires ?? {}).find((id) => !pluginActive(state, id, storeId))
  if (missing) fail('PLUGIN_REQUIRED', `Turn on ${missing} first`)
  if (storeId === null) {
    keepStoreConfigs(entry)
  } else {
    // If the plugin was off in the whole shop, the other stores stay off: each gets a switch of its own.
    const otherStores = entry.enabled ? [] : state.stores.filter(({ id }) => id !== storeId)
    for (const { id } of otherStores) if (!('enabled' in storeSwitch(storeRow(entry, id)))) setStore(entry, id, false)
    setStore(entry, storeId, true)
  }
  entry.enabled = true
  migrateData(change)
}

/** Active plugins that require this one. */
function dependents(state: State, pluginId: string, storeId: string | null): string[] {
  const scopes = storeId === null ? [null, ...state.stores.map((store) => store.id)] : [storeId]
  return loadedPlugins()
    .filter(({ id, manifest }) => id !== pluginId && hasOwn(manifest.requires ?? {}, pluginId))
    .filter(({ id }) => scopes.some((scope) => pluginActive(state, id, scope)))
    .map(({ id }) => id)
}

function disablePlugin({ state, plugin, entry, storeId }: Change): void {
  const dependentIds = dependents(state, plugin.id, storeId)
  if (dependentIds.length) fail('PLUGIN_REQUIRED_BY', `${dependentIds.join(', ')} still uses ${plugin.id}`)
  if (storeId === null) {
    entry.enabled = false
    keepStoreConfigs(entry)
  } else {
    setStore(entry, storeId, false)
  }
}

/** Applies changed settings to the current ones. Null removes a value; others are validated. */
function changedConfig({ plugin, storeId }: Change, current: PlainObject, input: unknown): PlainObject {
  const values = { ...current }
  const settings = plugin.manifest.settings ?? {}
  for (const [key, value] of Object.entries(assertPlainObject(input, 'data.config'))) {
    const path = `data.config.${key}`
    const spec = hasOwn(settings, key) ? settings[key] : undefined
    if (!spec) return fail('UNKNOWN_FIELD', `${path} is not a setting of ${plugin.id}`)
    if (storeId !== null && spec.scope === 'shop') {
      fail('PLUGIN_SETTING_SHOP_ONLY', `${path} is one setting for the whole shop`)
    }
    if (value === null) delete values[key]
    else values[key] = configValue(spec, value, path)
  }
  return values
}

/** Changes settings. For a single store, null resets them to those of the shop. */
function configurePlugin(change: Change, input: unknown): void {
  const { entry, storeId } = change
  if (storeId === null) {
    const config = changedConfig(change, entry.config ?? {}, input)
    if (Object.keys(config).length) entry.config = config
    else delete entry.config
    return
  }
  const row = storeRow(entry, storeId)
  const config = input === null ? {} : changedConfig(change, storeConfigOf(row).config ?? {}, input)
  rewriteStores(entry, { ...entry.stores, [storeId]: { ...storeSwitch(row), ...storeConfigOf({ config }) } })
}

const parseStoreId = (state: State, value: unknown): string | null =>
  value === undefined || value === null ? null : requireAnyStore(state, value).id

/** Changes a copy of the plugin's entry, and stores it. The entries of other plugins stay as they are. */
function rewriteEntry(state: State, data: PlainObject, change: (change: Change) => void): void {
  const id = assertId(data.id, 'data.id')
  const plugin = findLoadedPlugin(id) ?? fail('UNKNOWN_PLUGIN', `No plugin ${id} in this version`)
  const stored = storedEntry(state, id)
  const entry = stored ? clone(stored) : { enabled: plugin.manifest.enabledByDefault === true }
  change({ state, plugin, entry, storeId: parseStoreId(state, data.storeId) })
  state.settings.plugins = { ...state.settings.plugins, [id]: normalizeEntry(id, entry) }
}

const ownerOnly = { needs: null, only: 'owner', shops: anyShop } as const

interface PluginSwitch {
  id: string
  /** If omitted, all stores. */
  storeId?: string | null
}

interface PluginSetup extends PluginSwitch {
  /** Null resets a store to the shop's settings. */
  config: PlainObject | null
}

export const PLUGIN_COMMANDS = {
  'plugins.enable': {
    run: (state, { data }: Command<PluginSwitch>) =>
      rewriteEntry(state, allowKeys(data, ['id', 'storeId'], 'data'), enablePlugin),
    ...ownerOnly,
  },
  'plugins.disable': {
    run: (state, { data }: Command<PluginSwitch>) =>
      rewriteEntry(state, allowKeys(data, ['id', 'storeId'], 'data'), disablePlugin),
    ...ownerOnly,
  },
  'plugins.configure': {
    run: (state, { data }: Command<PluginSetup>) =>
      rewriteEntry(state, allowKeys(data, ['id', 'storeId', 'config'], 'data'), (change) =>
        configurePlugin(change, data.config),
      ),
    ...ownerOnly,
    // A store's own settings can't be changed on the tills of other stores. Settings of the whole shop name no store.
    refuses: (sending) => (sending.base === 'owner' && sending.data.storeId != null ? refuseOtherShop(sending) : null),
  },
} satisfies CommandTable
