import { fail } from '../core/errors.ts'
import { groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import type { PaymentRow, TaxDetail } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import type { EffectiveSale, PaymentCorrection, ReceiptRow, RefundRow, SaleRow } from './rows.ts'

/**
 * Stored receipts never change. Corrections and changes of customer are rows of their own, which these functions read
 * too.
 */

export const RECEIPT_NUMBER = /^[A-Z][A-Z0-9]{0,7}-[1-9]\d{0,8}$/

/** Sales and refunds stand in one list: no two of them may have the same id. */
export function assertSaleIdFree(state: State, id: string, path: string): string {
  if (rowById(state.sales, id)) fail('SALE_EXISTS', `${path}: a sale or refund with id "${id}" already exists`)
  return id
}

function correctionsOf(state: Pick<State, 'paymentCorrections'>, sale: ReceiptRow): PaymentCorrection[] {
  return sale.type === 'SALE' ? rowsWith(state.paymentCorrections, 'saleId', sale.id) : []
}

/** Returns the sale with the payments of its last correction, or the row itself if there is none. */
export function correctedSale(state: Pick<State, 'paymentCorrections'>, sale: SaleRow): EffectiveSale {
  const corrections = correctionsOf(state, sale)
  const last = corrections.at(-1)
  if (!last) return sale
  const { surcharge: _surcharge, rounding: _rounding, ...rest } = sale
  return {
    ...rest,
    payments: last.to,
    tendered: last.tendered,
    change: last.change,
    ...(last.surcharge && { surcharge: last.surcharge }),
    ...(last.rounding && { rounding: last.rounding }),
    corrected: { id: last.id, actor: last.actor, at: last.at, reason: last.reason, count: corrections.length },
  }
}

/** Returns a receipt with its latest payment correction and change of customer. */
export function effectiveSale(state: State, sale: SaleRow): EffectiveSale
export function effectiveSale(state: State, sale: ReceiptRow): EffectiveSale | RefundRow
export function effectiveSale(state: State, sale: ReceiptRow): EffectiveSale | RefundRow {
  if (sale?.type !== 'SALE') return sale
  const corrected = correctedSale(state, sale)
  const customer = customerOverride(state, sale)
  return customer ? { ...corrected, ...customer } : corrected
}

export function effectivePayments(state: State, sale: ReceiptRow): PaymentRow[] {
  return correctionsOf(state, sale).at(-1)?.to ?? sale.payments ?? []
}

/** Payments for which no money changes hands: a debt, a deposit, or value that was bought before. */
export const CREDIT_TYPES: readonly string[] = ['account', 'deposit', 'prepaid']
/** True if no money changes hands for the payment. */
export const isCredit = ({ type }: { type?: unknown }): boolean => CREDIT_TYPES.includes(String(type))

/** The money that is handed over or refunded for a payment, with surcharge, rounding and tip. */
export const amountWithExtras = ({ amount, surcharge = 0, rounding = 0, tip = 0 }: PaymentRow): number =>
  amount + surcharge + rounding + tip

/** One entry for each tax of a receipt, in order of first appearance. */
export function summarizeTaxes(lines: ReadonlyArray<{ taxDetails: TaxDetail[] }>): TaxDetail[] {
  const byTax = groupBy(
    lines.flatMap((line) => line.taxDetails),
    ({ taxId }) => taxId,
  )
  return [...byTax.values()].map((details) => {
    const { taxId, name, rate, included, kind } = details[0]
    return { taxId, name, rate, included, ...(kind && { kind }), amount: sum(details, (detail) => detail.amount) }
  })
}

/** Returns the customer who was assigned to a sale later, with the points that they received. */
export function customerOverride(
  state: State,
  sale: Pick<SaleRow, 'id'>,
): { customerId: string | null; customerName: string | null; loyaltyEarned: number } | null {
  const last = rowsWith(state.saleCustomers, 'saleId', sale.id).at(-1)
  return last ? { customerId: last.to, customerName: last.toName ?? null, loyaltyEarned: last.points.earned } : null
}
