import type { CashMovement } from '../cash/rows.ts'
import { sum } from '../core/money.ts'
import { rowsNaming } from '../core/row-index.ts'
import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'

/**
 * What tills tell the shop server that comes with them, and no other: one that somebody else wrote refuses what it doesn't
 * know. Whoever adds a member or a command that only ours reads adds it here.
 */

/** Commands that another server can't take at all. */
export const OWN_COMMANDS = [
  'account.unsettle',
  'email.outcome',
  'kitchen.cancel',
  'kitchen.clear',
  'ticket.unseePayment',
] as const

const BUILT_ON = ['expectedVersion', 'changedFrom'] as const
/** A divided bill that a guest pays with two notes. */
export const OWN_MONEY = ['tendered'] as const
/** When a shelf was counted, in the lines of a stock document. */
export const OWN_COUNTS = ['countedAt'] as const
export const OWN_MEMBERS = {
  'availability.portions': ['ordered'],
  'cash.move': ['moneyId', 'came', 'cameIn'],
  'entity.upsert': ['known'],
  'engagement.save': ['changedFrom', 'ticketId', 'ticketCopy'],
  'production.release': ['changedFrom'],
  'production.send': ['changedFrom'],
  'sale.complete': [...BUILT_ON, 'expectedPaid', 'givesBack'],
  'sale.refund': ['seen'],
  'staff.clock.out': ['clockOut', 'reason'],
  'ticket.delete': [...BUILT_ON, 'expectedRevision'],
  'ticket.pay': ['clears', 'asSeen', 'heldTip', 'tipStaff', 'proof'],
  'ticket.refundPayment': ['reasonId'],
  'ticket.save': BUILT_ON,
  'ticket.split': BUILT_ON,
} as const

const ownMembers: Readonly<Record<string, readonly string[]>> = OWN_MEMBERS

const without = (row: object, names: readonly string[]) =>
  Object.fromEntries(Object.entries(row).filter(([name]) => !names.includes(name)))

export const isOwnCommand = (type: string): boolean => OWN_COMMANDS.some((own) => own === type)

/** Rows of a command have members of their own. */
const withPlain = (data: PlainObject, list: string, own: readonly string[]): PlainObject => {
  const { [list]: rows } = data
  return Array.isArray(rows) ? { ...data, [list]: rows.map((row) => without(row, own)) } : data
}

/** Any server takes change, and a tip in cash, out of the last notes: those of guests who paid before go with them. */
function withNotesLast(data: PlainObject): PlainObject {
  const payments = (Array.isArray(data.payments) ? data.payments : []) as PaymentInput[]
  const [early, last] = [payments.slice(0, -1).filter(({ tendered }) => tendered), payments.at(-1)]
  if (!last || !early.length) return data
  const amount = last.amount + sum(early, ({ tendered = 0, amount }) => tendered - amount)
  const tip = sum([...early, last], (row) => row.tip)
  const others = payments.slice(0, -1).map((row) => (early.includes(row) ? without(row, ['tip']) : row))
  return { ...data, payments: [...others, { ...last, amount, ...(tip && { tip }) }] }
}

const BACK = ':back:'
/** The money that went back with a movement: where its server keeps no word of that, the movement's own id tells. */
export const moneyPaidOut = ({ id, moneyId = id.split(BACK)[0] ?? id }: CashMovement) => [moneyId]
/** What left the drawers for money without a receipt. */
export const paidOutFor = ({ cashMovements }: Pick<State, 'cashMovements'>, moneyId: string): CashMovement[] =>
  rowsNaming(cashMovements, moneyPaidOut, moneyId)

/** The command as any server takes it. */
export function inPlainWords({ unheard: _unheard, catalogVersion, ...command }: ClientCommand): ClientCommand {
  const known = without(command.data, ownMembers[command.type] ?? [])
  const told = withPlain(withNotesLast(known), 'payments', OWN_MONEY)
  const data = command.type.startsWith('document.') ? withPlain(told, 'lines', OWN_COUNTS) : told
  if (command.data.moneyId) data.id = `${command.data.moneyId}${BACK}${command.id.slice(-8)}`
  // An order takes its deposit along.
  if (isPlainObject(data.deposit)) data.deposit = withPlain(data.deposit, 'payments', OWN_MONEY)
  return { ...command, data, ...(command.type === 'sale.complete' && catalogVersion && { catalogVersion }) }
}
