import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { assertEach, assertId } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundLine } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { closingRow } from './refund-payments.ts'

/**
 * Whoever gives money back hands over what their till says. Another till may have added a tip meanwhile, or given back other
 * dishes of the receipt: the refund is booked as it was handed over, so that the drawer holds what is expected of it.
 */

function sinceSale(state: State, saleId: string) {
  return {
    refunds: refundedSoFar(state, saleId),
    tips: rowsWith(state.tips, 'saleId', saleId),
    corrections: rowsWith(state.paymentCorrections, 'saleId', saleId),
  }
}

/** What has happened to a sale that this till knows of. */
export function seenOf(state: State, saleId: string): string[] {
  const { refunds, tips, corrections } = sinceSale(state, saleId)
  return [...refunds, ...tips, ...corrections].map(({ id }) => id)
}

/** The state in which a sale has only met what a till had seen; a refund that doesn't say knew it all. */
export function asSeen(state: State, saleId: string, seen: unknown): State {
  if (seen === undefined) return state
  const ids = new Set(assertEach(seen, 'data.seen', {}, assertId))
  const { refunds, tips, corrections } = sinceSale(state, saleId)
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
 * Of several like dishes each goes back for what was sold less what went back before, so a till that knew of other
 * refunds, or of fewer, may be a rupiah off in each figure of a line that goes back in parts.
 */
export function slackOf(sale: EffectiveSale, lines: readonly RefundLine[]): number {
  const inParts = lines.filter(
    (line) => !sale.lines.some(({ id, quantity }) => id === line.lineId && quantity === line.quantity),
  )
  // Beside its taxes a line has its revenue, its service charge and its order fee.
  return sum(inParts, ({ taxDetails }) => taxDetails.length + 3)
}

/** The money stays as it was handed over: the difference to what is due stands as rounding, which this returns. */
export function closeOnSold(rows: readonly PaymentRow[], due: number): number {
  const difference = due - sum(rows, ({ amount }) => amount)
  const money = closingRow(rows)
  if (!money || !difference) return 0
  money.amount += difference
  const rounding = (money.rounding ?? 0) - difference
  if (rounding) money.rounding = rounding
  else delete money.rounding
  return -difference
}
