import { orderTypeLabel } from '../catalogue/order-type-label.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { isCredit } from '../receipts/records.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { FrozenApproval } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { storeIdOf } from '../state/shops.ts'
import { type ReceiptSource, receiptNumberById } from './source.ts'
import type { PaperWords } from './words.ts'

/** Notes on a receipt: corrections, approvals, order type and payment proofs. */

/** Provided by a renderer: texts in its language, and how it writes people and times. */
export interface MarkWords {
  t: PaperWords['t']
  time: (instant: string) => string
  staffName: (id: string | null | undefined) => string
}

/** Marks a receipt that doesn't prove a payment: a refund, or a voided sale. */
export interface Reversal {
  title: 'receipt.refundReceipt' | 'receipt.voidReceipt' | 'receipt.voided'
  /** The number of the refunded sale. */
  original?: string
}

export function findReversal(state: State | null, sale: ReceiptSource): Reversal | null {
  const { id, type, originalSaleId } = sale
  if (type === 'REFUND') {
    const title = sale.void ? 'receipt.voidReceipt' : 'receipt.refundReceipt'
    return { title, ...(state && originalSaleId && { original: receiptNumberById(state, originalSaleId) }) }
  }
  const isVoided = state && id && refundedSoFar(state, id).some((refund) => refund.void)
  return isVoided ? { title: 'receipt.voided' } : null
}

/** Printed at the top, so that nobody takes the receipt for a proof of payment. */
export function reversalRows(reversal: Reversal | null | undefined, { t }: Pick<MarkWords, 't'>): string[] {
  if (!reversal) return []
  const { title, original: originalNumber } = reversal
  return [t(title), ...(originalNumber ? [t('whatsapp.originalReceipt', { number: originalNumber })] : [])]
}

/**
 * Null for cash, credit and payments confirmed by a provider. Any other payment was checked by a person (`verified`),
 * or only declared.
 */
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

const paymentSummaries = (rows: readonly PaymentRow[]) =>
  rows.map(({ methodId, name, amount }) => ({ methodId, name: name || methodId, amount }))

/** Changes of a sale's payment methods, oldest first. */
export function correctionHistory(state: Pick<State, 'paymentCorrections'>, saleId: string) {
  return (state.paymentCorrections ?? [])
    .filter((row) => row.saleId === saleId)
    .map(({ id, at, actor, reason, from, to }) => ({
      id,
      at,
      actor: actor ?? null,
      reason: reason ?? '',
      from: paymentSummaries(from),
      to: paymentSummaries(to),
    }))
}

/** True if the sale has an approver, and the shop prints them. */
export function approverShown(
  state: Pick<State, 'stores'>,
  sale: Pick<ReceiptSource, 'approval' | 'storeId'>,
): boolean {
  const store = findById(state.stores, storeIdOf(sale))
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

/** The order type as stored with the sale; a refund has that of its sale. */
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
