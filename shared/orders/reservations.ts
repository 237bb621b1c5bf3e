import { findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { Engagement, EngagementLine, Reservation } from './rows.ts'
import { orderSettings } from './settings.ts'

/** Goods that lie in the stock as themselves: what is made of others can't be set aside. */
const isKept = ({ trackStock, components, menu }: Item): boolean => trackStock !== false && !components?.length && !menu

/** What is there for a line: what was ordered in counts once it came. */
const inStock = ({ quantity, toOrder, received = 0 }: EngagementLine): number =>
  toOrder === undefined ? quantity : roundQuantity(quantity - toOrder + received)

/** The stock that an order sets aside, as its lines stand. */
export function reservationsOf(state: State, { kind, storeId, lines }: Pick<Engagement, 'kind' | 'storeId' | 'lines'>) {
  if (kind === 'order' && !orderSettings(state).reserveStock) return []
  return lines.flatMap((line): Reservation[] => {
    const item = findById(state.items, line.itemId)
    const quantity = inStock(line)
    if (!item || quantity <= 0 || !isKept(item)) return []
    return [{ lineId: line.id, itemId: line.itemId, variantId: line.variantId ?? null, storeId, quantity }]
  })
}
