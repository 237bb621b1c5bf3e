import { pluginActive } from '../../schemas/hooks.ts'
import type { State } from '../../state/model.ts'
import { pluginConfig } from '../switches.ts'
import { manifest } from './manifest.ts'

/** Shared by all stores, since one kitchen serves the whole shop. */
export const productionSetting = <Key extends keyof typeof manifest.settings>(state: State, key: Key) =>
  pluginConfig(state, manifest)[key]

export const productionActive = (state: State, storeId: string | null = null): boolean =>
  pluginActive(state, 'production', storeId)
