import { findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { Engagement, EngagementLine, Reservation } from './rows.ts'
import { orderSettings } from './settings.ts'

/** False for items without stock to reserve: those that aren't counted, and those that are made of others. */
const hasOwnStock = ({ trackStock, components, menu }: Item): boolean =>
  trackStock !== false && !components?.length && !menu

/** The part of a line that the shop has. Goods from a supplier count once they are received. */
const quantityInShop = ({ quantity, toOrder, received = 0 }: EngagementLine): number =>
  toOrder === undefined ? quantity : roundQuantity(quantity - toOrder + received)

/**
 * The stock that the current lines of an order reserve. Plain orders reserve none unless the shop's settings say so.
 */
export function reservationsOf(state: State, { kind, storeId, lines }: Pick<Engagement, 'kind' | 'storeId' | 'lines'>) {
  if (kind === 'order' && !orderSettings(state).reserveStock) return []
  return lines.flatMap((line): Reservation[] => {
    const item = findById(state.items, line.itemId)
    const quantity = quantityInShop(line)
    if (!item || quantity <= 0 || !hasOwnStock(item)) return []
    return [{ lineId: line.id, itemId: line.itemId, variantId: line.variantId ?? null, storeId, quantity }]
  })
}
