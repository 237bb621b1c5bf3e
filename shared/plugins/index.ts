import type { PluginCommands } from '../state/command-table.ts'
import type { LoadedPlugin } from './bundle.ts'
import { l10n_id } from './l10n_id/index.ts'
import { loadPlugins, usePlugins } from './loader.ts'
import type { commands as productionCommands } from './production/engine.ts'
import { production } from './production/index.ts'
import { psp } from './psp/index.ts'
import type { commands as restaurantCommands } from './restaurant/engine.ts'
import { restaurant } from './restaurant/index.ts'
import type { commands as teamCommands } from './team/engine.ts'
import { team } from './team/index.ts'
import { trade } from './trade/index.ts'

/** The plugins delivered with the program. None is ever fetched, so a till without a connection has them all. */
export const PLUGINS = loadPlugins([team, production, restaurant, psp, l10n_id, trade])

usePlugins(PLUGINS)

/** The same as types, for whoever sends them. */
export type PluginCommandTables = typeof teamCommands & typeof productionCommands & typeof restaurantCommands

/** Every plugin's commands, each marked with its plugin, so that the engine refuses them where it is off. */
export function pluginCommands(list: readonly LoadedPlugin[] = PLUGINS): PluginCommands[] {
  return list.map(({ id, engine }) => ({ plugin: id, commands: engine.commands ?? {} }))
}
