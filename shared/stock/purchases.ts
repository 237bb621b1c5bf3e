import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { DocumentDraft } from './document-draft.ts'
import type {
  DocumentType,
  PurchaseOrder,
  PurchaseReceipt,
  StockDocument,
  SupplierInvoice,
  SupplierPayment,
} from './document-rows.ts'
import { supplierInvoice, supplierPayment } from './payables.ts'
import { purchaseOrder } from './purchase-orders.ts'
import { purchaseReceipt } from './purchase-receipts.ts'

/**
 * What a shop buys, in four documents that never rewrite each other: the order, each delivery, the supplier's invoice and
 * the payments. Only a delivery moves stock.
 */
export const PURCHASE_CYCLE_TYPES: readonly DocumentType[] = [
  'purchase_order',
  'purchase_receipt',
  'supplier_invoice',
  'supplier_payment',
]

export function purchaseCycleCommand(state: State, command: Command, draft: DocumentDraft): StockDocument {
  switch (draft.type) {
    case 'purchase_order':
      return purchaseOrder(state, command, draft as DocumentDraft<PurchaseOrder>)
    case 'purchase_receipt':
      return purchaseReceipt(state, command, draft as DocumentDraft<PurchaseReceipt>)
    case 'supplier_invoice':
      return supplierInvoice(state, command, draft as DocumentDraft<SupplierInvoice>)
    default:
      return supplierPayment(state, command, draft as DocumentDraft<SupplierPayment>)
  }
}
