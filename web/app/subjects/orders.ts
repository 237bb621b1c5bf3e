/*
 * Adds a customer's orders and the payment of pickups to other screens, and loads the orders page
 * on demand. That page gets the till's own basket, dispatch and approval functions, so it acts on
 * the same sale as the till.
 */
import { whenOpened } from '../../client/screen.ts'
import { customerOrders } from '../../orders/customer-orders.ts'
import { createPickupPayment } from '../../orders/pickup-payment.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

async function loadOrderPages(
  { client, platform, resetBasket, cart }: Core,
  { dispatch, openExternal, basket, chooseCustomer, askApproval }: Till,
) {
  const [{ createOrdersUI }, { createOrderExport }, { createOrderPapers }] = await Promise.all([
    import('../../orders/orders.ts'),
    import('../../orders/export-orders.ts'),
    import('../../documents/order-papers.ts'),
  ])
  const { page: document, bridge, apiUrl } = platform
  return createOrdersUI(client, {
    document,
    resetBasket,
    chooseCustomer,
    openExternal,
    askApproval,
    ...createOrderPapers(client, dispatch),
    catalog: basket.catalogState,
    sale: basket.safeSale,
    freezeCatalog: basket.freezeCatalog,
    scheduleCart: cart.scheduleSave,
    // The app can't save files.
    exportOrders: bridge.native() ? null : createOrderExport(client, { document, apiUrl }),
  })
}

/**
 * Both extensions are added at once, outside the loader, because customers and payments are shown
 * without the orders page ever being opened. Only the page itself waits for its imports.
 */
export const orders: Subject = (core, till) => {
  const { client, extensions } = core
  extensions.add('customer', (customerId) => customerOrders(client, customerId))
  extensions.add('payment', createPickupPayment(client))
  return [whenOpened(['orders'], () => loadOrderPages(core, till))]
}
