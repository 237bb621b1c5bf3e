import { isActive, type PlainObject } from '../../shared/core/validate.ts'
import type { LoadedPlugin, SettingSpec } from '../../shared/plugins/bundle.ts'
import { loadedPlugins } from '../../shared/plugins/loader.ts'
import { pluginConfig, pluginStoreOverrides } from '../../shared/plugins/switches.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import type { State } from '../../shared/state/model.ts'
import type { FormValues } from '../ui/forms.ts'

/** What the form of the plugins changes, as the commands that do it. */

/** How the fields of that form are called. */
export const fieldOf = {
  active: (id: string, storeId: string) => `plugin:${id}:${storeId}`,
  common: (id: string, key: string) => `plugin-config:${id}:${key}`,
  store: (id: string, storeId: string, key: string) => `plugin-store-config:${id}:${storeId}:${key}`,
  reset: (id: string, storeId: string, key: string) => `plugin-store-reset:${id}:${storeId}:${key}`,
}

type PluginCommand = 'plugins.enable' | 'plugins.disable' | 'plugins.configure'
type PluginChange = readonly [type: PluginCommand, data: { id: string; storeId?: string; config?: PlainObject }]

export const activeStores = ({ stores }: Pick<State, 'stores'>): Store[] => stores.filter(isActive)

function read({ kind }: SettingSpec, value: string | boolean): unknown {
  if (kind === 'bool') return value === true
  return kind === 'int' ? Number(value) : value
}

function switches(state: State, { id }: LoadedPlugin, values: FormValues): PluginChange[] {
  return activeStores(state).flatMap(({ id: storeId }): PluginChange[] => {
    const wanted = values[fieldOf.active(id, storeId)]
    if (wanted === undefined || wanted === pluginActive(state, id, storeId)) return []
    return [[wanted ? 'plugins.enable' : 'plugins.disable', { id, storeId }]]
  })
}

function commonConfig(state: State, { id, manifest }: LoadedPlugin, values: FormValues): PlainObject {
  const before = pluginConfig(state, manifest)
  const said = Object.entries(manifest.settings ?? {}).flatMap(([key, spec]) => {
    const value = values[fieldOf.common(id, key)]
    return value === undefined ? [] : [[key, read(spec, value)] as const]
  })
  return Object.fromEntries(said.filter(([key, value]) => value !== before[key]))
}

/** A store's own values; null gives it the common one back. */
function storeConfig(state: State, { id, manifest }: LoadedPlugin, storeId: string, values: FormValues): PlainObject {
  const [common, before] = [pluginConfig(state, manifest), pluginConfig(state, manifest, storeId)]
  const overrides = pluginStoreOverrides(state, id, storeId)
  const config: PlainObject = {}
  for (const [key, spec] of Object.entries(manifest.settings ?? {})) {
    const said = values[fieldOf.store(id, storeId, key)]
    if (spec.scope === 'shop' || said === undefined) continue
    const value = read(spec, said)
    if (values[fieldOf.reset(id, storeId, key)] !== '1') {
      if (value !== before[key]) config[key] = value
    } else if (value !== common[key]) config[key] = value
    else if (overrides.includes(key)) config[key] = null
  }
  return config
}

/** What nobody said stays. All against the state as it was before: the commands never read each other's effects. */
export function pluginChanges(state: State, values: FormValues): PluginChange[] {
  return loadedPlugins().flatMap((plugin) => {
    const { id } = plugin
    const configs = [
      { id, config: commonConfig(state, plugin, values) },
      ...activeStores(state).map((store) => ({
        id,
        storeId: store.id,
        config: storeConfig(state, plugin, store.id, values),
      })),
    ].filter(({ config }) => Object.keys(config).length)
    return [...switches(state, plugin, values), ...configs.map((data): PluginChange => ['plugins.configure', data])]
  })
}
