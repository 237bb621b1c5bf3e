import { isDrawerOf, isOpenShift } from '../../shared/access/predicates.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import { roleBase, staffRole } from '../../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { type Envelope, isOwnServer } from './envelope.ts'

/** By which state a cashier's drawer is known: a server that somebody else wrote takes money in their own shift alone. */
export const drawerRules = (envelope: Envelope): State =>
  isOwnServer(envelope)
    ? envelope.state
    : { ...envelope.state, settings: { ...envelope.state.settings, requireShift: true } }

/** Cashiers answer for their own drawer only. */
export const isCashier = (state: State, staffId: string, storeId: string): boolean =>
  roleBase(state, staffRole(state, findById(state.staff, staffId), storeId)) === 'cashier'

/** The open shift that money goes into: a cashier's drawer; for others that of their till, else the shop's first. */
export function drawerOf(
  envelope: Envelope,
  storeId: string,
  { actor, deviceId }: Pick<ClientCommand, 'actor' | 'deviceId'>,
): Shift | undefined {
  const state = drawerRules(envelope)
  const isOwn = isCashier(state, actor, storeId) || state.settings.personalShifts === true
  const open = state.shifts.filter(
    (shift) => shift.storeId === storeId && isOpenShift(shift) && (!isOwn || isDrawerOf(state, shift, actor, deviceId)),
  )
  return open.find((shift) => shift.deviceId === deviceId) ?? open[0]
}
