/*
 * Turns the document model of a bill into the HTML that is printed. `billMarkup` derives one
 * format from the paper for dishes, totals and header, while the banner takes its words from the
 * paper directly. The parts follow in a fixed order: banner, shop, dishes, totals, then the split
 * and the order type if the model has them.
 */
import type { SaleDocument } from '../../shared/documents/document.ts'
import { orderTypeLine } from '../../shared/documents/marks.ts'
import { type DocumentFormat, documentFormat, paidNote, splitText, totalLabel } from '../../shared/documents/text.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import type { Paper } from './paper.ts'
import { paperRow } from './side-rows.ts'

/** The printed bill that guests get before they pay. It says that it is no receipt. */

const headerLine = (text: Content) => text && html`<div>${text}</div>`

/**
 * The first print has `copyIndex` 0 and so no copy line; a `copyIndex` of 2 adds the line for copy
 * 2.
 */
function billBanner({ bill }: SaleDocument, { words: { t } }: Paper): Markup | undefined {
  if (!bill) return undefined
  const { version, copyIndex } = bill
  return html`<div class="receipt-bill"><b>${t('documents.billTitle', { version })}</b><br>${t('documents.billNotReceipt')}${
    copyIndex > 0 && html`<br>${t('documents.billCopy', { n: copyIndex })}`
  }</div>`
}

function shopHeader({ header: shop, refs }: SaleDocument, { t, date }: DocumentFormat): Markup {
  const { businessName, address, phone, npwpd, nitku } = shop
  const taxNumbers = [
    npwpd && html`<div data-registration="npwpd">${t('documents.npwpd', { number: npwpd })}</div>`,
    nitku && html`<div data-registration="nitku">${t('documents.nitku', { number: nitku })}</div>`,
  ]
  return html`<header class="receipt-center"><h2>${businessName}</h2>${headerLine(address)}${headerLine(phone)}${taxNumbers}${
    refs.ticketName && html`<div><b>${refs.ticketName}</b></div>`
  }<div>${date(refs.at)}</div></header>`
}

function billLine(line: SaleDocument['lines'][number], fmt: DocumentFormat) {
  const { quantity, name, variantName, options, note, amount, each } = line
  const price = each && `@ ${fmt.money(each)}`
  // The order here is the order on paper: unit price, variant, options, the note, then what is
  // paid already. Absent ones are dropped, since each text left gets its own small line.
  const notes = [price, variantName, ...options.map((option) => `+ ${option}`), note, paidNote(line, fmt)].filter(
    Boolean,
  )
  const noteMarkup = notes.map((text) => html`<small class="receipt-line-note">${text}</small>`)
  return paperRow(html`${fmt.number(quantity)} × ${name}${noteMarkup}`, fmt.money(amount), 'receipt-line')
}

function totalRow(row: SaleDocument['totals'][number], fmt: DocumentFormat): Markup {
  // Only null leaves the right column empty; an amount of 0 is still printed as money.
  const amount = row.amount === null ? '' : fmt.money(row.amount)
  const isAmountDue = row.key === 'total' || row.key === 'due'
  return paperRow(totalLabel(row, fmt), amount, isAmountDue ? 'receipt-total' : '')
}

/**
 * In the split, a share such as `÷ 2 = Rp 12.500` gets fixed spaces around its signs, and the dot
 * after it sticks to it. The plain space behind the dot remains as the place to break.
 */
export function billMarkup(model: SaleDocument, paper: Paper): Markup {
  const fmt = documentFormat(paper)
  const { bill, orderType } = model
  const attrs = { 'data-document': 'bill', 'data-bill-version': bill?.version, 'data-bill-revision': bill?.revision }
  // On narrow paper, the text may break between two shares, but not inside one.
  const split = splitText(model, fmt).replace(/÷ | = | ·/g, (part) => part.replaceAll(' ', '\u00a0'))
  const orderTypeText = orderTypeLine(orderType, fmt)
  return html`<article class="receipt" ${attributes(attrs)}>${billBanner(model, paper)}${shopHeader(model, fmt)}<hr>${model.lines.map(
    (row) => billLine(row, fmt),
  )}<hr>${model.totals.map((row) => totalRow(row, fmt))}${
    split && html`<p class="receipt-center" data-bill-split>${split}</p>`
  }${
    orderTypeText &&
    html`<div class="receipt-row receipt-line-note" data-receipt-order-type="${orderType?.id}"><span>${orderTypeText}</span></div>`
  }</article>`
}
