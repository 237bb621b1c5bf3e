import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { DocumentDraft } from './document-draft.ts'
import type { DocumentType, StockDocument } from './document-rows.ts'
import { supplierInvoice, supplierPayment } from './payables.ts'
import { purchaseOrder } from './purchase-orders.ts'
import { purchaseReceipt } from './purchase-receipts.ts'

/**
 * A purchase has up to four kinds of documents: the order, its deliveries, the supplier's invoices and the payments.
 * Only a delivery changes the stock.
 */
const DOCUMENT_HANDLERS = {
  purchase_order: purchaseOrder,
  purchase_receipt: purchaseReceipt,
  supplier_invoice: supplierInvoice,
  supplier_payment: supplierPayment,
}

export const PURCHASE_CYCLE_TYPES = Object.keys(DOCUMENT_HANDLERS) as readonly DocumentType[]

export function purchaseCycleCommand(state: State, command: Command, draft: DocumentDraft): StockDocument {
  return DOCUMENT_HANDLERS[draft.type as keyof typeof DOCUMENT_HANDLERS](state, command, draft as never)
}
