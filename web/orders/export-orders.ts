/*
 * Fetches the engagements table as text from the server and offers it to the user as a CSV
 * download. The toast comes last, so it appears only if the fetch succeeded.
 */
import type { Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { reportGrant } from '../device/report-access.ts'
import { t } from '../i18n.ts'
import { download, fetchText } from '../shell/files.ts'

/** Exports all orders from the shop server, which has those of past years. */
export function createOrderExport(
  client: Parameters<typeof reportGrant>[0] & Pick<Client, 'now' | 'toast'>,
  { document, apiUrl }: { document: Document; apiUrl(): string },
) {
  return async function exportOrders(): Promise<void> {
    const grant = reportGrant(client)?.grant
    // Drops one trailing slash first: a base of `/shop/` gives `/shop/api/export`, not
    // `/shop//api/export`.
    const address = `${apiUrl().replace(/\/$/, '')}/api/export?entity=engagements`
    // The header is sent only if there is a grant. A failure becomes a translated message that
    // keeps the original error as its cause.
    const table = await fetchText(address, grant ? { 'X-Tobrena-Grant': grant } : {}).catch((cause) => {
      throw new Error(t('orders.exportFailed'), { cause })
    })
    const name = `tobrena-${t('orders.fileSlug')}-${dayOf(client.now())}.csv`
    download(document, name, table, 'text/csv;charset=utf-8')
    client.toast(t('export.done'))
  }
}
