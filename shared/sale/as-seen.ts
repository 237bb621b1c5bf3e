import { rowById, rowsWith } from '../core/row-index.ts'
import { assertArray, assertId } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { PaymentCorrection, RefundRow, TipRow } from './receipt-rows.ts'
import { refundedSoFar } from './refund-status.ts'

/**
 * Whoever gives money back hands over what their till says. Another till may have added a tip meanwhile, or given back other
 * dishes of the receipt: the refund is booked as it was handed over, so that the drawer holds what is expected of it.
 */

interface Since {
  refunds: RefundRow[]
  tips: TipRow[]
  corrections: PaymentCorrection[]
}

function sinceSale(state: State, saleId: string): Since {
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
  const ids = new Set(assertArray(seen, 'data.seen').map((id, index) => assertId(id, `data.seen[${index}]`)))
  const { refunds, tips, corrections } = sinceSale(state, saleId)
  const isSeen = ({ id }: { id: string }) => ids.has(id)
  if ([...refunds, ...tips, ...corrections].every(isSeen)) return state
  const sale = rowById(state.sales, saleId)
  return {
    ...state,
    sales: [...(sale ? [sale] : []), ...refunds.filter(isSeen)],
    tips: tips.filter(isSeen),
    paymentCorrections: corrections.filter(isSeen),
  }
}
