/*
 * Turns an order into one model and draws it twice, as plain text and as markup, so that both show
 * the same amounts. The shop's details and the receipt language are settled first, because the
 * model and its formatting depend on them. Printing builds the paper afresh from the current state
 * and clock, then hands it to the dispatch function it was given; no drawn paper is kept between
 * calls.
 */
import {
  depositRows,
  type Order,
  type OrderDocument,
  type OrderVariant,
  orderCustomer,
  orderDocument,
  orderText,
  refundPolicyText,
} from '../../shared/documents/order-document.ts'
import { PAPER_CSS } from '../../shared/documents/paper.ts'
import { withShopDetails } from '../../shared/documents/presentation.ts'
import { type DocumentFormat, documentFormat } from '../../shared/documents/text.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { attributes, html, type Markup } from '../ui/html.ts'
import { withPresentation } from './paper.ts'
import type { PrintJob } from './printing.ts'
import { paperRow as row } from './side-rows.ts'

/** The voucher and the deposit receipt of a customer's order, on paper and as a message. */

const noteRow = (text: string) => text && row(text, '', 'receipt-line-note')

/**
 * Empty name parts are dropped before joining, so a line without a variant has no stray space: 2
 * of "Cake" reads "2 × Cake", and with options "2 × Cake (Candles, Card)".
 */
function lineRow(
  { quantity, name, variantName, options, amount }: OrderDocument['lines'][number],
  fmt: DocumentFormat,
) {
  const details = options.length ? ` (${options.join(', ')})` : ''
  return row(
    `${fmt.number(quantity)} × ${[name, variantName].filter(Boolean).join(' ')}${details}`,
    fmt.money(amount),
    'receipt-line',
  )
}

/**
 * Parts that don't apply are passed to the template as false or as an empty string. Names and
 * notes go in as plain values, so that the template escapes them; joining them into raw markup
 * would lose that.
 */
function orderMarkup(model: OrderDocument, fmt: DocumentFormat): Markup {
  const { t: translate, money, date } = fmt
  const { header, order, refs, texts, status } = model
  const { variant } = status
  const attrs = { 'data-document': 'order', 'data-order-variant': variant, 'data-order-number': order.number }
  const customer = orderCustomer(model, fmt)
  const shop = [header.address, header.phone].map((text) => text && html`<div>${text}</div>`)
  const title = translate(variant === 'deposit' ? 'order.doc.depositTitle' : 'order.doc.voucherTitle')
  return html`<article class="receipt" ${attributes(attrs)}><header class="receipt-center"><h2>${header.businessName}</h2>${shop}<div><b>${title}</b></div></header>${row(
    translate('order.doc.number', { number: order.number }),
    '',
    'receipt-number',
  )}${row(date(refs.at))}${row(translate('order.doc.due', { date: date(order.dueAt) }))}${customer && row(translate('common.customer'), customer)}<hr>${model.lines.map(
    (entry) => lineRow(entry, fmt),
  )}<hr>${row(translate('receipt.totalCaps'), money(order.total), 'receipt-total')}${depositRows(model, fmt).map(noteRow)}${
    variant === 'voucher' && row(translate('order.doc.received'), money(order.received))
  }${row(translate('order.doc.remainingLabel'), money(order.remaining), 'receipt-total')}${noteRow(refundPolicyText(model, fmt))}${noteRow(
    texts.note,
  )}<div class="receipt-center" data-order-qr>${order.qr}</div><footer class="receipt-center"><div>${
    texts.footer || translate('receipt.footerDefault')
  }</div></footer></article>`
}

export function createOrderPapers(
  client: Pick<Client, 'state' | 'now'>,
  dispatch: (job: PrintJob) => Promise<unknown>,
) {
  /** The document as data, text and markup, in the language of the receipts. */
  function orderPaper(order: Order, variant: OrderVariant) {
    // Null selects the current settings, so a reprint follows changes made since the last one. The
    // time passed on also decides whether a refund period is still worth naming.
    return withPresentation(withShopDetails(client.state, order.storeId), null, (paper) => {
      const model = orderDocument(paper.state, order, { variant, language: paper.words.language, at: client.now() })
      const fmt = documentFormat(paper)
      return { model, text: orderText(model, fmt), html: orderMarkup(model, fmt) }
    })
  }

  /** Prints aren't recorded or marked as copies, since nobody is charged by a voucher. */
  function printOrder(order: Order, variant: OrderVariant = 'voucher'): Promise<unknown> {
    const { model, text, html: markup } = orderPaper(order, variant)
    const { number } = model.order
    // The request id ends in the time in milliseconds, so asking again later makes a new job
    // instead of being dropped as a repeat. The label is in the app's language, which may differ
    // from the paper's.
    return dispatch({
      kind: 'order',
      id: order.id,
      revision: 1,
      documentKind: `order.${variant}`,
      label: t(variant === 'deposit' ? 'order.doc.depositLabel' : 'order.doc.voucherLabel', { number }),
      payload: { text, qr: number, html: markup.text, css: PAPER_CSS },
      requestId: `order.${order.id}.${variant}.${Date.parse(client.now())}`,
    })
  }

  return { orderPaper, printOrder }
}
