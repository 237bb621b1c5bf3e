import { plus } from './amounts.ts'
import { labelOrder } from './order-types.ts'

/** Receipt totals, taxes and service included: what was sold, given back, and what remains. */
export interface Turnover {
  sales: number
  refunds: number
  net: number
}

export interface Counted extends Turnover {
  transactions: number
}

export const turnover = (): Turnover => ({ sales: 0, refunds: 0, net: 0 })

export function addTurnover(row: Turnover, total: number, sign: number): void {
  if (sign > 0) row.sales = plus(row.sales, total)
  else row.refunds = plus(row.refunds, total)
  row.net = plus(row.net, sign * total)
}

/** Larger first, then by name. */
export const byNet = (one: Turnover & { name: string | null }, other: Turnover & { name: string | null }) =>
  other.net - one.net || labelOrder(one.name ?? '', other.name ?? '')
