import { keeper } from '../../shared/access/predicates.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { endOfBusinessDay } from '../../shared/catalogue/business-clock.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client } from '../client/client.ts'
import { closesShift } from '../client/money-shift.ts'
import { formatDate, t } from '../i18n.ts'
import { isElsewhere } from '../ui/drawer-elsewhere.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { openingOf } from './shift-facts.ts'

/** Whose drawer cash counts in, told wherever that isn't plainly one's own: else its keeper is short, and nobody knows why. */

type DrawerClient = Pick<Client, 'state' | 'envelope' | 'actor'>

/** Whoever takes over a till has its cash to answer for, though a colleague's shift is open at another one. */
export const opensHere = (client: DrawerClient & Pick<Client, 'can'>, shift: Shift): boolean =>
  isElsewhere(client, shift) && keeper(shift) !== client.actor() && client.can('shift.manage')

/** In a sheet that counts a drawer, or takes something out of it. */
export function whoseDrawer(client: DrawerClient, shift: Shift): Markup | false {
  const name = staffName(client.state, keeper(shift))
  if (isElsewhere(client, shift)) return notice(t('shift.drawerElsewhere', { name }), 'warn')
  return keeper(shift) !== client.actor() && notice(t('shift.drawerOf', { name }))
}

/** Somebody may still work at night. */
const NIGHT_MS = 8 * 3_600_000

/** When a shift's day was over: whoever still finds it open reads that its keeper went home without counting the drawer. */
function forgottenAt(state: State, shift: Shift): number {
  const opened = openingOf(shift) ?? ''
  const dayEnds = endOfBusinessDay(state, shift.storeId, opened) ?? ''
  return Math.max(Date.parse(dayEnds), Date.parse(opened) + NIGHT_MS)
}

/** Over the till, until whoever works there has sold something into that shift. */
export function drawerBanner(
  client: DrawerClient & Pick<Client, 'page' | 'can' | 'role' | 'now' | 'currentShift'>,
): Markup | false {
  const { state, envelope, page, actor } = client
  const shift = page.view === 'pos' && client.can('sale.complete') && client.currentShift()
  if (!shift) return false
  const isOwn = keeper(shift) === actor()
  // Who finds a shift opened for them has its drawer here.
  const elsewhere = isElsewhere(client, shift) && !(isOwn && shift.actor !== actor())
  if (!elsewhere && isOwn) return false
  const since = elsewhere ? 0 : forgottenAt(state, shift)
  if (!(Date.parse(client.now()) > since)) return false
  const soldHere = rowsWith(state.sales, 'shiftId', shift.id).some(
    (sale) => sale.deviceId === envelope?.deviceId && sale.actor === actor() && Date.parse(sale.at) > since,
  )
  if (soldHere) return false
  const about = { name: staffName(state, keeper(shift)), time: formatDate(openingOf(shift)) }
  const next = elsewhere
    ? opensHere(client, shift) && ghost(t('shifts.open'), 'open-shift', { small: true })
    : closesShift(client, shift) && ghost(t('shifts.close'), 'close-shift', { id: shift.id, small: true })
  return html`<div class="banner is-warn" role="status">${uiIcon('alert')}<span>${t(elsewhere ? 'shift.elsewhere' : 'shift.forgotten', about)}</span>${next}</div>`
}
