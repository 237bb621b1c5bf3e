import { roundMoney } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { getOrCreate, type Sums, safeAdd, storedAmount, zeroSums } from '../receipts/amounts.ts'
import { netAmount, type ReceiptFigures } from '../receipts/figures.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'

const OF_TYPE = [
  'tickets',
  'refundTickets',
  'total',
  'netSales',
  'serviceCharge',
  'cost',
  /** What the platform is expected to keep. */
  'commission',
  'averageTicket',
  'margin',
] as const

export interface OrderTypeRow extends Sums<typeof OF_TYPE> {
  /** Empty for receipts without a type. */
  id: string
  name: string
  key: string
  kind: string
}

type OrderTypeRows = Map<string, OrderTypeRow>

/** Adds a receipt to the row of its order type; what is gone is named by what its last sale froze. */
export function addOrderType(rows: OrderTypeRows, sale: ReceiptRow, figures: ReceiptFigures): void {
  const id = sale.orderTypeId ?? ''
  const row = getOrCreate(rows, id, () => ({ id, name: '', key: '', kind: '', ...zeroSums(OF_TYPE) }))
  const frozen = sale.type === 'SALE' ? sale.orderType : undefined
  row.name = frozen?.name || row.name
  if (!row.kind && frozen) {
    row.kind = frozen.kind
    row.key ||= frozen.key ?? ''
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

export const labelOrder = (a: string, b: string) => a.localeCompare(b)

/** The rows, or none when no receipt has a type. */
export function orderTypeRows(state: State, rows: OrderTypeRows): OrderTypeRow[] | null {
  if (![...rows.keys()].some(Boolean)) return null
  for (const row of rows.values()) {
    const stored = findById(state.orderTypes, row.id)
    row.name = stored?.name || row.name
    row.key ||= stored?.key ?? ''
    row.kind ||= stored?.kind ?? ''
    row.averageTicket = averageOf(row.total, row.tickets)
    row.margin = row.netSales - row.cost - row.commission
  }
  const label = ({ name, key, id }: OrderTypeRow) => name || key || id
  return [...rows.values()].sort((a, b) => b.total - a.total || labelOrder(label(a), label(b)))
}

export const averageOf = (total: number, count: number) => (count ? roundMoney(total / count) : 0)
