import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { DocumentDraft } from './document-draft.ts'
import type { DocumentType, StockDocument } from './document-rows.ts'
import { supplierInvoice, supplierPayment } from './payables.ts'
import { purchaseOrder } from './purchase-orders.ts'
import { purchaseReceipt } from './purchase-receipts.ts'

/**
 * What a shop buys, in four documents that never rewrite each other: the order, each delivery, the supplier's invoice and
 * the payments. Only a delivery moves stock.
 */
const RULES = {
  purchase_order: purchaseOrder,
  purchase_receipt: purchaseReceipt,
  supplier_invoice: supplierInvoice,
  supplier_payment: supplierPayment,
}

export const PURCHASE_CYCLE_TYPES = Object.keys(RULES) as readonly DocumentType[]

export function purchaseCycleCommand(state: State, command: Command, draft: DocumentDraft): StockDocument {
  return RULES[draft.type as keyof typeof RULES](state, command, draft as never)
}
