import type { ItemColumn } from '../catalogue/item-csv.ts'

/** Suggests how to correct cells and headings that an import can't read. */

const YES = /^(y|ya|yes|oui|aktif|active|on|benar|v|x|✓)$/i
const NO = /^(t|tidak|no|n|non|nonaktif|inactive|off|salah|-)$/i
const THOUSANDS = /^([\d.,]+) ?(rb|ribu|k)$/i

/**
 * "Rp 18.000,00" and "18rb" give 18000, "1.500rb" gives 1500000; an ambiguous text gives nothing. Other programs save
 * average costs with decimals: these are rounded. 833.33 may also be 833,330 that a spreadsheet has shortened.
 */
export function amountHint(cell: string, isCost = false): string | undefined {
  const text = cell.replace(/^(rp|idr)\.?\s*|\s*(rp|idr)$|,-$/gi, '').trim()
  const [, thousands] = THOUSANDS.exec(text) ?? []
  const [, whole, decimals = '0'] = /^(\d{1,3}(?:[., ]\d{3})*|\d+)(?:[.,](\d{1,2}))?$/.exec(thousands ?? text) ?? []
  if (!whole) return undefined
  const value = Number(`${whole.replace(/\D/g, '')}.${decimals}`)
  if (thousands) return value > 0 ? String(Math.round(value * 1000)) : undefined
  return Number.isInteger(value) || (isCost && value >= 1000) ? String(Math.round(value)) : undefined
}

export function booleanHint(cell: string): string | undefined {
  if (YES.test(cell)) return 'true'
  return NO.test(cell) ? 'false' : undefined
}

const QUANTITY = /^(\d+|\d{1,3}(?:\.\d{3})+(?=,)|\d{1,3}(?:,\d{3})+(?=\.))(?:[.,](\d{1,2}))?$/

/** A stock figure as other tills export it: "24", "2,5" or "1.250,00". "1.250" alone is ambiguous. */
export function quantityHint(cell: string): number | undefined {
  const [, whole, decimals = '0'] = QUANTITY.exec(cell) ?? []
  return whole === undefined ? undefined : Number(`${whole.replace(/\D/g, '')}.${decimals}`)
}

/** The first match counts: "harga beli" is a cost, and any other "harga" a price. */
const HEADINGS: ReadonlyArray<readonly [words: RegExp, column: ItemColumn | 'category' | 'stock']> = [
  // Must not match "Stok minimum" and "Lacak stok".
  [/^((sisa|jumlah|total|current) )?(stok|stock|qty)( (awal|akhir|toko|saat ini|sekarang|actuel))?$/i, 'stock'],
  [/beli|modal|hpp|cost|co[uû]t/i, 'cost'],
  [/harga|price|prix|tarif/i, 'price'],
  [/kategori|categ|cat[ée]g/i, 'category'],
  [/barcode|code-barres|ean/i, 'barcode'],
  [/sku|kode|code|r[ée]f/i, 'sku'],
  [/nama|name|nom|produk|barang|product|article|item|menu|^(layanan|jasa|perawatan|service|prestation)$/i, 'name'],
]

/**
 * Finds the column that each heading means: the one of that name, or the first missing one that it resembles. Null if
 * there is none.
 */
export function guessColumns(headings: readonly string[], columns: readonly string[]): Array<string | null> {
  const freeColumns = new Set(HEADINGS.map(([, column]) => column).filter((column) => !headings.includes(column)))
  return headings.map((heading) => {
    if (columns.includes(heading)) return heading
    const column = HEADINGS.find(([words, name]) => freeColumns.has(name) && words.test(heading))?.[1] ?? null
    if (column) freeColumns.delete(column)
    return column
  })
}

/** Lists the unknown headings once, with the column that each resembles, if any: "“Harga” → price, “Durasi”". */
export function headingHints(headings: readonly string[], columns: readonly string[]): string {
  const guesses = guessColumns(headings, columns)
  const hints = headings.flatMap((heading, index) => {
    if (columns.includes(heading)) return []
    return guesses[index] ? `“${heading}” → ${guesses[index]}` : `“${heading}”`
  })
  return [...new Set(hints)].join(', ')
}
