import type { PluginCommands } from '../state/command-table.ts'
import type { PluginBundle } from './bundle.ts'
import { l10n_id } from './l10n_id/index.ts'
import { setUpPlugins } from './loader.ts'
import { production } from './production/index.ts'
import { psp } from './psp/index.ts'
import { restaurant } from './restaurant/index.ts'
import { team } from './team/index.ts'
import type * as texts from './texts.ts'
import { trade } from './trade/index.ts'

export type PluginId = keyof typeof texts

/**
 * The plugins of the program, as listed in `texts.ts`. None is ever downloaded, so tills have them all without a
 * connection.
 */
const BUNDLES = { team, production, restaurant, psp, l10n_id, trade } satisfies Record<PluginId, PluginBundle>

export const PLUGINS = setUpPlugins(BUNDLES)

/** The command tables of all plugins, as a type for senders. */
export type PluginCommandTable = TableOf<(typeof BUNDLES)[PluginId]>
type TableOf<Bundle> = Bundle extends { engine: { commands: infer Table } } ? Table : never

/** Commands of all plugins, each with its plugin's id, so that the engine can refuse them if the plugin is off. */
export function pluginCommands(): PluginCommands[] {
  return PLUGINS.map(({ id, engine }) => ({ plugin: id, commands: engine.commands ?? {} }))
}
