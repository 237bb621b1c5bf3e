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
import { nameOfMember } from '../../shared/documents/words.ts'
import { attributes, type Content, classes, html, type Markup } from '../ui/html.ts'
import { cardCodes } from './card-codes.ts'
import type { Paper } from './paper.ts'

/** What it is on the left, how much on the right. */
export const paperRow = (label: Content, amount: Content = '', className = ''): Markup =>
  html`<div class="${classes('receipt-row', className)}"><span>${label}</span><span>${amount}</span></div>`

/** Of what kind an order was, and who changed or allowed something. */
export function markTexts({ state, words: { t, date: time } }: Paper, sale: ReceiptRecord) {
  const marks: MarkWords = { t, time, staffName: (id) => nameOfMember(state, id, t) }
  return {
    orderType: orderTypeLine(orderTypeBlock(state, sale), marks),
    corrected: correctionMark(sale, marks),
    approved: approvalMark(approverShown(state, sale) ? sale.approval : null, marks),
  }
}

/** What cards and balances the receipt sold or used. Only the paper that hands a card over may read its code. */
export const valueLines = ({ state, words }: Paper, sale: ReceiptRecord, codes?: typeof cardCodes): string[] =>
  valueBlockLines(valueBlock(state, sale, codes && { codes }), words)

/** The deposits that had paid for the order which the receipt handed over. */
export function orderDeposits({ state, words }: Paper, sale: ReceiptRecord) {
  const order = orderBlock(state, sale)
  return order ? depositLines(order, words) : []
}

const sideRow = (text: string, mark: string, value: string): Markup | '' =>
  text &&
  html`<div class="receipt-row receipt-line-note" ${attributes({ [mark]: value })}><span>${text}</span><span></span></div>`

/** Under the payments: what kind of order it was, how its payments were proved, and who changed or allowed something. */
export function proofRows(paper: Paper, sale: ReceiptRecord, copy = false): Markup {
  const { state, words } = paper
  const { orderType, corrected, approved } = markTexts(paper, sale)
  const deposits = orderDeposits(paper, sale).map(({ id, text }) => sideRow(text, 'data-receipt-order-deposit', id))
  const values = valueLines(paper, sale, copy ? undefined : cardCodes).map((text) =>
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
  const kind = sideRow(orderType, 'data-receipt-order-type', sale.orderTypeId ?? '')
  const changed = sideRow(corrected, 'data-receipt-corrected', '')
  const allowed = sideRow(approved, 'data-receipt-approved', sale.approval?.staffId ?? '')
  return html`${kind}${deposits}${values}${proofs}${changed}${allowed}${sections}`
}
