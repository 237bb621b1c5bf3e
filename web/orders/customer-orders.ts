/*
 * Builds a section with one row for each open order that the customer has at the active store,
 * showing its due date, number, status and what is left to pay. A row carries the `order-open`
 * action and the order's id.
 */
import { isClosed, openEngagements } from '../../shared/value/orders.ts'
import type { Client } from '../client/client.ts'
import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { displayNumber, leftToPay, orderStatusLine } from './order-words.ts'

/**
 * Lists a customer's open orders in their sheet. Staff find that sheet by phone number when somebody comes for an
 * order.
 */
export function customerOrders(
  client: Pick<Client, 'state' | 'page' | 'money' | 'now' | 'canView'>,
  customerId: string,
): Markup | false {
  const { state, page, money } = client
  const orders = openEngagements(state).filter(
    (order) => order.customerId === customerId && order.storeId === page.activeStore && !isClosed(order),
  )
  const rows = orders.map((order) =>
    listRow({
      title: `${formatDate(order.dueAt)} · ${displayNumber(order)}`,
      subtitle: orderStatusLine(order, client.now()),
      trailing: html`<span class="amount">${money(leftToPay(state, order))}</span>`,
      action: 'order-open',
      id: order.id,
    }),
  )
  // Gives `false` instead of an empty section when there are no rows or when this user can't view
  // orders.
  return (
    rows.length > 0 &&
    client.canView('orders') &&
    html`<section><h3>${t('nav.orders')}</h3>${listGroup(rows)}</section>`
  )
}
