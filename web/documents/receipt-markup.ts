/*
 * Turns a sale and its `Paper` into the markup of a receipt. `receiptMarkup` is the entry: it
 * either wraps the shop's own template or joins header, lines, totals, payments and footer. State,
 * words and money format come from the `Paper`, so the same sale can be shown in another language
 * or with an older presentation. The functions keep no state of their own. `registrationRows` is
 * exported because the text receipt prints the same numbers.
 */
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { DEFAULT_BUSINESS_NAME, storeRegistration } from '../../shared/documents/presentation.ts'
import {
  type ReceiptLine,
  type ReceiptRecord,
  receiptNumber,
  receiptTime,
  sellsValueOnly,
} from '../../shared/documents/source.ts'
import { lineSubtotal } from '../../shared/receipts/charges.ts'
import { refundedMoney } from '../../shared/receipts/receipt-lists.ts'
import { refundedSoFar } from '../../shared/receipts/refund-status.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { reasonLabel } from '../ui/reason-name.ts'
import { chargeLines, optionLines, orderNotes, type Paper, promotionNotes, reversalLines, shopLine } from './paper.ts'
import { receiptPaymentRows } from './payment-rows.ts'
import { renderReceiptTemplate, reviewHTML } from './receipt-template.ts'
import { proofRows, paperRow as row } from './side-rows.ts'

/** The receipt as markup, the same on the screen and on paper. */

const lineNote = (text: Content) => text && html`<small class="receipt-line-note">${text}</small>`

/** The tax numbers in their printed order, one per line. */
export function registrationRows({ state, words: { t } }: Paper, sale: ReceiptRecord): string[] {
  // The tax number comes from the shop's settings, the other two from the registration of the
  // sale's store. A number that is missing or empty leaves no row.
  const { taxNumber } = state.settings
  const { npwpd, nitku } = storeRegistration(state, sale)
  return [
    ...(taxNumber ? [t('documents.taxNumber', { number: taxNumber })] : []),
    ...(npwpd ? [t('documents.npwpd', { number: npwpd })] : []),
    ...(nitku ? [t('documents.nitku', { number: nitku })] : []),
  ]
}

const logo = ({ state: { settings } }: Paper): Markup | '' | undefined =>
  settings.logoDataUrl && html`<img class="receipt-logo" src="${settings.logoDataUrl}" alt="Logo">`

/** Marks a refund or a voided sale. False for other receipts. */
function reversalBlock(paper: Paper, sale: ReceiptRecord): Markup | false {
  const { t } = paper.words
  // The first text is the title and the second names the original sale. No title means that the
  // sale isn't a reversal, and the result is `false`.
  const [title, original] = reversalLines(paper, sale)
  // `void` is set on the record that voids a sale, so that record shows its reason and the
  // original sale. The voided sale itself has no `void`, and gets its title in capitals without a
  // reason.
  const details = [sale.void && reasonLabel(paper.state, sale.reasonId, sale.reason, t), original].filter(Boolean)
  return (
    title !== undefined &&
    html`<div class="receipt-state"><b>${sale.void ? t('receipt.voidTitle') : title.toUpperCase()}</b>${details.map(
      (text) => html`<br>${text}`,
    )}</div>`
  )
}

function header(paper: Paper, sale: ReceiptRecord): Markup {
  const { state, words } = paper
  const { businessName, phone } = state.settings
  // Missing parts, such as an empty phone number, are dropped here so that they leave no blank
  // row.
  const lines = [shopLine(state, sale), phone, ...registrationRows(paper, sale)].filter(Boolean)
  return html`<header class="receipt-center">${logo(paper)}<h2>${businessName || DEFAULT_BUSINESS_NAME}</h2>${lines.map(
    (line) => html`<div>${line}</div>`,
  )}</header><hr>${row(
    words.t('receipt.number', { number: receiptNumber(sale) }),
    words.date(receiptTime(sale)),
    'receipt-number',
  )}${reversalBlock(paper, sale)}`
}

function saleLine(paper: Paper, line: ReceiptLine): Markup {
  const { state, words } = paper
  const { t, money, number } = words
  // The name stored in the line comes first, so renaming the item later doesn't change an old
  // receipt. The id is the last resort, for a line without a name whose item is gone.
  const name = line.name || findById(state.items, line.itemId)?.name || line.itemId
  // Holds the discount detail only if it is marked as `comp`; other discounts get no such note.
  const comp = line.discountDetail?.comp && line.discountDetail
  const notes = [
    line.variantName,
    ...optionLines(line, money),
    line.note,
    ...promotionNotes(line, money).map((note) => `${note.name} ${note.label} · − ${money(note.amount)}`),
    comp && compText(paper, t('receipt.comp'), comp),
  ]
  // `lineNote` hands empty texts back as they are, so a line without a variant or note gets no
  // empty `<small>`.
  return row(html`${number(line.quantity)} × ${name}${notes.map(lineNote)}`, money(lineSubtotal(line)), 'receipt-line')
}

/**
 * Without a reason the result is the bare title, with no separator after it.
 */
function compText({ state, words }: Paper, title: string, comp: { reasonId?: string | null; name?: string }): string {
  return [title, reasonLabel(state, comp.reasonId, comp.name, words.t)].filter(Boolean).join(' · ')
}

function totals(paper: Paper, sale: ReceiptRecord): Markup | false {
  // A sale of value alone, such as a gift card, has no goods to total. Its paid amount is shown as
  // the total by `payments` instead.
  if (sellsValueOnly(sale)) return false
  const { t, money } = paper.words
  const { subtotal = 0, discount, total = 0, ticketDiscountDetail: detail } = sale
  // The discount row is left out at zero. The row for `comp` has no amount: it only gives the
  // title and the reason.
  return html`${row(t('common.subtotal'), money(subtotal))}${
    discount ? row(t('receipt.discounts'), `− ${money(discount)}`) : ''
  }${detail?.comp && row(compText(paper, t('receipt.compTicket'), detail))}${chargeLines(paper, sale).map((charge) =>
    row(charge.label, money(charge.amount)),
  )}${row(t('receipt.totalCaps'), money(total), 'receipt-total')}`
}

function payments(paper: Paper, sale: ReceiptRecord, isCopy: boolean): Markup {
  const { state, words } = paper
  // Refunds are summed up for a record of type `SALE` alone. At 0 the row is left out.
  const refunded = sale.type === 'SALE' ? sum(refundedSoFar(state, sale.id), refundedMoney) : 0
  // Without a totals block, the bold payment row takes over the style of the total.
  const totalClass = sellsValueOnly(sale) ? 'receipt-total' : 'receipt-strong'
  const rows = receiptPaymentRows(paper, sale).map((entry) =>
    entry === 'rule' ? html`<hr>` : row(entry.label, entry.amount, entry.bold ? totalClass : ''),
  )
  return html`${rows}${proofRows(paper, sale, isCopy)}${
    sale.change ? row(words.t('receipt.changeGiven'), words.money(sale.change), 'receipt-strong') : ''
  }${refunded ? row(words.t('receipt.refunded'), words.money(refunded)) : ''}`
}

function footer(paper: Paper, sale: ReceiptRecord): Markup {
  const { state, words } = paper
  // The name stored with the sale goes before the customer's current name. A sale without a
  // customer id shows no name.
  const customer = sale.customerId && (sale.customerName || findById(state.customers, sale.customerId)?.name)
  const thanks = state.settings.receiptFooter || words.t('receipt.footerDefault')
  return html`<footer class="receipt-center">${[customer, ...orderNotes(paper, sale)].map((text) => text && html`<div>${text}</div>`)}<div class="receipt-thanks">${thanks}</div>${reviewHTML(
    paper,
  )}<small class="receipt-fine muted">TOBRENA POS</small></footer>`
}

/** `banner` marks a copy. */
export function receiptMarkup(paper: Paper, sale: ReceiptRecord, banner: Content = ''): Markup {
  // A template takes the place of header, lines, totals, payments and footer. Copy banner, logo,
  // reversal block, proof rows and web link are put around it, so they appear whatever the
  // template contains. A banner that isn't empty also tells `proofRows` that this is a copy.
  if (paper.state.settings.receiptTemplate) {
    const logoMarkup = logo(paper)
    return html`<article class="receipt">${banner}${logoMarkup && html`<div class="receipt-center">${logoMarkup}</div>`}${reversalBlock(paper, sale)}<pre class="paper-columns">${renderReceiptTemplate(
      paper,
      sale,
    )}</pre>${proofRows(paper, sale, Boolean(banner))}${reviewHTML(paper)}</article>`
  }
  // The rule after the lines is left out when there are no lines, or two rules would follow each
  // other.
  return html`<article class="receipt">${banner}${header(paper, sale)}<hr>${sale.lines.map((line) =>
    saleLine(paper, line),
  )}${sale.lines.length > 0 && html`<hr>`}${totals(paper, sale)}${payments(paper, sale, Boolean(banner))}<hr>${footer(paper, sale)}</article>`
}
