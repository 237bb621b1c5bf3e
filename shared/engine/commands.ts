import { CASH_COMMANDS } from '../cash/commands.ts'
import { CATALOGUE_COMMANDS } from '../catalogue/commands.ts'
import type { PlainObject } from '../core/validate.ts'
import { DOCUMENT_COMMANDS } from '../documents/commands.ts'
import { EMAIL_COMMANDS } from '../documents/emails.ts'
import { SERVER_OPERATIONS } from '../payments/operations.ts'
import { type PluginCommandTable, pluginCommands } from '../plugins/index.ts'
import { PLUGIN_COMMANDS } from '../plugins/switches.ts'
import { SALE_COMMANDS } from '../sale/commands.ts'
import { ENTITY_COMMANDS } from '../setup/commands.ts'
import type { Command } from '../state/command.ts'
import { declareCommands, defineCommands } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { STOCK_COMMANDS } from '../stock/commands.ts'
import { TICKET_COMMANDS } from '../tickets/commands.ts'
import { TRAINING_COMMANDS } from '../training/sessions.ts'
import { LATER_COMMANDS } from './later-commands.ts'

/** The commands of the engine, a table each subject. */
const TABLES = [
  ENTITY_COMMANDS,
  PLUGIN_COMMANDS,
  CATALOGUE_COMMANDS,
  SALE_COMMANDS,
  TICKET_COMMANDS,
  DOCUMENT_COMMANDS,
  CASH_COMMANDS,
  STOCK_COMMANDS,
  EMAIL_COMMANDS,
  TRAINING_COMMANDS,
  LATER_COMMANDS,
]

export const COMMANDS = defineCommands(...TABLES, ...pluginCommands())
declareCommands(COMMANDS, SERVER_OPERATIONS)

export const COMMAND_TYPES: readonly string[] = [...COMMANDS.keys()].filter((type) => !type.endsWith('.*'))

type Table = (typeof TABLES)[number] | PluginCommandTable
type TypesOf<One> = One extends unknown ? keyof One : never

/** Every command that a client sends. */
export type CommandType = Exclude<TypesOf<Table>, `${string}.*`>

/** What it takes, where its handler says so. */
export type CommandData<T extends CommandType> = Extract<Table, Readonly<Record<T, unknown>>>[T] extends {
  run: (state: State, command: Command<infer Data>) => unknown
}
  ? PlainObject extends Data
    ? object
    : Data
  : object
