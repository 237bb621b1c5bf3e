import { runsShop } from '../../shared/schemas/role-rights.ts'
import type { Client } from './client.ts'

/** Only managers may refund money. */
export const canRefund = ({ can, role }: Pick<Client, 'can' | 'role'>): boolean =>
  can('sale.refund') && runsShop(role())
