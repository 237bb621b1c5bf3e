/*
 * Works out from the stored refund rows how much of a sale has gone back, in money and per line.
 * `refundStatus` gathers the refunds that point at the sale, then matches their lines to each sold
 * line by its id.
 */
import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { RefundLine, RefundRow } from './rows.ts'

/** The refund status of a sale is never stored, but computed from its refunds. */

/** All refunds of a sale. */
export function refundedSoFar(state: State, saleId: string): RefundRow[] {
  return rowsWith(state.sales, 'originalSaleId', saleId).filter((row) => row.type === 'REFUND')
}

export function refundsOfLine(refunds: readonly RefundRow[], lineId: number): RefundLine[] {
  // Compared as text, so that 7 and "7" are the same line.
  return refunds.flatMap((refund) => refund.lines).filter((line) => String(line.lineId) === String(lineId))
}

export function refundedQuantity(lines: readonly RefundLine[]): number {
  return roundQuantity(sum(lines, (line) => line.quantity))
}

export function refundStatus(state: State, saleId: string) {
  const sale = rowById(state.sales, saleId)
  // Null for an unknown id, and for the id of a refund.
  if (sale?.type !== 'SALE') return null
  const refunds = refundedSoFar(state, saleId)
  const refundedTotal = sum(refunds, (refund) => refund.total)
  const lines = sale.lines.map(({ id, itemId, quantity }) => {
    const refunded = refundedQuantity(refundsOfLine(refunds, id))
    // If 3 were sold and two refunds took back 1 each, `refunded` is 2 and `remaining` is 1.
    return { lineId: id, itemId, sold: quantity, refunded, remaining: roundQuantity(quantity - refunded) }
  })
  const isWhole = lines.every((line) => line.remaining <= 0)
  return {
    saleId,
    refundedTotal,
    remainingTotal: sale.total - refundedTotal,
    status: refundedTotal === 0 ? 'completed' : isWhole ? 'refunded' : 'partially_refunded',
    lines,
  }
}
