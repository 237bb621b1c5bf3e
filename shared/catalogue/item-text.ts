import type { Item } from '../schemas/items.ts'

const texts = new WeakMap<Item, string>()

/** All that an item is searched by, in lower case; made once, since a search reads it of thousands at every key. */
export function itemText(item: Item): string {
  const known = texts.get(item)
  if (known !== undefined) return known
  const codes = (item.variants ?? []).flatMap(({ sku, barcode }) => [sku, barcode])
  const text = [item.name, item.sku, item.barcode, ...codes].filter(Boolean).join(' ').toLowerCase()
  texts.set(item, text)
  return text
}
