import type { Shift } from '../cash/rows.ts'
import { fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { zonedDay } from '../core/time.ts'
import { assertId, findById } from '../core/validate.ts'
import type { DrawerTrace, Trace } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import type { SaleRow } from './rows.ts'

function namedShift(state: State, value: unknown, storeId: string, path: string): Shift {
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

/** The shift whose drawer the money of a command goes into or comes out of. */
export function resolveShift(
  state: State,
  shiftId: unknown,
  storeId: string,
  deviceId: string,
  path = 'data',
): Shift | null {
  if (shiftId !== undefined && shiftId !== null) return namedShift(state, shiftId, storeId, path)
  // No drawer was open when it was made: the one that is open when it arrives has not seen this money.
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

/** The shift in whose report it shows, when nobody says which: the only one, else this till's. There may be none. */
function shiftAmong(shifts: readonly Shift[], { deviceId, actor }: Pick<Trace, 'deviceId' | 'actor'>): Shift | null {
  if (shifts.length === 1) return shifts[0] ?? null
  const here = shifts.filter((shift) => shift.deviceId === deviceId)
  return here.find((shift) => shift.staffId === actor) ?? here[0] ?? null
}

export const openShiftOf = (state: State, storeId: string, deviceId: string, actor: string): Shift | null =>
  shiftAmong(openShifts(state, storeId), { deviceId, actor })

/** The same at the time of a command: what a phone tells a day late is nothing of a shift that was opened since. */
export function shiftAtWork(state: State, storeId: string, command: Trace): Shift | null {
  const { at } = command
  const then = state.shifts.filter(
    ({ storeId: of, openedAt, status, closedAt = '' }) =>
      of === storeId && openedAt <= at && (status === 'open' || at < closedAt),
  )
  // A clock may have been behind when the shift was opened.
  return shiftAmong(then.length ? then : openShifts(state, storeId), command)
}

/** Whether a receipt's money still lies where it was taken: its session is open or, without one, its day isn't over. */
export function isDrawerOpen(state: State, { shiftId, at }: Pick<SaleRow, 'shiftId' | 'at'>, now: string): boolean {
  if (shiftId) return findById(state.shifts, shiftId)?.status === 'open'
  const zone = shopTimeZone(state)
  return zonedDay(now, zone) === zonedDay(at, zone)
}

/** Whose drawer money moves through: without one, whoever moved it answers for it. */
export const ofDrawer = (shift: Shift | null, { actor }: Trace): Pick<DrawerTrace, 'shiftId' | 'staffId'> => ({
  shiftId: shift?.id ?? null,
  staffId: shift?.staffId ?? actor,
})

/** The drawer that gives money back: a void takes it out of the one that it came into. */
export function shiftGivingBack(
  state: State,
  { shiftId, storeId }: { shiftId: string | null; storeId: string },
  voided: boolean,
  named: unknown,
  deviceId: string,
): Shift | null {
  return resolveShift(state, (voided && shiftId) || named, storeId, deviceId)
}
