import { orderTypeLabel } from '../catalogue/order-type-label.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { isCredit } from '../receipts/records.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { FrozenApproval } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { numberOf, type ReceiptSource } from './source.ts'
import type { PaperWords } from './words.ts'

/** The lines at the side of a receipt that say who did what: corrections, approvals, order type, proofs. */

/** What a renderer brings: the words of its language, and how it names people and times. */
export interface MarkWords {
  t: PaperWords['t']
  time: (instant: string) => string
  staffName: (id: string | null | undefined) => string
}

/** Why a receipt proves no payment: it gives money back, or its sale no longer counts. */
export interface Reversal {
  title: 'receipt.refundReceipt' | 'receipt.voidReceipt' | 'receipt.voided'
  /** The number of the sale whose money went back. */
  original?: string
}

export function reversalOf(state: State | null, sale: ReceiptSource): Reversal | null {
  const { id, type, originalSaleId } = sale
  if (type === 'REFUND') {
    const title = sale.void ? 'receipt.voidReceipt' : 'receipt.refundReceipt'
    return { title, ...(state && originalSaleId && { original: numberOf(state, originalSaleId) }) }
  }
  const isVoided = state && id && refundedSoFar(state, id).some((refund) => refund.void)
  return isVoided ? { title: 'receipt.voided' } : null
}

/** On top of every text of it, so that nobody takes it for more than it is. */
export function reversalRows(reversal: Reversal | null | undefined, { t }: Pick<MarkWords, 't'>): string[] {
  if (!reversal) return []
  const { title, original: number } = reversal
  return [t(title), ...(number ? [t('whatsapp.originalReceipt', { number })] : [])]
}

/** Cash, credit and what a provider confirmed need no proof; any other payment was looked at by a person, or only declared. */
export function proofMark(row: Pick<PaymentRow, 'type' | 'verified' | 'attemptId'>): 'verified' | 'declared' | null {
  if (row.type === 'cash' || isCredit(row) || row.attemptId) return null
  return row.verified ? 'verified' : 'declared'
}

export function correctionMark(
  { corrected }: { corrected?: { at: string; actor: string } },
  { t, time, staffName }: MarkWords,
): string {
  return corrected ? t('repay.mark', { time: time(corrected.at), name: staffName(corrected.actor) }) : ''
}

const paidWith = (rows: readonly PaymentRow[]) =>
  rows.map(({ methodId, name, amount }) => ({ methodId, name: name || methodId, amount }))

/** Every change of how a sale was paid, oldest first. */
export function correctionHistory(state: Pick<State, 'paymentCorrections'>, saleId: string) {
  return (state.paymentCorrections ?? [])
    .filter((row) => row.saleId === saleId)
    .map(({ id, at, actor, reason, from, to }) => ({
      id,
      at,
      actor: actor ?? null,
      reason: reason ?? '',
      from: paidWith(from),
      to: paidWith(to),
    }))
}

/** Whether the receipt tells the customer who allowed what it holds: each shop chooses. */
export function approverShown(
  state: Pick<State, 'stores'>,
  sale: Pick<ReceiptSource, 'approval' | 'storeId'>,
): boolean {
  const store = findById(state.stores, sale.storeId || MAIN_STORE)
  return Boolean(sale.approval?.staffId) && store?.receiptApprover !== false
}

export function approvalMark(
  approved: Pick<FrozenApproval, 'staffId'> | null | undefined,
  { t, staffName }: Pick<MarkWords, 't' | 'staffName'>,
): string {
  return approved?.staffId ? t('receipt.approvedBy', { name: staffName(approved.staffId) }) : ''
}

/** @public */
export function openedByMark(staffId: string, { t, staffName }: Pick<MarkWords, 't' | 'staffName'>): string {
  return t('tickets.openedBy', { name: staffName(staffId) })
}

/** The order type as the sale froze it; a refund reads that of its sale. */
export function orderTypeBlock(state: Pick<State, 'sales' | 'orderTypes'>, sale: ReceiptSource) {
  const id = sale.orderTypeId
  if (!id) return null
  const origin = rowById(state.sales, sale.originalSaleId)
  const original = origin?.type === 'SALE' ? origin : undefined
  const type = sale.orderType ?? original?.orderType ?? findById(state.orderTypes, id)
  const externalRef = sale.externalRef || original?.externalRef
  const { name = '', key = '', kind = '' } = type ?? {}
  return { id, name, key, kind, ...(externalRef && { externalRef: String(externalRef) }) }
}

export type OrderTypeBlock = NonNullable<ReturnType<typeof orderTypeBlock>>

export function orderTypeLine(block: OrderTypeBlock | null | undefined, { t }: Pick<MarkWords, 't'>): string {
  if (!block) return ''
  const ref = block.externalRef ? t('receipt.orderTypeRef', { ref: block.externalRef }) : ''
  return t('receipt.orderType', { name: orderTypeLabel(block, t), ref })
}
