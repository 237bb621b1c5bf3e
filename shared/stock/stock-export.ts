/*
 * Turns the catalogue into one row per item that keeps stock, adding up the item's slots in the
 * store.
 */
import { sum } from '../core/money.ts'
import type { State } from '../state/model.ts'
import { nameOfStore } from '../state/store-name.ts'
import { referenceCost, stockValue } from './average-cost.ts'
import { stockOf } from './ledger.ts'
import { keepsStock, trackedSlots } from './slots.ts'

/** Stock of a store as rows for a spreadsheet. The header is the same in every language. */
export function stockExportRows(state: State, storeId: string, showsCosts: boolean): Array<Array<string | number>> {
  const store = nameOfStore(state, storeId)
  const rows = state.items
    .filter((item) => !item.deleted && keepsStock(item))
    .map((item) => {
      const slots = trackedSlots({ ...state, items: [item] }, { storeId })
      // Valued slot by slot because variants can differ in cost, so the value needn't equal the
      // stock times the cost shown beside it.
      const value = sum(slots, ({ quantity, variantId }) => stockValue(quantity, referenceCost(item, variantId)))
      // Blank cells rather than none keep the columns in line with the header.
      const costCells = showsCosts ? [item.cost ?? 0, value] : ['', '']
      return [item.sku ?? '', item.name, store, stockOf(item, storeId), ...costCells]
    })
  return [['SKU', 'Article', 'Store', 'Stock', 'Cost', 'Stock value'], ...rows]
}
