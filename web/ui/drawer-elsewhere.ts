import { keeper } from '../../shared/access/predicates.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { Markup } from './html.ts'
import { staffName } from './staff-name.ts'
import { notice } from './states.ts'

/** Whether a shift was opened at another till, where its drawer is. */
export const isElsewhere = ({ envelope }: Pick<Client, 'envelope'>, { deviceId }: Shift): boolean =>
  Boolean(deviceId) && deviceId !== envelope?.deviceId

/** On a sheet that takes money, also in the office: the drawer that counts it won't have it, until somebody brings it there. */
export function countsElsewhere(client: Pick<Client, 'state' | 'envelope' | 'currentShift'>): Markup | false {
  const shift = client.currentShift()
  if (!shift || !isElsewhere(client, shift)) return false
  return notice(t('shift.elsewhere', { name: staffName(client.state, keeper(shift)) }), 'warn')
}
