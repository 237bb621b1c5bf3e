import { isCorrectable } from '../../shared/checkout/corrections.ts'
import { findById } from '../../shared/core/validate.ts'
import { refundedSoFar } from '../../shared/receipts/refund-status.ts'
import type { ReceiptRow, RefundRow } from '../../shared/receipts/rows.ts'
import { isStoredValue } from '../../shared/value/payments.ts'
import { canRefund } from '../client/can-refund.ts'
import type { Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'

/** Tells which sales can still be voided, or get another payment method, on this till. */
export function createVoidRules(client: Pick<Client, 'state' | 'role' | 'can' | 'now'>) {
  /** The refund by which a sale was voided. @public */
  function voidRefund(sale: Pick<ReceiptRow, 'id'>): RefundRow | undefined {
    return refundedSoFar(client.state, sale.id).find((refund) => refund.void)
  }

  function canVoid(sale: ReceiptRow): boolean {
    if (sale.type !== 'SALE' || sale.archived || !canRefund(client)) return false
    if (refundedSoFar(client.state, sale.id).length) return false
    if (!sale.shiftId) return dayOf(sale.at) === dayOf(client.now())
    const shift = findById(client.state.shifts, sale.shiftId)
    return shift?.status === 'open' && !shift.closedAt
  }

  /** If a gift card, deposit or account paid a part, changing the method would silently undo that. */
  const isPartlyCredit = ({ payments }: ReceiptRow): boolean =>
    payments.length > 1 && payments.some((row) => row.type === 'account' || isStoredValue(row))

  /** Payments by a provider can't be changed to another method. */
  const canRepay = (sale: ReceiptRow): boolean =>
    canVoid(sale) &&
    !sale.payments.some((row) => row.attemptId) &&
    !isPartlyCredit(sale) &&
    isCorrectable(client.state, sale.id)

  return { voidRefund, canVoid, canRepay }
}
