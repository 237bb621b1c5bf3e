import { approvalNeeds } from '../../shared/access/approval-needs.ts'
import { approvalActionText } from '../../shared/access/approval-words.ts'
import { t } from '../i18n.ts'
import { dotted, html, joined, type Markup } from '../ui/html.ts'
import { statusLine } from '../ui/kit.ts'
import type { Client } from './client.ts'

type WordClient = Pick<Client, 'state' | 'page' | 'role' | 'roleId' | 'money' | 'now'>

/**
 * What a manager has to agree to before a command is taken, which asks for their PIN at its end: whoever takes the money for it
 * reads that first, and may call one before a guest holds their card to a terminal. An owner agrees by themselves.
 */
export function managerWord(
  client: WordClient,
  type: 'sale.complete' | 'engagement.save',
  data: object,
): Markup | false {
  const { state, page, money } = client
  const sending = { role: client.roleId(), type, data, catalog: page.basketCatalog, at: client.now() }
  const needs = client.role() === 'owner' ? [] : approvalNeeds(state, sending)
  const what = needs.map((need) => approvalActionText(t, money, need)).join(', ')
  const said = html`<span>${dotted(joined([t('approval.title'), what]))}</span>`
  return what !== '' && html`<p class="pay-said">${statusLine(said, 'warn')}</p>`
}
