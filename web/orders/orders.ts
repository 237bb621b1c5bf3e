import '../ui/styles/orders.css'
import type { Engagement } from '../../shared/orders/rows.ts'
import { ordersEnabled } from '../../shared/orders/settings.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import { isPickup, orderAhead, sellNow } from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { createChangeOrder } from './change-order.ts'
import { createCancelSheet } from './order-cancel.ts'
import { createDepositSheet } from './order-deposit.ts'
import { createOrderMessages } from './order-messages.ts'
import { createOrderPaper, type OrderPapers } from './order-paper.ts'
import { createOrderSheet } from './order-sheet.ts'
import { createOrdersPage, type OrdersPageDeps } from './orders-page.ts'
import { createPickup, type PickupDeps } from './pickup.ts'
import { createTakeOrder, type TakeOrderDeps } from './take-order.ts'

/** Orders for another day: taken at the till, made, and handed over there. */

interface OrdersDeps extends OrdersPageDeps, PickupDeps, OrderPapers, Omit<TakeOrderDeps, 'givePaper'> {
  openExternal(address: string): void
}

export function createOrdersUI(client: Client, deps: OrdersDeps) {
  const messages = createOrderMessages(client, deps.openExternal)
  const giveDepositReceipt = (id: string) => {
    const order = findEngagement(client.state, id)
    return order && paper.givePaper(order, 'deposit')
  }
  const page = createOrdersPage(client, deps)
  const { pickup, changeGoods } = createPickup(client, deps)
  const sheet = createOrderSheet(client, {
    messages,
    pickup,
    changeGoods,
    changeOrder: (order) => orderChanges.changeOrder(order),
    takeDeposit: createDepositSheet(client, giveDepositReceipt),
    openCancelSheet: createCancelSheet(client),
    showPaper: (order: Engagement, variant) => paper.showPaper(order, variant),
  })
  const paper = createOrderPaper(client, { ...deps, messages, orderOf: sheet.orderOf })
  const takeOrder = createTakeOrder(client, { ...deps, givePaper: paper.givePaper })
  const orderChanges = createChangeOrder(client, { ...deps, openSheet: sheet.openSheet })

  /** Opens the form for an order of what is in the basket, or for changes of the order that it came from. */
  function openOrderForm(): void {
    if (!client.page.basket.length || orderChanges.openChangeFromBasket()) return
    if (!ordersEnabled(client.state)) throw new Error(t('error.ORDERS_DISABLED'))
    takeOrder()
  }

  /** Opens the till to choose the goods of a new order. */
  function beginOrder(): void {
    const { page } = client
    if (isPickup(page)) throw new Error(t('orders.basketBusy'))
    orderAhead(page)
    deps.scheduleCart()
    client.navigate('pos')
  }

  /**
   * Keeps the basket, to be sold now. If it belongs to an existing order, it is emptied, and that order stays as it is.
   */
  function leaveOrder(): void {
    if (client.page.ordering?.id) deps.resetBasket()
    else sellNow(client.page)
    deps.scheduleCart()
    client.render()
  }

  const actions: ActionTable = { 'order-create': openOrderForm, 'order-begin': beginOrder, 'order-leave': leaveOrder }
  return { pages: { orders: page.renderOrders }, actions, parts: [page, sheet, paper] } satisfies Screen
}
