import { tileAvailability } from '../catalogue/tiles.ts'
import { rowById } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import type { SlipLine } from './rows.ts'

/** The unavailable part of lines that are about to be sent: 2 of 3 if 1 is left. */
export const unavailableLines = (state: State, storeId: string, lines: readonly SlipLine[], at: string): SlipLine[] =>
  lines.flatMap((line) => {
    const item = rowById(state.items, line.itemId)
    const { paused, portions } = tileAvailability(state, storeId, item, line.variantId, at)
    const lacking = item?.active === false || paused ? line.quantity : -(portions?.left ?? 0)
    const quantity = Math.min(line.quantity, lacking)
    return quantity > 0 ? { ...line, quantity } : []
  })
