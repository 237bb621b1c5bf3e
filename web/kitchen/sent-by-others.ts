import type { Ticket } from '../../shared/tickets/rows.ts'
import type { SyncingClient } from '../client/sync-briefly.ts'
import { formatDate, t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'

/**
 * Without its network, or once its server knows it no longer, a till can't tell what others sent of a table that they know too:
 * whoever sends asks the cook.
 */
export function sentByOthers(client: SyncingClient, { createdAt = '' }: Ticket): Markup | false {
  const { lastSync } = client.envelope ?? {}
  const hears = !client.networkDown() && !client.page.signedOut
  if (!lastSync || hears || createdAt > lastSync) return false
  const time = formatDate(lastSync, { hour: '2-digit', minute: '2-digit' })
  return notice(t('kitchenSend.offline', { time }), 'off')
}
