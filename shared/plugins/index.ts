import type { CommandTable } from '../state/command-table.ts'
import type { LoadedPlugin } from './bundle.ts'
import { l10n_id } from './l10n_id/index.ts'
import { loadPlugins, usePlugins } from './loader.ts'
import { production } from './production/index.ts'
import { psp } from './psp/index.ts'
import { restaurant } from './restaurant/index.ts'
import { team } from './team/index.ts'
import { trade } from './trade/index.ts'

/** The plugins delivered with the program. None is ever fetched, so a till without a connection has them all. */
export const PLUGINS = loadPlugins([team, production, restaurant, psp, l10n_id, trade])

usePlugins(PLUGINS)

/** Every plugin's commands, each marked with its plugin, so that the engine refuses them where it is off. */
export function pluginCommandTables(list: readonly LoadedPlugin[] = PLUGINS): CommandTable[] {
  return list.map(({ id, engine }) =>
    (engine.commands ?? []).map(([types, run, options]) => [types, run, { ...options, plugin: id }] as const),
  )
}
