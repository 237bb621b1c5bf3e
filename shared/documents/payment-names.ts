import { rowById } from '../core/row-index.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { findAccount } from '../value/account.ts'
import { accountTitle } from '../value/describe-move.ts'
import { DEPOSIT_METHOD_ID, PREPAID_METHOD_ID } from '../value/payments.ts'
import type { ReceiptRecord } from './source.ts'
import type { Paper, PaperWords } from './words.ts'

/** How a payment is called, on a screen and on paper. */

type Paid = Pick<PaymentRow, 'methodId'> & { name?: string }

/** What a customer has with the shop stands in no list of methods: whoever reads names it in their own language. */
function valueName({ methodId }: Paid, t: PaperWords['t']): string | null {
  if (methodId === DEPOSIT_METHOD_ID) return t('value.deposit')
  return methodId === PREPAID_METHOD_ID ? t('value.prepaid') : null
}

/** As the shop calls it today, else as it was called then. */
export const nameOfMethod = (
  { paymentMethods }: Pick<State, 'paymentMethods'>,
  row: Paid,
  t: PaperWords['t'],
): string => valueName(row, t) ?? (rowById(paymentMethods, row.methodId)?.name || row.name || row.methodId)

/** The room or company that a payment charged, or that a refund gave it back to. Of those who left, a till has the name alone. */
export function chargedLabel(state: State, { type, accountId, accountName }: PaymentRow): string {
  if (accountName || type !== 'account') return accountName ?? ''
  return findAccount(state, accountId)?.label ?? accountTitle(state, accountId)
}

/** As the paper called it when it was printed first, with whom it charged. */
export function paymentName({ state, words: { t } }: Paper, row: PaymentRow): string {
  const name = valueName(row, t) ?? (row.name || nameOfMethod(state, row, t))
  return [name, chargedLabel(state, row)].filter(Boolean).join(' · ')
}

/** A receipt whose payments are called as its paper speaks. */
export const withPaymentNames = (paper: Paper, sale: ReceiptRecord) => ({
  ...sale,
  payments: (sale.payments ?? []).map((row) => ({ ...row, name: paymentName(paper, row) })),
})
