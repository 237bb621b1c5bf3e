import { allocate, sum } from '../core/money.ts'
import type { SaleLine } from './rows.ts'

/** Splits a total over rows by weight and hands each its share; the shares add up to the total. */
export function spread<T>(
  total: number,
  rows: readonly T[],
  weigh: (row: T) => number,
  give: (row: T, share: number) => void,
): void {
  const shares = allocate(total, rows.map(weigh))
  for (const [index, row] of rows.entries()) give(row, shares[index] ?? 0)
}

/** The sums of a line before the ticket's discount, its taxes and the order's charges are known. */
export function uncharged(taxable: number) {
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

/** Brings the sums of a line up to date with its tax details and its shares of the order's charges. */
export function retotal(line: SaleLine): void {
  line.taxExclusive = sum(line.taxDetails, (tax) => (tax.included ? 0 : tax.amount))
  line.taxInclusive = sum(line.taxDetails, (tax) => (tax.included ? tax.amount : 0))
  line.tax = line.taxExclusive + line.taxInclusive
  line.total = line.taxable + line.taxExclusive + line.serviceCharge + (line.orderFee ?? 0)
}
