import type { PlainObject } from '../core/validate.ts'

/** Actions that a manager may approve, in the order of the access rules. */
export const APPROVAL_ACTIONS = [
  'discount',
  'comp',
  'void',
  'ticket.delete',
  'cash.difference',
  'refund',
  'permission',
  'restricted',
  'customer',
] as const
export type ApprovalAction = (typeof APPROVAL_ACTIONS)[number]

/** An approved action. Its other members (percent, amount, limit …) describe it, and are stored as received. */
export interface ApprovedNeed extends PlainObject {
  action: ApprovalAction
}

/** The approval that a command carries. */
export interface Approval {
  staffId: string
  actions: Array<ApprovalAction | ApprovedNeed>
  grant?: string | null
  offline?: boolean
  self?: boolean
}

/** The stored part of an approval. The approver's grant is never stored. */
export interface ApprovalRecord {
  staffId: string
  actions: ApprovedNeed[]
  offline: boolean
  self?: true
}

export interface FrozenApproval extends ApprovalRecord {
  at: string
}

/** Who did something, where and when: on a command, and on each row that it writes. */
export interface Trace {
  actor: string
  deviceId: string
  at: string
}

/** The trace of a payment, with the shift whose drawer it moved through. */
export interface DrawerTrace extends Trace {
  /** Null if it moved through no drawer. */
  shiftId: string | null
  staffId: string
}

export const traceOf = ({ actor, deviceId, at }: Trace): Trace => ({ actor, deviceId, at })

/** Data from outside: the members are known, and their values may be anything until they are validated. */
export type Received<Data> = unknown extends Data ? PlainObject : { readonly [Member in keyof Data]?: unknown }

/**
 * The unit of change. Handlers take sender, device and time only from here, so that a command has the same effect
 * everywhere. `Data` is the type that senders have to write. Handlers read it as `Received`, since a type checks
 * nothing at run time.
 */
export interface Command<Data = unknown> extends Trace {
  id: string
  type: string
  entity?: unknown
  data: Received<Data>
  /** Carries the type of the data to senders; never set. */
  sent?(data: Data): void
  approval?: Approval
  /** Orders dishes that no station could receive at that time: the sender was asked to tell the cooks. */
  unheard?: true
}

/** A command for the handler of another one, with the same id, sender and time. */
export const deriveCommand = (command: Command, data: PlainObject, type = command.type): Command => ({
  ...command,
  type,
  data,
})

/** On a till, commands also have the operator's grant and the version of the catalogue that priced the basket. */
export interface ClientCommand<Data = unknown> extends Command<Data> {
  grant?: string
  catalogVersion?: string
}
