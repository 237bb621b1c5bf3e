import { paidByAccounts, type RefundPlan } from '../../shared/checkout/way-back.ts'
import type { EffectiveSale } from '../../shared/receipts/rows.ts'
import { accountTitle } from '../../shared/value/about-line.ts'
import { findAccount } from '../../shared/value/account.ts'
import { saleAccountParts } from '../../shared/value/ledger.ts'
import { findMovedDebts, findPayers } from '../../shared/value/taken-over.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { offBills } from '../ui/money-back.ts'

/** Others may have taken over what a sale had charged, or nobody pays it: whose bills a refund lowers, and whose money it is. */
export function othersBills(
  client: Pick<Client, 'state' | 'money' | 'now'>,
  sale: EffectiveSale,
  back: RefundPlan,
): Markup {
  const { state, money } = client
  const { id, customerId } = sale
  const bills = [...saleAccountParts({ customerId, payments: back.rows })].flatMap(([account, amount]) =>
    findMovedDebts(state, account, id, amount),
  )
  const owners = [...paidByAccounts(state, sale, back, client.now())].map(([account, amount]) => {
    const payers = findPayers(state, account, id)
    // A customer who had paid themselves needn't be named.
    const isOwn = customerId !== null && findAccount(state, account)?.customerId === customerId
    const names = payers.length || isOwn ? payers : [account]
    return { amount, name: names.map((payer) => accountTitle(state, payer)).join(', ') }
  })
  return html`${offBills(client, bills)}${owners.map(
    ({ amount, name }) =>
      amount > 0 && name && html`<p class="refund-drawer">${t('refund.paidBy', { name, amount: money(amount) })}</p>`,
  )}`
}
