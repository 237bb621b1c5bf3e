import type { ReceiptRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'

/** The deposits, lots and cards that receipts name, by which they are found among those of years. */

/** What a receipt did to the money and the uses that the shop holds: a sale takes them, a refund brings them back. */
export interface ValueMove {
  /** The deposit or the lot. */
  id: string
  amount: number
  units?: number
  /** The money given back for value that was sold. */
  paidBack?: number
}

/** What a payment takes from a deposit or from lots, or gives back to them. */
export function paymentMoves({ type, amount, overdraft = 0, depositId, deposits, lots }: PaymentRow): ValueMove[] {
  if (type === 'deposit') {
    if (depositId) return [{ id: depositId, amount: amount - overdraft }]
    return (deposits ?? []).map((part) => ({ id: part.depositId, amount: part.amount }))
  }
  return type === 'prepaid' ? (lots ?? []).map(({ lotId, ...taken }) => ({ id: lotId, ...taken })) : []
}

const NONE: readonly string[] = []

/** The deposits and lots that a stored receipt names. Few do; a correction only ever takes some away. */
export function namedValue({ payments, ...row }: ReceiptRow): readonly string[] {
  const paid = payments?.some(({ type }) => type === 'deposit' || type === 'prepaid')
  const sold = row.type === 'REFUND' ? row.valueLines : undefined
  if (!paid && !sold) return NONE
  return [
    ...new Set([...payments.flatMap(paymentMoves).map(({ id }) => id), ...(sold ?? []).map(({ lotId }) => lotId)]),
  ]
}

/** Those that touch what the shop holds for others. */
export const hasValue = (row: ReceiptRow): true | null =>
  namedValue(row).length > 0 || row.payments?.some(({ newLot }) => newLot !== undefined) || null

/** The accounts to which a refund gave store credit. */
export const creditedAccounts = ({ type, payments }: ReceiptRow): readonly string[] =>
  type === 'REFUND' && payments?.some(({ newLot }) => newLot)
    ? [...new Set(payments.flatMap(({ newLot, account }) => (newLot && account) || []))]
    : NONE

export const givesCredit = (row: ReceiptRow) => creditedAccounts(row).length > 0 || null
