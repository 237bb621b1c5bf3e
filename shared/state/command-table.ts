import type { Command } from './command.ts'
import type { State } from './model.ts'

/** Runs one command on the working copy of the state, which it changes in place; what it returns is ignored. */
export type Handler = (state: State, command: Command) => unknown

export interface CommandOptions {
  /** `staff`: the audit row names no entity and only the data's own id. */
  audit?: 'staff'
  plugin?: string
}

export type CommandRow = readonly [types: readonly string[], run: Handler, options?: CommandOptions]
export type CommandTable = readonly CommandRow[]

export interface CommandEntry {
  readonly type: string
  readonly run: Handler
  readonly audit: 'default' | 'staff'
  readonly plugin: string | null
}

export type CommandRegistry = ReadonlyMap<string, CommandEntry>

/** The commands of the engine and of its plugins; a type registered twice stops the load. */
export function defineCommands(...tables: readonly CommandTable[]): CommandRegistry {
  const registry = new Map<string, CommandEntry>()
  for (const [types, run, options = {}] of tables.flat()) {
    for (const type of types) {
      if (typeof type !== 'string' || !type || typeof run !== 'function') {
        throw new Error(`Invalid command registration: ${type}`)
      }
      if (registry.has(type)) throw new Error(`Command type registered twice: ${type}`)
      registry.set(
        type,
        Object.freeze({ type, run, audit: options.audit ?? 'default', plugin: options.plugin ?? null }),
      )
    }
  }
  return registry
}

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
