import { findById } from '../../shared/core/validate.ts'
import {
  approvalMark,
  approverShown,
  correctionMark,
  type MarkWords,
  orderTypeBlock,
  orderTypeLine,
  paymentProof,
} from '../../shared/documents/marks.ts'
import { pluginSections } from '../../shared/documents/sections.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { type ValueWords, valueBlock, valueBlockLines } from '../../shared/documents/value-block.ts'
import { attributes, html, type Markup } from '../ui/html.ts'
import type { Paper } from './paper.ts'
import { paymentName } from './payment-rows.ts'

export const markWords = ({ state, words }: Paper): MarkWords => ({
  t: words.t as MarkWords['t'],
  time: words.date,
  staffName: (id) => findById(state.staff, id)?.name || id || '—',
})

/** Prepaid value that the receipt sold or used, in its own words. */
export const valueLines = ({ state, words }: Paper, sale: ReceiptRecord): string[] =>
  valueBlockLines(valueBlock(state, sale), { t: words.t as ValueWords['t'], money: words.money })

const sideRow = (text: string, mark: string, value: string): Markup | '' =>
  text &&
  html`<div class="receipt-row receipt-line-note" ${attributes({ [mark]: value })}><span>${text}</span><span></span></div>`

/** Under the payments: what kind of order it was, how its payments were proved, and who changed or allowed something. */
export function proofRows(paper: Paper, sale: ReceiptRecord): Markup {
  const { state, words } = paper
  const marks = markWords(paper)
  const orderType = orderTypeBlock(state, sale)
  const values = valueLines(paper, sale).map((text) => sideRow(text, 'data-receipt-value', ''))
  const proofs = (sale.payments ?? []).map((row) => {
    const proof = paymentProof(row)
    const text = proof && `${paymentName(state, row)} · ${words.t(`documents.proof.${proof}`)}`
    return text && sideRow(text, 'data-receipt-proof', proof)
  })
  const approval = approverShown(state, sale) ? sale.approval : null
  const sections = pluginSections(state, sale, { storeId: sale.storeId ?? null }).map(
    ({ kind, title, lines }) =>
      html`<div class="receipt-plugin-section" data-receipt-section="${kind}">${
        title && html`<div class="receipt-row"><b>${title}</b></div>`
      }${lines.map((line) => html`<div class="receipt-row receipt-line-note"><span>${line}</span><span></span></div>`)}</div>`,
  )
  return html`${sideRow(orderTypeLine(orderType, marks), 'data-receipt-order-type', orderType?.id ?? '')}${values}${proofs}${sideRow(
    correctionMark(sale, marks),
    'data-receipt-corrected',
    '',
  )}${sideRow(approvalMark(approval, marks), 'data-receipt-approved', approval?.staffId ?? '')}${sections}`
}
