import type { OrderVariant } from '../../shared/documents/order-document.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { ActionTable, Client } from '../app/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import type { OrderMessages } from './order-messages.ts'

/** The voucher or the deposit receipt, to look at, print or send. */

export interface OrderPapers {
  orderPaper(order: Engagement, variant: OrderVariant): { text: string; html: Markup }
  printOrder(order: Engagement, variant: OrderVariant): Promise<unknown>
}

export interface OrderPaperDeps extends OrderPapers {
  messages: OrderMessages
  orderOf(element: HTMLElement): Engagement
}

const variantOf = ({ dataset }: HTMLElement): OrderVariant => (dataset.variant === 'deposit' ? 'deposit' : 'voucher')

export function createOrderPaper(client: Pick<Client, 'state' | 'showModal'>, deps: OrderPaperDeps) {
  function showPaper(order: Engagement, variant: OrderVariant): void {
    const { html: paper } = deps.orderPaper(order, variant)
    const own = { id: order.id, attrs: { 'data-variant': variant } }
    const ways = listGroup([
      listRow({ title: t('common.print'), leading: uiIcon('print'), action: 'order-print', ...own }),
      listRow({ title: t('whatsapp.submit'), leading: uiIcon('whatsapp'), action: 'order-share', ...own }),
    ])
    const title = t(variant === 'deposit' ? 'order.doc.depositTitle' : 'order.doc.voucherTitle')
    const body = html`<div class="receipt-paper" data-order-document="${variant}">${paper}</div>${ways}`
    client.showModal(title, body, null, { footer: false, name: 'order-document' })
  }

  /** The paper that the customer takes home, printed by itself where receipts are. */
  async function givePaper(order: Engagement, variant: OrderVariant): Promise<void> {
    showPaper(order, variant)
    if (client.state.settings.autoPrint) await deps.printOrder(order, variant)
  }

  const actions: ActionTable = {
    'order-print': (element) => deps.printOrder(deps.orderOf(element), variantOf(element)),
    'order-share': (element) => {
      const order = deps.orderOf(element)
      deps.messages.send(order, deps.orderPaper(order, variantOf(element)).text)
    },
  }
  return { showPaper, givePaper, actions }
}
