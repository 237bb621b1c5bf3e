import type { PlainObject } from '../core/validate.ts'

/** What a manager may approve, in the order of the access rules. */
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

/** One approved need; its other members (percent, amount, limit …) describe it and are stored as they came. */
export interface ApprovedNeed extends PlainObject {
  action: ApprovalAction
}

/** The approval that travels on a command. */
export interface Approval {
  staffId: string
  actions: Array<ApprovalAction | ApprovedNeed>
  grant?: string | null
  offline?: boolean
  self?: boolean
}

/** What is kept of an approval; the approver's grant never is. */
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

/** The same of money, with the drawer that it moved through. */
export interface DrawerTrace extends Trace {
  /** Null where it moved through none. */
  shiftId: string | null
  staffId: string
}

export const traceOf = ({ actor, deviceId, at }: Trace): Trace => ({ actor, deviceId, at })

/** What came from outside: its members have names, and are anything until they are judged. */
export type Received<Data> = unknown extends Data ? PlainObject : { readonly [Member in keyof Data]?: unknown }

/**
 * The unit of change: everything a handler may know of who, where and when stands on it. `Data` is what a sender has to
 * write; a type judges nothing, so the handler reads it as `Received`.
 */
export interface Command<Data = unknown> extends Trace {
  id: string
  type: string
  entity?: unknown
  data: Received<Data>
  /** Carries the type of the data to those who send the command; never set. */
  sent?(data: Data): void
  approval?: Approval
  /** It asks for dishes, and no station could hear of it then: whoever sent it was told to tell the cooks themselves. */
  unheard?: true
}

/** What one command asks of the handler of another: in the same name, at the same time. */
export const passedOn = (command: Command, data: PlainObject, type = command.type): Command => ({
  ...command,
  type,
  data,
})

/** On a till the record also carries the operator's grant and the catalogue its basket was priced with. */
export interface ClientCommand<Data = unknown> extends Command<Data> {
  grant?: string
  catalogVersion?: string
}
