/*
 * Creates the inventory, the documents and the forms around them, then returns them as parts of
 * one screen. The document lines are made early, because reception, transfer, document sheet and
 * purchase order share that one instance. Photos come from the till and the item panel from the
 * caller.
 */
import { createEntityTable } from '../../catalogue/entity-table.ts'
import { createPeopleForms } from '../../catalogue/people-forms.ts'
import type { Screen } from '../../client/screen.ts'
import { download, fetchText } from '../../shell/files.ts'
import { createDocumentLines } from '../../stock/document-lines.ts'
import { createDocumentSheet } from '../../stock/document-sheet.ts'
import { createDocumentsPage } from '../../stock/documents-page.ts'
import { createGoodsReceipt } from '../../stock/goods-receipt.ts'
import { createInventory } from '../../stock/inventory.ts'
import type { ItemPanel } from '../../stock/item-panel.ts'
import { createPurchaseOrderForm } from '../../stock/purchase-order-form.ts'
import { createReception } from '../../stock/reception.ts'
import { createStockAdjust } from '../../stock/stock-adjust.ts'
import { createStockTransfer } from '../../stock/stock-transfer.ts'
import type { Core } from '../core.ts'
import type { Till } from './till.ts'

/** Wires the pages for stock and its documents. */
export function createStockPages({ client, platform }: Core, { photos }: Till, panel: ItemPanel) {
  const place = { document: platform.page }
  const adjust = createStockAdjust(client)
  const lines = createDocumentLines(client, place)
  const receipt = createGoodsReceipt(client, place)
  const reception = createReception(client, { lines, ...receipt })
  const transfer = createStockTransfer(client, lines)
  const sheet = createDocumentSheet(client, { lines, ...photos })
  const order = createPurchaseOrderForm(client, lines)
  // Just the supplier form is used from here, so there are no access rows to add.
  const { suppliers } = createPeopleForms(client, { accessRows: () => [] })
  const supplierTable = createEntityTable(client, { suppliers })
  // A function, so the table is drawn from the current state each time the page asks.
  const documents = createDocumentsPage(client, { supplierTable: () => supplierTable('suppliers') })
  const inventory = createInventory(client, {
    ...panel,
    save: (name, content) => download(platform.page, name, content, 'text/csv;charset=utf-8'),
    // The path is appended as it is, without a separator, so it must fit onto the API address.
    fetchText: (path) => fetchText(platform.apiUrl() + path),
  })
  return {
    parts: [inventory, documents, adjust, lines, receipt, reception, transfer, sheet, order],
  } satisfies Screen
}
