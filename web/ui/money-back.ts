import type { MovedDebt } from '../../shared/accounts/rows.ts'
import { sum } from '../../shared/core/money.ts'
import { chargedLabel } from '../../shared/documents/payment-names.ts'
import { amountWithExtras, isCredit } from '../../shared/receipts/records.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import { accountTitle } from '../../shared/value/about-line.ts'
import { accountCode, cardTail } from '../../shared/value/cards.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from './html.ts'
import { methodName } from './method-name.ts'
import { staffName } from './staff-name.ts'

/** What a refund or a void gives back: said before it is done, and again once it is. */

type BackClient = Pick<Client, 'state' | 'money'>

/** The card or the account, where a payment names one: a guest may have several. */
function wayName({ state }: BackClient, row: PaymentRow): string {
  const card = row.code ?? accountCode(row.account)
  if (card) return t('receipt.value.card', { last4: cardTail(card) })
  const [name, account] = [methodName(state, row), chargedLabel(state, row)]
  return account ? `${name} (${account})` : name
}

/** How much goes back by each way. */
function waysOf(client: BackClient, rows: readonly PaymentRow[]): Array<[name: string, amount: number]> {
  const ways = new Map<string, number>()
  for (const row of rows) {
    const name = wayName(client, row)
    ways.set(name, (ways.get(name) ?? 0) + amountWithExtras(row))
  }
  return [...ways].filter(([, amount]) => amount !== 0)
}

export const waysText = (client: BackClient, rows: readonly PaymentRow[]): string =>
  waysOf(client, rows)
    .map(([name, amount]) => `${name} ${client.money(amount)}`)
    .join(' · ')

/** What somebody has to hand over: no debt, deposit or balance. */
export const handedOver = (rows: readonly PaymentRow[]): number =>
  sum(rows, (row) => (isCredit(row) ? 0 : amountWithExtras(row)))

export function moneyBackRows(
  client: BackClient,
  rows: readonly PaymentRow[],
  shift: { staffId: string } | null | undefined,
): Markup {
  const ways = waysOf(client, rows)
  const isCash = rows.some((row) => row.type === 'cash' && amountWithExtras(row) !== 0)
  const name = isCash && shift ? staffName(client.state, shift.staffId) : ''
  return html`${ways.map(([way, amount]) => html`<div class="summary-row"><span>${way}</span><b class="amount">${client.money(amount)}</b></div>`)}${
    ways.length === 0 && html`<p>${t('refund.nothing')}</p>`
  }${name && html`<p class="refund-drawer">${t('refund.drawer', { name })}</p>`}`
}

/** Whose bills are lower for it, since what a guest had may be an agency's to pay by now; and what nobody had to pay any more. */
export function offBills({ state, money }: BackClient, bills: ReadonlyArray<Omit<MovedDebt, 'outs'>>): Markup {
  const lost = sum(bills, (bill) => (bill.writtenOff ? bill.amount : 0))
  return html`${bills.map(
    ({ accountId, amount, writtenOff }) =>
      !writtenOff &&
      html`<p class="refund-drawer">${t('refund.offBill', { name: accountTitle(state, accountId), amount: money(amount) })}</p>`,
  )}${lost > 0 && html`<p class="refund-drawer">${t('refund.writtenOff', { amount: money(lost) })}</p>`}`
}
