import { fromOtherShop } from '../access/command-rules.ts'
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
import { storeNamed } from '../state/named.ts'
import { anyShop } from '../state/shops.ts'
import type { LoadedPlugin, SettingSpec, SettingSpecs, SettingValues } from './bundle.ts'
import { findLoadedPlugin, loadedPlugins } from './loader.ts'

/** Which plugins are on in which store, and what each store set for them. Both live in the shop's settings. */

/** The store a command lands in, or null for the shop as a whole. */
export function commandStore(command: Command): string | null {
  const { storeId } = command.data
  return typeof storeId === 'string' && storeId ? storeId : null
}

/**
 * A command that names no store counts for the shop as a whole: a slip that comes out just as its store switches the
 * stations off must still lose its mark, or it is cooked again once they are back.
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

/** The part of a store's row that survives its switch. */
function storeConfigOf(row: PluginStoreRow | null): PluginStoreRow {
  return isPlainObject(row?.config) && Object.keys(row.config).length ? { config: row.config } : {}
}

function switchOf(row: PluginStoreRow | null): PluginStoreRow {
  return typeof row?.enabled === 'boolean' ? { enabled: row.enabled } : {}
}

/** `shop` for a setting that no store may change for itself. */
export function settingScope(id: string, key: string): 'store' | 'shop' {
  const settings = findLoadedPlugin(id)?.manifest.settings ?? {}
  return (hasOwn(settings, key) && settings[key]?.scope) || 'store'
}

/** The values of a plugin's own settings, in the order of its manifest. */
function settingsIn(id: string, values: unknown): PlainObject {
  if (!isPlainObject(values)) return {}
  const keys = Object.keys(findLoadedPlugin(id)?.manifest.settings ?? {}).filter((key) => hasOwn(values, key))
  return Object.fromEntries(keys.map((key) => [key, values[key]]))
}

function storeValues(state: Rows, id: string, storeId: string | null): PlainObject {
  const values = settingsIn(id, storeRow(storedEntry(state, id), storeId)?.config)
  return Object.fromEntries(Object.entries(values).filter(([key]) => settingScope(id, key) !== 'shop'))
}

/** The settings that a store changed for itself. */
export function pluginStoreOverrides(state: Rows, id: string, storeId: string | null = null): string[] {
  return Object.keys(storeValues(state, id, storeId))
}

/**
 * A plugin's settings as they hold in a store, or in common: the store's value, the common one, the default. They have
 * the names and the types that its manifest gives them.
 */
export function pluginConfig<Specs extends SettingSpecs>(
  state: Rows,
  { id, settings }: { id: string; settings?: Specs },
  storeId: string | null = null,
): SettingValues<Specs> {
  const defaults = Object.fromEntries(Object.entries(settings ?? {}).map(([key, spec]) => [key, spec.default]))
  const stored = { ...settingsIn(id, storedEntry(state, id)?.config), ...storeValues(state, id, storeId) }
  return { ...defaults, ...stored } as SettingValues<Specs>
}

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

/** Stores whose row says nothing are left out, and so is a list without any. */
function rewriteStores(entry: PluginSettings, stores: Record<string, PluginStoreRow>): void {
  const rows = Object.entries(stores).filter(([, row]) => Object.keys(row).length)
  if (rows.length) entry.stores = Object.fromEntries(rows)
  else delete entry.stores
}

/** Every store follows the shop's switch again, and keeps the settings of its own. */
function keepStoreConfigs(entry: PluginSettings): void {
  const ids = Object.keys(entry.stores ?? {})
  rewriteStores(entry, Object.fromEntries(ids.map((id) => [id, storeConfigOf(storeRow(entry, id))])))
}

function setStore(entry: PluginSettings, storeId: string, enabled: boolean): void {
  const row = { enabled, ...storeConfigOf(storeRow(entry, storeId)) }
  rewriteStores(entry, { ...entry.stores, [storeId]: row })
}

/** The entry as it is stored. The stores' own settings were judged when written, so only their switches are here. */
function normalizeEntry(id: string, entry: PluginSettings): PluginSettings {
  const rows = Object.keys(entry.stores ?? {}).map((storeId) => [storeId, storeRow(entry, storeId)] as const)
  const switches = rows.map(([storeId, row]) => [storeId, switchOf(row)] as const).filter(([, row]) => 'enabled' in row)
  const { stores: _stores, ...rest } = entry
  const judged = { ...rest, ...(switches.length && { stores: Object.fromEntries(switches) }) }
  const normal = normalizePluginSettings({ [id]: judged })[id] ?? entry
  rewriteStores(
    normal,
    Object.fromEntries(rows.map(([key, row]) => [key, { ...switchOf(row), ...storeConfigOf(row) }])),
  )
  return normal
}

interface Change {
  state: State
  plugin: LoadedPlugin
  entry: PluginSettings
  storeId: string | null
}

function migrate({ state, plugin, entry }: Change): void {
  const { dataVersion } = plugin.manifest
  const from = Number.isInteger(entry.dataVersion) ? (entry.dataVersion as number) : dataVersion
  if (from < dataVersion) plugin.engine.migrate?.(state, from)
  entry.dataVersion = dataVersion
}

function enable(change: Change): void {
  const { state, plugin, entry, storeId } = change
  const missing = Object.keys(plugin.manifest.requires ?? {}).find((id) => !pluginActive(state, id, storeId))
  if (missing) fail('PLUGIN_REQUIRED', `Turn on ${missing} first`)
  if (storeId === null) {
    keepStoreConfigs(entry)
  } else {
    // The first store to be turned on is the only one: the others are switched off by name.
    const others = entry.enabled ? [] : state.stores.filter(({ id }) => id !== storeId)
    for (const { id } of others) if (!('enabled' in switchOf(storeRow(entry, id)))) setStore(entry, id, false)
    setStore(entry, storeId, true)
  }
  entry.enabled = true
  migrate(change)
}

/** The plugins that would lose one they need. */
function dependents(state: State, pluginId: string, storeId: string | null): string[] {
  const places = storeId === null ? [null, ...state.stores.map((store) => store.id)] : [storeId]
  return loadedPlugins()
    .filter(({ id, manifest }) => id !== pluginId && hasOwn(manifest.requires ?? {}, pluginId))
    .filter(({ id }) => places.some((place) => pluginActive(state, id, place)))
    .map(({ id }) => id)
}

function disable({ state, plugin, entry, storeId }: Change): void {
  const using = dependents(state, plugin.id, storeId)
  if (using.length) fail('PLUGIN_REQUIRED_BY', `${using.join(', ')} still uses ${plugin.id}`)
  if (storeId === null) {
    entry.enabled = false
    keepStoreConfigs(entry)
  } else {
    setStore(entry, storeId, false)
  }
}

/** The values that hold after a change: null takes one back, any other is judged by its kind. */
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

function configure(change: Change, input: unknown): void {
  const { entry, storeId } = change
  if (storeId === null) {
    const config = changedConfig(change, entry.config ?? {}, input)
    if (Object.keys(config).length) entry.config = config
    else delete entry.config
    return
  }
  const row = storeRow(entry, storeId)
  const config = input === null ? {} : changedConfig(change, storeConfigOf(row).config ?? {}, input)
  rewriteStores(entry, { ...entry.stores, [storeId]: { ...switchOf(row), ...storeConfigOf({ config }) } })
}

const storeOf = (state: State, value: unknown): string | null =>
  value === undefined || value === null ? null : storeNamed(state, value).id

/** Rewrites the entry of one plugin only. */
function rewriteEntry(state: State, data: PlainObject, change: (change: Change) => void): void {
  const id = assertId(data.id, 'data.id')
  const plugin = findLoadedPlugin(id) ?? fail('UNKNOWN_PLUGIN', `No plugin ${id} in this version`)
  const stored = storedEntry(state, id)
  const entry = stored ? clone(stored) : { enabled: plugin.manifest.enabledByDefault === true }
  change({ state, plugin, entry, storeId: storeOf(state, data.storeId) })
  state.settings.plugins = { ...state.settings.plugins, [id]: normalizeEntry(id, entry) }
}

const byOwner = { needs: null, only: 'owner', shops: anyShop } as const

interface PluginSwitch {
  id: string
  /** In all of them, where no store is named. */
  storeId?: string | null
}

interface PluginSetup extends PluginSwitch {
  /** Null gives a store back what all have in common. */
  config: PlainObject | null
}

export const PLUGIN_COMMANDS = {
  'plugins.enable': {
    run: (state, { data }: Command<PluginSwitch>) =>
      rewriteEntry(state, allowKeys(data, ['id', 'storeId'], 'data'), enable),
    ...byOwner,
  },
  'plugins.disable': {
    run: (state, { data }: Command<PluginSwitch>) =>
      rewriteEntry(state, allowKeys(data, ['id', 'storeId'], 'data'), disable),
    ...byOwner,
  },
  'plugins.configure': {
    run: (state, { data }: Command<PluginSetup>) =>
      rewriteEntry(state, allowKeys(data, ['id', 'storeId', 'config'], 'data'), (change) =>
        configure(change, data.config),
      ),
    ...byOwner,
    // What all stores have in common names none of them.
    refuses: (sending) => (sending.base === 'owner' && sending.data.storeId != null ? fromOtherShop(sending) : null),
  },
} satisfies CommandTable
