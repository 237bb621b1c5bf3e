/*
 * Checks supplier invoices and payments against the documents in the state and builds the records
 * to store. An invoice can be edited as a draft; once approved, it can only be cancelled while
 * unpaid, or be paid. A payment is measured against the balance of its approved invoice and also
 * edits that invoice, so that paid and balance keep adding up to the amount. The new records
 * themselves are returned to the caller, not added to the documents here.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { editRow, rowById } from '../core/row-index.ts'
import {
  assertArray,
  assertEnum,
  assertId,
  assertMoney,
  assertString,
  assertUnique,
  isDayString,
} from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { authorship, type DocumentDraft } from './document-draft.ts'
import {
  type PurchaseReceipt,
  SUPPLIER_PAYMENT_METHODS,
  type SupplierInvoice,
  type SupplierPayment,
} from './document-rows.ts'
import { requirePurchaseOrder } from './purchase-receipts.ts'

/** Supplier invoices and their payments. */

const MAX_INVOICE_RECEIPTS = 50

function assertOptionalDay(value: unknown, path: string): void {
  if (value != null && !isDayString(value)) fail('INVALID_DATE', `${path} must be YYYY-MM-DD`)
}

/**
 * Drafts count as active too, so they already claim their number and deliveries. `exceptId` leaves
 * out the invoice being saved, which would otherwise clash with its own stored row.
 */
function activeInvoices(state: State, exceptId: string): SupplierInvoice[] {
  return state.documents.filter(
    (row): row is SupplierInvoice =>
      row.type === 'supplier_invoice' && row.id !== exceptId && row.status !== 'cancelled',
  )
}

/** Validates the deliveries of an invoice. A delivery may be on one invoice only. */
function parseReceipts(
  state: State,
  value: unknown,
  supplierId: string,
  otherInvoices: readonly SupplierInvoice[],
): PurchaseReceipt[] {
  // A missing list counts as empty, so an invoice may come without deliveries.
  const ids = assertArray(value ?? [], 'data.receiptIds', { max: MAX_INVOICE_RECEIPTS })
  return assertUnique(ids, 'data.receiptIds').map((entry, index): PurchaseReceipt => {
    const id = assertId(entry, `data.receiptIds[${index}]`)
    const receipt = rowById(state.documents, id)
    // An unknown id finds no row and is refused here, just like a document of another type.
    if (receipt?.type !== 'purchase_receipt' || receipt.status !== 'received') {
      return fail('UNKNOWN_RECEIPT', `"${id}" is not a received delivery`)
    }
    if (receipt.supplierId !== supplierId) {
      fail('PAYABLE_SUPPLIER_MISMATCH', `"${id}" comes from another supplier`)
    }
    if (otherInvoices.some((invoice) => invoice.receiptIds.includes(id))) {
      fail('RECEIPT_ALREADY_INVOICED', `"${id}" is already on another invoice`)
    }
    return receipt
  })
}

/** Returns the cancelled invoice. Refuses any other change of an approved one, and all once something is paid. */
function cancelApproved(stored: SupplierInvoice, status: string, at: string): SupplierInvoice {
  if (status !== 'cancelled') fail('INVOICE_LOCKED', 'An approved invoice cannot be edited: cancel it while unpaid')
  if (stored.paid > 0) fail('INVOICE_HAS_PAYMENTS', 'A paid invoice cannot be cancelled')
  // Builds on the stored record instead of the merged draft, so other fields sent along with the
  // cancellation have no effect.
  return { ...stored, status: 'cancelled', cancelledAt: at, updatedAt: at, final: true, stockApplied: true }
}

/** Validates an invoice, and returns the record to store. An approved one can only be cancelled. */
export function supplierInvoice(
  state: State,
  command: Command,
  draft: DocumentDraft<SupplierInvoice>,
): SupplierInvoice {
  const { id, stored, merged, status, storeId } = draft
  if (status !== 'draft' && status !== 'approved' && status !== 'cancelled') {
    return fail('INVALID_ENUM', 'data.status must be draft, approved or cancelled')
  }
  // Comes before the checks of the data, so cancelling an approved invoice doesn't validate its
  // fields again.
  if (stored?.status === 'approved') return cancelApproved(stored, status, command.at)
  const { supplierId, purchaseId } = merged
  if (!supplierId) return fail('PURCHASE_SUPPLIER_REQUIRED', 'A supplier invoice names its supplier')
  const invoiceNumber = assertString(merged.invoiceNumber, 'data.invoiceNumber', { min: 1, max: 60 })
  const amount = assertMoney(merged.amount, 'data.amount', { min: 1 })
  assertOptionalDay(merged.dueDate, 'data.dueDate')
  assertOptionalDay(merged.invoiceDate, 'data.invoiceDate')
  const isCancelled = status === 'cancelled'
  // With no invoices to compare, cancelling a draft can't fail because its number or a delivery is
  // also used elsewhere.
  const otherInvoices = isCancelled ? [] : activeInvoices(state, id)
  // Numbers are unique per supplier only: two suppliers may both send an invoice with the same
  // number.
  if (otherInvoices.some((row) => row.supplierId === supplierId && row.invoiceNumber === invoiceNumber)) {
    fail('INVOICE_DUPLICATE', 'This supplier invoice number is already recorded')
  }
  if (purchaseId != null && requirePurchaseOrder(state, purchaseId).supplierId !== supplierId) {
    fail('PAYABLE_SUPPLIER_MISMATCH', 'The purchase belongs to another supplier')
  }
  const receipts = parseReceipts(state, merged.receiptIds, supplierId, otherInvoices)
  // Deliveries payable at 9,500 on an invoice of 10,000 give a difference of 500, and a negative
  // one means that less was billed than received. Without deliveries the difference is null, not
  // the whole amount.
  const receivedValue = sum(receipts, (receipt) => receipt.payable)
  // Each save can reset paid, balance and payments, because a payment needs an approved invoice
  // and stored approved ones have already returned above.
  return {
    ...merged,
    id,
    type: 'supplier_invoice',
    status,
    storeId,
    supplierId,
    invoiceNumber,
    amount,
    receiptIds: receipts.map((receipt) => receipt.id),
    receivedValue,
    difference: receipts.length ? amount - receivedValue : null,
    paid: 0,
    balance: amount,
    paymentIds: [],
    approvedAt: status === 'approved' ? command.at : null,
    lines: [],
    stockApplied: isCancelled,
    final: isCancelled,
    ...authorship(command, stored),
  }
}

/**
 * Subtracts a payment from what is owed on its invoice, and returns the payment's record to store. Money from the
 * drawer is a cash movement instead.
 */
export function supplierPayment(
  state: State,
  command: Command,
  draft: DocumentDraft<SupplierPayment>,
): SupplierPayment {
  const { id, stored, merged, status } = draft
  if (status !== 'applied') return fail('INVALID_ENUM', 'A supplier payment is recorded with status applied')
  const invoice = rowById(state.documents, merged.invoiceId)
  if (invoice?.type !== 'supplier_invoice') return fail('UNKNOWN_INVOICE', 'Unknown supplier invoice')
  if (invoice.status !== 'approved') fail('INVOICE_NOT_APPROVED', 'Only an approved invoice can be paid')
  if (merged.supplierId != null && merged.supplierId !== invoice.supplierId) {
    fail('PAYABLE_SUPPLIER_MISMATCH', 'The invoice belongs to another supplier')
  }
  const amount = assertMoney(merged.amount, 'data.amount', { min: 1 })
  // Together with the minimum of 1, this keeps the balance from falling below zero. Paying a part
  // is allowed.
  if (amount > invoice.balance) fail('PAYMENT_EXCEEDS_PAYABLE', `The invoice balance is ${invoice.balance}`)
  const method = assertEnum(merged.method, SUPPLIER_PAYMENT_METHODS, 'data.method')

  // The edit starts only after the last check, so a refused payment leaves the invoice as it was.
  const updatedInvoice = editRow(state.documents, invoice) as SupplierInvoice
  updatedInvoice.paid += amount
  updatedInvoice.balance -= amount
  updatedInvoice.paymentIds.push(id)
  updatedInvoice.updatedAt = command.at
  // An invoice of 10,000 with payments of 4,000 and 6,000 has a balance of 6,000, then 0, and only
  // the second payment settles it.
  if (updatedInvoice.balance === 0) Object.assign(updatedInvoice, { settledAt: command.at, stockApplied: true })
  // Store and supplier are taken from the invoice and override what the draft holds.
  return {
    ...merged,
    id,
    type: 'supplier_payment',
    status,
    storeId: invoice.storeId,
    supplierId: invoice.supplierId,
    invoiceId: invoice.id,
    amount,
    method,
    lines: [],
    paidAt: command.at,
    appliedAt: command.at,
    stockApplied: true,
    final: true,
    ...authorship(command, stored),
  }
}
