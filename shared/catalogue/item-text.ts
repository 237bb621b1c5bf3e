import type { Item } from '../schemas/items.ts'

const searchTexts = new WeakMap<Item, string>()

/** Name and codes in lower case. Cached, since each keystroke searches thousands of items. */
export function itemSearchText(item: Item): string {
  const cached = searchTexts.get(item)
  if (cached !== undefined) return cached
  const codes = (item.variants ?? []).flatMap(({ sku, barcode }) => [sku, barcode])
  const text = [item.name, item.sku, item.barcode, ...codes].filter(Boolean).join(' ').toLowerCase()
  searchTexts.set(item, text)
  return text
}
