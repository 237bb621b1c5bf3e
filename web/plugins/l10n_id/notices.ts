import { METERAI_DUTY, meteraiAtPayment, PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import { runsShop } from '../../../shared/schemas/role-rights.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { notice } from '../../ui/states.ts'

/** Notices about Indonesian tax on other pages. */

/** Outages must be reported to the tax office within a day. */
export const OUTAGE_BANNER_HOURS = 20
const HOUR = 3_600_000

/** Whole hours since this device last heard from the server. */
export function outageHours(lastSync: string | null | undefined, at: number): number {
  return Math.max(0, Math.floor((at - Date.parse(lastSync ?? '')) / HOUR)) || 0
}

type OutageClient = Pick<Client, 'state' | 'page' | 'envelope' | 'networkDown' | 'role' | 'now'>

/** Reminds owners and managers to report a long outage. */
export function outageBanner(client: OutageClient): Markup | false {
  const { state, page, envelope } = client
  if (!client.networkDown() || envelope?.demo || !pluginActive(state, PLUGIN, page.activeStore)) return false
  if (!runsShop(client.role())) return false
  const hours = outageHours(envelope?.lastSync, Date.parse(client.now()))
  if (hours < OUTAGE_BANNER_HOURS) return false
  return html`<div class="banner is-warn" role="alert">${uiIcon('alert')}<span>${t('plugin.l10n_id.banner.outage', { hours })}</span></div>`
}

/** The cashier adds the stamp by hand: the till only reminds them, and charges nothing for it. */
export function meteraiNotice(
  { state, page, money }: Pick<Client, 'state' | 'page' | 'money'>,
  total: number,
): Markup | false {
  if (!meteraiAtPayment(state, page.activeStore, total)) return false
  return notice(t('plugin.l10n_id.meterai.checkout', { amount: money(METERAI_DUTY) }), 'warn')
}
