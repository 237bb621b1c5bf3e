import { hasRunOut, tileAvailability } from '../catalogue/tiles.ts'
import { rowById } from '../core/row-index.ts'
import type { State } from '../state/model.ts'
import type { SlipLine } from './rows.ts'

/** What a station is about to be asked for, and ran out since somebody ordered it; more of it was ordered than there is. */
export const ranOut = (state: State, storeId: string, lines: readonly SlipLine[], at: string): SlipLine[] =>
  lines.filter(({ itemId, variantId, quantity }) => {
    const item = rowById(state.items, itemId)
    return quantity > 0 && (item?.active === false || hasRunOut(tileAvailability(state, storeId, item, variantId, at)))
  })
