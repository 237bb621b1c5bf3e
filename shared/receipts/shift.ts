import type { Shift } from '../cash/rows.ts'
import { fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { zonedDay } from '../core/time.ts'
import { assertId, findById } from '../core/validate.ts'
import type { DrawerTrace, Trace } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import type { SaleRow } from './rows.ts'

function assertOpenShift(state: State, value: unknown, storeId: string, path: string): Shift {
  const at = `${path}.shiftId`
  const id = assertId(value, at)
  const shift = rowById(state.shifts, id)
  if (!shift) return fail('UNKNOWN_SHIFT', `${at} references unknown shift "${id}"`)
  if (shift.status !== 'open') fail('SHIFT_CLOSED', `${at}: shift "${id}" is closed`)
  if (shift.storeId !== storeId) {
    fail('SHIFT_STORE_MISMATCH', `${at}: shift belongs to store "${shift.storeId}", not "${storeId}"`)
  }
  return shift
}

const openShifts = (state: State, storeId: string) =>
  state.shifts.filter((shift) => shift.status === 'open' && shift.storeId === storeId)

/**
 * Finds the shift whose drawer gives or takes the money of a command: the given one, else the only open one, else that
 * of the device. Null if none is open, or none was when the command was made, and the shop requires none.
 */
export function resolveShift(
  state: State,
  shiftId: unknown,
  storeId: string,
  deviceId: string,
  path = 'data',
): Shift | null {
  if (shiftId !== undefined && shiftId !== null) return assertOpenShift(state, shiftId, storeId, path)
  // The command was made without an open shift: the drawer that is open when it arrives never had this money.
  if (shiftId === null && state.settings.requireShift === false) return null
  const open = openShifts(state, storeId)
  if (!open.length) {
    return state.settings.requireShift === false ? null : fail('SHIFT_REQUIRED', `no open shift at store "${storeId}"`)
  }
  const candidates = open.length === 1 ? open : open.filter((shift) => shift.deviceId === deviceId)
  const [shift] = candidates
  if (!shift || candidates.length > 1) {
    return fail('SHIFT_AMBIGUOUS', `several shifts are open at store "${storeId}"; pass shiftId`)
  }
  return shift
}

/** Picks the only shift, else one of this device, preferably of this member. */
function pickShift(shifts: readonly Shift[], { deviceId, actor }: Pick<Trace, 'deviceId' | 'actor'>): Shift | null {
  if (shifts.length === 1) return shifts[0] ?? null
  const ofDevice = shifts.filter((shift) => shift.deviceId === deviceId)
  return ofDevice.find((shift) => shift.staffId === actor) ?? ofDevice[0] ?? null
}

export const openShiftOf = (state: State, storeId: string, deviceId: string, actor: string): Shift | null =>
  pickShift(openShifts(state, storeId), { deviceId, actor })

/** Finds the shift that was open at the time of a command, which may arrive a day later. */
export function shiftAtCommand(state: State, storeId: string, command: Trace): Shift | null {
  const { at } = command
  const openThen = state.shifts.filter(
    ({ storeId: shiftStoreId, openedAt, status, closedAt = '' }) =>
      shiftStoreId === storeId && openedAt <= at && (status === 'open' || at < closedAt),
  )
  // The clock of a till may have been slow when its shift was opened.
  return pickShift(openThen.length ? openThen : openShifts(state, storeId), command)
}

/** True while the shift of a receipt is open or, if it had none, until its day is over. */
export function isDrawerOpen(state: State, { shiftId, at }: Pick<SaleRow, 'shiftId' | 'at'>, now: string): boolean {
  if (shiftId) return findById(state.shifts, shiftId)?.status === 'open'
  const zone = shopTimeZone(state)
  return zonedDay(now, zone) === zonedDay(at, zone)
}

/**
 * The shift, and the member who answers for the money: the shift's cashier or, without a shift, whoever moved the
 * money.
 */
export const drawerFields = (shift: Shift | null, { actor }: Trace): Pick<DrawerTrace, 'shiftId' | 'staffId'> => ({
  shiftId: shift?.id ?? null,
  staffId: shift?.staffId ?? actor,
})

/** Finds the shift whose drawer returns the money: for a void, the one that took it, else the chosen one. */
export function resolveRefundShift(
  state: State,
  { shiftId, storeId }: { shiftId: string | null; storeId: string },
  isVoid: boolean,
  chosenId: unknown,
  deviceId: string,
): Shift | null {
  return resolveShift(state, (isVoid && shiftId) || chosenId, storeId, deviceId)
}
