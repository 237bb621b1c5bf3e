import { findById } from '../core/validate.ts'
import type { HistoryWindow, State } from '../state/model.ts'

const STORE_KEYS = ['storeId', 'fromStoreId', 'toStoreId', 'sourceStoreId', 'destinationStoreId']

/**
 * Documents, costs and sums of older movements for staff of these shops, who may not see what others paid their
 * suppliers.
 */
export function limitStockToShops(state: State, shops: readonly string[]) {
  const { stockCosts = {}, history } = state
  /** Goods that move between two shops concern both of them. */
  const concernsShops = (row: object) =>
    Object.entries(row).some(([name, id]) => STORE_KEYS.includes(name) && shops.includes(id))
  const staffTransfers = state.staffTransfers.filter(concernsShops)
  const isVisibleTransfer = (id: string) => findById(staffTransfers, id) !== undefined
  const costsOfShops = (costs: Readonly<Record<string, Record<string, number>>>) =>
    Object.fromEntries(Object.entries(costs).filter(([storeId]) => shops.includes(storeId)))
  const pastSlots = Object.entries(history?.stock ?? {}).map(([itemId, slots]) => [
    itemId,
    slots.filter(({ storeId }) => shops.includes(storeId)),
  ])
  return {
    ...(history?.stock && { pastStock: Object.fromEntries(pastSlots) as NonNullable<HistoryWindow['stock']> }),
    documents: state.documents.filter(concernsShops),
    staffTransfers,
    staffDocuments: state.staffDocuments.filter(
      (row) => concernsShops(row) || ('transferId' in row.data && isVisibleTransfer(row.data.transferId)),
    ),
    ...(state.stockCosts && {
      stockCosts: Object.fromEntries(
        Object.entries(stockCosts).map(([itemId, costs]) => [itemId, costsOfShops(costs)]),
      ),
    }),
  }
}
