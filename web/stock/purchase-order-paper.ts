import { findById } from '../../shared/core/validate.ts'
import { PAPER_CSS, type PrintPayload } from '../../shared/documents/paper.ts'
import { withShopDetails } from '../../shared/documents/presentation.ts'
import { normalizeWhatsAppNumber, whatsappUrl } from '../../shared/documents/whatsapp.ts'
import type { State } from '../../shared/state/model.ts'
import type { PurchaseOrder } from '../../shared/stock/document-rows.ts'
import { referenceOrShortId } from '../../shared/stock/purchase-orders.ts'
import { formatDate, t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { lineName, quantityWithUnit } from './stock-words.ts'

/** A purchase order as the supplier gets it: goods and quantities, never prices. */

export const LONG_DATE: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'long', year: 'numeric' }

const orderDate = ({ orderedAt, createdAt }: PurchaseOrder) => formatDate(orderedAt ?? createdAt, LONG_DATE)

/** Name, address and phone of the ordering shop. Suppliers serve many shops, some of them with the same name. */
export function buyerLines(state: State, { storeId }: { storeId: string }): string[] {
  const { businessName, address, phone } = withShopDetails(state, storeId).settings
  const shop = findById(state.stores, storeId)?.name ?? ''
  return [...new Set([businessName, shop, ...address.split('\n'), phone])].filter(Boolean)
}

/** A chat message; asterisks make its title bold. */
export function purchaseOrderText(state: State, order: PurchaseOrder): string {
  const supplier = findById(state.suppliers, order.supplierId)
  const head = [`*${t('rp.poTitle')}* ${referenceOrShortId(order)}`, orderDate(order), ...buyerLines(state, order)]
  const lines = order.lines.map((line) => `- ${lineName(state, line)}: ${quantityWithUnit(state, line)}`)
  return [...head, ...(supplier ? ['', `${t('common.supplier')}: ${supplier.name}`] : []), '', ...lines].join('\n')
}

/** A link to a chat with the order as its text. Without a phone number, the chat asks for the contact. */
export function purchaseOrderLink(state: State, order: PurchaseOrder): string {
  const phone = findById(state.suppliers, order.supplierId)?.phone
  return whatsappUrl(normalizeWhatsAppNumber(phone), purchaseOrderText(state, order))
}

export function purchaseOrderPaper(state: State, order: PurchaseOrder): PrintPayload {
  const supplier = findById(state.suppliers, order.supplierId)
  const [name, ...address] = buyerLines(state, order)
  const rows = order.lines.map(
    (line) =>
      html`<div class="receipt-row"><span>${lineName(state, line)}</span><b>${quantityWithUnit(state, line)}</b></div>`,
  )
  const paper = html`<div class="receipt"><div class="receipt-center"><h2>${name}</h2>${address.map((line) => html`<div>${line}</div>`)}</div><hr><div class="receipt-center"><b>${t('rp.poTitle')} ${referenceOrShortId(order)}</b><div>${orderDate(order)}</div><div>${supplier?.name}</div></div><hr>${rows}${
    supplier?.orderNote && html`<hr><div>${supplier.orderNote}</div>`
  }</div>`
  const text = [purchaseOrderText(state, order).replaceAll('*', ''), supplier?.orderNote].filter(Boolean).join('\n\n')
  return { html: paper.text, css: PAPER_CSS, text }
}
