import { accountTitle } from '../../shared/accounts/about-line.ts'
import { saleAccountParts } from '../../shared/accounts/ledger.ts'
import { creditPaidOut } from '../../shared/accounts/paid-charges.ts'
import { payersOf, takenOver } from '../../shared/accounts/taken-over.ts'
import type { EffectiveSale } from '../../shared/sale/receipt-rows.ts'
import type { WayBack } from '../../shared/sale/way-back.ts'
import type { Client } from '../app/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { handedOver, offBills } from '../ui/money-back.ts'

/** Others may have taken over what a sale had charged: a refund lowers their bills, or its money is theirs. */
export function othersBills(
  client: Pick<Client, 'state' | 'money'>,
  { id, customerId, payments }: EffectiveSale,
  { rows, total }: WayBack,
): Markup {
  const { state } = client
  const bills = [...saleAccountParts({ customerId, payments: rows })].flatMap(([account, amount]) =>
    takenOver(state, account, id, amount),
  )
  const charged = handedOver(rows) > 0 ? [...saleAccountParts({ customerId, payments }).keys()] : []
  const payers = charged
    .filter((account) => creditPaidOut(state, account, id, total) > 0)
    .flatMap((account) => payersOf(state, account, id))
  const names = payers.map((account) => accountTitle(state, account)).join(', ')
  return html`${offBills(client, bills)}${names && html`<p class="refund-drawer">${t('refund.paidBy', { name: names })}</p>`}`
}
