/*
 * Matches a trimmed code exactly against the items on sale, trying the active variants of all
 * items before any item's own code.
 */
import type { Item } from '../../shared/schemas/items.ts'

/** Finds an item by barcode or SKU. A variant's code takes precedence. */
export function findByCode(text: string, items: readonly Item[]): { item: Item; variantId: string | null } | null {
  const code = text.trim()
  // An empty code would otherwise match a row whose barcode or SKU is an empty string.
  if (!code) return null
  const hasCode = (row: { barcode?: string; sku?: string }) => row.barcode === code || row.sku === code
  const onSale = items.filter((item) => item.active !== false && !item.deleted)
  for (const item of onSale) {
    const variant = item.variants?.find((row) => row.active !== false && hasCode(row))
    if (variant) return { item, variantId: variant.id }
  }
  const item = onSale.find(hasCode)
  return item ? { item, variantId: null } : null
}
