/*
 * Writes items as CSV text and collects their SKUs and barcodes. The key order of COLUMN_READERS
 * sets the column order: ITEM_COLUMNS is derived from it, and both the header and the rows follow
 * that list.
 */
import { csv } from '../core/csv.ts'
import type { Item } from '../schemas/items.ts'

/** The catalogue as CSV, with one row per item. The file can be edited in a spreadsheet and imported again. */

const COLUMN_READERS = {
  id: (item) => item.id,
  name: (item) => item.name,
  sku: (item) => item.sku ?? '',
  barcode: (item) => item.barcode ?? '',
  price: (item) => item.price,
  // An absent cost is written as 0, so the file can't tell it from a stored 0.
  cost: (item) => item.cost ?? 0,
  categoryId: (item) => item.categoryId ?? '',
  variablePrice: (item) => String(item.variablePrice === true),
  // Absent means true here and for active, but false for variablePrice.
  trackStock: (item) => String(item.trackStock !== false),
  active: (item) => String(item.active !== false),
  variants: (item) => (item.variants?.length ? JSON.stringify(item.variants) : ''),
  stockByStore: (item) => JSON.stringify(item.stockByStore ?? {}),
} satisfies Record<string, (item: Item) => string | number>

export type ItemColumn = keyof typeof COLUMN_READERS
export const ITEM_COLUMNS = Object.keys(COLUMN_READERS) as readonly ItemColumn[]

export const itemCell = (item: Item, column: ItemColumn): string | number => COLUMN_READERS[column](item)

export function itemsCSV(items: readonly Item[]): string {
  const rows = items.filter((item) => !item.deleted).map((item) => ITEM_COLUMNS.map((column) => itemCell(item, column)))
  return csv([ITEM_COLUMNS, ...rows])
}

export interface ItemCode {
  key: 'sku' | 'barcode'
  code: string
}

/** SKUs and barcodes of an item and its variants. */
export function codesOf(item: Pick<Item, 'sku' | 'barcode' | 'variants'>): ItemCode[] {
  // Codes aren't merged: an item and a variant with the same SKU give two entries.
  return [item, ...(item.variants ?? [])]
    .flatMap(({ sku = '', barcode = '' }): ItemCode[] => [
      { key: 'sku', code: sku },
      { key: 'barcode', code: barcode },
    ])
    .filter(({ code }) => code !== '')
}
