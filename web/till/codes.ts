import type { Item } from '../../shared/schemas/items.ts'

/** The item that a barcode or SKU names. A variant's own code wins over any item's. */
export function findByCode(text: string, items: readonly Item[]): { item: Item; variantId: string | null } | null {
  const code = text.trim()
  if (!code) return null
  const named = (row: { barcode?: string; sku?: string }) => row.barcode === code || row.sku === code
  const sold = items.filter((item) => item.active !== false && !item.deleted)
  for (const item of sold) {
    const variant = item.variants?.find((row) => row.active !== false && named(row))
    if (variant) return { item, variantId: variant.id }
  }
  const item = sold.find(named)
  return item ? { item, variantId: null } : null
}
