import { editRow } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'

/** Goods that left while they were counted come back into the count, though the shop no longer counts them. */
export function countingItems(state: State, itemIds: readonly string[], apply: () => void): void {
  const uncounted = state.items.filter((item) => item.trackStock === false && itemIds.includes(item.id))
  const count = (trackStock: boolean) => {
    for (const { id } of uncounted) {
      const item = findById(state.items, id)
      if (item) editRow(state.items, item).trackStock = trackStock
    }
  }
  count(true)
  try {
    apply()
  } finally {
    count(false)
  }
}
