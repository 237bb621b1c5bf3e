import { sum } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import { summarizeTaxes } from '../receipts/records.ts'
import type { DiscountDetail, SaleLine } from './rows.ts'

/** The sums of a line before ticket discount, taxes and the order's charges are applied. */
export function sumsBeforeCharges(taxable: number) {
  return {
    ticketDiscount: 0,
    taxable,
    tax: 0,
    taxExclusive: 0,
    taxInclusive: 0,
    taxDetails: [],
    total: 0,
    serviceCharge: 0,
  }
}

/** Recomputes the sums of a line from its tax details and its shares of the order's charges. */
export function updateLineTotals(line: SaleLine): void {
  line.taxExclusive = sum(line.taxDetails, (tax) => (tax.included ? 0 : tax.amount))
  line.taxInclusive = sum(line.taxDetails, (tax) => (tax.included ? tax.amount : 0))
  line.tax = line.taxExclusive + line.taxInclusive
  line.total = line.taxable + line.taxExclusive + line.serviceCharge + (line.orderFee ?? 0)
}

type Summed = Pick<SaleLine, 'quantity' | 'subtotal' | 'discount' | 'promotion' | 'ticketDiscount' | 'taxDetails'> &
  Pick<SaleLine, 'taxable' | 'tax' | 'taxExclusive' | 'taxInclusive'>

/**
 * The lines with their sums, as receipts store them. Taxes include those of the whole order. Its service charge and fee
 * are summed elsewhere.
 */
export function lineTotals<Line extends Summed>(lines: Line[], discount: DiscountDetail | null) {
  const lineDiscount = sum(lines, (line) => line.discount)
  const promotion = sum(lines, (line) => line.promotion)
  const ticketDiscount = sum(lines, (line) => line.ticketDiscount)
  return {
    lines,
    itemCount: roundQuantity(sum(lines, (line) => line.quantity)),
    subtotal: sum(lines, (line) => line.subtotal),
    lineDiscount,
    ...(promotion && { promotion }),
    ticketDiscount,
    ticketDiscountDetail: discount,
    discount: lineDiscount + ticketDiscount,
    taxable: sum(lines, (line) => line.taxable),
    tax: sum(lines, (line) => line.tax),
    taxExclusive: sum(lines, (line) => line.taxExclusive),
    taxInclusive: sum(lines, (line) => line.taxInclusive),
    taxSummary: summarizeTaxes(lines),
  }
}
