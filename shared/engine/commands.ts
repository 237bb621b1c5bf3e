import { CASH_COMMANDS } from '../cash/commands.ts'
import { CATALOGUE_COMMANDS } from '../catalogue/commands.ts'
import type { PlainObject } from '../core/validate.ts'
import { DOCUMENT_COMMANDS } from '../documents/commands.ts'
import { EMAIL_COMMANDS } from '../documents/emails.ts'
import { SERVER_OPERATIONS } from '../payments/operations.ts'
import { type PluginCommandTables, pluginCommands } from '../plugins/index.ts'
import { SALE_COMMANDS } from '../sale/commands.ts'
import { ENTITY_COMMANDS } from '../setup/commands.ts'
import type { Command } from '../state/command.ts'
import { type CommandTable, declareCommands, defineCommands } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { STOCK_COMMANDS } from '../stock/commands.ts'
import { TICKET_COMMANDS } from '../tickets/commands.ts'
import { TRAINING_COMMANDS } from '../training/sessions.ts'
import { LATER_COMMANDS } from './later-commands.ts'
import { PLUGIN_COMMANDS } from './plugin-switches.ts'

/** Every command of the engine, a table each subject. */
export const CORE_COMMANDS = {
  ...ENTITY_COMMANDS,
  ...PLUGIN_COMMANDS,
  ...CATALOGUE_COMMANDS,
  ...SALE_COMMANDS,
  ...TICKET_COMMANDS,
  ...DOCUMENT_COMMANDS,
  ...CASH_COMMANDS,
  ...STOCK_COMMANDS,
  ...EMAIL_COMMANDS,
  ...TRAINING_COMMANDS,
  ...LATER_COMMANDS,
} satisfies CommandTable

export const COMMANDS = defineCommands(CORE_COMMANDS, ...pluginCommands())
declareCommands(COMMANDS, SERVER_OPERATIONS)

export const COMMAND_TYPES: readonly string[] = [...COMMANDS.keys()].filter((type) => !type.endsWith('.*'))

type Declared = typeof CORE_COMMANDS & PluginCommandTables

/** Every command that a client sends. */
export type CommandType = Exclude<keyof Declared, `${string}.*`>

/** What it takes, where its handler says so. */
export type CommandData<T extends CommandType> = Declared[T] extends {
  run: (state: State, command: Command<infer Data>) => unknown
}
  ? PlainObject extends Data
    ? object
    : Data
  : object
