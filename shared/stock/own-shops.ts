import type { State } from '../state/model.ts'
import type { StockDocument } from './document-rows.ts'

const shopsOf = (document: StockDocument): unknown[] => {
  const { storeId, fromStoreId, toStoreId } = document as {
    storeId: string
    fromStoreId?: unknown
    toStoreId?: unknown
  }
  return [storeId, fromStoreId, toStoreId]
}

/** The state for staff of these shops: what the others paid their suppliers is theirs alone. */
export function withStockOf(state: State, shops: readonly string[]): State {
  const { stockCosts = {} } = state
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
    documents: state.documents.filter((document) => shopsOf(document).some((id) => shops.includes(id as string))),
    ...(state.stockCosts && {
      stockCosts: Object.fromEntries(Object.entries(stockCosts).map(([itemId, costs]) => [itemId, own(costs)])),
    }),
  }
}
