import {
  approvalMark,
  approverShown,
  correctionMark,
  type MarkWords,
  orderTypeBlock,
  orderTypeLine,
  proofMark,
} from '../../shared/documents/marks.ts'
import { depositLines, orderBlock } from '../../shared/documents/order-block.ts'
import { paymentName } from '../../shared/documents/payment-names.ts'
import { pluginSections } from '../../shared/documents/sections.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { valueBlock, valueBlockLines } from '../../shared/documents/value-block.ts'
import { staffDisplayName } from '../../shared/documents/words.ts'
import { attributes, type Content, classes, html, type Markup } from '../ui/html.ts'
import { cardCodes } from './card-codes.ts'
import type { Paper } from './paper.ts'

/** A label on the left and an amount on the right. */
export const paperRow = (label: Content, amount: Content = '', className = ''): Markup =>
  html`<div class="${classes('receipt-row', className)}"><span>${label}</span><span>${amount}</span></div>`

/** Texts for the order type, a changed payment method and the approver. */
export function markTexts({ state, words: { t, date: time } }: Paper, sale: ReceiptRecord) {
  const marks: MarkWords = { t, time, staffName: (id) => staffDisplayName(state, id, t) }
  return {
    orderType: orderTypeLine(orderTypeBlock(state, sale), marks),
    corrected: correctionMark(sale, marks),
    approved: approvalMark(approverShown(state, sale) ? sale.approval : null, marks),
  }
}

/**
 * Cards and balances that the receipt sold or used. Pass `codes` only for the paper that the buyer gets with the card.
 */
export const valueLines = ({ state, words }: Paper, sale: ReceiptRecord, codes?: typeof cardCodes): string[] =>
  valueBlockLines(valueBlock(state, sale, codes && { codes }), words)

/** Lines about the deposits of the order that was handed over. */
export function orderDepositLines({ state, words }: Paper, sale: ReceiptRecord) {
  const order = orderBlock(state, sale)
  return order ? depositLines(order, words) : []
}

const sideRow = (text: string, attribute: string, value: string): Markup | '' =>
  text &&
  html`<div class="receipt-row receipt-line-note" ${attributes({ [attribute]: value })}><span>${text}</span><span></span></div>`

/**
 * Rows below the payments: order type, deposits, prepaid value, payment proofs, correction, approver and plugin
 * sections.
 */
export function proofRows(paper: Paper, sale: ReceiptRecord, isCopy = false): Markup {
  const { state, words } = paper
  const { orderType, corrected, approved } = markTexts(paper, sale)
  const deposits = orderDepositLines(paper, sale).map(({ id, text }) => sideRow(text, 'data-receipt-order-deposit', id))
  const values = valueLines(paper, sale, isCopy ? undefined : cardCodes).map((text) =>
    sideRow(text, 'data-receipt-value', ''),
  )
  const proofs = (sale.payments ?? []).map((row) => {
    const proof = proofMark(row)
    const text = proof && `${paymentName(paper, row)} · ${words.t(`documents.proof.${proof}`)}`
    return text && sideRow(text, 'data-receipt-proof', proof)
  })
  const sections = pluginSections(state, sale, { storeId: sale.storeId ?? null }).map(
    ({ kind, title, lines }) =>
      html`<div class="receipt-plugin-section" data-receipt-section="${kind}">${
        title && html`<div class="receipt-row"><b>${title}</b></div>`
      }${lines.map((line) => paperRow(line, '', 'receipt-line-note'))}</div>`,
  )
  const orderTypeRow = sideRow(orderType, 'data-receipt-order-type', sale.orderTypeId ?? '')
  const correctionRow = sideRow(corrected, 'data-receipt-corrected', '')
  const approvalRow = sideRow(approved, 'data-receipt-approved', sale.approval?.staffId ?? '')
  return html`${orderTypeRow}${deposits}${values}${proofs}${correctionRow}${approvalRow}${sections}`
}
