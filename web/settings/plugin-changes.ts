/*
 * Compares the values of the plugins form with the state and returns the commands that would bring
 * the state in line with them. It sends nothing itself. `fieldNames` is the contract with the
 * sheet: the sheet draws its controls under these names, and the functions here look the values up
 * by them. For each loaded plugin, `pluginChanges` gathers the switch changes, then the common
 * settings, then those of each active store. A field that is absent or equal to the state yields
 * no command.
 */
import { isActive, type PlainObject } from '../../shared/core/validate.ts'
import type { LoadedPlugin, SettingSpec } from '../../shared/plugins/bundle.ts'
import { loadedPlugins } from '../../shared/plugins/loader.ts'
import { pluginConfig, pluginStoreOverrides } from '../../shared/plugins/switches.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import type { State } from '../../shared/state/model.ts'
import type { FormValues } from '../ui/forms.ts'

/** Turns the changes in the form of the plugins into commands. */

/** Names of the form's fields. */
export const fieldNames = {
  // The names start with `plugin` because the sheet's input listener selects its fields by that
  // prefix. A name without it would never be marked as changed, and its value would not be saved.
  active: (id: string, storeId: string) => `plugin:${id}:${storeId}`,
  common: (id: string, key: string) => `plugin-config:${id}:${key}`,
  store: (id: string, storeId: string, key: string) => `plugin-store-config:${id}:${storeId}:${key}`,
  reset: (id: string, storeId: string, key: string) => `plugin-store-reset:${id}:${storeId}:${key}`,
}

type PluginCommand = 'plugins.enable' | 'plugins.disable' | 'plugins.configure'
type PluginChange = readonly [type: PluginCommand, data: { id: string; storeId?: string; config?: PlainObject }]

export const activeStores = ({ stores }: Pick<State, 'stores'>): Store[] => stores.filter(isActive)

/**
 * Form values are strings or booleans, while the comparisons with the state are strict. Without
 * the conversion an unchanged '10' would differ from the stored 10 and be sent. An emptied number
 * becomes 0, as `Number('')` is 0.
 */
function parseValue({ kind }: SettingSpec, value: string | boolean): unknown {
  if (kind === 'bool') return value === true
  return kind === 'int' ? Number(value) : value
}

function switchChanges(state: State, { id }: LoadedPlugin, values: FormValues): PluginChange[] {
  return activeStores(state).flatMap(({ id: storeId }): PluginChange[] => {
    const isWanted = values[fieldNames.active(id, storeId)]
    // Undefined means that the form has no value for this switch, which is not the same as off.
    if (isWanted === undefined || isWanted === pluginActive(state, id, storeId)) return []
    return [[isWanted ? 'plugins.enable' : 'plugins.disable', { id, storeId }]]
  })
}

function changedCommonConfig(state: State, { id, manifest }: LoadedPlugin, values: FormValues): PlainObject {
  const current = pluginConfig(state, manifest)
  const entries = Object.entries(manifest.settings ?? {}).flatMap(([key, spec]) => {
    const value = values[fieldNames.common(id, key)]
    return value === undefined ? [] : [[key, parseValue(spec, value)] as const]
  })
  // Drops the values that equal the current ones, so an untouched 10 disappears and a 15 over a 10
  // stays.
  return Object.fromEntries(entries.filter(([key, value]) => value !== current[key]))
}

/** The changed values of one store; null resets one to the common value. */
function changedStoreConfig(
  state: State,
  { id, manifest }: LoadedPlugin,
  storeId: string,
  values: FormValues,
): PlainObject {
  // Without a store id this is the value shared by all stores; with one it is what applies in that
  // store. For example, 10 in common and 20 in `beach`.
  const [common, current] = [pluginConfig(state, manifest), pluginConfig(state, manifest, storeId)]
  const overrides = pluginStoreOverrides(state, id, storeId)
  const config: PlainObject = {}
  for (const [key, spec] of Object.entries(manifest.settings ?? {})) {
    const input = values[fieldNames.store(id, storeId, key)]
    // A setting with the scope `shop` can't differ between stores, so a value for one store is
    // ignored.
    if (spec.scope === 'shop' || input === undefined) continue
    const value = parseValue(spec, input)
    // With 10 in common and 20 in the store, typing 10 without a reset stores 10 as the store's
    // own value. After a reset, 10 gives null, which removes the override, and 30 is kept as a new
    // value. If the store has no override any more, a reset to the common value adds nothing.
    if (values[fieldNames.reset(id, storeId, key)] !== '1') {
      if (value !== current[key]) config[key] = value
    } else if (value !== common[key]) config[key] = value
    else if (overrides.includes(key)) config[key] = null
  }
  return config
}

/** Fields missing from `values` stay. All commands are based on the state before the first one. */
export function pluginChanges(state: State, values: FormValues): PluginChange[] {
  return loadedPlugins().flatMap((plugin) => {
    const { id } = plugin
    // The entry without a `storeId` holds the common settings. Empty configs are filtered out, so
    // a plugin without changed settings causes no `plugins.configure`.
    const configs = [
      { id, config: changedCommonConfig(state, plugin, values) },
      ...activeStores(state).map((store) => ({
        id,
        storeId: store.id,
        config: changedStoreConfig(state, plugin, store.id, values),
      })),
    ].filter(({ config }) => Object.keys(config).length)
    // The order is the order of sending: switches first, then the common config, then the stores.
    return [
      ...switchChanges(state, plugin, values),
      ...configs.map((data): PluginChange => ['plugins.configure', data]),
    ]
  })
}
