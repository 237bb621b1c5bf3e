import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { isPlainObject } from '../core/validate.ts'
import type { EffectiveSale, ReceiptRow, RefundRow } from '../sale/receipt-rows.ts'
import { effectiveSale } from '../sale/records.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from './model.ts'

/** What one receipt charged to the customer's own account; a row that names another account belongs to that one. */
function ownCharge(receipt: EffectiveSale | RefundRow, customerId: string): number {
  const own = customerAccountId(customerId)
  const rows = receipt.payments.filter((row) => row.type === 'account' && (row.accountId || own) === own)
  return sum(rows, (row) => row.amount)
}

/** What the receipts that a till's window leaves out had charged. */
function carriedBalance(state: State, customerId: string): number {
  const carry = state.history?.accountCarry
  const amount = isPlainObject(carry) && Object.hasOwn(carry, customerId) ? carry[customerId] : 0
  return typeof amount === 'number' ? amount : 0
}

/** The receipts of a customer, those given to them afterwards included. */
function receiptsOf(state: State, customerId: string): ReceiptRow[] {
  const given = rowsWith(state.saleCustomers, 'to', customerId).map((change) => rowById(state.sales, change.saleId))
  const rows = new Set([...rowsWith(state.sales, 'customerId', customerId), ...given])
  return [...rows].filter((row) => row !== undefined)
}

/** What a customer owes on their own account: what receipts charged to it, less what refunds gave back. */
export function accountBalance(state: State, customerId: string): number {
  let balance = carriedBalance(state, customerId)
  for (const row of receiptsOf(state, customerId)) {
    const receipt = effectiveSale(state, row)
    // Or given to somebody else.
    if (receipt.customerId !== customerId) continue
    balance += receipt.type === 'SALE' ? ownCharge(receipt, customerId) : -ownCharge(receipt, customerId)
  }
  return balance
}

/** Another account held by the customer that still has a balance; accounts of their own cannot be opened yet. */
export function customerValueBlocker(_state: State, _customerId: string): string | null {
  return null
}
