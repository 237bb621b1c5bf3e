import type { PlainObject } from '../../shared/core/validate.ts'
import type { LoadedPlugin, SettingSpec } from '../../shared/plugins/bundle.ts'
import { loadedPlugins } from '../../shared/plugins/loader.ts'
import { pluginConfig, pluginStoreOverrides } from '../../shared/plugins/switches.ts'
import type { Store } from '../../shared/schemas/stores.ts'
import { pluginActive } from '../../shared/state/hooks.ts'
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
export type PluginChange = readonly [type: PluginCommand, data: { id: string; storeId?: string; config?: PlainObject }]

export const activeStores = ({ stores }: Pick<State, 'stores'>): Store[] =>
  stores.filter(({ active }) => active !== false)

function read({ kind }: SettingSpec, value: string | boolean): unknown {
  if (kind === 'bool') return value === true
  return kind === 'int' ? Number(value) : value
}

/** As the form was drawn, and as things stand now: what somebody else changed meanwhile is none of its changes. */
export interface Before {
  opened: State
  state: State
}

function switches({ opened, state }: Before, { id }: LoadedPlugin, values: FormValues): PluginChange[] {
  return activeStores(opened).flatMap(({ id: storeId }): PluginChange[] => {
    const wanted = values[fieldOf.active(id, storeId)] === true
    if ([opened, state].some((before) => wanted === pluginActive(before, id, storeId))) return []
    return [[wanted ? 'plugins.enable' : 'plugins.disable', { id, storeId }]]
  })
}

function commonConfig({ opened, state }: Before, { id, manifest }: LoadedPlugin, values: FormValues): PlainObject {
  const before: PlainObject[] = [pluginConfig(opened, manifest), pluginConfig(state, manifest)]
  const said = Object.entries(manifest.settings ?? {}).flatMap(([key, spec]) => {
    const value = values[fieldOf.common(id, key)]
    return value === undefined ? [] : [[key, read(spec, value)] as const]
  })
  return Object.fromEntries(said.filter(([key, value]) => before.every((config) => value !== config[key])))
}

/** A store's own values; null gives it the common one back. */
function storeConfig(
  { opened, state }: Before,
  { id, manifest }: LoadedPlugin,
  storeId: string,
  values: FormValues,
): PlainObject {
  const common: PlainObject = pluginConfig(state, manifest)
  const before: PlainObject[] = [pluginConfig(opened, manifest, storeId), pluginConfig(state, manifest, storeId)]
  const overrides = pluginStoreOverrides(state, id, storeId)
  const config: PlainObject = {}
  for (const [key, spec] of Object.entries(manifest.settings ?? {})) {
    const said = values[fieldOf.store(id, storeId, key)]
    if (spec.scope === 'shop' || said === undefined) continue
    const value = read(spec, said)
    if (values[fieldOf.reset(id, storeId, key)] !== '1') {
      if (before.every((own) => value !== own[key])) config[key] = value
    } else if (value !== common[key]) config[key] = value
    else if (overrides.includes(key)) config[key] = null
  }
  return config
}

/** All against the states as they were before: the commands never read each other's effects. */
export function pluginChanges(before: Before, values: FormValues): PluginChange[] {
  return loadedPlugins().flatMap((plugin) => {
    const { id } = plugin
    const configs = [
      { id, config: commonConfig(before, plugin, values) },
      ...activeStores(before.opened).map((store) => ({
        id,
        storeId: store.id,
        config: storeConfig(before, plugin, store.id, values),
      })),
    ].filter(({ config }) => Object.keys(config).length)
    return [...switches(before, plugin, values), ...configs.map((data): PluginChange => ['plugins.configure', data])]
  })
}
