import { sum } from '../core/money.ts'
import { valuesOf } from '../core/row-index.ts'
import type { PaymentRow, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { amountOf, plus, type Sums, signedAmountOf } from './amounts.ts'
import { isOrderTax } from './charges.ts'
import type { EffectiveSale, ReceiptRow, RefundLine, RefundRow } from './rows.ts'
import { voidOf } from './written.ts'

/** How every report reads a stored receipt. */

/** What older receipts say in other words. */
interface OlderReceipt {
  cancelledAt?: unknown
  cancelled_at?: unknown
  status?: unknown
}

export function isCancelled(row: ReceiptRow): boolean {
  const { cancelledAt, cancelled_at, status } = row as OlderReceipt
  return (cancelledAt ?? cancelled_at ?? null) !== null || status === 'cancelled'
}

/** A void takes its sale back whole: neither counts among the sales. */
export function isVoid(row: ReceiptRow): row is RefundRow {
  return voidOf(row) !== null
}

/** The ids of the sales that were voided, whenever and wherever. */
export function voidedSales({ sales }: Pick<State, 'sales'>): ReadonlySet<string> {
  return valuesOf(sales, voidOf)
}

/** A receipt that only sold prepaid value: money taken, and no revenue yet. */
export function isValueOnly(sale: ReceiptRow): boolean {
  return !sale.lines?.length && Boolean(sale.valueLines?.length)
}

/** What a payment paid for goods and services. */
export function revenueShare(row: PaymentRow): number {
  return amountOf(row.amount, 'payment.amount') - amountOf(row.value, 'payment.value')
}

export function roundingOf(rows: readonly PaymentRow[]): number {
  return sum(rows, (row) => signedAmountOf(row.rounding, 'payment.rounding'))
}

type CompLine = Partial<Pick<SaleLine, 'discountDetail' | 'ticketDiscount'>>

/** What of a line was given away: the line itself, or its share of a receipt on the house. */
export function lineComp(line: CompLine, wholeReceipt: boolean): number {
  const own = line.discountDetail?.comp ? amountOf(line.discountDetail.amount, 'line.discount') : 0
  return own + (wholeReceipt ? amountOf(line.ticketDiscount, 'line.ticketDiscount') : 0)
}

export function ticketComp(sale: ReceiptRow): boolean {
  return sale.type === 'SALE' && Boolean(sale.ticketDiscountDetail?.comp)
}

export function compAmountOf(sale: ReceiptRow): number {
  const wholeReceipt = ticketComp(sale)
  return sum(sale.lines as readonly CompLine[], (line) => lineComp(line, wholeReceipt))
}

/** Only such receipts are split by fiscal class; the others keep the figures that they always had. */
export function usesFiscalClasses(sale: ReceiptRow): boolean {
  return sale.pricesInclude === 'all' || (sale.lines ?? []).some((line) => (line.taxDetails ?? []).some(isOrderTax))
}

/** The amounts of one receipt, none with a sign; a refund counts them the other way. */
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

function orderTaxOf(lines: EffectiveSale['lines'] | RefundRow['lines']): number {
  let total = 0
  for (const { taxDetails } of lines) {
    for (const detail of taxDetails ?? []) if (isOrderTax(detail)) total += detail.amount
  }
  return total
}

export function receiptFigures(sale: EffectiveSale | RefundRow): ReceiptFigures {
  return {
    sign: sale.type === 'REFUND' ? -1 : 1,
    total: amountOf(sale.total, 'sale.total'),
    tax: amountOf(sale.tax, 'sale.tax'),
    serviceCharge: amountOf(sale.serviceCharge, 'sale.serviceCharge'),
    orderTax: amountOf(orderTaxOf(sale.lines ?? []), 'sale.pb1'),
    cost: amountOf(sale.costTotal, 'sale.costTotal'),
    surcharge: amountOf(sale.surcharge, 'sale.surcharge'),
    rounding: roundingOf(sale.payments ?? []),
  }
}

/** What was sold, without the taxes and the service charge. */
export const netOf = ({ total, tax, serviceCharge }: Pick<ReceiptFigures, 'total' | 'tax' | 'serviceCharge'>) =>
  total - tax - serviceCharge

/** The amounts of one line, none with a sign. */
export const lineFigures = (line: Pick<SaleLine | RefundLine, 'total' | 'tax' | 'serviceCharge' | 'costTotal'>) => ({
  total: amountOf(line.total, 'line.total'),
  tax: amountOf(line.tax, 'line.tax'),
  serviceCharge: amountOf(line.serviceCharge, 'line.serviceCharge'),
  cost: amountOf(line.costTotal, 'line.costTotal'),
})

export const CHARGES = [
  /** Without any tax and without service charge, refunds deducted. */
  'netSales',
  'tax',
  'serviceCharge',
  'pb1',
] as const

export function addCharges(row: Sums<typeof CHARGES>, figures: ReceiptFigures): void {
  const { sign } = figures
  row.netSales = plus(row.netSales, sign * netOf(figures))
  row.tax = plus(row.tax, sign * figures.tax)
  row.serviceCharge = plus(row.serviceCharge, sign * figures.serviceCharge)
  row.pb1 = plus(row.pb1, sign * figures.orderTax)
}
