import type { ReceiptRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'

/** Index keys that find receipts by their deposits, lots and cards. The shop's file stores them by name. */

/** A change of a deposit or a lot by a receipt: sales use it, refunds return it. */
export interface ValueMove {
  /** Id of the deposit or lot. */
  id: string
  amount: number
  units?: number
  /** Money refunded for sold value. */
  paidBack?: number
}

/** Amounts are positive, whether the receipt is a sale or a refund. */
export function paymentMoves({ type, amount, overdraft = 0, depositId, deposits, lots }: PaymentRow): ValueMove[] {
  if (type === 'deposit') {
    if (depositId) return [{ id: depositId, amount: amount - overdraft }]
    return (deposits ?? []).map((part) => ({ id: part.depositId, amount: part.amount }))
  }
  return type === 'prepaid' ? (lots ?? []).map(({ lotId, ...taken }) => ({ id: lotId, ...taken })) : []
}

const NONE: readonly string[] = []

/**
 * Ids of the deposits and lots that a receipt changes. Few receipts have any. Corrections can only remove some, so the
 * original payments suffice.
 */
export function namedValue({ payments, ...row }: ReceiptRow): readonly string[] {
  const hasValuePayment = payments?.some(({ type }) => type === 'deposit' || type === 'prepaid')
  const refundedLines = row.type === 'REFUND' ? row.valueLines : undefined
  if (!hasValuePayment && !refundedLines) return NONE
  return [
    ...new Set([
      ...payments.flatMap(paymentMoves).map(({ id }) => id),
      ...(refundedLines ?? []).map(({ lotId }) => lotId),
    ]),
  ]
}

/** True for receipts that change prepaid value or deposits. */
export const hasValue = (row: ReceiptRow): true | null =>
  namedValue(row).length > 0 || row.payments?.some(({ newLot }) => newLot !== undefined) || null

/** Accounts that got store credit from a refund. */
export const creditedAccounts = ({ type, payments }: ReceiptRow): readonly string[] =>
  type === 'REFUND' && payments?.some(({ newLot }) => newLot)
    ? [...new Set(payments.flatMap(({ newLot, account }) => (newLot && account) || []))]
    : NONE

export const givesCredit = (row: ReceiptRow) => creditedAccounts(row).length > 0 || null
