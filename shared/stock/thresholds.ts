import { findById, isActive, isPlainObject } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { itemHasVariants, stockOf } from './ledger.ts'

/** The one rule that says when stock is low, for every list, badge and digest. */

export const LOW_STOCK_DEFAULT = 5

export type StockStatus = 'ok' | 'low' | 'out'
type ThresholdSource = 'item' | 'shop' | 'default'

interface StockThreshold {
  threshold: number
  source: ThresholdSource
}

export interface StockSlot extends StockThreshold {
  variantId: string | null
  variantName: string
  quantity: number
  status: StockStatus
}

const WORST_FIRST: readonly StockStatus[] = ['out', 'low', 'ok']

export function stockThreshold(state: State, item: Item): StockThreshold {
  const candidates: ReadonlyArray<readonly [unknown, ThresholdSource]> = [
    [item.lowStockThreshold, 'item'],
    [item.reorderPoint, 'item'],
    [state.settings.lowStockThreshold, 'shop'],
  ]
  for (const [value, source] of candidates) {
    if (value === undefined || value === null || value === '') continue
    const threshold = Number(value)
    if (Number.isFinite(threshold)) return { threshold, source }
  }
  return { threshold: LOW_STOCK_DEFAULT, source: 'default' }
}

export function lowStockThreshold(state: State, item: Item): number {
  return stockThreshold(state, item).threshold
}

/** A threshold of 0 turns the low-stock alert off, but never the one for no stock. */
export function statusOf(quantity: number, threshold: number): StockStatus
export function statusOf(quantity: number | null, threshold: number): StockStatus | null
export function statusOf(quantity: number | null, threshold: number): StockStatus | null {
  if (quantity === null) return null
  if (quantity <= 0) return 'out'
  return threshold > 0 && quantity <= threshold ? 'low' : 'ok'
}

/** True if the stock is low or out. */
export function alerting(status: StockStatus | null): boolean {
  return status === 'low' || status === 'out'
}

export const isSoldIn = ({ availability }: Item, storeId: string): boolean =>
  !availability?.storeIds?.length || availability.storeIds.includes(storeId)

/** True if a shop sells an item, has some, or needs it as an ingredient. Others cause no alerts. */
export const isKeptIn = (state: State, item: Item, storeId: string): boolean =>
  isSoldIn(item, storeId) ||
  stockOf(item, storeId) !== 0 ||
  state.items.some((dish) => dish.components?.some(({ itemId }) => itemId === item.id) && isSoldIn(dish, storeId)) ||
  ingredientUsers(state, item.id).length > 0

export function variantLabel(item: Item | undefined, variantId: string | null): string {
  return findById(item?.variants, variantId)?.name ?? ''
}

/** Variants that aren't sold any more are listed while some are left, and cause no alert. */
export function stockSlots(state: State, item: Item | null | undefined, storeId = MAIN_STORE): StockSlot[] {
  if (!item || item.trackStock === false || item.components?.length) return []
  const isPerVariant = itemHasVariants(item) && isPlainObject(item.stockByStore?.[storeId])
  const { threshold, source } = stockThreshold(state, item)
  return (isPerVariant ? (item.variants ?? []) : [null]).flatMap((variant): StockSlot[] => {
    const quantity = stockOf(item, storeId, variant?.id)
    const isSold = !variant || isActive(variant)
    if (!isSold && !quantity) return []
    const status = isSold ? statusOf(quantity, threshold) : 'ok'
    return [{ variantId: variant?.id ?? null, variantName: variant?.name ?? '', quantity, threshold, source, status }]
  })
}

/** The status of one variant's slot, or the worst of all; null if the item keeps no stock. */
export function stockStatus(
  state: State,
  item: Item | null | undefined,
  storeId = MAIN_STORE,
  variantId: string | null = null,
): StockStatus | null {
  const slots = stockSlots(state, item, storeId).filter(
    (slot) => variantId === null || slot.variantId === null || slot.variantId === variantId,
  )
  return WORST_FIRST.find((status) => slots.some((slot) => slot.status === status)) ?? null
}

/** The item's slots that are low or out of stock. None if the shop doesn't keep the item. */
export function stockAlerts(state: State, item: Item | null | undefined, storeId = MAIN_STORE): StockSlot[] {
  const alerts = stockSlots(state, item, storeId).filter((slot) => alerting(slot.status))
  return item && alerts.length && isKeptIn(state, item, storeId) ? alerts : []
}

/** Groups with an option that uses this item as an ingredient. */
export function ingredientUsers(state: State, itemId: string): ModifierGroup[] {
  return rowsOf<ModifierGroup>(state, 'modifierGroups').filter((group) =>
    group.options.some((option) => option.ingredient?.itemId === itemId),
  )
}
