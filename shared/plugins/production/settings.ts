import { hasOwn, isPlainObject } from '../../core/validate.ts'
import { pluginActive } from '../../state/hooks.ts'
import type { State } from '../../state/model.ts'
import { SETTINGS } from './manifest.ts'

/** One kitchen serves the whole shop: none of these differs by store. */
type Value<Key extends keyof typeof SETTINGS> = (typeof SETTINGS)[Key]['default'] extends boolean ? boolean : string

export function productionSetting<Key extends keyof typeof SETTINGS>(state: State, key: Key): Value<Key> {
  const { plugins } = state.settings
  const entry = isPlainObject(plugins) ? plugins.production : undefined
  const config = isPlainObject(entry) ? entry.config : undefined
  return (isPlainObject(config) && hasOwn(config, key) ? config[key] : SETTINGS[key].default) as Value<Key>
}

export const productionActive = (state: State, storeId: string | null = null): boolean =>
  pluginActive(state, 'production', storeId)
