import { canUseDrawer, isOpenShift, shiftKeeper } from '../../shared/access/predicates.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { roleBase, staffRole } from '../../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import type { Envelope } from './envelope.ts'

/** The state, which always requires shifts at a third-party server: it only accepts a cashier's money in their own. */
export const stateWithShiftRule = (envelope: Envelope): State =>
  envelope.state.thirdParty
    ? { ...envelope.state, settings: { ...envelope.state.settings, requireShift: true } }
    : envelope.state

/** Cashiers are only responsible for their own drawer. */
export const isCashier = (state: State, staffId: string, storeId: string): boolean =>
  roleBase(state, staffRole(state, findById(state.staff, staffId), storeId)) === 'cashier'

/**
 * The open shift that gets the money: that of this till, or else the first. Cashiers, and with personal shifts
 * everybody, only get one whose drawer they may use. If a shift was opened on a phone, its drawer is where its keeper
 * sells.
 */
export function findDrawerShift(
  envelope: Envelope,
  storeId: string,
  { actor, deviceId }: Pick<ClientCommand, 'actor' | 'deviceId'>,
): Shift | undefined {
  const state = stateWithShiftRule(envelope)
  const needsOwnShift = isCashier(state, actor, storeId) || state.settings.personalShifts === true
  const openShifts = state.shifts.filter(
    (shift) =>
      shift.storeId === storeId &&
      isOpenShift(shift) &&
      (!needsOwnShift || canUseDrawer(state, shift, actor, deviceId)),
  )
  const isKeeperHere = (shift: Shift) =>
    rowsWith(state.sales, 'shiftId', shift.id).some(
      (sale) => sale.actor === shiftKeeper(shift) && sale.deviceId === deviceId,
    )
  return openShifts.find((shift) => shift.deviceId === deviceId) ?? openShifts.find(isKeeperHere) ?? openShifts[0]
}
