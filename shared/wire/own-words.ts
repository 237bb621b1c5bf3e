import type { CashMovement } from '../cash/rows.ts'
import { omit } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { rowsNaming } from '../core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { AttemptStart } from '../payments/rows.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'

/**
 * Commands and members that only our own server accepts. Others refuse unknown ones, so anything new must be added
 * here.
 */

/** Commands that other servers don't know. */
export const OWN_COMMANDS = [
  'account.unsettle',
  'email.outcome',
  'kitchen.cancel',
  'kitchen.clear',
  'ticket.unseePayment',
] as const

/** Commands that other servers accept from their own till, but not from another one that brings them. */
export const OWN_CARRIED: readonly string[] = ['production.message', 'production.printed', 'production.release']

const BASE_VERSION = ['expectedVersion', 'changedFrom'] as const
/** For a share of a divided bill that is paid with more cash than it costs. */
export const OWN_MONEY = ['tendered'] as const
/** When a line of a stock document was counted. */
export const OWN_COUNTS = ['countedAt'] as const
/**
 * Members of the command's data itself. Imported rows lack those of `entity.upsert` too. Members of other rows inside the
 * data need a list of their own, such as `OWN_COUNTS`, and a line in `toPlainCommand`.
 */
export const OWN_MEMBERS = {
  'availability.portions': ['ordered'],
  'cash.move': ['moneyId', 'came', 'cameIn'],
  'document.save': ['known'],
  'document.update': ['known'],
  'entity.upsert': ['known'],
  'engagement.save': ['changedFrom', 'ticketId', 'ticketCopy'],
  'production.release': ['changedFrom'],
  'production.send': ['changedFrom'],
  'sale.complete': [...BASE_VERSION, 'expectedPaid', 'givesBack'],
  'sale.refund': ['seen'],
  'shift.close': ['recounts'],
  'staff.clock.out': ['clockOut', 'reason'],
  'ticket.delete': [...BASE_VERSION, 'expectedRevision'],
  'ticket.pay': ['clears', 'asSeen', 'heldTip', 'tipStaff', 'proof'],
  'ticket.refundPayment': ['reasonId'],
  'ticket.save': BASE_VERSION,
  'ticket.split': BASE_VERSION,
} as const

const ownMembers: Readonly<Record<string, readonly string[]>> = OWN_MEMBERS

export const isOwnCommand = (type: string): boolean => OWN_COMMANDS.some((own) => own === type)

/** Removes members from the rows of a list. */
const withPlainRows = (data: PlainObject, list: string, ownNames: readonly string[]): PlainObject => {
  const { [list]: rows } = data
  return Array.isArray(rows) ? { ...data, [list]: rows.map((row) => omit(row, ownNames)) } : data
}

/** Other servers take change and cash tips from the last payment only, so earlier ones are moved there. */
function moveChangeLast(data: PlainObject): PlainObject {
  const payments = (Array.isArray(data.payments) ? data.payments : []) as PaymentInput[]
  const [paidWithChange, last] = [payments.slice(0, -1).filter(({ tendered }) => tendered), payments.at(-1)]
  if (!last || !paidWithChange.length) return data
  const amount = last.amount + sum(paidWithChange, ({ tendered = 0, amount }) => tendered - amount)
  const tip = sum([...paidWithChange, last], (row) => row.tip)
  const otherPayments = payments.slice(0, -1).map((row) => (paidWithChange.includes(row) ? omit(row, ['tip']) : row))
  return { ...data, payments: [...otherPayments, { ...last, amount, ...(tip && { tip }) }] }
}

const PAYOUT_MARK = ':back:'
/**
 * The id of the money that a cash movement returned. Other servers don't store `moneyId`, so it is also part of the
 * movement's id.
 */
const paidOutMoneyIds = ({ id, moneyId = id.split(PAYOUT_MARK)[0] ?? id }: CashMovement) => [moneyId]
/** Cash movements that returned money without a receipt. */
export const payoutsFor = ({ cashMovements }: Pick<State, 'cashMovements'>, moneyId: string): CashMovement[] =>
  rowsNaming(cashMovements, paidOutMoneyIds, moneyId)

/** Converts a command for servers other than ours. */
export function toPlainCommand({ unheard: _unheard, catalogVersion, ...command }: ClientCommand): ClientCommand {
  const commonData = omit(command.data, ownMembers[command.type] ?? [])
  const paidData = withPlainRows(moveChangeLast(commonData), 'payments', OWN_MONEY)
  const plainData =
    command.type === 'entity.import' ? withPlainRows(paidData, 'rows', OWN_MEMBERS['entity.upsert']) : paidData
  const data = command.type.startsWith('document.') ? withPlainRows(plainData, 'lines', OWN_COUNTS) : plainData
  if (command.data.moneyId) data.id = `${command.data.moneyId}${PAYOUT_MARK}${command.id.slice(-8)}`
  // Orders include their deposit.
  if (isPlainObject(data.deposit)) data.deposit = withPlainRows(data.deposit, 'payments', OWN_MONEY)
  return { ...command, data, ...(command.type === 'sale.complete' && catalogVersion && { catalogVersion }) }
}

/**
 * Converts the start of a provider's payment for servers other than ours. They look for an open ticket under `ticketId`, and an
 * order that is picked up is none.
 */
export const toPlainAttempt = ({ engagements }: Pick<State, 'engagements'>, body: AttemptStart): AttemptStart =>
  findById(engagements, body.ticketId) ? omit(body, ['ticketId']) : body
