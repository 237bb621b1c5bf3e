/*
 * Cancels customer orders that stayed unpaid for too long, and offers orders as a CSV file.
 * cancelUnpaid turns each overdue order into a command that is recorded in the shop, while the
 * export builds its table in a generator, so that reportInSteps can run it piece by piece. Both
 * read the shop's state, and the export is limited to the stores that reportStoreIds yields for
 * the caller.
 */
import { type Cell, csvParts } from '../../shared/core/csv.ts'
import { EngineError } from '../../shared/core/errors.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { zoneOffset } from '../../shared/core/time.ts'
import { orderNumber } from '../../shared/documents/order-block.ts'
import { autocancelCommand, unpaidEngagements } from '../../shared/orders/unpaid.ts'
import type { State } from '../../shared/state/model.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { allEngagements, engagementHeld, engagementPaid } from '../../shared/value/orders.ts'
import { type Call, type Routes, refuse } from '../call.ts'
import type { Shop } from '../shop.ts'
import { nowByWork } from '../trusted-time.ts'
import { mailWords } from '../words.ts'
import { type ReadableStores, reportInSteps, reportStoreIds } from './reports.ts'

/** Cancels unpaid orders, and exports all orders. */

/** Cancels orders whose payment is overdue. */
export function cancelUnpaid(shop: Shop): void {
  // Taken from nowByWork instead of shop.now(), and used for both the search and the commands, so
  // that they rest on one moment.
  const at = new Date(nowByWork(shop)).toISOString()
  for (const order of unpaidEngagements(shop.state, at)) {
    const command = autocancelCommand(order, at)
    // The id of the command tells whether this cancellation was accepted before; then it isn't
    // recorded again. Errors other than EngineError still end the loop.
    try {
      if (!shop.accepted.has(command.id)) shop.record({ kind: 'command', command })
    } catch (error) {
      // An order that can't be cancelled, such as one of a closed shop, must not stop the others.
      if (!(error instanceof EngineError)) throw error
    }
  }
}

/**
 * Keys of the translated texts by stored status. The spelling differs: to_make becomes toMake.
 */
const STATUS_TEXTS = {
  to_make: 'orders.status.toMake',
  ready: 'orders.status.ready',
  no_show: 'orders.status.noShow',
  picked_up: 'orders.status.pickedUp',
  cancelled: 'orders.status.cancelled',
} as const

/** Local time in the format of spreadsheets. */
const localTime = (instant: string): string =>
  new Date(Date.parse(instant) + zoneOffset(Date.parse(instant))).toISOString().slice(0, 16).replace('T', ' ')

/**
 * Yields after each order it adds, and hands over the finished table as its return value. With
 * null as storeIds, no store is left out.
 */
function* orderTable(state: State, storeIds: ReadableStores): Generator<void, Cell[][]> {
  const { t: text } = mailWords(state)
  const head = [
    text('orders.button'),
    text('orders.kind'),
    text('common.status'),
    text('common.date'),
    text('orders.dueDate'),
    text('common.store'),
    text('common.customer'),
    text('common.phone'),
    text('common.total'),
    text('orders.group.deposit'),
    text('orders.held.title'),
    text('common.note'),
  ]
  const table: Cell[][] = [head]
  for (const order of allEngagements(state)) {
    if (storeIds !== null && !storeIds.includes(order.storeId)) continue
    const { id, kind, status, createdAt, dueAt, storeId, customerId, customerName, total, note } = order
    // The phone of whoever picks up goes first; an empty one falls back to the customer's, and an
    // unknown customer leaves the cell undefined.
    const phone = order.pickupBy?.phone || rowById(state.customers, customerId)?.phone
    const shop = nameOfStore(state, storeId)
    // The order must match the head: 3 + 6 + 3 = 12 cells for its 12 titles.
    table.push([
      ...[orderNumber(id), text(`orders.kind.${kind}`), text(STATUS_TEXTS[status])],
      ...[localTime(createdAt), localTime(dueAt), shop, customerName, phone, total],
      ...[engagementPaid(state, id), engagementHeld(state, id), note],
    ])
    yield
  }
  return table
}

export function orderRoutes(shop: Shop): Routes {
  async function exportOrders(call: Call) {
    // Other entities are refused before any store or order is read.
    if (call.query.get('entity') !== 'engagements') {
      refuse(501, 'NOT_AVAILABLE', 'This export is not available in this version')
    }
    const storeIds = reportStoreIds(shop, call)
    const table = await reportInSteps(shop, (state) => orderTable(state, storeIds))
    return {
      status: 200,
      content: csvParts(table),
      headers: { 'content-type': 'text/csv; charset=utf-8' },
    }
  }
  return { 'GET /api/export': [['owner', 'device', 'staff'], exportOrders] }
}
