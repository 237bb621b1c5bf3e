/*
 * Opens a shift by appending a row to the state's list of shifts. The command's data passes the
 * field, id, store and staff checks before the guard against a second open shift, which reads the
 * same list that the new row joins. The push comes last, so a refused command adds no row.
 */
import { fail } from '../core/errors.ts'
import { allowKeys, assertId, assertMoney, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireOpenStore } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'
import type { Shift } from './rows.ts'
import { newRowId, parseNote } from './shift-rows.ts'

/**
 * A drawer has one keeper: each member of staff may have one open shift and, unless shifts are personal, so may each
 * till.
 */
function assertNoOpenShift(state: State, storeId: string, staffId: string, deviceId: string): void {
  // Only an explicit true lifts the limit per till; an unset setting keeps it.
  const isPersonal = state.settings.personalShifts === true
  // Both limits hold within one store: an open shift in another store blocks nobody here.
  const hasOpenShift = state.shifts.some(
    (shift) =>
      shift.status === 'open' &&
      shift.storeId === storeId &&
      (shift.staffId === staffId || (!isPersonal && shift.deviceId === deviceId)),
  )
  if (!hasOpenShift) return
  fail(
    'SHIFT_ALREADY_OPEN',
    isPersonal ? 'This staff member already has an open shift' : 'This till or staff member already has an open shift',
  )
}

type ShiftOpening = Partial<Pick<Shift, 'id' | 'storeId' | 'staffId' | 'startingCash' | 'note'>>

export function openShift(state: State, command: Command<ShiftOpening>): Shift {
  const data = allowKeys(command.data, ['id', 'storeId', 'staffId', 'startingCash', 'note'], 'data')
  const id = newRowId(data, command)
  if (findById(state.shifts, id)) fail('SHIFT_EXISTS', 'Shift id already exists')
  // An empty store id falls back to the main store just like an absent one, and an empty staff id
  // below to the actor.
  const storeId = requireOpenStore(state, data.storeId || MAIN_STORE, 'storeId').id
  const staffId = assertId(data.staffId || command.actor, 'staffId')
  const member = findById(state.staff, staffId)
  if (!member || member.active === false) fail('UNKNOWN_STAFF', 'Unknown or inactive staff member')
  assertNoOpenShift(state, storeId, staffId, command.deviceId)
  const shift: Shift = {
    id,
    storeId,
    staffId,
    deviceId: command.deviceId,
    startingCash: data.startingCash == null ? 0 : assertMoney(data.startingCash, 'data.startingCash'),
    status: 'open',
    openedAt: command.at,
    actor: command.actor,
    note: parseNote(data.note),
  }
  state.shifts.push(shift)
  return shift
}
