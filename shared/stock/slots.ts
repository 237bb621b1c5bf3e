import { findById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'

/** Stock of an item, or of one of its variants, at a store. */
export interface TrackedSlot {
  item: Item
  storeId: string
  variantId: string | null
  quantity: number
}

/** Recipes have no stock of their own, only that of their ingredients. */
export function keepsStock(item: Item): boolean {
  return item.trackStock !== false && !item.components?.length
}

/** Sale price of one unit. */
export function slotPrice(item: Item, variantId: string | null): number {
  return findById(item.variants, variantId)?.price ?? item.price ?? 0
}

/** Limits a stock card or a valuation to a part of the stock. */
export interface SlotFilter {
  storeId?: string | null
  itemId?: string | null
  variantId?: string | null
}

/**
 * The slots that match the filter, in the order in which items and their stock are stored. Recipes and goods whose
 * stock isn't tracked have none.
 */
export function trackedSlots(state: State, { storeId, itemId, variantId }: SlotFilter = {}): TrackedSlot[] {
  return state.items.flatMap((item) => {
    if ((itemId && item.id !== itemId) || !keepsStock(item)) return []
    const stores = item.stockByStore ?? (item.stock === undefined ? {} : { main: item.stock })
    return Object.entries(stores).flatMap(([store, entry]): TrackedSlot[] => {
      if (storeId && store !== storeId) return []
      const slots: Array<[string | null, number]> = typeof entry === 'number' ? [[null, entry]] : Object.entries(entry)
      return slots
        .filter(([variant]) => !variantId || variant === variantId)
        .map(([variant, quantity]) => ({ item, storeId: store, variantId: variant, quantity }))
    })
  })
}
