/*
 * Turns payment rows into the labels, totals and markup that show how money goes back. Rows are
 * first grouped by a label of their card, account or method, and both the one-line text and the
 * summary rows are built from these groups. Bills that are lowered instead of paid out are listed
 * separately.
 */
import type { MovedDebt } from '../../shared/accounts/rows.ts'
import { sum } from '../../shared/core/money.ts'
import { chargedLabel } from '../../shared/documents/payment-names.ts'
import { amountWithExtras, isCredit } from '../../shared/receipts/records.ts'
import type { PaymentRow } from '../../shared/sale/rows.ts'
import { accountCode, cardTail } from '../../shared/value/cards.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from './html.ts'
import { methodName } from './method-name.ts'
import { staffName } from './staff-name.ts'

/** Describes the money that a refund or void returns, before and after it. */

type RefundClient = Pick<Client, 'state' | 'money'>

/** Includes the card or account, since a guest may have several. */
function paidByLabel({ state }: RefundClient, row: PaymentRow): string {
  // The row's own code goes before that of its account. With either, the label shows only the
  // card's tail and leaves out the method's name.
  const card = row.code ?? accountCode(row.account)
  if (card) return t('receipt.value.card', { last4: cardTail(card) })
  const [name, account] = [methodName(state, row), chargedLabel(state, row)]
  return account ? `${name} (${account})` : name
}

/**
 * Rows with the same label are added up, in the order in which each label first appears. The
 * filter runs after adding, so 50 and -50 under one label cancel out and the label disappears.
 */
function amountsByMethod(client: RefundClient, rows: readonly PaymentRow[]): Array<[name: string, amount: number]> {
  const amounts = new Map<string, number>()
  for (const row of rows) {
    const name = paidByLabel(client, row)
    amounts.set(name, (amounts.get(name) ?? 0) + amountWithExtras(row))
  }
  return [...amounts].filter(([, amount]) => amount !== 0)
}

/**
 * Gives an empty string if no amount is left.
 */
export const amountsByMethodText = (client: RefundClient, rows: readonly PaymentRow[]): string =>
  amountsByMethod(client, rows)
    .map(([name, amount]) => `${name} ${client.money(amount)}`)
    .join(' · ')

/** Excludes debts, deposits and balances, which are only booked. */
export const amountToHandOver = (rows: readonly PaymentRow[]): number =>
  sum(rows, (row) => (isCredit(row) ? 0 : amountWithExtras(row)))

export function moneyBackRows(
  client: RefundClient,
  rows: readonly PaymentRow[],
  shift: { staffId: string } | null | undefined,
): Markup {
  const amounts = amountsByMethod(client, rows)
  // Only a cash row with an amount other than zero brings up the drawer, and only when a shift is
  // given. Otherwise the name stays empty, which hides that paragraph.
  const isCash = rows.some((row) => row.type === 'cash' && amountWithExtras(row) !== 0)
  const name = isCash && shift ? staffName(client.state, shift.staffId) : ''
  return html`${amounts.map(([method, amount]) => html`<div class="summary-row"><span>${method}</span><b class="amount">${client.money(amount)}</b></div>`)}${
    amounts.length === 0 && html`<p>${t('refund.nothing')}</p>`
  }${name && html`<p class="refund-drawer">${t('refund.drawer', { name })}</p>`}`
}

/**
 * Lists the accounts whose bills are reduced, since an agency may owe what a guest had, and the amount that is written
 * off.
 */
export function loweredBills({ state, money }: RefundClient, bills: ReadonlyArray<Omit<MovedDebt, 'outs'>>): Markup {
  // Written-off bills share one total, while each of the others gets its own line: bills of 30,
  // and of 5 and 7 written off, show 30 and then 12.
  const writtenOffTotal = sum(bills, (bill) => (bill.writtenOff ? bill.amount : 0))
  return html`${bills.map(
    ({ accountId, amount, writtenOff }) =>
      !writtenOff &&
      html`<p class="refund-drawer">${t('refund.offBill', { name: accountTitle(state, accountId), amount: money(amount) })}</p>`,
  )}${writtenOffTotal > 0 && html`<p class="refund-drawer">${t('refund.writtenOff', { amount: money(writtenOffTotal) })}</p>`}`
}
