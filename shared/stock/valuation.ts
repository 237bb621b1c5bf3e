import { sum } from '../core/money.ts'
import { findById, isPlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { costOf, stockValue } from './average-cost.ts'
import { stockOf } from './ledger.ts'
import type { CostSource } from './rows.ts'

/** What the stock on hand is worth now, slot by slot. */
export interface ValuedSlot {
  itemId: string
  name: string
  variantId: string | null
  variantName: string
  storeId: string
  quantity: number
  unitCost: number
  source: CostSource
  value: number
}

export interface StockValuation {
  rows: ValuedSlot[]
  totals: { value: number; slots: number; withoutCost: number; estimated: number }
}

export function stockValuation(state: State, storeId: string | null = null): StockValuation {
  const rows: ValuedSlot[] = []
  for (const item of state.items) {
    if (item.trackStock === false || item.components?.length) continue
    const stores = item.stockByStore ?? { main: item.stock ?? 0 }
    for (const [store, entry] of Object.entries(stores)) {
      if (storeId !== null && store !== storeId) continue
      for (const variantId of isPlainObject(entry) ? Object.keys(entry) : [null]) {
        const quantity = stockOf(item, store, variantId)
        if (!quantity) continue
        const { unitCost, source } = costOf(state, item, store, variantId)
        const variantName = findById(item.variants, variantId)?.name ?? ''
        const value = stockValue(quantity, unitCost)
        rows.push({
          itemId: item.id,
          name: item.name,
          variantId,
          variantName,
          storeId: store,
          quantity,
          unitCost,
          source,
          value,
        })
      }
    }
  }
  const from = (source: CostSource) => rows.filter((row) => row.source === source).length
  return {
    rows,
    totals: {
      value: sum(rows, (row) => row.value),
      slots: rows.length,
      withoutCost: from('none'),
      estimated: from('reference'),
    },
  }
}
