import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'

const STORE_KEYS = ['storeId', 'fromStoreId', 'toStoreId', 'sourceStoreId', 'destinationStoreId']

/** Returns the state for staff of these shops, who may not see what others paid their suppliers. */
export function limitStockToShops(state: State, shops: readonly string[]): State {
  const { stockCosts = {} } = state
  /** Goods that move between two shops concern both of them. */
  const concernsShops = (row: object) =>
    Object.entries(row).some(([name, id]) => STORE_KEYS.includes(name) && shops.includes(id))
  const staffTransfers = state.staffTransfers.filter(concernsShops)
  const isVisibleTransfer = (id: string) => findById(staffTransfers, id) !== undefined
  const costsOfShops = (costs: Readonly<Record<string, Record<string, number>>>) =>
    Object.fromEntries(Object.entries(costs).filter(([storeId]) => shops.includes(storeId)))
  const { history } = state
  const pastSlots = Object.entries(history?.stock ?? {}).map(([itemId, slots]) => [
    itemId,
    slots.filter(({ storeId }) => shops.includes(storeId)),
  ])
  return {
    ...state,
    ...(history?.stock && { history: { ...history, stock: Object.fromEntries(pastSlots) } }),
    stockMovements: state.stockMovements.filter(({ storeId }) => shops.includes(storeId)),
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
