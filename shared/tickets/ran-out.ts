import { tileAvailability } from '../catalogue/tiles.ts'
import { rowById } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import type { SlipLine } from './rows.ts'

/** Dishes that a station is about to get, and that were switched off or ran out since. Of 3 where 1 was left, that is 2. */
export const ranOut = (state: State, storeId: string, lines: readonly SlipLine[], at: string): SlipLine[] =>
  lines.flatMap((line) => {
    const item = rowById(state.items, line.itemId)
    const { paused, portions } = tileAvailability(state, storeId, item, line.variantId, at)
    const lacking = item?.active === false || paused ? line.quantity : -(portions?.left ?? 0)
    const quantity = Math.min(line.quantity, lacking)
    return quantity > 0 ? { ...line, quantity } : []
  })
