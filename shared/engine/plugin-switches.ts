import { fail, unavailable } from '../core/errors.ts'
import type { Command } from './command.ts'
import { pluginActive } from './hooks.ts'
import type { State } from './model.ts'

/** The store a command lands in, or null for the shop as a whole. */
export function commandStore(command: Command): string | null {
  const { storeId } = command.data
  return typeof storeId === 'string' && storeId ? storeId : null
}

export function assertPluginActive(state: State, pluginId: string, command: Command): void {
  if (!pluginActive(state, pluginId, commandStore(command))) {
    fail('PLUGIN_DISABLED', `The ${pluginId} plugin is turned off for this store`)
  }
}

/** `plugins.enable`, `plugins.disable` and `plugins.configure`. */
export function pluginsCommand(_state: State, _command: Command): void {
  unavailable('pluginsCommand')
}
