import { keeper } from '../../shared/access/predicates.ts'
import { drawerTill } from '../../shared/cash/expected.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { Markup } from './html.ts'
import { staffName } from './staff-name.ts'
import { notice } from './states.ts'

/** Whether the drawer of a shift is at another till. */
export function isElsewhere({ state, envelope }: Pick<Client, 'state' | 'envelope'>, shift: Shift): boolean {
  const till = drawerTill(state, shift)
  return Boolean(till) && till !== envelope?.deviceId
}

/** On a sheet that takes money, also in the office: the drawer that counts it won't have it, until somebody brings it there. */
export function countsElsewhere(client: Pick<Client, 'state' | 'envelope' | 'currentShift'>): Markup | false {
  const shift = client.currentShift()
  if (!shift || !isElsewhere(client, shift)) return false
  return notice(t('shift.elsewhere', { name: staffName(client.state, keeper(shift)) }), 'warn')
}
