import { findById, isActive } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { stockOf } from './ledger.ts'

/** Content of price labels, and how many of them to print. */

export interface LabelEntry {
  itemId: string
  variantId: string | null
  quantity: number
}

/** Null if the item or its variant no longer exists. */
export function labelData(
  state: State,
  { itemId, variantId }: Pick<LabelEntry, 'itemId' | 'variantId'>,
  { money, storeName = '' }: { money(amount: number): string; storeName?: string },
) {
  const item = findById(state.items, itemId)
  const variant = findById(item?.variants, variantId)
  if (!item || (variantId && !variant)) return null
  const unit = item.soldByWeight && item.unit ? ` / ${item.unit}` : ''
  return {
    itemId,
    variantId: variantId || null,
    name: item.name,
    variantName: variant?.name ?? '',
    priceText: item.variablePrice ? '' : money((variant ?? item).price ?? 0) + unit,
    // The item's own code would ring up the item, and not this variant of it.
    barcode: (variant ?? item).barcode ?? '',
    sku: variant?.sku || item.sku || '',
    store: storeName,
  }
}

/** Missing texts are empty. */
export type Label = NonNullable<ReturnType<typeof labelData>>

/** A label for each piece in stock, and at least one. Goods sold by weight or without tracked stock get one. */
export function catalogEntries(state: State, itemIds: readonly string[], storeId: string): LabelEntry[] {
  return itemIds.flatMap((itemId): LabelEntry[] => {
    const item = findById(state.items, itemId)
    if (!item) return []
    const variants = (item.variants ?? []).filter(isActive)
    const slots = item.variants?.length ? variants.map(({ id }) => id) : [null]
    const isCounted = item.trackStock !== false && !item.soldByWeight
    return slots.map((variantId) => {
      const stock = isCounted ? Math.floor(stockOf(item, storeId, variantId)) : 1
      return { itemId, variantId, quantity: Math.max(1, stock) }
    })
  })
}

/** A label for each piece received. */
export function receivedEntries(lines: ReadonlyArray<Partial<LabelEntry>>): LabelEntry[] {
  const entries = new Map<string, LabelEntry>()
  for (const { itemId, variantId = null, quantity } of lines) {
    const pieces = Math.max(0, Math.round(Number(quantity) || 0))
    if (!itemId || !pieces) continue
    const key = JSON.stringify([itemId, variantId])
    const previous = entries.get(key)?.quantity ?? 0
    entries.set(key, { itemId, variantId, quantity: previous + pieces })
  }
  return [...entries.values()]
}
