import { rowById } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { EffectiveSale, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow, SaleLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'

/** The source of a document: a sale with its corrections, a refund, or a priced basket that isn't paid yet. */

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
  /** The unpaid amount of a basket. */
  due?: number
  openedBy?: string
}

/** A stored receipt, or the printer's test page. */
export interface ReceiptRecord extends ReceiptSource {
  id: string
}

/**
 * True if a sale consists of balances or cards only. Its `total`, which is revenue, is 0; `valueTotal` is what they
 * cost.
 */
export const sellsValueOnly = (sale: { lines: readonly unknown[]; valueTotal?: number | undefined }): boolean =>
  sale.lines.length === 0 && (sale.valueTotal ?? 0) > 0

/** The printed number, or the end of the id if there is none. */
export function receiptNumber(sale: Pick<ReceiptSource, 'number' | 'receiptNumber' | 'id'>): string {
  return sale.number || sale.receiptNumber || (sale.id ?? '').slice(-8)
}

/** Also finds the numbers of older receipts that this device no longer has. */
export const receiptNumberById = ({ sales, history }: Pick<State, 'sales' | 'history'>, id: string): string =>
  valueById(history?.numbers, id) ?? receiptNumber(rowById<ReceiptSource & { id: string }>(sales, id) ?? { id })

/** The number that people use for a receipt: a refund without its own has that of its sale. */
export const receiptName = (
  state: Pick<State, 'sales' | 'history'>,
  sale: Pick<ReceiptSource, 'number' | 'receiptNumber' | 'id'> & { originalSaleId?: string },
): string => (sale.originalSaleId && !sale.number ? receiptNumberById(state, sale.originalSaleId) : receiptNumber(sale))

export const receiptTime = (sale: Pick<ReceiptSource, 'at' | 'createdAt'>): string | null =>
  sale.at ?? sale.createdAt ?? null
