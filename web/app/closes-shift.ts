import { keeper } from '../../shared/access/predicates.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import type { Client } from './client.ts'

/** A drawer is counted by the cashier who answers for it, or by a manager. */
export const closesShift = ({ actor, role }: Pick<Client, 'actor' | 'role'>, shift: Shift): boolean =>
  role() !== 'cashier' || keeper(shift) === actor()
