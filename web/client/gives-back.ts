import { runsShop } from '../../shared/schemas/role-rights.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import type { Client } from './client.ts'

/** Money that was taken leaves the shop again by a manager alone. */
export const givesBack = ({ can, role }: Pick<Client, 'can' | 'role'>): boolean =>
  can('sale.refund') && runsShop(role())

/** A cashier reads at once that a manager has to agree, and may call one before filling in the rest. */
export const managerAgrees = ({ role }: Pick<Client, 'role'>): Markup | false =>
  role() === 'cashier' && notice(t('approval.help'), 'warn', { title: t('approval.title') })
