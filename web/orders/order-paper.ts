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

export function createOrderPaper(client: Pick<Client, 'state' | 'page' | 'showModal'>, deps: OrderPaperDeps) {
  /** `done` once the order was taken at the till, where the next customer waits. */
  function showPaper(order: Engagement, variant: OrderVariant, done = false): void {
    const paper = html`<div class="receipt-paper" data-order-document="${variant}">${deps.orderPaper(order, variant).html}</div>`
    const own = { id: order.id, attrs: { 'data-variant': variant } }
    const face = html`${payIcon('print')}<span>${t('common.print')}</span>`
    const print = done ? ghost(face, 'order-print', own) : primary(face, 'order-print', order.id, own)
    const send = ghost(html`${payIcon('whatsapp')}<span>${t('whatsapp.button')}</span>`, 'order-share', own)
    const ways = html`<div class="action-tiles">${print}${send}</div>`
    const title = t(variant === 'deposit' ? 'orders.depositReceipt' : 'orders.voucher')
    const body = done
      ? html`<div class="receipt-sheet">${paper}<div class="receipt-side"><div class="receipt-actions">${ways}${primary(t('receipt.newSale'), 'new-sale')}</div></div></div>`
      : html`${paper}${ways}`
    client.showModal(title, body, null, {
      footer: false,
      name: 'order-document',
      ...(done && { autofocus: '[data-action="new-sale"]', nonModal: true }),
    })
  }

  /** The paper that the customer takes home, printed by itself where receipts are. */
  async function givePaper(order: Engagement, variant: OrderVariant): Promise<void> {
    showPaper(order, variant, client.page.view === 'pos')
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
