/*
 * Merges the rows of the table module and of the plugins into one map by command type, and
 * declares it together with the server operations as soon as the module loads. The types below
 * come from the same tables, so a new row extends them too.
 */
import { SERVER_OPERATIONS } from '../payments/operations.ts'
import { type PluginCommandTable, pluginCommands } from '../plugins/index.ts'
import type { Command } from '../state/command.ts'
import { declareCommands, defineCommands } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import * as tables from './tables.ts'

export const COMMANDS = defineCommands(...Object.values(tables), ...pluginCommands())
declareCommands(COMMANDS, SERVER_OPERATIONS)

/** @public */
export const COMMAND_TYPES: readonly string[] = [...COMMANDS.keys()].filter((type) => !type.endsWith('.*'))

type Table = (typeof tables)[keyof typeof tables] | PluginCommandTable
type KeysOf<Entry> = Entry extends unknown ? keyof Entry : never

export type CommandType = Exclude<KeysOf<Table>, `${string}.*`>

/** The type of a command's data, taken from its handler. `never` if the handler has no such type. */
export type CommandData<T extends CommandType> = T extends unknown
  ? DataOf<Extract<Table, Record<T, unknown>>[T]>
  : never
/**
 * `unknown extends Data` holds only for `unknown` and `any`, so a handler with loosely typed data
 * gives `never`.
 */
type DataOf<Row> = Row extends { run: (state: State, command: Command<infer Data>) => unknown }
  ? unknown extends Data
    ? never
    : Data
  : never
