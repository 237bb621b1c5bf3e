import type { PluginCommands } from '../state/command-table.ts'
import type { LoadedPlugin, PluginBundle } from './bundle.ts'
import { l10n_id } from './l10n_id/index.ts'
import { deliverPlugins } from './loader.ts'
import { production } from './production/index.ts'
import { psp } from './psp/index.ts'
import { restaurant } from './restaurant/index.ts'
import { team } from './team/index.ts'
import type * as texts from './texts.ts'
import { trade } from './trade/index.ts'

export type PluginId = keyof typeof texts

/** Each plugin that has texts has its rules here. None is ever fetched, so a till without a connection has them all. */
const DELIVERED = { team, production, restaurant, psp, l10n_id, trade } satisfies Record<PluginId, PluginBundle>

export const PLUGINS = deliverPlugins(DELIVERED)

/** The table of each plugin that has commands, as a type for whoever sends them. */
export type PluginCommandTable = TableOf<(typeof DELIVERED)[PluginId]>
type TableOf<Bundle> = Bundle extends { engine: { commands: infer Table } } ? Table : never

/** Every plugin's commands, each marked with its plugin, so that the engine refuses them where it is off. */
export function pluginCommands(list: readonly LoadedPlugin[] = PLUGINS): PluginCommands[] {
  return list.map(({ id, engine }) => ({ plugin: id, commands: engine.commands ?? {} }))
}
