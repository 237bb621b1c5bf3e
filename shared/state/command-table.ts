import type { PermissionId } from '../access/permissions.ts'
import type { PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import type { Command } from './command.ts'
import type { State } from './model.ts'

/**
 * Each command is declared once, beside its subject: what runs it, and who may send it from where. The engine, the
 * access decision and the client's types all read this one declaration.
 */

/** Runs one command on the working copy of the state, which it changes in place; what it returns is ignored. */
// biome-ignore lint/suspicious/noExplicitAny: each handler names the data of its own command
export type Handler = (state: State, command: Command<any>) => unknown

/** The shops that a command writes in; undefined for one that can't be told. It never throws. */
export type ShopsOf = (data: PlainObject, state: Rows) => Array<string | undefined>

/** Who may send a command, and from where. Without a word on operators only owners and managers may. */
export interface AccessSpec {
  /** The permission that covers it. */
  needs?: PermissionId
  /**
   * How a cashier sends it: `free`, in their own name (`self`), in their own shift (`shift`), or in the very shift whose
   * drawer takes its money (`money`).
   */
  cashier?: 'free' | 'self' | 'shift' | 'money'
  /** A waiter sends it in their own name. */
  waiter?: 'self'
  /** Evidence that staff send for a manager's review. */
  submission?: true
  /** A stock keeper submits this for review instead. */
  reviewed?: true
  /** Nobody else, whatever their role; `everyone` needs no right at all. */
  only?: 'owner' | 'server' | 'everyone'
  /** A till bound to a shop keeps these writes there. */
  shops?: ShopsOf
}

export interface CommandSpec extends AccessSpec {
  run: Handler
  /** `staff`: the audit row names no entity and only the data's own id. */
  audit?: 'staff'
}

export type CommandTable = Readonly<Record<string, CommandSpec>>

export interface CommandEntry extends Readonly<CommandSpec> {
  readonly type: string
  readonly plugin: string | null
}

export type CommandRegistry = ReadonlyMap<string, CommandEntry>

export interface PluginCommands {
  plugin: string
  commands: CommandTable
}

/** The commands of the engine and of its plugins; a type registered twice stops the load. */
export function defineCommands(...tables: ReadonlyArray<CommandTable | PluginCommands>): CommandRegistry {
  const registry = new Map<string, CommandEntry>()
  for (const table of tables) {
    const { plugin, commands } = isOfPlugin(table) ? table : { plugin: null, commands: table }
    for (const [type, spec] of Object.entries(commands)) {
      if (!type || typeof spec?.run !== 'function') throw new Error(`Invalid command registration: ${type}`)
      if (registry.has(type)) throw new Error(`Command type registered twice: ${type}`)
      registry.set(type, Object.freeze({ ...spec, type, plugin }))
    }
  }
  return registry
}

const isOfPlugin = (table: CommandTable | PluginCommands): table is PluginCommands => typeof table.plugin === 'string'

/** The entry of this very type, else of the longest namespace that holds it. */
export function findCommand(registry: CommandRegistry, type: string): CommandEntry | null {
  const exact = registry.get(type)
  if (exact) return exact
  const words = type.split('.')
  for (let length = words.length - 1; length > 0; length--) {
    const namespace = registry.get(`${words.slice(0, length).join('.')}.*`)
    if (namespace) return namespace
  }
  return null
}

let declared: ReadonlyMap<string, AccessSpec> | null = null

/** Hands the whole table to those who judge commands, once while the program loads. */
export function declareCommands(registry: CommandRegistry, others: Readonly<Record<string, AccessSpec>>): void {
  declared = new Map<string, AccessSpec>([...registry, ...Object.entries(others)])
}

/** What is declared of this very type. Rights are never judged without the table. */
export function accessSpec(type: string): AccessSpec | undefined {
  if (!declared) throw new Error('The commands are not declared yet')
  return declared.get(type)
}
