import { nullIfRefused } from '../../shared/core/errors.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { computeBasket } from '../../shared/sale/basket.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import { missingStock, type StockNeed } from '../../shared/sale/sold-stock.ts'
import type { State } from '../../shared/state/model.ts'
import type { AskApproval } from '../access/approval-sheet.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { displayNumber } from './order-words.ts'

/** Goods may be on the counter before their stock is recorded: the till offers to record it when they are picked up. */

export type GoodsClient = Pick<Client, 'state' | 'now' | 'can' | 'command' | 'showModal' | 'closeModal'>

export interface GoodsDeps {
  /** The catalogue that the basket is priced with. */
  catalog(): State
  askApproval: AskApproval
}

export function createMissingGoodsCheck(client: GoodsClient, { catalog, askApproval }: GoodsDeps) {
  function missingGoods({ id, storeId, customerId }: Engagement, lines: readonly BasketLine[]): StockNeed[] {
    const sale = { engagementId: id, storeId, customerId, lines: [...lines] }
    const basket = nullIfRefused(() => computeBasket(catalog(), sale, { at: client.now() }))
    // If the order can't be priced, the till says why when it is loaded.
    return basket ? missingStock(client.state, basket) : []
  }

  /** Calls `handOver` at once if all goods are in stock. If not, asks whether to record the missing ones first. */
  return function askRecordMissingGoods(
    order: Engagement,
    lines: readonly BasketLine[],
    handOver: () => unknown,
  ): void {
    const goods = missingGoods(order, lines)
    if (!goods.length) {
      handOver()
      return
    }

    const nameOf = ({ item, variantId }: StockNeed) =>
      [item.name, item.variants?.find(({ id }) => id === variantId)?.name].filter(Boolean).join(' ')

    /** The stock is recorded in the manager's name, so they read what and how much. */
    async function askManager() {
      const recorded = goods.map((row) => `${formatNumber(row.needed - row.stock)} × ${nameOf(row)}`)
      const { staffId, grant } = await askApproval([{ action: 'stock', name: recorded.join(', ') }])
      return { staffId, ...(grant && { grant }) }
    }

    async function recordStock(): Promise<void> {
      const options = client.can('stock.write') ? {} : { as: await askManager() }
      const reason = t('orders.unrecorded.reason', { number: displayNumber(order) })
      for (const { item, variantId, stock, needed } of goods) {
        const change = { itemId: item.id, storeId: order.storeId, quantity: needed - stock, reason }
        await client.command('stock.adjust', { ...change, ...(variantId && { variantId }) }, options)
      }
      client.closeModal()
      handOver()
    }

    const rows = goods.map((row) => {
      const amounts = { stock: formatNumber(row.stock), needed: formatNumber(row.needed) }
      return listRow({ title: nameOf(row), subtitle: t('orders.unrecorded.row', amounts) })
    })
    const body = html`<p>${t('orders.unrecorded.ask')}</p>${listGroup(rows)}`
    const options = { kind: 'dialog', submit: t('orders.unrecorded.record'), name: 'order-goods' } as const
    client.showModal(t('orders.unrecorded.title'), body, recordStock, options)
  }
}
