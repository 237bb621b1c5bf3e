import type { OrderVariant } from '../../shared/documents/order-document.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { payIcon } from '../ui/icons.ts'
import { ghost, primary } from '../ui/kit.ts'
import type { OrderMessages } from './order-messages.ts'

/** The voucher or the deposit receipt, to look at, print or send. */

export interface OrderPapers {
  orderPaper(order: Engagement, variant: OrderVariant): { text: string; html: Markup }
  printOrder(order: Engagement, variant: OrderVariant): Promise<unknown>
}

interface OrderPaperDeps extends OrderPapers {
  messages: OrderMessages
  orderOf(element: HTMLElement): Engagement
}

const variantOf = ({ dataset }: HTMLElement): OrderVariant => (dataset.variant === 'deposit' ? 'deposit' : 'voucher')

export function createOrderPaper(client: Pick<Client, 'state' | 'showModal'>, deps: OrderPaperDeps) {
  function showPaper(order: Engagement, variant: OrderVariant): void {
    const { html: paper } = deps.orderPaper(order, variant)
    const own = { id: order.id, attrs: { 'data-variant': variant } }
    const print = primary(html`${payIcon('print')}<span>${t('common.print')}</span>`, 'order-print', order.id, own)
    const send = ghost(html`${payIcon('whatsapp')}<span>${t('whatsapp.button')}</span>`, 'order-share', own)
    const ways = html`<div class="action-tiles">${print}${send}</div>`
    const title = t(variant === 'deposit' ? 'orders.depositReceipt' : 'orders.voucher')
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
