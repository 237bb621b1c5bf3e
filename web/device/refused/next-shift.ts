import type { Shift } from '../../../shared/cash/rows.ts'
import { findById, isPlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import { type CommandData, withData } from '../../../shared/tickets/table-work.ts'
import { drawerOf, drawerRules } from '../drawers.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'
import { isUnsigned } from './sign-again.ts'

/**
 * Money whose shift was closed at another till while this one was offline, or was never opened at the shop. It is there all the same,
 * and counts in the shift whose drawer has it now. An example: `shared/tickets/late-tills.md`.
 */

/** Refusals of money that named no shift and needs one: none was open at the shop, or several. */
const WITHOUT_SHIFT: readonly string[] = ['SHIFT_REQUIRED', 'SHIFT_AMBIGUOUS']

/** What names the shift of a command's money: an order takes its deposit along. */
const moneyOf = ({ data }: ClientCommand): CommandData => (isPlainObject(data.deposit) ? data.deposit : data)

const saleOf = ({ state }: Envelope, { data }: ClientCommand) => findById(state.sales, data.saleId)

/** The shift that its money belongs to: what is voided leaves that of its sale. */
const shiftOf = (envelope: Envelope, command: ClientCommand): unknown =>
  command.data.void === true ? saleOf(envelope, command)?.shiftId : moneyOf(command).shiftId

/** Whether that shift can't take it. One whose opening waits for a PIN comes with that. */
function isOver(envelope: Envelope, shiftId: unknown, code: string): boolean {
  if (!shiftId) return WITHOUT_SHIFT.includes(code)
  const shift = findById(envelope.state.shifts, shiftId)
  return shift ? shift.status !== 'open' : !isUnsigned(envelope, String(shiftId))
}

/** The shift whose drawer has this money now: null where it counts in none, undefined until there is one. */
function shiftNow(envelope: Envelope, command: ClientCommand, code: string): Shift | null | undefined {
  const before = findById(envelope.state.shifts, shiftOf(envelope, command))
  const shop = command.data.storeId ?? before?.storeId ?? saleOf(envelope, command)?.storeId ?? MAIN_STORE
  const drawer = drawerOf(envelope, String(shop), command)
  const needsOne = command.type === 'cash.move' || WITHOUT_SHIFT.includes(code)
  if (needsOne || drawerRules(envelope).settings.requireShift !== false) return drawer
  if (!before) return drawer ?? null
  // A shift that was opened since has this money in its opening cash.
  const { closedAt } = before
  return drawer && closedAt && closedAt < command.at && drawer.openedAt <= command.at ? drawer : null
}

/** A sale of a closed shift can't be voided any more, so it is refunded. */
function inShift(command: ClientCommand, shiftId: string | null): ClientCommand {
  const { void: isVoid, reasonId, ...refund } = command.data
  if (isVoid === true) return { ...command, data: { ...refund, shiftId } }
  const money = moneyOf(command)
  return withData(command, money === command.data ? { shiftId } : { deposit: { ...money, shiftId } })
}

/** The command with the shift that can take its money now, or as it is. */
export function inOpenShift(envelope: Envelope, command: ClientCommand, { code }: RejectedRow): ClientCommand {
  if (!isOver(envelope, shiftOf(envelope, command), code)) return command
  const shift = shiftNow(envelope, command, code)
  return shift === undefined ? command : inShift(command, shift?.id ?? null)
}

/**
 * Whether money counts without its shift, and nobody is asked: in no shift, or in the next one once that is open. Money that was
 * counted with its drawer is in no other one, so people decide.
 */
export function isOfNextShift(envelope: Envelope, row: RejectedRow): boolean {
  const { code, command } = row
  const sent = inOpenShift(envelope, command, row)
  if (sent === command) return false
  const { closedAt } = findById(envelope.state.shifts, moneyOf(command).shiftId) ?? {}
  const isUncounted = moneyOf(sent).shiftId === null || (closedAt != null && closedAt < command.at)
  return WITHOUT_SHIFT.includes(code) || (code === 'SHIFT_CLOSED' && isUncounted)
}
