import { paidByAccounts, type RefundPlan } from '../../shared/checkout/way-back.ts'
import type { EffectiveSale } from '../../shared/receipts/rows.ts'
import { findAccount } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { saleAccountParts } from '../../shared/value/ledger.ts'
import { findMovedDebts, findPayers } from '../../shared/value/moved-debts.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { loweredBills } from '../ui/money-back.ts'

/**
 * Accounts that a refund affects: those that took over the sale's charges and now owe less, and those that had paid it
 * and get money back.
 */
export function accountRefundRows(
  client: Pick<Client, 'state' | 'money' | 'now'>,
  sale: EffectiveSale,
  refund: RefundPlan,
): Markup {
  const { state, money } = client
  const { id, customerId } = sale
  const bills = [...saleAccountParts({ customerId, payments: refund.rows })].flatMap(([account, amount]) =>
    findMovedDebts(state, account, id, amount),
  )
  const owners = [...paidByAccounts(state, sale, refund, client.now())].map(([account, amount]) => {
    const payers = findPayers(state, account, id)
    // Customers who paid for themselves aren't named.
    const isOwn = customerId !== null && findAccount(state, account)?.customerId === customerId
    const names = payers.length || isOwn ? payers : [account]
    return { amount, name: names.map((payer) => accountTitle(state, payer)).join(', ') }
  })
  return html`${loweredBills(client, bills)}${owners.map(
    ({ amount, name }) =>
      amount > 0 && name && html`<p class="refund-drawer">${t('refund.paidBy', { name, amount: money(amount) })}</p>`,
  )}`
}
