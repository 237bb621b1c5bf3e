import { sum } from '../core/money.ts'
import { valuesOf } from '../core/row-index.ts'
import type { PaymentRow, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { type Sums, safeAdd, storedAmount, storedSignedAmount } from './amounts.ts'
import { isOrderTax } from './charges.ts'
import type { EffectiveSale, ReceiptRow, RefundLine, RefundRow } from './rows.ts'
import { voidOf } from './written.ts'

/** All reports read the figures of stored receipts by these functions. */

/** Members that older receipts have instead. */
interface OlderReceipt {
  cancelledAt?: unknown
  cancelled_at?: unknown
  status?: unknown
}

export function isCancelled(row: ReceiptRow): boolean {
  const { cancelledAt, cancelled_at, status } = row as OlderReceipt
  return (cancelledAt ?? cancelled_at ?? null) !== null || status === 'cancelled'
}

/** A void cancels its whole sale: neither of them counts as a sale. */
export function isVoid(row: ReceiptRow): row is RefundRow {
  return voidOf(row) !== null
}

export function voidedSaleIds({ sales }: Pick<State, 'sales'>): ReadonlySet<string> {
  return valuesOf(sales, voidOf)
}

/** True if only prepaid value was sold: money came in, but no revenue yet. */
export function isValueOnly(sale: ReceiptRow): boolean {
  return !sale.lines?.length && Boolean(sale.valueLines?.length)
}

/** The part of a payment that paid for goods and services, and not for prepaid value. */
export function revenueShare(row: PaymentRow): number {
  return storedAmount(row.amount, 'payment.amount') - storedAmount(row.value, 'payment.value')
}

export function roundingTotal(rows: readonly PaymentRow[]): number {
  return sum(rows, (row) => storedSignedAmount(row.rounding, 'payment.rounding'))
}

type CompLine = Partial<Pick<SaleLine, 'discountDetail' | 'ticketDiscount'>>

/** The amount given away on a line: the line itself, or its share of a receipt that is on the house. */
export function lineComp(line: CompLine, isWholeReceipt: boolean): number {
  const lineDiscount = line.discountDetail?.comp ? storedAmount(line.discountDetail.amount, 'line.discount') : 0
  return lineDiscount + (isWholeReceipt ? storedAmount(line.ticketDiscount, 'line.ticketDiscount') : 0)
}

export function isReceiptComp(sale: ReceiptRow): boolean {
  return sale.type === 'SALE' && Boolean(sale.ticketDiscountDetail?.comp)
}

export function compTotal(sale: ReceiptRow): number {
  const isWholeReceipt = isReceiptComp(sale)
  return sum(sale.lines as readonly CompLine[], (line) => lineComp(line, isWholeReceipt))
}

/**
 * True for receipts with order taxes, or whose prices include all charges. Only these are split by fiscal class: all
 * others keep the figures that they had before there were classes.
 */
export function usesFiscalClasses(sale: ReceiptRow): boolean {
  return sale.pricesInclude === 'all' || (sale.lines ?? []).some((line) => (line.taxDetails ?? []).some(isOrderTax))
}

/** Amounts are positive for refunds too; `sign` says which way they count. */
export interface ReceiptFigures {
  sign: 1 | -1
  total: number
  tax: number
  serviceCharge: number
  /** PB1, PBJT and every other tax on the whole order. */
  orderTax: number
  cost: number
  surcharge: number
  rounding: number
}

function orderTaxTotal(lines: EffectiveSale['lines'] | RefundRow['lines']): number {
  let total = 0
  for (const { taxDetails } of lines) {
    for (const detail of taxDetails ?? []) if (isOrderTax(detail)) total += detail.amount
  }
  return total
}

export function receiptFigures(sale: EffectiveSale | RefundRow): ReceiptFigures {
  return {
    sign: sale.type === 'REFUND' ? -1 : 1,
    total: storedAmount(sale.total, 'sale.total'),
    tax: storedAmount(sale.tax, 'sale.tax'),
    serviceCharge: storedAmount(sale.serviceCharge, 'sale.serviceCharge'),
    orderTax: storedAmount(orderTaxTotal(sale.lines ?? []), 'sale.pb1'),
    cost: storedAmount(sale.costTotal, 'sale.costTotal'),
    surcharge: storedAmount(sale.surcharge, 'sale.surcharge'),
    rounding: roundingTotal(sale.payments ?? []),
  }
}

/** Excludes taxes and the service charge. */
export const netAmount = ({ total, tax, serviceCharge }: Pick<ReceiptFigures, 'total' | 'tax' | 'serviceCharge'>) =>
  total - tax - serviceCharge

/** Amounts are positive for refunds too. */
export const lineFigures = (line: Pick<SaleLine | RefundLine, 'total' | 'tax' | 'serviceCharge' | 'costTotal'>) => ({
  total: storedAmount(line.total, 'line.total'),
  tax: storedAmount(line.tax, 'line.tax'),
  serviceCharge: storedAmount(line.serviceCharge, 'line.serviceCharge'),
  cost: storedAmount(line.costTotal, 'line.costTotal'),
})

export const CHARGES = [
  /** Excludes taxes and the service charge; refunds are deducted. */
  'netSales',
  'tax',
  'serviceCharge',
  'pb1',
] as const

export function addCharges(row: Sums<typeof CHARGES>, figures: ReceiptFigures): void {
  const { sign } = figures
  row.netSales = safeAdd(row.netSales, sign * netAmount(figures))
  row.tax = safeAdd(row.tax, sign * figures.tax)
  row.serviceCharge = safeAdd(row.serviceCharge, sign * figures.serviceCharge)
  row.pb1 = safeAdd(row.pb1, sign * figures.orderTax)
}
