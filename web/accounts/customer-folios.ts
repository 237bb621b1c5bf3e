import { openCustomerFolios } from '../../shared/accounts/folios.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { type Content, html } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { accountDetails } from './account-words.ts'

/**
 * Lists the stay or the company that pays for a customer, in their sheet. Those charges aren't on the customer's own
 * account.
 */
export function customerFolios(client: Pick<Client, 'state' | 'page' | 'money' | 'now'>, customerId: string): Content {
  const rows = openCustomerFolios(client.state, customerId, client.page.activeStore).map((account) =>
    listRow({
      title: account.label,
      subtitle: accountDetails(client, account),
      trailing: html`<b class="amount">${client.money(receivableBalance(client.state, account.id))}</b>`,
      action: 'tf-open',
      id: account.id,
    }),
  )
  return rows.length > 0 && html`<section><h3>${t('accounts.settings')}</h3>${listGroup(rows)}</section>`
}
