/*
 * Builds a snapshot of stock and purchasing from the current state, for one store or for the whole
 * shop. The stored documents are filtered by store once, and the lists of orders, payables and
 * production are taken from that result by type and status; the valuation and the serial numbers
 * get the store id themselves. Small row builders turn documents into flat rows with names in
 * place of bare ids. The totals of payables and open orders are computed from the finished rows,
 * so they agree with the lists.
 */
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { ProductionOrder, PurchaseOrder, SupplierInvoice } from '../stock/document-rows.ts'
import { purchaseRemaining } from '../stock/purchase-orders.ts'
import { serialSummary } from '../stock/serials.ts'
import { variantLabel } from '../stock/thresholds.ts'
import { stockValuation } from '../stock/valuation.ts'

/** Current stock value, open orders and unpaid invoices, whatever period the report covers. */

const OPEN_ORDERS: ReadonlyArray<PurchaseOrder['status']> = ['quote', 'draft', 'ordered', 'partial']

/**
 * `formatQuantity` writes quantities as the reader's language does: 1.233 kg would read as over a thousand in
 * Indonesia.
 */
export function stockReport(
  state: State,
  storeId: string | null = null,
  formatQuantity: (value: number) => string = String,
) {
  const documents = state.documents.filter((row) => storeId === null || row.storeId === storeId)
  const supplierName = (id: string | null | undefined) => findById(state.suppliers, id)?.name || id || ''
  // Falls back to the ids, so that a row whose item is no longer found can still be recognised.
  const itemNames = ({ itemId, variantId }: { itemId: string; variantId: string | null }) => {
    const item = rowById(state.items, itemId)
    return { name: item?.name || itemId, variantName: variantLabel(item, variantId) || variantId || '' }
  }

  /** Lines of an open order, with what has arrived and what remains. */
  const orderLines = (order: PurchaseOrder) =>
    purchaseRemaining(order).map((line) => {
      // An omitted variant is read as null to match the lines of purchaseRemaining. If two order
      // lines share item and variant, the first gives the unit name.
      const orderedLine = order.lines.find(
        ({ itemId, variantId = null }) => itemId === line.itemId && variantId === line.variantId,
      )
      return {
        ...line,
        ...itemNames(line),
        id: order.id,
        reference: order.reference ?? '',
        status: order.status,
        storeId: order.storeId,
        supplier: supplierName(order.supplierId),
        unitName: orderedLine?.unitName ?? '',
      }
    })

  const payableRow = (invoice: SupplierInvoice) => {
    const { id, invoiceNumber, amount, paid, balance } = invoice
    return {
      id,
      supplier: supplierName(invoice.supplierId),
      invoiceNumber,
      dueDate: invoice.dueDate ?? '',
      amount,
      paid,
      balance,
      storeId: invoice.storeId,
    }
  }

  const productionRow = (order: ProductionOrder) => ({
    id: order.id,
    at: order.appliedAt ?? '',
    storeId: order.storeId,
    output: order.lines.map((line) => `${formatQuantity(line.quantity)} × ${itemNames(line).name}`).join(', '),
    consumedValue: order.consumedValue ?? 0,
    outputUnitCost: order.outputUnitCost ?? 0,
    costComplete: order.costComplete === true,
  })

  // One order can give several rows, so openOrders below counts distinct ids: an order with two
  // lines is one open order.
  const orders = documents.flatMap((row) =>
    row.type === 'purchase_order' && OPEN_ORDERS.includes(row.status) ? orderLines(row) : [],
  )
  // Invoices without a due date come last.
  const byDueDate = (a: { dueDate: string }, b: { dueDate: string }) =>
    Number(!a.dueDate) - Number(!b.dueDate) || a.dueDate.localeCompare(b.dueDate)
  // Sorting is stable: two invoices without a due date compare as 0 and keep their stored order.
  const payables = documents
    .flatMap((row) =>
      row.type === 'supplier_invoice' && row.status === 'approved' && row.balance > 0 ? payableRow(row) : [],
    )
    .sort(byDueDate)
  // Reversed so that the orders stored last come first.
  const production = documents
    .flatMap((row) => (row.type === 'production_order' && row.status === 'applied' ? productionRow(row) : []))
    .reverse()
  const { rows: valuation, totals } = stockValuation(state, storeId)
  return {
    valuation,
    orders,
    payables,
    production,
    serials: serialSummary(state, storeId).map((row) => ({ ...row, ...itemNames(row) })),
    totals: {
      ...totals,
      payable: sum(payables, (row) => row.balance),
      openOrders: new Set(orders.map((row) => row.id)).size,
    },
  }
}

export type StockReport = ReturnType<typeof stockReport>
