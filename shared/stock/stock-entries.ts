import { goodsText } from '../core/search-text.ts'
import { isActive, isPlainObject } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { State } from '../state/model.ts'

/** Goods that can be counted, ordered or received, found by text or by a scanned code. */

export interface StockEntry {
  itemId: string
  variantId?: string
  name: string
  variantName: string
  label: string
}

interface CodeMatch {
  item: Item
  itemId: string
  variantId?: string
  /** The code belongs to an item with several variants; `variantId` is the first of them. */
  ambiguous: boolean
}

interface IndexedEntry extends StockEntry {
  text: string
  codes: readonly string[]
}

const isStocked = (item: Item): boolean => item.active !== false && !item.deleted && item.trackStock !== false
const activeVariants = (item: Item) => (item.variants ?? []).filter(isActive)

/** Variants that aren't sold any more can be counted while some are left. */
function stockedVariants({ variants = [], stockByStore = {} }: Item): Variant[] {
  const isLeft = ({ id }: Variant) => Object.values(stockByStore).some((entry) => isPlainObject(entry) && entry[id])
  return variants.filter((variant) => isActive(variant) || isLeft(variant))
}

const itemCodes = ({ sku, barcode }: Pick<Item | Variant, 'sku' | 'barcode'>) =>
  [sku, barcode].flatMap((code) => code || [])

function indexEntry(item: Item, variant?: Variant): IndexedEntry {
  const variantName = variant?.name ?? ''
  const label = variant ? `${item.name} · ${variantName}` : item.name
  const codes = [...itemCodes(item), ...(variant ? itemCodes(variant) : [])].map((code) => code.toLowerCase())
  const entry = { itemId: item.id, ...(variant && { variantId: variant.id }), name: item.name, variantName, label }
  return { ...entry, text: goodsText(label), codes }
}

const entryCache = new WeakMap<readonly Item[], readonly IndexedEntry[]>()

/** Cached for each catalogue, since a search reads all entries at every keystroke. */
function indexedEntries(items: readonly Item[]): readonly IndexedEntry[] {
  const entries =
    entryCache.get(items) ??
    items
      .filter(isStocked)
      .flatMap((item) =>
        item.variants?.length ? stockedVariants(item).map((variant) => indexEntry(item, variant)) : indexEntry(item),
      )
  entryCache.set(items, entries)
  return entries
}

/** Lower is better; null if nothing matches. */
function matchRank({ text, codes }: IndexedEntry, words: string): number | null {
  if (codes.includes(words)) return 0
  if (text.startsWith(words)) return 1
  if (text.includes(words)) return text.split(' ').some((word) => word.startsWith(words)) ? 2 : 3
  return codes.some((code) => code.startsWith(words)) ? 4 : null
}

/** Everything that keeps stock, in the order of the catalogue. */
export const stockEntries = ({ items }: Pick<State, 'items'>): StockEntry[] =>
  indexedEntries(items).map(({ text, codes, ...entry }) => entry)

/** Returns the best matches first. */
export function searchEntries({ items }: Pick<State, 'items'>, query: string, limit = 8): StockEntry[] {
  const words = goodsText(query)
  if (!words) return []
  const { compare } = new Intl.Collator()
  return indexedEntries(items)
    .flatMap((entry) => {
      const rank = matchRank(entry, words)
      return rank === null ? [] : { entry, rank }
    })
    .sort((a, b) => a.rank - b.rank || compare(a.entry.label, b.entry.label))
    .slice(0, limit)
    .map(({ entry: { text, codes, ...entry } }) => entry)
}

/** Finds the goods of a scanned code. Codes of variants take precedence over those of items. */
export function codeEntry({ items }: Pick<State, 'items'>, raw: string): CodeMatch | null {
  const code = raw.trim()
  if (!code) return null
  const stocked = items.filter(isStocked)
  const hasCode = (row: Pick<Item | Variant, 'sku' | 'barcode'>) => row.barcode === code || row.sku === code
  for (const item of stocked) {
    const variant = stockedVariants(item).find(hasCode)
    if (variant) return { item, itemId: item.id, variantId: variant.id, ambiguous: false }
  }
  const item = stocked.find(hasCode)
  if (!item) return null
  const [first, second] = activeVariants(item)
  return { item, itemId: item.id, ...(first && { variantId: first.id }), ambiguous: second !== undefined }
}
