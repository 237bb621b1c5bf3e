/*
 * Sorts a shop's open orders by due time once, then filters that list into orders for the next day
 * and overdue ones, which both keep the order. Old deposits come from a separate generator, whose
 * steps pass through to the caller.
 */
import type { DayWindow } from '../core/business-day.ts'
import { depositsHeldSteps, OLD_DEPOSIT_DAYS } from '../orders/reports.ts'
import type { Engagement } from '../orders/rows.ts'
import type { State } from '../state/model.ts'
import { isClosed, openEngagements } from '../value/orders.ts'

export type OrderRow = Pick<Engagement, 'id' | 'kind' | 'customerName' | 'dueAt' | 'total' | 'status'>

/** Orders due the next day, overdue orders and old deposits; null if there are none. */
export function* ordersOfDay(state: State, storeId: string, { end, next }: { end: string; next: DayWindow }) {
  // Without `valueReceipts` the deposit steps don't run and the list is empty.
  const heldDeposits = state.valueReceipts ? (yield* depositsHeldSteps(state, { at: end, storeId })).rows : []
  const openOrders = openEngagements(state)
    .filter((engagement) => !isClosed(engagement) && engagement.storeId === storeId && engagement.dueAt)
    .map(({ id, kind, customerName = '', dueAt, total, status }): OrderRow => {
      return { id, kind, customerName, dueAt, total, status }
    })
    .sort((a, b) => Date.parse(a.dueAt) - Date.parse(b.dueAt))
  const dueTime = ({ dueAt }: OrderRow) => Date.parse(dueAt)
  // The next day is half-open: an order due exactly at `next.start` belongs to it, one due at
  // `next.end` doesn't.
  const orders = {
    tomorrow: openOrders.filter((row) => dueTime(row) >= next.start && dueTime(row) < next.end),
    overdue: openOrders.filter((row) => dueTime(row) < Date.parse(end)),
    heldOver30: heldDeposits
      .filter(({ ageDays }) => ageDays > OLD_DEPOSIT_DAYS)
      .map(({ engagementId, customerName, held, ageDays }) => ({ engagementId, customerName, held, ageDays })),
  }
  return Object.values(orders).some((rows) => rows.length) ? orders : null
}
