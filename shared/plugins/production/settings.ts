import { hasOwn, isPlainObject } from '../../core/validate.ts'
import { pluginActive } from '../../state/hooks.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE } from '../../state/shops.ts'

/** One kitchen serves the whole shop: none of these differs by store. */
export const PRODUCTION_DEFAULTS = {
  defaultStationId: 'kitchen',
  autoSlips: true,
  autoPrint: true,
  sentCounters: false,
  sendOnPayment: false,
}

export function productionSetting<Key extends keyof typeof PRODUCTION_DEFAULTS>(
  state: State,
  key: Key,
): (typeof PRODUCTION_DEFAULTS)[Key] {
  const { plugins } = state.settings
  const entry = isPlainObject(plugins) ? plugins.production : undefined
  const config = isPlainObject(entry) ? entry.config : undefined
  const stored = isPlainObject(config) && hasOwn(config, key) ? config[key] : undefined
  return (stored ?? PRODUCTION_DEFAULTS[key]) as (typeof PRODUCTION_DEFAULTS)[Key]
}

export const productionActive = (state: State, storeId: string | null = null): boolean =>
  pluginActive(state, 'production', storeId)

export const ticketStore = ({ storeId }: { storeId?: string | null }): string => storeId || MAIN_STORE
