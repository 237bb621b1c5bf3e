import type { PaymentCorrection, ReceiptRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'

/** Index keys that find receipts by the accounts that they charge. The shop's file stores them by name. */

/** `cust:` and a customer's id make the id of their account. */
export const CUSTOMER_PREFIX = 'cust:'

const NONE: readonly string[] = []

/** True for payments on account and for overdrafts. */
const isCharge = ({ type, overdraft }: PaymentRow) => type === 'account' || overdraft !== undefined

/** True for receipts that charge an account. */
export const charged = (row: ReceiptRow) => row.payments?.some(isCharge) || null
/** True for corrections after which a receipt charges an account. */
export const chargedAfterwards = (row: PaymentCorrection) => row.to.some(isCharge) || null

/** Accounts that a receipt may have charged, before corrections. */
export function chargedAccounts({ payments, customerId }: ReceiptRow): readonly string[] {
  if (!payments?.some(isCharge)) return NONE
  const accountIds = payments.flatMap(({ accountId }) => accountId ?? [])
  return [...new Set(customerId ? [...accountIds, `${CUSTOMER_PREFIX}${customerId}`] : accountIds)]
}
