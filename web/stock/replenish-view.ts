import { REPLENISH_DEFAULTS } from '../../shared/stock/replenish.ts'
import type { TypedById } from './replenish-lines.ts'

/** Tabs of the restocking page, and its state, which lasts until the client is closed. */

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
  /** Null for the first supplier of the list; empty for goods without a supplier. */
  supplierId: null as string | null,
  orderFilter: 'open' as OrderFilter,
  /** The purchase order that is shown; empty for the newest. */
  orderId: '',
  dormantDays: REPLENISH_DEFAULTS.dormantDays as number,
  typed: new Map() as TypedById,
  /**
   * Copy of `typed` from when the page was opened. Fields are drawn from it, so that they don't change while somebody
   * types.
   */
  initialTyped: new Map() as TypedById,
})
export type ReplenishView = ReturnType<typeof createReplenishView>
