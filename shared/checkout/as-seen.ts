import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { assertEach, assertId } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundLine } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { balancingRow } from './refund-payments.ts'

/**
 * Cashiers hand out the refund that their till shows. Another till may have added a tip or refunded other dishes in the
 * meantime: the refund is booked as it was handed out, so that the drawer's expected cash stays right.
 */

function changesSinceSale(state: State, saleId: string) {
  return {
    refunds: refundedSoFar(state, saleId),
    tips: rowsWith(state.tips, 'saleId', saleId),
    corrections: rowsWith(state.paymentCorrections, 'saleId', saleId),
  }
}

/** Ids of the refunds, tips and corrections of a sale that this till knows. */
export function knownChangeIds(state: State, saleId: string): string[] {
  const { refunds, tips, corrections } = changesSinceSale(state, saleId)
  return [...refunds, ...tips, ...corrections].map(({ id }) => id)
}

/**
 * Returns a state that has this sale alone, with only those of its changes that the refunding till knew. If it knew all
 * of them, or sends no `seen`, the state stays complete.
 */
export function stateAsSeen(state: State, saleId: string, seen: unknown): State {
  if (seen === undefined) return state
  const ids = new Set(assertEach(seen, 'data.seen', {}, assertId))
  const { refunds, tips, corrections } = changesSinceSale(state, saleId)
  const isKnown = ({ id }: { id: string }) => ids.has(id)
  if ([...refunds, ...tips, ...corrections].every(isKnown)) return state
  const sale = rowById(state.sales, saleId)
  return {
    ...state,
    sales: [...(sale ? [sale] : []), ...refunds.filter(isKnown)],
    tips: tips.filter(isKnown),
    paymentCorrections: corrections.filter(isKnown),
  }
}

/**
 * Returns by how much the payments of a refund may be off. A line that is refunded in parts rounds each figure by what
 * was refunded before, so that a till that knew of other refunds may differ by Rp 1 in each.
 */
export function roundingSlack(sale: EffectiveSale, lines: readonly RefundLine[]): number {
  const partialLines = lines.filter(
    (line) => !sale.lines.some(({ id, quantity }) => id === line.lineId && quantity === line.quantity),
  )
  // Each tax, and also the revenue, the service charge and the order fee.
  return sum(partialLines, ({ taxDetails }) => taxDetails.length + 3)
}

/** Keeps the money as it was handed out, and books the difference to `due` as rounding. Returns that rounding. */
export function bookDifferenceAsRounding(rows: readonly PaymentRow[], due: number): number {
  const difference = due - sum(rows, ({ amount }) => amount)
  const money = balancingRow(rows)
  if (!money || !difference) return 0
  money.amount += difference
  const rounding = (money.rounding ?? 0) - difference
  if (rounding) money.rounding = rounding
  else delete money.rounding
  return -difference
}
