import { editRow } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'

/**
 * Runs `apply` with stock tracking switched on. Goods that left while they were tracked must return to the stock, even
 * if tracking was switched off since.
 */
export function withTrackedStock(state: State, itemIds: readonly string[], apply: () => void): void {
  const untrackedItems = state.items.filter((item) => item.trackStock === false && itemIds.includes(item.id))
  const setTracked = (trackStock: boolean) => {
    for (const { id } of untrackedItems) {
      const item = findById(state.items, id)
      if (item) editRow(state.items, item).trackStock = trackStock
    }
  }
  setTracked(true)
  try {
    apply()
  } finally {
    setTracked(false)
  }
}
