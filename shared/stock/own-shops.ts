/*
 * Copies the state and replaces its stock collections with filtered ones. Documents and staff
 * transfers stay if any of their store fields names one of the shops, while movements, costs and
 * past slots go by their single store. The given state isn't changed, and whatever isn't filtered
 * here passes through as it is.
 */
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'

const ENDS = ['storeId', 'fromStoreId', 'toStoreId', 'sourceStoreId', 'destinationStoreId']

/** The state for staff of these shops: what the others paid their suppliers is theirs alone. */
export function withStockOf(state: State, shops: readonly string[]): State {
  const { stockCosts = {} } = state
  /** Goods that move between two shops concern both. */
  const isOwn = (row: object) => Object.entries(row).some(([name, id]) => ENDS.includes(name) && shops.includes(id))
  const staffTransfers = state.staffTransfers.filter(isOwn)
  // Looks in the filtered transfers, so a staff document that names none of the shops itself is
  // kept only along with its transfer.
  const isOfTransfer = (id: string) => findById(staffTransfers, id) !== undefined
  const own = (costs: Readonly<Record<string, Record<string, number>>>) =>
    Object.fromEntries(Object.entries(costs).filter(([storeId]) => shops.includes(storeId)))
  const { history } = state
  const past = Object.entries(history?.stock ?? {}).map(([itemId, slots]) => [
    itemId,
    slots.filter(({ storeId }) => shops.includes(storeId)),
  ])
  return {
    ...state,
    ...(history?.stock && { history: { ...history, stock: Object.fromEntries(past) } }),
    stockMovements: state.stockMovements.filter(({ storeId }) => shops.includes(storeId)),
    documents: state.documents.filter(isOwn),
    staffTransfers,
    staffDocuments: state.staffDocuments.filter(
      (row) => isOwn(row) || ('transferId' in row.data && isOfTransfer(row.data.transferId)),
    ),
    ...(state.stockCosts && {
      stockCosts: Object.fromEntries(Object.entries(stockCosts).map(([itemId, costs]) => [itemId, own(costs)])),
    }),
  }
}
