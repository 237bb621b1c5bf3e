import type { ClientCommand } from '../../../shared/state/command.ts'

/** One command in the order that the hub gave it. */
export interface RelayEntry {
  lseq: number
  id: string
  from: string
  at: string
  cmd: ClientCommand
  sig: string
}

export interface TakenEntry extends RelayEntry {
  /** Not signed by the till that it names: it is passed over. */
  unproven?: true
  /** Where the guests sat when it came: whoever sat down there later needed that they had left. */
  tables?: string[]
}

/** What a till keeps of the others' work until the shop server has it. */
export interface RelayLayer {
  /** The hub's count that this device follows, and how far. */
  epoch?: string | null
  lastLseq?: number
  /** In the hub's order. */
  peers?: TakenEntry[]
  /** Own commands that the hub has yet to judge: they were made without it. */
  drafts?: string[]
  /** Own commands that it refused. */
  tried?: string[]
  /** Entries of others that did not apply here. */
  missed?: number
}
