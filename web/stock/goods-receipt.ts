/*
 * Shows a purchase receipt in a modal and prints it from a separate window. showReceipt finds the
 * document, draws it with receiptContent and adds a print button. printReceipt then copies the
 * drawn receipt from the page instead of building it again, so it needs the modal to be open. The
 * printed page gets a small stylesheet of its own.
 */
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PurchaseReceipt, PurchaseReceiptLine } from '../../shared/stock/document-rows.ts'
import { referenceOrShortId } from '../../shared/stock/purchase-orders.ts'
import type { Client } from '../client/client.ts'
import { formatDate, t } from '../i18n.ts'
import { type Column, columnTable } from '../ui/column-table.ts'
import { fill, html, type Markup } from '../ui/html.ts'
import { ghost, summaryRow } from '../ui/kit.ts'
import { buyerLines, LONG_DATE } from './purchase-order-paper.ts'
import { canWriteStock } from './stock-access.ts'
import { lineName, quantityWithUnit } from './stock-words.ts'

/** Printable receipt of a delivery with its costs and charges, to file or for the driver to sign. */

type ReceiptClient = Pick<Client, 'state' | 'envelope' | 'can' | 'money' | 'showModal'>

/**
 * The browser's document is passed in and hides the global one; the stock document is called
 * receipt here.
 */
export function createGoodsReceipt(client: ReceiptClient, { document }: { document: Document }) {
  function receiptContent(receipt: PurchaseReceipt): Markup {
    const { state, money } = client
    const { lines, charges = [] } = receipt
    const supplier = findById(state.suppliers, receipt.supplierId)?.name
    const receivedOn = formatDate(receipt.receivedAt ?? receipt.createdAt, LONG_DATE)
    const columns: Column<PurchaseReceiptLine>[] = [
      { label: t('common.item'), type: 'text', value: (line) => lineName(state, line) },
      {
        label: t('common.quantity'),
        type: 'number',
        value: (line) => line.quantity,
        shown: (line) => quantityWithUnit(state, line),
        main: true,
      },
      { label: t('doc.unitCost'), type: 'money', value: (line) => line.cost },
      { label: t('stockcard.landed'), type: 'money', value: (line) => line.landedCost },
      { label: t('stockcard.landedUnit'), type: 'money', value: (line) => line.unitCost ?? line.cost },
    ]
    // Without a stored payable the lines alone are added up: 3 pieces at 2 and 5 pieces without a
    // cost give 6, and charges aren't included.
    const payable = receipt.payable ?? sum(lines, (line) => line.quantity * (line.cost ?? 0))
    const [name, ...address] = buyerLines(state, receipt)
    return html`<div class="goods-receipt stack">
      <p><b>${name}</b>${address.length > 0 && html`<br>${address.join(' · ')}`}</p>
      <h3>${t('stockcard.receipt')} ${referenceOrShortId(receipt)}</h3>
      <p class="muted">${[receivedOn, supplier].filter(Boolean).join(' · ')}</p>
      ${columnTable({ caption: t('doc.lines'), columns, rows: lines, money })}
      <div>${charges.map(({ label, amount }) => summaryRow(label, money(amount)))}${summaryRow(t('stockcard.totalPaid'), money(payable), 'total')}</div>
    </div>`
  }

  function showReceipt(id: string): void {
    const receipt = client.envelope && findById(client.state.documents, id)
    // Opens nothing for an unknown id, another type of document, or a member who may not write
    // stock. The type test also narrows the result to what receiptContent takes.
    if (receipt?.type !== 'purchase_receipt' || !canWriteStock(client)) return
    const print = ghost(t('stockcard.print'), 'stock-print', { icon: 'print', attrs: { 'data-stock-card': 'print' } })
    client.showModal(t('stockcard.receipt'), html`${receiptContent(receipt)}${print}`, null, {
      name: 'goods-receipt',
      wide: true,
      footer: false,
    })
  }

  /** Opens a window of its own, so that nothing else is printed. */
  function printReceipt(): void {
    const content = document.querySelector('#modal-root .goods-receipt')
    const view = document.defaultView?.open('', '_blank')
    // open gives null when the browser blocks the window, so printing stops here with a translated
    // message.
    if (!view) throw new Error(t('stockcard.popup'))
    // Cuts the new window's link back to the app.
    view.opener = null
    fill(
      view.document.head,
      html`<meta charset="utf-8"><title>${t('stockcard.receipt')}</title><style>${PRINT_CSS}</style>`,
    )
    // Copies the node with its content, so the modal keeps its own. The print button stands
    // outside .goods-receipt and isn't copied.
    if (content) view.document.body.append(view.document.importNode(content, true))
    view.print()
  }

  return {
    showReceipt,
    actions: {
      'stock-receipt': ({ dataset }: HTMLElement) => showReceipt(dataset.doc ?? ''),
      'stock-print': printReceipt,
    },
  }
}

/**
 * Declared below its use, which works because printReceipt runs on a click, after the module has
 * loaded. The class names must match those in the copied markup.
 */
const PRINT_CSS = `body{font:14px/1.5 sans-serif;margin:2rem}table{width:100%;border-collapse:collapse}
th,td{padding:.35rem .5rem;border-bottom:1px solid #ccc;text-align:left}.amount{text-align:right}
.summary-row{display:flex;justify-content:space-between;padding:.25rem .5rem}.total{font-weight:700}
.visually-hidden{position:absolute;opacity:0}`
