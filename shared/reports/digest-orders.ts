import type { DayWindow } from '../core/business-day.ts'
import { depositsHeldReport, OLD_DEPOSIT_DAYS } from '../orders/reports.ts'
import type { Engagement } from '../orders/rows.ts'
import type { State } from '../state/model.ts'
import { allEngagements, isClosed, openEngagements } from '../value/orders.ts'
import { whoDid } from './who.ts'

export type OrderRow = Pick<Engagement, 'id' | 'kind' | 'customerName' | 'dueAt' | 'total' | 'status'>

/** Orders that cost less than their customer was told, by who changed them. */
const cheaperOrders = (state: State, storeId: string, inDay: (at: string) => boolean) =>
  allEngagements(state).flatMap((order) =>
    order.storeId !== storeId
      ? []
      : order.log.flatMap((event) => {
          if (event.status !== 'changed' || !inDay(event.at)) return []
          const { before = 0, total = 0 } = event
          return total < before ? [{ customerName: order.customerName, before, total, ...whoDid(state, event) }] : []
        }),
  )

/** What is picked up the next day, what should have been, what got cheaper, and the money that has been held for long. */
export function ordersOfDay(
  state: State,
  storeId: string,
  { end, next, inDay }: { end: string; next: DayWindow; inDay(at: string): boolean },
) {
  const open = openEngagements(state)
    .filter((engagement) => !isClosed(engagement) && engagement.storeId === storeId && engagement.dueAt)
    .map(({ id, kind, customerName = '', dueAt, total, status }): OrderRow => {
      return { id, kind, customerName, dueAt, total, status }
    })
    .sort((one, other) => Date.parse(one.dueAt) - Date.parse(other.dueAt))
  const due = ({ dueAt }: OrderRow) => Date.parse(dueAt)
  const orders = {
    tomorrow: open.filter((row) => due(row) >= next.start && due(row) < next.end),
    overdue: open.filter((row) => due(row) < Date.parse(end)),
    cheaper: cheaperOrders(state, storeId, inDay),
    heldOver30: (state.valueReceipts ? depositsHeldReport(state, { at: end, storeId }).rows : [])
      .filter(({ ageDays }) => ageDays > OLD_DEPOSIT_DAYS)
      .map(({ engagementId, customerName, held, ageDays }) => ({ engagementId, customerName, held, ageDays })),
  }
  return Object.values(orders).some((rows) => rows.length) ? orders : null
}
