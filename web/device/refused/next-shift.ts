import { shiftKeeper } from '../../../shared/access/predicates.ts'
import type { Shift } from '../../../shared/cash/rows.ts'
import { findById, isPlainObject } from '../../../shared/core/validate.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import { type CommandData, withData } from '../../../shared/tickets/table-work.ts'
import { findDrawerShift, stateWithShiftRule } from '../drawers.ts'
import type { Envelope, RejectedRow } from '../envelope.ts'
import { isAwaitingPin } from './sign-again.ts'

/**
 * Moves refused money to the shift whose drawer has it now, if its own was closed at another till or never opened at
 * the shop. An example: `shared/tickets/late-tills.md`.
 */

/** The command named no shift, and the shop had none open, or several. */
const NO_SHIFT_CODES: readonly string[] = ['SHIFT_REQUIRED', 'SHIFT_AMBIGUOUS']

/** The part of a command that names the shift: for an order, its deposit. */
export const moneyData = ({ data }: ClientCommand): CommandData => (isPlainObject(data.deposit) ? data.deposit : data)

const findSale = ({ state }: Envelope, { data }: ClientCommand) => findById(state.sales, data.saleId)

/** A void belongs to the shift of its sale. */
const shiftIdOf = (envelope: Envelope, command: ClientCommand): unknown =>
  command.data.void === true ? findSale(envelope, command)?.shiftId : moneyData(command).shiftId

/** A shift that will be opened by a PIN counts as available. */
function isShiftUnavailable(envelope: Envelope, shiftId: unknown, code: string): boolean {
  if (!shiftId) return NO_SHIFT_CODES.includes(code)
  const shift = findById(envelope.state.shifts, shiftId)
  return shift ? shift.status !== 'open' : !isAwaitingPin(envelope, String(shiftId))
}

/**
 * The open shift whose drawer has the money. Null if the money counts in no shift, and undefined until one is open that
 * can take it.
 */
function shiftWithMoney(envelope: Envelope, command: ClientCommand, code: string): Shift | null | undefined {
  const formerShift = findById(envelope.state.shifts, shiftIdOf(envelope, command))
  const storeId = command.data.storeId ?? formerShift?.storeId ?? findSale(envelope, command)?.storeId ?? MAIN_STORE
  const drawerShift = findDrawerShift(envelope, String(storeId), command)
  const needsShift = command.type === 'cash.move' || NO_SHIFT_CODES.includes(code)
  if (needsShift || stateWithShiftRule(envelope).settings.requireShift !== false) return drawerShift
  if (!formerShift) return drawerShift ?? null
  // A shift that was opened later counted this money as its opening cash.
  const { closedAt } = formerShift
  return drawerShift && closedAt && closedAt < command.at && drawerShift.openedAt <= command.at ? drawerShift : null
}

/**
 * Books the money in this shift, or in none. Turns a void into a refund, since sales of a closed shift can't be voided.
 */
function withShift(command: ClientCommand, shiftId: string | null): ClientCommand {
  const { void: isVoid, reasonId, ...refund } = command.data
  if (isVoid === true) return { ...command, data: { ...refund, shiftId } }
  const money = moneyData(command)
  return withData(command, money === command.data ? { shiftId } : { deposit: { ...money, shiftId } })
}

/** Returns the command unchanged if its shift can take the money, or if none can. */
export function withOpenShift(envelope: Envelope, command: ClientCommand, { code }: RejectedRow): ClientCommand {
  if (!isShiftUnavailable(envelope, shiftIdOf(envelope, command), code)) return command
  const shift = shiftWithMoney(envelope, command, code)
  return shift === undefined ? command : withShift(command, shift?.id ?? null)
}

/**
 * True if a shift that its keeper opened on a second device lacks this money: its opening cash was counted before, or is
 * the same as that of the refused shift.
 */
function isNewToShift({ state, rejected = [] }: Envelope, command: ClientCommand, shiftId: unknown): boolean {
  const { shiftId: refusedId } = moneyData(command)
  const refused = rejected.find((row) => row.code === 'SHIFT_ALREADY_OPEN' && row.command.data.id === refusedId)
  const shift = findById(state.shifts, shiftId)
  if (!refused || !shift) return false
  const { data, actor } = refused.command
  // Managers may sell into a colleague's drawer, which never had this money.
  if (shiftKeeper(shift) !== (data.staffId || actor)) return false
  return shift.openedAt <= command.at || shift.startingCash === data.startingCash
}

/**
 * True if the money can count in another shift, or in none, without asking anybody. Money that was counted with its
 * drawer can't, so people decide.
 */
export function canChangeShift(envelope: Envelope, row: RejectedRow): boolean {
  const { code, command } = row
  const moved = withOpenShift(envelope, command, row)
  if (moved === command) return false
  const { closedAt } = findById(envelope.state.shifts, moneyData(command).shiftId) ?? {}
  const isUncounted = moneyData(moved).shiftId === null || (closedAt != null && closedAt < command.at)
  if (NO_SHIFT_CODES.includes(code) || (code === 'SHIFT_CLOSED' && isUncounted)) return true
  return isNewToShift(envelope, command, moneyData(moved).shiftId)
}
