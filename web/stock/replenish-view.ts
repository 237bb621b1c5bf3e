import { REPLENISH_DEFAULTS } from '../../shared/stock/replenish.ts'
import type { TypedById } from './replenish-lines.ts'

/** The parts of the restocking page, and what it shows of each; kept for as long as the client runs. */

export const REPLENISH_TABS = ['restok', 'toorder', 'orders', 'dormant', 'rules'] as const
export type ReplenishTab = (typeof REPLENISH_TABS)[number]

export const ORDER_FILTERS = ['open', 'closed', 'all'] as const
export type OrderFilter = (typeof ORDER_FILTERS)[number]

export const createReplenishView = () => ({
  tab: 'restok' as ReplenishTab,
  storeId: '',
  /** Empty for the store's own source and method. */
  sourceId: '',
  method: '',
  /** Null for the first supplier of the list; empty for what has none. */
  supplierId: null as string | null,
  orderFilter: 'open' as OrderFilter,
  /** Of the purchase order that is shown; empty for the newest. */
  orderId: '',
  dormantDays: REPLENISH_DEFAULTS.dormantDays as number,
  typed: new Map() as TypedById,
  /** As it was when the page was drawn: a field that somebody types into stays as it is. */
  drawn: new Map() as TypedById,
})
export type ReplenishView = ReturnType<typeof createReplenishView>
