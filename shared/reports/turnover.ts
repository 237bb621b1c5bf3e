import { type Sums, safeAdd } from '../receipts/amounts.ts'
import { compareLabels } from './order-types.ts'

/** Receipt totals, taxes and service included: what was sold, given back, and what remains. */
export const TURNOVER = ['sales', 'refunds', 'net'] as const
export const COUNTED_TURNOVER = ['transactions', ...TURNOVER] as const
type Turnover = Sums<typeof TURNOVER>
export type CountedTurnover = Sums<typeof COUNTED_TURNOVER>

export function addTurnover(row: Turnover, total: number, sign: number): void {
  if (sign > 0) row.sales = safeAdd(row.sales, total)
  else row.refunds = safeAdd(row.refunds, total)
  row.net = safeAdd(row.net, sign * total)
}

interface LabelledTurnover extends Turnover {
  name: string | null
  staffId?: string | null
}

const turnoverLabel = ({ name, staffId }: LabelledTurnover) => name ?? staffId ?? ''

/** Larger first, then by name, or by id for staff who have none. */
export const byNet = (a: LabelledTurnover, b: LabelledTurnover) =>
  b.net - a.net || compareLabels(turnoverLabel(a), turnoverLabel(b))
