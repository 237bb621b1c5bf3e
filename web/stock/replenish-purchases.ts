import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { PrintPayload } from '../../shared/documents/paper.ts'
import type { PurchaseOrder, PurchaseReceipt } from '../../shared/stock/document-rows.ts'
import { awaitsGoods, paperName, purchaseRemaining } from '../../shared/stock/purchase-orders.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { formatDate, formatNumber, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { chips, ghost, listGroup, listRow, primary, statusLine, type Tone } from '../ui/kit.ts'
import type { Piece } from '../ui/live.ts'
import { empty } from '../ui/states.ts'
import { purchaseOrderLink, purchaseOrderPaper } from './purchase-order-paper.ts'
import { createPurchaseOrderSheets, storedOrder } from './purchase-order-sheets.ts'
import { linesCard } from './replenish-lines.ts'
import { ORDER_FILTERS, type OrderFilter, type ReplenishView } from './replenish-view.ts'
import { lineName, packedQuantity } from './stock-words.ts'

/** What a store ordered, how far it has come, and what can be done about it. */

const SHOWN: Readonly<Record<OrderFilter, (order: PurchaseOrder) => boolean>> = {
  open: awaitsGoods,
  closed: ({ status }) => status === 'received' || status === 'closed',
  all: ({ status }) => status !== 'cancelled',
}

const TONES: Partial<Record<PurchaseOrder['status'], Tone>> = { ordered: 'warn', partial: 'warn', received: 'ok' }

const WIDTHS = { '58mm': 58, '80mm': 80 } as const

export interface PurchasesDeps {
  /** The width counts where the paper goes through the browser. */
  print(order: { id: string; label: string; payload: PrintPayload }, widthMm: number): unknown
  done(): void
  /** Brings the order that was chosen into sight: on a phone it stands under the whole list. */
  reveal(): void
}

export function createPurchasesTab(
  client: Pick<Client, 'state' | 'command' | 'uid' | OpensSheets>,
  view: ReplenishView,
  { print, done, reveal }: PurchasesDeps,
) {
  const sheets = createPurchaseOrderSheets(client, done)

  const supplierOf = ({ supplierId }: PurchaseOrder) => findById(client.state.suppliers, supplierId)
  const nameOf = (order: PurchaseOrder) => `${paperName(order)} · ${supplierOf(order)?.name ?? '—'}`

  function listed(): PurchaseOrder[] {
    const isShown = SHOWN[view.orderFilter]
    return client.state.documents
      .flatMap((row) => (row.type === 'purchase_order' && row.storeId === view.storeId ? [row as PurchaseOrder] : []))
      .filter(isShown)
      .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
  }

  function row(order: PurchaseOrder, shown: PurchaseOrder | undefined): Markup {
    const progress = purchaseRemaining(order)
    // What came too much of one thing doesn't stand for another that is missing.
    const received = formatNumber(sum(progress, (one) => Math.min(one.received, one.ordered)))
    const ordered = formatNumber(sum(progress, (one) => one.ordered))
    return listRow({
      title: nameOf(order),
      subtitle: t('rp.poProgress', { received, ordered }),
      trailing: statusLine(t(`rp.status.${order.status}`), TONES[order.status] ?? 'off'),
      action: 'rp-po',
      id: order.id,
      className: order === shown ? 'active' : '',
      attrs: { 'aria-current': order === shown && 'true' },
    })
  }

  function lines(order: PurchaseOrder): Markup {
    const progress = purchaseRemaining(order)
    const rows = order.lines.map((line, at) => {
      const { ordered = 0, received = 0, damaged = 0, remaining = 0 } = progress[at] ?? {}
      const [all, came, broken, left] = [ordered, received, damaged, remaining].map((one) => formatNumber(one))
      const figures = { ordered: all, received: came, damaged: broken, remaining: left, unit: line.unitName ?? '' }
      return listRow({
        title: lineName(client.state, line),
        subtitle: t('rp.poLine', figures).trim(),
        trailing: left,
      })
    })
    const steps = awaitsGoods(order) && [
      ghost(t('rp.closePo'), 'rp-close-po', { id: order.id }),
      primary(t('rp.receive'), 'rp-receive', order.id),
    ]
    return linesCard({
      title: nameOf(order),
      help: order.closeReason && `${t('rp.closedBecause')}${t('common.colon')}${order.closeReason}`,
      lines: rows,
      foot: steps && html`<div class="restock-steps">${steps}</div>`,
    })
  }

  function deliveries(order: PurchaseOrder): Markup | false {
    const receipts = order.deliveries.flatMap((id) => {
      const receipt = findById(client.state.documents, id)
      return receipt?.type === 'purchase_receipt' ? [receipt as PurchaseReceipt] : []
    })
    const rows = receipts.map((receipt) => {
      const came = receipt.lines.map((line) => {
        const broken = line.damaged > 0 ? ` (−${formatNumber(line.damaged)})` : ''
        return `${lineName(client.state, line)} ${packedQuantity(client.state, line)}${broken}`
      })
      const date = formatDate(receipt.receivedAt ?? receipt.createdAt)
      return listRow({ title: t('rp.delivery', { date }), subtitle: came.join(', ') })
    })
    // An order may wait for its rest longer than this device keeps what came before.
    const older = (receipts.length < order.deliveries.length && listEnd(client.state, 'documents')) || false
    return (rows.length > 0 || older) && linesCard({ title: t('rp.deliveries'), lines: rows, foot: older })
  }

  function tools(order: PurchaseOrder): Markup {
    const phone = supplierOf(order)?.phone
    const printRow = (size: keyof typeof WIDTHS) =>
      listRow({
        title: t(`rp.print${WIDTHS[size]}`),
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
    const orders = listed()
    const shown = orders.find(({ id }) => id === view.orderId) ?? orders[0]
    const filters = chips({
      label: t('common.status'),
      action: 'rp-orders-filter',
      value: view.orderFilter,
      options: ORDER_FILTERS.map((id) => ({ id, label: t(`rp.orders.${id}`) })),
    })
    if (!shown) return [filters, empty(t('rp.noOrders'), t('rp.noOrdersHint'))]
    const list = listGroup(orders.map((order) => row(order, shown)))
    const detail = [lines(shown), deliveries(shown), tools(shown)]
    return [filters, html`<div class="restock-orders">${list}<div class="restock-order stack">${detail}</div></div>`]
  }

  const heading = () => primary(t('rp.newPo'), 'new-purchase-order', '', { icon: 'plus' })

  const actions: ActionTable = {
    'rp-orders-filter': ({ dataset }) => {
      view.orderFilter = ORDER_FILTERS.find((id) => id === dataset.id) ?? 'open'
      view.orderId = ''
      client.render()
    },
    'rp-po': ({ dataset }) => {
      view.orderId = dataset.id ?? ''
      client.render()
      reveal()
    },
    'rp-receive': ({ dataset }) => sheets.receive(dataset.id),
    'rp-close-po': ({ dataset }) => sheets.close(dataset.id),
    'rp-print': ({ dataset }) => {
      const order = storedOrder(client, dataset.id)
      const width = WIDTHS[dataset.size as keyof typeof WIDTHS] ?? WIDTHS['80mm']
      const payload = order && purchaseOrderPaper(client.state, order)
      return payload && print({ id: order.id, label: `${t('rp.poTitle')} ${paperName(order)}`, payload }, width)
    },
  }
  return { content, heading, actions }
}
