import { rowById } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { EffectiveSale, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'

/** What documents read of a receipt: a sale as it reads now, a refund, or a basket that is priced but not yet paid. */

export type ReceiptLine = Partial<SaleLine> & Pick<SaleLine, 'quantity' | 'total'>

type SaleFields = Partial<Omit<EffectiveSale, 'id' | 'type' | 'lines' | 'payments' | 'valueLines'>>
type RefundFields = Partial<Pick<RefundRow, 'originalSaleId' | 'void' | 'reason' | 'reasonId'>>

export interface ReceiptSource extends SaleFields, RefundFields {
  id?: string | null
  /** A settlement is money received for what was charged to an account before. */
  type?: 'SALE' | 'REFUND' | 'SETTLEMENT'
  lines: readonly ReceiptLine[]
  payments?: readonly PaymentRow[]
  /** Receipts of older systems name their number and time this way. */
  receiptNumber?: string
  createdAt?: string
  ticketId?: string | null
  /** What a basket still owes. */
  due?: number
  openedBy?: string
}

/** A stored receipt, or the printer's test page. */
export interface ReceiptRecord extends ReceiptSource {
  id: string
}

/** Nothing but balances or cards: its total is revenue and none, and what was paid for them is the sum that counts. */
export const sellsValueOnly = (sale: { lines: readonly unknown[]; valueTotal?: number | undefined }): boolean =>
  sale.lines.length === 0 && (sale.valueTotal ?? 0) > 0

/** The number on the paper; a receipt that never got one goes by the end of its id. */
export function receiptNumber(sale: Pick<ReceiptSource, 'number' | 'receiptNumber' | 'id'>): string {
  return sale.number || sale.receiptNumber || (sale.id ?? '').slice(-8)
}

/** The same of a receipt that this device may not hold. */
export const numberOf = ({ sales, history }: Pick<State, 'sales' | 'history'>, id: string): string =>
  valueById(history?.numbers, id) ?? receiptNumber(rowById<ReceiptSource & { id: string }>(sales, id) ?? { id })

/** What people call a receipt: money given back has no number of its own, and goes by the sale that it belongs to. */
export const receiptName = (
  state: Pick<State, 'sales' | 'history'>,
  sale: Pick<ReceiptSource, 'number' | 'receiptNumber' | 'id'> & { originalSaleId?: string },
): string => (sale.originalSaleId && !sale.number ? numberOf(state, sale.originalSaleId) : receiptNumber(sale))

export const receiptTime = (sale: Pick<ReceiptSource, 'at' | 'createdAt'>): string | null =>
  sale.at ?? sale.createdAt ?? null
