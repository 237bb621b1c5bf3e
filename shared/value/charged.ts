import type { PaymentCorrection, ReceiptRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'

/** Whom receipts charge, by which they are found among those of years. */

/** Before the id of a customer: the account that each has without opening one. */
export const CUSTOMER_PREFIX = 'cust:'

const NONE: readonly string[] = []

/** Whether a payment charges an account. Few do. */
const charges = ({ type, overdraft }: PaymentRow) => type === 'account' || overdraft !== undefined

export const charged = (row: ReceiptRow) => row.payments?.some(charges) || null
export const chargedAfterwards = (row: PaymentCorrection) => row.to.some(charges) || null

/** The accounts that a stored receipt may have charged, before anything was put right. */
export function chargedAccounts({ payments, customerId }: ReceiptRow): readonly string[] {
  if (!payments?.some(charges)) return NONE
  const named = payments.flatMap(({ accountId }) => accountId ?? [])
  return [...new Set(customerId ? [...named, `${CUSTOMER_PREFIX}${customerId}`] : named)]
}
