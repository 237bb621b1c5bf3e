/*
 * Keeps the staff entries that pass `isActive`, in list order.
 */
import { isActive } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'

export const activeStaff = ({ state }: { state: Pick<State, 'staff'> }) => state.staff.filter(isActive)
