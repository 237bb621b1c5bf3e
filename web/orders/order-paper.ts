/*
 * Shows an order's voucher or deposit receipt in a sheet, with buttons to print it or send it. The
 * buttons carry the order's id and the variant as attributes, and the handlers in `actions` read
 * them back from the clicked element. The caller supplies the paper itself and the printing
 * through `deps`, so the sheet and the message draw on the same `orderPaper`.
 */
import type { OrderVariant } from '../../shared/documents/order-document.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { payIcon } from '../ui/icons.ts'
import { ghost, primary } from '../ui/kit.ts'
import type { OrderMessages } from './order-messages.ts'

/** Shows, prints and sends the voucher or the deposit receipt of an order. */

export interface OrderPapers {
  orderPaper(order: Engagement, variant: OrderVariant): { text: string; html: Markup }
  printOrder(order: Engagement, variant: OrderVariant): Promise<unknown>
}

interface OrderPaperDeps extends OrderPapers {
  messages: OrderMessages
  orderOf(element: HTMLElement): Engagement
}

/**
 * Anything but `deposit` counts as a voucher, including an element without a variant.
 */
const clickedVariant = ({ dataset }: HTMLElement): OrderVariant =>
  dataset.variant === 'deposit' ? 'deposit' : 'voucher'

export function createOrderPaper(client: Pick<Client, 'state' | 'page' | 'showModal'>, deps: OrderPaperDeps) {
  /** `isNewOrder`: it was just taken at the till, so the main button begins the next sale. */
  function showPaper(order: Engagement, variant: OrderVariant, isNewOrder = false): void {
    const paper = html`<div class="receipt-paper" data-order-document="${variant}">${deps.orderPaper(order, variant).html}</div>`
    // `clickedVariant` reads this attribute. Without it, the buttons under a deposit receipt would
    // print and send the voucher.
    const options = { id: order.id, attrs: { 'data-variant': variant } }
    const label = html`${payIcon('print')}<span>${t('common.print')}</span>`
    // After a sale the main button is the one for the next sale, so printing steps back to a ghost
    // button.
    const print = isNewOrder ? ghost(label, 'order-print', options) : primary(label, 'order-print', order.id, options)
    const send = ghost(html`${payIcon('whatsapp')}<span>${t('whatsapp.button')}</span>`, 'order-share', options)
    const buttons = html`<div class="action-tiles">${print}${send}</div>`
    const title = t(variant === 'deposit' ? 'orders.depositReceipt' : 'orders.voucher')
    const body = isNewOrder
      ? html`<div class="receipt-sheet">${paper}<div class="receipt-side"><div class="receipt-actions">${buttons}${primary(t('receipt.newSale'), 'new-sale')}</div></div></div>`
      : html`${paper}${buttons}`
    // There is nothing to submit, hence no handler and no footer. For a new order the focus goes
    // to the next sale and the sheet is not modal.
    client.showModal(title, body, null, {
      footer: false,
      name: 'order-document',
      ...(isNewOrder && { autofocus: '[data-action="new-sale"]', nonModal: true }),
    })
  }

  /** Shows the customer's paper, and prints it if the shop prints receipts automatically. */
  async function givePaper(order: Engagement, variant: OrderVariant): Promise<void> {
    // The order counts as new if the till is the page in view. The paper is shown before printing
    // starts, so it is already on screen if printing fails.
    showPaper(order, variant, client.page.view === 'pos')
    if (client.state.settings.autoPrint) await deps.printOrder(order, variant)
  }

  const actions: ActionTable = {
    'order-print': (element) => deps.printOrder(deps.orderOf(element), clickedVariant(element)),
    'order-share': (element) => {
      // Looks the order up at the click and builds the text then, rather than keeping what was
      // shown when the sheet opened.
      const order = deps.orderOf(element)
      deps.messages.send(order, deps.orderPaper(order, clickedVariant(element)).text)
    },
  }
  return { showPaper, givePaper, actions }
}
