import { toCSV } from '../../shared/core/csv.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { zoneOffset } from '../../shared/core/time.ts'
import { orderNumber } from '../../shared/documents/order-block.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { autocancelCommand, unpaidEngagements } from '../../shared/orders/unpaid.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { allEngagements, engagementHeld, engagementPaid } from '../../shared/value/orders.ts'
import { type Call, type Routes, refuse } from '../call.ts'
import type { Shop } from '../shop.ts'
import { mailWords } from '../words.ts'
import { workedNow } from '../worked-days.ts'
import { readableShops } from './reports.ts'

/** What the server does with customers' orders by itself: it cancels the unpaid ones, and lists them all. */

/** Cancels what nobody paid in time. A change that the till sent before stands. */
export function cancelUnpaid(shop: Shop): void {
  const at = new Date(workedNow(shop)).toISOString()
  for (const order of unpaidEngagements(shop.state, at)) {
    const command = autocancelCommand(order, at)
    if (!shop.accepted.has(command.id)) shop.keep({ kind: 'command', command })
  }
}

const STATUS = {
  to_make: 'orders.status.toMake',
  ready: 'orders.status.ready',
  no_show: 'orders.status.noShow',
  picked_up: 'orders.status.pickedUp',
  cancelled: 'orders.status.cancelled',
} as const

/** As a spreadsheet reads a time, and as the shop's clock showed it. */
const localTime = (instant: string): string =>
  new Date(Date.parse(instant) + zoneOffset(Date.parse(instant))).toISOString().slice(0, 16).replace('T', ' ')

function orderTable({ state }: Shop, orders: readonly Engagement[]): string {
  const { t: word } = mailWords(state)
  const head = [
    word('orders.button'),
    word('orders.kind'),
    word('common.status'),
    word('common.date'),
    word('orders.dueDate'),
    word('common.store'),
    word('common.customer'),
    word('common.phone'),
    word('common.total'),
    word('orders.group.deposit'),
    word('orders.held.title'),
    word('common.note'),
  ]
  const rows = orders.map((order) => {
    const { id, kind, status, createdAt, dueAt, storeId, customerId, customerName, total, note } = order
    const phone = order.pickupBy?.phone || rowById(state.customers, customerId)?.phone
    const shop = nameOfStore(state, storeId)
    return [
      ...[orderNumber(id), word(`orders.kind.${kind}`), word(STATUS[status])],
      ...[localTime(createdAt), localTime(dueAt), shop, customerName, phone, total],
      ...[engagementPaid(state, id), engagementHeld(state, id), note],
    ]
  })
  return toCSV([head, ...rows])
}

export function orderRoutes(shop: Shop): Routes {
  function exportOrders(call: Call) {
    if (call.query.get('entity') !== 'engagements') {
      refuse(501, 'NOT_AVAILABLE', 'This export is not available in this version')
    }
    const shops = readableShops(shop, call)
    const orders = allEngagements(shop.state).filter(({ storeId }) => shops === null || shops.includes(storeId))
    return {
      status: 200,
      content: orderTable(shop, orders),
      headers: { 'content-type': 'text/csv; charset=utf-8' },
    }
  }
  return { 'GET /api/export': [['owner', 'device', 'staff'], exportOrders] }
}
