import { roundMoney } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import type { State } from '../state/model.ts'
import { amountOf, plus, rowOf } from './amounts.ts'
import { netOf, type ReceiptFigures } from './receipts.ts'

export interface OrderTypeRow {
  /** Empty for receipts without a type. */
  id: string
  name: string
  key: string
  kind: string
  tickets: number
  refundTickets: number
  total: number
  netSales: number
  serviceCharge: number
  cost: number
  /** What the platform is expected to keep. */
  commission: number
  averageTicket: number
  margin: number
}

export type OrderTypeRows = Map<string, OrderTypeRow>

const emptyType = (id: string): OrderTypeRow => ({
  id,
  name: '',
  key: '',
  kind: '',
  tickets: 0,
  refundTickets: 0,
  total: 0,
  netSales: 0,
  serviceCharge: 0,
  cost: 0,
  commission: 0,
  averageTicket: 0,
  margin: 0,
})

/** Adds a receipt to the row of its order type; what is gone is named by what its last sale froze. */
export function addOrderType(rows: OrderTypeRows, sale: ReceiptRow, figures: ReceiptFigures): void {
  const id = sale.orderTypeId ?? ''
  const row = rowOf(rows, id, () => emptyType(id))
  const frozen = sale.type === 'SALE' ? sale.orderType : undefined
  row.name = frozen?.name || row.name
  if (!row.kind && frozen) {
    row.kind = frozen.kind
    row.key ||= frozen.key ?? ''
  }
  if (sale.type === 'REFUND') row.refundTickets += 1
  else row.tickets += 1
  const { sign } = figures
  row.total = plus(row.total, sign * figures.total)
  row.netSales = plus(row.netSales, sign * netOf(figures))
  row.serviceCharge = plus(row.serviceCharge, sign * figures.serviceCharge)
  row.cost = plus(row.cost, sign * figures.cost)
  row.commission = plus(row.commission, sign * amountOf(sale.channelCommission, 'sale.channelCommission'))
}

export const labelOrder = (one: string, other: string) => one.localeCompare(other)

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
  return [...rows.values()].sort((one, other) => other.total - one.total || labelOrder(label(one), label(other)))
}

export const averageOf = (total: number, count: number) => (count ? roundMoney(total / count) : 0)
