import type { DenialReason } from '../access/denials.ts'
import type { PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import { BASE_PERMISSIONS, type CommandPermissionId, type RoleBase } from '../schemas/permissions.ts'
import type { ApprovedNeed, Command } from './command.ts'
import type { State } from './model.ts'

/**
 * Each command is declared once, beside its subject: what runs it, and who may send it from where. The engine, the
 * access decision and the client's types all read this one declaration.
 */

/** Runs one command on the working copy of the state, which it changes in place; what it returns is ignored. */
// biome-ignore lint/suspicious/noExplicitAny: each handler names the data of its own command
export type Handler<Data = any> = (state: State, command: Command<Data>) => unknown

/** The shops that a command writes in; undefined for one that can't be told. It never throws. */
export type ShopsOf = (data: PlainObject, state: Rows) => Array<string | undefined>

/** A command as the rules of its row read it: who sends it, and from where. */
export interface Sending {
  role: string
  base: RoleBase
  type: string
  entity: unknown
  data: PlainObject
  /** The shop that the till is bound to. */
  bound: string | null
  /** That shop, when it exists. */
  shop: string | null
  state: Rows
  actorId: string | null
  deviceId: string | null
}

/** Why a command is refused; null lets it pass. */
export type AccessRule = (sending: Sending) => DenialReason | null

/**
 * How somebody below the managers sends a command; a rule answers where none of the words does.
 * - `free`: in anybody's name
 * - `self`: in their own name
 * - `shift`: in their own name and for their own shift
 * - `money`: in their own name and into their own drawer
 * - `reviewed`: not at all, they submit it and a manager books it
 */
export type Way = 'free' | 'self' | 'shift' | 'money' | 'reviewed' | AccessRule

/** What needs a manager's PIN; nothing where the list is empty. */
export type ApprovalRule = (
  state: State,
  sending: Pick<Sending, 'role' | 'base' | 'data'> & { at: string },
) => ApprovedNeed[]

/**
 * What covers a command: a permission, or null where the role alone decides. Its row then says who sends it, since nobody
 * below the managers could: they would see the page, press Save, and nothing would be stored.
 */
type Covered =
  { needs: CommandPermissionId } | { needs: null; only: NonNullable<Senders['only']> } | { needs: null; cashier: Way }

/** Who may send a command, and from where. Owners and managers may; each base below them where the row says how. */
export type AccessSpec = Senders & Covered

interface Senders {
  /** A till bound to a shop keeps these writes there; `anyShop` for what it may send for the others too. */
  shops: ShopsOf
  cashier?: Way
  waiter?: Way
  stock?: Way
  /** Nobody else, whatever their role; `everyone` needs no right at all. */
  only?: 'managers' | 'owner' | 'server' | 'everyone'
  /** What nobody may do of it, whatever their role. */
  refuses?: AccessRule
  /** A further permission that its data calls for. */
  alsoNeeds?: (data: PlainObject, state: Rows) => CommandPermissionId | null
  /** What a manager approves before it passes. */
  approval?: ApprovalRule
  /** It goes by itself along with another command, whose PIN covers it. */
  unasked?: true
  /** The money that it returns to a customer, null for none. A manager approves it as the role's ceiling says. */
  givesBack?: (state: State, data: PlainObject, at: string) => number | null
}

/** What a command is, for those who handle all commands alike. */
interface CommandTraits {
  /** Somebody who practises may send it. */
  practised?: true
  /** It says which paper exists. It carries no money and no stock, and is issued again from its sale. */
  paper?: true
  /** What was in the basket is in it: the basket's saved copy goes in the same write that queues it. */
  endsBasket?: true
  /** Tills of one room tell each other of it. */
  relayed?: Relayed
}

interface Relayed {
  /** Any till may bring it to the server. Money comes from its own till alone. */
  carried?: true
  /** Its table goes on as before, but for what is still to pay there. */
  share?: true
  /** Only who holds the shared tickets may accept it: a till that is alone refuses it rather than promise it. */
  atomic?: true
  /** It can open a ticket. */
  creates?: true
  /** It names a kitchen slip, and no ticket. */
  ofSlip?: true
}

export type CommandSpec = AccessSpec &
  CommandTraits & {
    run: Handler
    /** `staff`: the audit row names no entity and only the data's own id. */
    audit?: 'staff'
  }

export type CommandTable = Readonly<Record<string, CommandSpec>>

export type CommandEntry = Readonly<CommandSpec> & { readonly type: string; readonly plugin: string | null }

type CommandRegistry = ReadonlyMap<string, CommandEntry>

export interface PluginCommands {
  plugin: string
  commands: CommandTable
}

/** What a row says of the bases below the managers must fit the right that it needs: a shop sees only the right. */
function contradiction({ needs, givesBack, ...ways }: CommandSpec): string | null {
  if (!needs) return null
  for (const base of ['cashier', 'waiter', 'stock'] as const) {
    const sends = ways[base] !== undefined && ways[base] !== 'reviewed'
    const holds = BASE_PERMISSIONS[base].includes(needs)
    if (sends && !holds) return `names \`${base}\`, whose role can't hold ${needs}`
    // Money goes back by a manager's hand, unless the row says how much.
    if (holds && !sends && needs !== 'sale.refund') {
      return `needs ${needs}, which a ${base} may hold: \`${base}\` tells how they send it, or \`needs\` names a right of the office`
    }
  }
  if (needs !== 'sale.refund' || !ways.cashier || givesBack) return null
  return 'lets a cashier return money: `givesBack` tells how much, so that a manager approves it'
}

/** The commands of the engine and of its plugins; a type registered twice stops the load. */
export function defineCommands(...tables: ReadonlyArray<CommandTable | PluginCommands>): CommandRegistry {
  const registry = new Map<string, CommandEntry>()
  for (const table of tables) {
    const { plugin, commands } = isOfPlugin(table) ? table : { plugin: null, commands: table }
    for (const [type, spec] of Object.entries(commands)) {
      if (!type || typeof spec?.run !== 'function') throw new Error(`Invalid command registration: ${type}`)
      const wrong = contradiction(spec)
      if (wrong) throw new Error(`${type} ${wrong}`)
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

let declared: ReadonlyMap<string, AccessSpec & CommandTraits> | null = null

/** Hands the whole table to those who judge commands, once while the program loads. */
export function declareCommands(registry: CommandRegistry, others: Readonly<Record<string, AccessSpec>>): void {
  const twice = Object.keys(others).find((type) => registry.has(type))
  if (twice) throw new Error(`Command type registered twice: ${twice}`)
  declared = new Map<string, AccessSpec & CommandTraits>([...registry, ...Object.entries(others)])
}

/** What is declared of this very type. Rights are never judged without the table. */
export function accessSpec(type: string): (AccessSpec & CommandTraits) | undefined {
  if (!declared) throw new Error('The commands are not declared yet')
  return declared.get(type)
}

/** Whether a command is of a kind, by what its row says. */
export const commandIs = (type: string, trait: keyof CommandTraits): boolean => accessSpec(type)?.[trait] !== undefined
