import { shiftKeeper } from '../../shared/access/predicates.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from './html.ts'
import { staffName } from './staff-name.ts'

export type DrawerNameClient = Pick<Client, 'state' | 'envelope' | 'actor' | 'currentShift'>

/** Names the drawer that counts the cash if it is a colleague's at another till: the office has none of its own. */
export function colleagueDrawer(
  { state, envelope, actor, currentShift }: DrawerNameClient,
  textKey: 'shift.colleagueDrawer' | 'refund.drawer' = 'shift.colleagueDrawer',
): Markup | false {
  const shift = currentShift()
  if (!shift || shift.deviceId === envelope?.deviceId || shiftKeeper(shift) === actor()) return false
  return html`<p class="muted">${t(textKey, { name: staffName(state, shiftKeeper(shift)) })}</p>`
}
