/*
 * Shows the purchase orders of one store as a list, with the lines, deliveries and tools of the
 * selected order beside it. Each draw filters the documents in the state anew and takes the
 * selection from the view, or else the first order of the list. Buttons carry the id of an order
 * or filter in their dataset. The actions use it to change the view and render, to open a sheet,
 * or to print.
 */
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PrintPayload } from '../../shared/documents/paper.ts'
import type { PurchaseOrder, PurchaseReceipt } from '../../shared/stock/document-rows.ts'
import { awaitsGoods, purchaseRemaining, referenceOrShortId } from '../../shared/stock/purchase-orders.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { formatDate, formatNumber, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { chips, ghost, listGroup, listRow, primary, statusLine, type Tone } from '../ui/kit.ts'
import type { Piece } from '../ui/live.ts'
import { empty } from '../ui/states.ts'
import { purchaseOrderLink, purchaseOrderPaper } from './purchase-order-paper.ts'
import { createPurchaseOrderSheets, findPurchaseOrder } from './purchase-order-sheets.ts'
import { linesCard } from './replenish-lines.ts'
import { ORDER_FILTERS, type OrderFilter, type ReplenishView } from './replenish-view.ts'
import { lineName, quantityWithUnit } from './stock-words.ts'

/** Tab for the purchase orders of a store: their progress, deliveries and next steps. */

const ORDER_FILTER_TESTS: Readonly<Record<OrderFilter, (order: PurchaseOrder) => boolean>> = {
  open: awaitsGoods,
  closed: ({ status }) => status === 'received' || status === 'closed',
  // Cancelled orders are left out even here, and `closed` doesn't match them either.
  all: ({ status }) => status !== 'cancelled',
}

/**
 * A status without an entry gets the tone `off` in `orderRow`.
 */
const STATUS_TONES: Partial<Record<PurchaseOrder['status'], Tone>> = {
  ordered: 'warn',
  partial: 'warn',
  received: 'ok',
}

/**
 * The keys travel through `data-size` of the print rows back to the `rp-print` action. The numbers
 * are also part of the text keys, such as `rp.print58`, so a new width needs a text as well.
 */
const PAPER_WIDTHS_MM = { '58mm': 58, '80mm': 80 } as const

export interface PurchasesDeps {
  /** The width is used only if the browser prints. */
  print(order: { id: string; label: string; payload: PrintPayload }, widthMm: number): unknown
  /**
   * Only handed on to the order sheets; the actions of this tab render by themselves.
   */
  resetPage(): void
  /** Phones show the selected order below the whole list. */
  scrollToOrder(): void
}

export function createPurchasesTab(
  client: Pick<Client, 'state' | 'command' | 'uid' | OpensSheets>,
  view: ReplenishView,
  { print, resetPage, scrollToOrder }: PurchasesDeps,
) {
  const sheets = createPurchaseOrderSheets(client, resetPage)

  // May find nothing. The title then shows a dash, and the WhatsApp row has no phone number to
  // name.
  const findSupplier = ({ supplierId }: PurchaseOrder) => findById(client.state.suppliers, supplierId)
  const orderTitle = (order: PurchaseOrder) => `${referenceOrShortId(order)} · ${findSupplier(order)?.name ?? '—'}`

  // Newest first. `flatMap` and `filter` build new arrays, so the sort doesn't reorder the
  // documents in the state.
  function matchingOrders(): PurchaseOrder[] {
    const matchesFilter = ORDER_FILTER_TESTS[view.orderFilter]
    return client.state.documents
      .flatMap((row) => (row.type === 'purchase_order' && row.storeId === view.storeId ? [row as PurchaseOrder] : []))
      .filter(matchesFilter)
      .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
  }

  function orderRow(order: PurchaseOrder, selected: PurchaseOrder | undefined): Markup {
    // Example: 10 and 3 ordered, 12 and 1 received. The capped sum is 10 + 1 = 11 of 13, while a
    // plain sum would be 13 of 13 and look complete.
    const progress = purchaseRemaining(order)
    // Too many units of one line don't make up for missing ones of another.
    const received = formatNumber(sum(progress, (line) => Math.min(line.received, line.ordered)))
    const ordered = formatNumber(sum(progress, (line) => line.ordered))
    return listRow({
      title: orderTitle(order),
      subtitle: t('rp.poProgress', { received, ordered }),
      trailing: statusLine(t(`rp.status.${order.status}`), STATUS_TONES[order.status] ?? 'off'),
      action: 'rp-po',
      id: order.id,
      className: order === selected ? 'active' : '',
      attrs: { 'aria-current': order === selected && 'true' },
    })
  }

  function orderLines(order: PurchaseOrder): Markup {
    const progress = purchaseRemaining(order)
    const rows = order.lines.map((line, index) => {
      // Progress is matched to the order's lines by position, not by item, so both lists must keep
      // the same order. A line without progress shows zeros.
      const { ordered = 0, received = 0, damaged = 0, remaining = 0 } = progress[index] ?? {}
      const [orderedText, receivedText, damagedText, remainingText] = [ordered, received, damaged, remaining].map(
        (quantity) => formatNumber(quantity),
      )
      const figures = {
        ordered: orderedText,
        received: receivedText,
        damaged: damagedText,
        remaining: remainingText,
        unit: line.unitName ?? '',
      }
      // The unit may be an empty string, and `trim` removes a space this can leave at the end of
      // the text.
      return listRow({
        title: lineName(client.state, line),
        subtitle: t('rp.poLine', figures).trim(),
        trailing: remainingText,
      })
    })
    // False once the order awaits no more goods; the card then has no foot.
    const buttons = awaitsGoods(order) && [
      ghost(t('rp.closePo'), 'rp-close-po', { id: order.id }),
      primary(t('rp.receive'), 'rp-receive', order.id),
    ]
    return linesCard({
      title: orderTitle(order),
      help: order.closeReason && `${t('rp.closedBecause')}${t('common.colon')}${order.closeReason}`,
      lines: rows,
      foot: buttons && html`<div class="restock-steps">${buttons}</div>`,
    })
  }

  function deliveries(order: PurchaseOrder): Markup | false {
    // Ids whose document isn't in the state, or isn't a receipt, are skipped. The shorter list is
    // used below to notice that deliveries are missing.
    const receipts = order.deliveries.flatMap((id) => {
      const receipt = findById(client.state.documents, id)
      return receipt?.type === 'purchase_receipt' ? [receipt as PurchaseReceipt] : []
    })
    const rows = receipts.map((receipt) => {
      const lineTexts = receipt.lines.map((line) => {
        // With 3 damaged units the line ends in ` (−3)`; without damage nothing is added.
        const damagedText = line.damaged > 0 ? ` (−${formatNumber(line.damaged)})` : ''
        return `${lineName(client.state, line)} ${quantityWithUnit(client.state, line)}${damagedText}`
      })
      const date = formatDate(receipt.receivedAt ?? receipt.createdAt)
      return listRow({ title: t('rp.delivery', { date }), subtitle: lineTexts.join(', ') })
    })
    // An order may stay open for longer than this device keeps its first deliveries.
    const olderNotice = (receipts.length < order.deliveries.length && listEnd(client.state, 'documents')) || false
    // The card also appears without any rows if only the notice is left to show. Example: the
    // order lists 3 deliveries and the state has 1, so one row is drawn with the notice below it,
    // provided `listEnd` returns one.
    return (rows.length > 0 || olderNotice) && linesCard({ title: t('rp.deliveries'), lines: rows, foot: olderNotice })
  }

  function tools(order: PurchaseOrder): Markup {
    // The link is drawn without a phone number too; only its subtitle changes.
    const phone = findSupplier(order)?.phone
    const printRow = (size: keyof typeof PAPER_WIDTHS_MM) =>
      listRow({
        title: t(`rp.print${PAPER_WIDTHS_MM[size]}`),
        leading: uiIcon('print'),
        action: 'rp-print',
        id: order.id,
        attrs: { 'data-size': size },
      })
    return listGroup([
      html`<a class="list-row" href="${purchaseOrderLink(client.state, order)}" target="_blank" rel="noopener"><span class="list-leading">${uiIcon('whatsapp')}</span><span class="list-text"><span class="list-title">${t('rp.whatsapp')}</span><span class="list-subtitle">${
        phone ? t('rp.whatsappTo', { phone }) : t('rp.whatsappPick')
      }</span></span></a>`,
      printRow('58mm'),
      printRow('80mm'),
    ])
  }

  function content(): Piece {
    const orders = matchingOrders()
    // The chosen order may be missing from the list, for example after the filter changed or when
    // nothing was chosen yet. The newest match is shown then, without writing its id to the view.
    const selected = orders.find(({ id }) => id === view.orderId) ?? orders[0]
    const filters = chips({
      label: t('common.status'),
      action: 'rp-orders-filter',
      value: view.orderFilter,
      options: ORDER_FILTERS.map((id) => ({ id, label: t(`rp.orders.${id}`) })),
    })
    // The filter chips stay, so that one can leave an empty filter.
    if (!selected) return [filters, empty(t('rp.noOrders'), t('rp.noOrdersHint'))]
    const list = listGroup(orders.map((order) => orderRow(order, selected)))
    const detail = [orderLines(selected), deliveries(selected), tools(selected)]
    return [filters, html`<div class="restock-orders">${list}<div class="restock-order stack">${detail}</div></div>`]
  }

  const heading = () => primary(t('rp.newPo'), 'new-purchase-order', view.storeId, { icon: 'plus' })

  const actions: ActionTable = {
    'rp-orders-filter': ({ dataset }) => {
      // An unknown id falls back to the open orders. The selection is cleared as well, so the new
      // list starts with its first order selected.
      view.orderFilter = ORDER_FILTERS.find((id) => id === dataset.id) ?? 'open'
      view.orderId = ''
      client.render()
    },
    'rp-po': ({ dataset }) => {
      // The view must change before the render, which draws the selected order; the scroll comes
      // last because it is meant for that order.
      view.orderId = dataset.id ?? ''
      client.render()
      scrollToOrder()
    },
    'rp-receive': ({ dataset }) => sheets.openReceiveSheet(dataset.id),
    'rp-close-po': ({ dataset }) => sheets.askCloseOrder(dataset.id),
    'rp-print': ({ dataset }) => {
      // If the order isn't found, `payload` is falsy and nothing is printed. An unknown size
      // prints at 80 mm.
      const order = findPurchaseOrder(client, dataset.id)
      const width = PAPER_WIDTHS_MM[dataset.size as keyof typeof PAPER_WIDTHS_MM] ?? PAPER_WIDTHS_MM['80mm']
      const payload = order && purchaseOrderPaper(client.state, order)
      return (
        payload && print({ id: order.id, label: `${t('rp.poTitle')} ${referenceOrShortId(order)}`, payload }, width)
      )
    },
  }
  return { content, heading, actions }
}
