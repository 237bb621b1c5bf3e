import { runsShop } from '../../shared/schemas/role-rights.ts'
import type { Client } from './client.ts'

/** Money that was taken leaves the shop again by a manager alone. */
export const givesBack = ({ can, role }: Pick<Client, 'can' | 'role'>): boolean =>
  can('sale.refund') && runsShop(role())
