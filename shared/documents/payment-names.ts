import { rowById } from '../core/row-index.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { findAccount } from '../value/account.ts'
import { accountTitle } from '../value/describe-move.ts'
import { DEPOSIT_METHOD_ID, PREPAID_METHOD_ID } from '../value/payments.ts'
import type { ReceiptRecord } from './source.ts'
import type { Paper, PaperWords } from './words.ts'

/** Names of payments, on screens and on paper. */

type NamedPayment = Pick<PaymentRow, 'methodId'> & { name?: string }

/**
 * Deposits and prepaid value aren't in the shop's list of methods: their names are translated texts. Null for other
 * methods.
 */
function heldValueName({ methodId }: NamedPayment, t: PaperWords['t']): string | null {
  if (methodId === DEPOSIT_METHOD_ID) return t('value.deposit')
  return methodId === PREPAID_METHOD_ID ? t('value.prepaid') : null
}

/** The method's name today, or the one stored with the payment if the method is gone. */
export const currentMethodName = (
  { paymentMethods }: Pick<State, 'paymentMethods'>,
  row: NamedPayment,
  t: PaperWords['t'],
): string => heldValueName(row, t) ?? (rowById(paymentMethods, row.methodId)?.name || row.name || row.methodId)

/**
 * The room or company that a payment charged, or a refund credited. For closed accounts, a till has only the name on
 * the payment.
 */
export function chargedLabel(state: State, { type, accountId, accountName }: PaymentRow): string {
  if (accountName || type !== 'account') return accountName ?? ''
  return findAccount(state, accountId)?.label ?? accountTitle(state, accountId)
}

/** The method's name at the time of the payment, with the charged account. */
export function paymentName({ state, words: { t } }: Paper, row: PaymentRow): string {
  const name = heldValueName(row, t) ?? (row.name || currentMethodName(state, row, t))
  return [name, chargedLabel(state, row)].filter(Boolean).join(' · ')
}

/** Names the payments in the language of the paper. */
export const withPaymentNames = (paper: Paper, sale: ReceiptRecord) => ({
  ...sale,
  payments: (sale.payments ?? []).map((row) => ({ ...row, name: paymentName(paper, row) })),
})
