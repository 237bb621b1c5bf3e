import type { Typed } from './replenish-lines.ts'

/** The parts of the restocking page, and what it shows of each; kept for as long as the client runs. */

export const REPLENISH_TABS = ['restok', 'toorder', 'orders', 'dormant', 'rules'] as const
export type ReplenishTab = (typeof REPLENISH_TABS)[number]

export const ORDER_FILTERS = ['open', 'closed', 'all'] as const
export type OrderFilter = (typeof ORDER_FILTERS)[number]

export interface ReplenishView {
  tab: ReplenishTab
  storeId: string
  /** Empty for the store's own source and method. */
  sourceId: string
  method: string
  /** Null for the first supplier of the list; empty for what has none. */
  supplierId: string | null
  orderFilter: OrderFilter
  /** Of the purchase order that is shown; empty for the newest. */
  orderId: string
  dormantDays: number
  typed: Typed
  /** As it was when the page was drawn: a field that somebody types into stays as it is. */
  drawn: Typed
}
