/*
 * Adds up receipts by order type for a report. `addOrderType` runs once for each receipt and
 * collects sums in a map that the caller keeps; `orderTypeRows` then fills in current names, works
 * out averages and margins, and sorts. `averageTicket` and `margin` stay zero until that second
 * step.
 */
import { getOrCreate } from '../core/groups.ts'
import { roundMoney } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { type Sums, safeAdd, storedAmount, zeroSums } from '../receipts/amounts.ts'
import { netAmount, type ReceiptFigures } from '../receipts/figures.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'

const ORDER_TYPE_SUMS = [
  'tickets',
  'refundTickets',
  'total',
  'netSales',
  'serviceCharge',
  'cost',
  /** Expected commission of the delivery platform. */
  'commission',
  'averageTicket',
  'margin',
] as const

export interface OrderTypeRow extends Sums<typeof ORDER_TYPE_SUMS> {
  /** Empty for receipts without a type. */
  id: string
  name: string
  key: string
  kind: string
}

type OrderTypeRows = Map<string, OrderTypeRow>

/** Adds a receipt to the row of its order type. A deleted type keeps the name that its last sale stored. */
export function addOrderType(rows: OrderTypeRows, sale: ReceiptRow, figures: ReceiptFigures): void {
  const id = sale.orderTypeId ?? ''
  const row = getOrCreate(rows, id, () => ({ id, name: '', key: '', kind: '', ...zeroSums(ORDER_TYPE_SUMS) }))
  const typeAtSale = sale.type === 'SALE' ? sale.orderType : undefined
  row.name = typeAtSale?.name || row.name
  // Key and kind come from the first sale that has a kind, whereas the name follows the latest
  // sale with a name.
  if (!row.kind && typeAtSale) {
    row.kind = typeAtSale.kind
    row.key ||= typeAtSale.key ?? ''
  }
  if (sale.type === 'REFUND') row.refundTickets += 1
  else row.tickets += 1
  const { sign } = figures
  row.total = safeAdd(row.total, sign * figures.total)
  row.netSales = safeAdd(row.netSales, sign * netAmount(figures))
  row.serviceCharge = safeAdd(row.serviceCharge, sign * figures.serviceCharge)
  row.cost = safeAdd(row.cost, sign * figures.cost)
  row.commission = safeAdd(row.commission, sign * storedAmount(sale.channelCommission, 'sale.channelCommission'))
}

export const compareLabels = (a: string, b: string) => a.localeCompare(b)

/** Returns null if no receipt has an order type. */
export function orderTypeRows(state: State, rows: OrderTypeRows): OrderTypeRow[] | null {
  // Receipts without a type are under the empty id. Alone they give null, but beside a real type
  // their row stays in the result.
  if (![...rows.keys()].some(Boolean)) return null
  for (const row of rows.values()) {
    const orderType = findById(state.orderTypes, row.id)
    row.name = orderType?.name || row.name
    row.key ||= orderType?.key ?? ''
    row.kind ||= orderType?.kind ?? ''
    // Refunds lower the total but not the count: two sales of 50,000 and a refund of 20,000 give
    // 80,000 / 2 = 40,000.
    row.averageTicket = averageOf(row.total, row.tickets)
    row.margin = row.netSales - row.cost - row.commission
  }
  const label = ({ name, key, id }: OrderTypeRow) => name || key || id
  return [...rows.values()].sort((a, b) => b.total - a.total || compareLabels(label(a), label(b)))
}

/**
 * Returns 0 for a count of zero, as in a period with refunds only, instead of dividing by it.
 */
export const averageOf = (total: number, count: number) => (count ? roundMoney(total / count) : 0)
