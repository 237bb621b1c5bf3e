import { findById } from '../../shared/core/validate.ts'
import { PAPER_CSS, type PrintPayload } from '../../shared/documents/paper.ts'
import { normalizeWhatsAppNumber, whatsappUrl } from '../../shared/documents/whatsapp.ts'
import type { State } from '../../shared/state/model.ts'
import type { OrderLine, PurchaseOrder } from '../../shared/stock/document-rows.ts'
import { formatDate, formatNumber, t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { lineName, paperName } from './stock-words.ts'

/** An order as its supplier gets it: what and how much, and never a price. */

const quantityText = ({ quantity, unitName }: OrderLine) => [formatNumber(quantity), unitName].filter(Boolean).join(' ')

const orderDate = ({ orderedAt, createdAt }: PurchaseOrder) => formatDate(orderedAt ?? createdAt)

/** A message, with the marks that make a line bold in a chat. */
export function purchaseOrderText(state: State, order: PurchaseOrder): string {
  const head = [
    `*${t('rp.poTitle')}* ${paperName(order)}`,
    findById(state.stores, order.storeId)?.name,
    orderDate(order),
    findById(state.suppliers, order.supplierId)?.name,
  ]
  const lines = order.lines.map((line) => `- ${lineName(state, line)}: ${quantityText(line)}`)
  return [...head.filter(Boolean), '', ...lines].join('\n')
}

/** Without a number that can be written to, the chat asks for the contact. */
export function purchaseOrderLink(state: State, order: PurchaseOrder): string {
  const phone = findById(state.suppliers, order.supplierId)?.phone
  return whatsappUrl(normalizeWhatsAppNumber(phone), purchaseOrderText(state, order))
}

export function purchaseOrderPaper(state: State, order: PurchaseOrder): PrintPayload {
  const supplier = findById(state.suppliers, order.supplierId)
  const store = findById(state.stores, order.storeId)?.name ?? order.storeId
  const rows = order.lines.map(
    (line) => html`<div class="receipt-row"><span>${lineName(state, line)}</span><b>${quantityText(line)}</b></div>`,
  )
  const paper = html`<div class="receipt"><div class="receipt-center"><h2>${t('rp.poTitle')}</h2><div>${store}</div><div>${paperName(order)} · ${orderDate(order)}</div><div>${supplier?.name}</div></div><hr>${rows}${
    supplier?.orderNote && html`<hr><div>${supplier.orderNote}</div>`
  }</div>`
  const text = [purchaseOrderText(state, order).replaceAll('*', ''), supplier?.orderNote].filter(Boolean).join('\n\n')
  return { html: paper.text, css: PAPER_CSS, text }
}
