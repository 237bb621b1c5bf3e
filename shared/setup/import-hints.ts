import type { ItemColumn } from '../catalogue/item-csv.ts'

/** How a cell or a heading that an import can't read is written instead, told from what stands there. */

const YES = /^(y|ya|yes|oui|aktif|active|on|benar|v|x|✓)$/i
const NO = /^(t|tidak|no|n|non|nonaktif|inactive|off|salah|-)$/i
const THOUSANDS = /^([\d.,]+) ?(rb|ribu|k)$/i

/** "Rp 18.000,00" is 18000, and "18rb" too; nothing where it may mean several amounts. */
export function amountHint(cell: string): string | undefined {
  const text = cell.replace(/^(rp|idr)\.?\s*|\s*(rp|idr)$|,-$/gi, '').trim()
  const short = THOUSANDS.exec(text)?.[1]?.replace(',', '.')
  if (short) return Number(short) > 0 ? String(Math.round(Number(short) * 1000)) : undefined
  const [, whole = '', decimals = ''] = /^(\d{1,3}(?:[., ]\d{3})*|\d+)(?:[.,](\d{1,2}))?$/.exec(text) ?? []
  return whole && !Number(decimals) ? String(Number(whole.replace(/\D/g, ''))) : undefined
}

export function booleanHint(cell: string): string | undefined {
  if (YES.test(cell)) return 'true'
  return NO.test(cell) ? 'false' : undefined
}

/** "24", "2,5": what a till says is there. */
export function quantityHint(cell: string): number | undefined {
  return /^\d+([.,]\d{1,2})?$/.test(cell) ? Number(cell.replace(',', '.')) : undefined
}

/** The first that fits: "harga beli" is a cost, and any other "harga" a price. */
const HEADINGS: ReadonlyArray<readonly [words: RegExp, column: ItemColumn | 'category' | 'stock']> = [
  // "Stok minimum" and "Lacak stok" are none.
  [/^((sisa|jumlah|total|current) )?(stok|stock|qty)( (awal|akhir|toko|saat ini|sekarang|actuel))?$/i, 'stock'],
  [/beli|modal|hpp|cost|co[uû]t/i, 'cost'],
  [/harga|price|prix|tarif/i, 'price'],
  [/kategori|categ|cat[ée]g/i, 'category'],
  [/barcode|code-barres|ean/i, 'barcode'],
  [/sku|kode|code|r[ée]f/i, 'sku'],
  [/nama|name|nom|produk|barang|product|article|item|menu|^(layanan|jasa|perawatan|service|prestation)$/i, 'name'],
]

/** The column that each heading means: its own name, or what it reads like among those still missing; null for none. */
export function guessColumns(headings: readonly string[], known: readonly string[]): Array<string | null> {
  const free = new Set(HEADINGS.map(([, column]) => column).filter((column) => !headings.includes(column)))
  return headings.map((heading) => {
    if (known.includes(heading)) return heading
    const column = HEADINGS.find(([words, name]) => free.has(name) && words.test(heading))?.[1] ?? null
    if (column) free.delete(column)
    return column
  })
}

/** "“Harga” → price" for each heading that is none of the columns; what reads like none stands by itself. */
export function headingHints(headings: readonly string[], known: readonly string[]): string {
  const guesses = guessColumns(headings, known)
  return headings
    .flatMap((heading, at) => {
      if (known.includes(heading)) return []
      return guesses[at] ? `“${heading}” → ${guesses[at]}` : `“${heading}”`
    })
    .join(', ')
}
