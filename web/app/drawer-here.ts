import type { Shift } from '../../shared/cash/rows.ts'
import type { Client } from './client.ts'

type DrawerClient = Pick<Client, 'state' | 'envelope' | 'page' | 'currentShift'>

/**
 * The shift that counts the money taken and given here: one's own or, where none is needed, the one that a colleague opened
 * at this till. Without one, money names none, so that a drawer opened before it arrives never answers for it.
 */
export function drawerHere({ state, envelope, page, currentShift }: DrawerClient): Shift | undefined {
  const { requireShift, personalShifts } = state.settings
  const isHere = ({ status, storeId, deviceId }: Shift) =>
    status === 'open' && storeId === page.activeStore && deviceId === envelope?.deviceId
  const shared = requireShift === false && personalShifts !== true
  return currentShift() ?? (shared ? state.shifts.find(isHere) : undefined)
}
