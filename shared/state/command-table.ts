import type { DenialReason } from '../access/denials.ts'
import type { PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import { BASE_PERMISSIONS, type CommandPermissionId, type RoleBase } from '../schemas/permissions.ts'
import type { ApprovedNeed, Command } from './command.ts'
import type { State } from './model.ts'

/**
 * Types and registry of commands. A command is declared once, beside its subject: its handler, and who may send it from
 * where. The engine, the access decision and the client's types all read this declaration.
 */

/** Changes the working copy of the state in place. The returned value is ignored. */
// biome-ignore lint/suspicious/noExplicitAny: each handler names the data of its own command
export type Handler<Data = any> = (state: State, command: Command<Data>) => unknown

/**
 * Returns the ids of the shops that a command changes, with undefined for a shop that can't be determined. Must never
 * throw.
 */
export type ShopsOf = (data: PlainObject, state: Rows) => Array<string | undefined>

/** A command as access rules see it: its data, its sender, and the shop and device that it comes from. */
export interface SentCommand {
  role: string
  base: RoleBase
  type: string
  entity: unknown
  data: PlainObject
  /** The shop that the till is bound to. */
  bound: string | null
  /** The same, or null if that shop doesn't exist. */
  shop: string | null
  state: Rows
  actorId: string | null
  deviceId: string | null
}

/** Returns why a command is refused, or null if it's allowed. */
export type AccessRule = (command: SentCommand) => DenialReason | null

/**
 * How roles below the managers may send a command: `free` in anybody's name, `self` only in their own, `shift` also
 * only for their own shift, `money` also only into their own drawer, `reviewed` not at all (they submit it, and a
 * manager books it). Other cases have a rule.
 */
export type AccessMode = 'free' | 'self' | 'shift' | 'money' | 'reviewed' | AccessRule

/** Returns what a manager has to approve by PIN, if anything. */
export type ApprovalRule = (
  state: State,
  command: Pick<SentCommand, 'role' | 'base' | 'data'> & { at: string },
) => ApprovedNeed[]

/**
 * The permission that a command needs, or null if the role alone decides. Then the row must say who may send it:
 * otherwise nobody below the managers could, and would find out only when they press Save.
 */
type RequiredPermission =
  | { needs: CommandPermissionId }
  | { needs: null; only: NonNullable<SenderRules['only']> }
  | { needs: null; cashier: AccessMode }

/**
 * Senders of a command, and the shops they may send it from. Owners and managers always may, and lower bases if the row
 * says how.
 */
export type AccessSpec = SenderRules & RequiredPermission

interface SenderRules {
  /** The shops that the command changes: a till bound to a shop may change only that one. `anyShop` lifts this. */
  shops: ShopsOf
  cashier?: AccessMode
  waiter?: AccessMode
  stock?: AccessMode
  /** Only these may send it, whatever rights others have. `everyone` needs no right at all. */
  only?: 'managers' | 'owner' | 'server' | 'everyone'
  /** Cases that are refused for all roles. */
  refuses?: AccessRule
  /** A second permission that some data requires. */
  alsoNeeds?: (data: PlainObject, state: Rows) => CommandPermissionId | null
  /** Cases that a manager has to approve. */
  approval?: ApprovalRule
  /** Sent automatically with another command, whose approval covers this one too. */
  unasked?: true
  /** The money that it returns to a customer, or null. Above the role's limit, a manager has to approve it. */
  givesBack?: (state: State, data: PlainObject, at: string) => number | null
}

/** Properties of a command for code that handles all commands alike. */
interface CommandTraits {
  /** Allowed in training mode. */
  practised?: true
  /** Records a printed document. It changes no money and no stock, and can be issued again from its sale. */
  paper?: true
  /** Contains what was in the basket: the basket's saved copy is deleted in the same write that queues the command. */
  endsBasket?: true
  /** Exchanged between the tills of a room. */
  relayed?: RelayTraits
}

interface RelayTraits {
  /** Any till may pass it on to the server. Commands with money are sent only by their own till. */
  carried?: true
  /** Changes only what is still to pay on its ticket. */
  partialPayment?: true
  /** Only the holder of the shared tickets may accept it. A till that can't reach the holder refuses it. */
  atomic?: true
  /** May open a ticket. */
  opensTicket?: true
  /** Names a kitchen slip instead of a ticket. */
  ofSlip?: true
}

export type CommandSpec = AccessSpec &
  CommandTraits & {
    run: Handler
    /** `staff`: the audit row has no entity, and refers only to `data.id`. */
    audit?: 'staff'
  }

export type CommandTable = Readonly<Record<string, CommandSpec>>

export type CommandEntry = Readonly<CommandSpec> & { readonly type: string; readonly plugin: string | null }

type CommandRegistry = ReadonlyMap<string, CommandEntry>

export interface PluginCommands {
  plugin: string
  commands: CommandTable
}

/**
 * Returns how a row contradicts itself, or null. A base that may send the command must be able to have its right, and
 * the reverse: shops see only the right.
 */
function findContradiction({ needs, givesBack, ...modes }: CommandSpec): string | null {
  if (!needs) return null
  for (const base of ['cashier', 'waiter', 'stock'] as const) {
    const canSend = modes[base] !== undefined && modes[base] !== 'reviewed'
    const canHold = BASE_PERMISSIONS[base].includes(needs)
    if (canSend && !canHold) return `names \`${base}\`, whose role can't hold ${needs}`
    // Only managers return money, unless `givesBack` tells the amount.
    if (canHold && !canSend && needs !== 'sale.refund') {
      return `needs ${needs}, which a ${base} may hold: \`${base}\` tells how they send it, or \`needs\` names a right of the office`
    }
  }
  if (needs !== 'sale.refund' || !modes.cashier || givesBack) return null
  return 'lets a cashier return money: `givesBack` tells how much, so that a manager approves it'
}

/**
 * Merges the command tables of the engine and its plugins. Throws if a type is registered twice, or if a row
 * contradicts itself.
 */
export function defineCommands(...tables: ReadonlyArray<CommandTable | PluginCommands>): CommandRegistry {
  const registry = new Map<string, CommandEntry>()
  for (const table of tables) {
    const { plugin, commands } = isPluginTable(table) ? table : { plugin: null, commands: table }
    for (const [type, spec] of Object.entries(commands)) {
      if (!type || typeof spec?.run !== 'function') throw new Error(`Invalid command registration: ${type}`)
      const contradiction = findContradiction(spec)
      if (contradiction) throw new Error(`${type} ${contradiction}`)
      if (registry.has(type)) throw new Error(`Command type registered twice: ${type}`)
      registry.set(type, Object.freeze({ ...spec, type, plugin }))
    }
  }
  return registry
}

const isPluginTable = (table: CommandTable | PluginCommands): table is PluginCommands =>
  typeof table.plugin === 'string'

/** The entry of this type, or else of its longest namespace: `team.*` for `team.punch`. */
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

let declaredCommands: ReadonlyMap<string, AccessSpec & CommandTraits> | null = null

/**
 * Sets the table that access checks read, once while the program loads. `serverOperations` have rights but no handler
 * here.
 */
export function declareCommands(
  registry: CommandRegistry,
  serverOperations: Readonly<Record<string, AccessSpec>>,
): void {
  const duplicate = Object.keys(serverOperations).find((type) => registry.has(type))
  if (duplicate) throw new Error(`Command type registered twice: ${duplicate}`)
  declaredCommands = new Map<string, AccessSpec & CommandTraits>([...registry, ...Object.entries(serverOperations)])
}

/** Throws before the commands are declared, since rights can't be checked without the table. */
export function accessSpec(type: string): (AccessSpec & CommandTraits) | undefined {
  if (!declaredCommands) throw new Error('The commands are not declared yet')
  return declaredCommands.get(type)
}

export const hasCommandTrait = (type: string, trait: keyof CommandTraits): boolean =>
  accessSpec(type)?.[trait] !== undefined
