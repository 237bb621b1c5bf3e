import type { Ticket } from '../../shared/tickets/rows.ts'
import type { SyncingClient } from '../client/sync-briefly.ts'
import { formatDate, t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'

/**
 * Warns that others may have sent dishes of this ticket already, if the till is offline or signed out. Tickets created
 * since the last sync are unknown to others, and need no warning.
 */
export function sentByOthersNotice(client: SyncingClient, { createdAt = '' }: Ticket): Markup | false {
  const { lastSync } = client.envelope ?? {}
  const isConnected = !client.networkDown() && !client.page.signedOut
  if (!lastSync || isConnected || createdAt > lastSync) return false
  const time = formatDate(lastSync, { hour: '2-digit', minute: '2-digit' })
  return notice(t('kitchenSend.offline', { time }), 'off')
}
