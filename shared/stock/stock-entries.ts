import { isActive } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { State } from '../state/model.ts'

/** The things that can be counted, ordered or received, as somebody looks for them or scans them. */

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
  /** The code names an item with several variants: its first one stands for them. */
  ambiguous: boolean
}

interface Found extends StockEntry {
  text: string
  codes: readonly string[]
}

const eligible = (item: Item): boolean => item.active !== false && !item.deleted && item.trackStock !== false
const activeVariants = (item: Item) => (item.variants ?? []).filter(isActive)
const codesOf = ({ sku, barcode }: Pick<Item | Variant, 'sku' | 'barcode'>) =>
  [sku, barcode].flatMap((code) => code || [])

function found(item: Item, variant?: Variant): Found {
  const variantName = variant?.name ?? ''
  const label = variant ? `${item.name} · ${variantName}` : item.name
  const codes = [...codesOf(item), ...(variant ? codesOf(variant) : [])].map((code) => code.toLowerCase())
  const named = { itemId: item.id, ...(variant && { variantId: variant.id }), name: item.name, variantName, label }
  return { ...named, text: label.toLowerCase(), codes }
}

const known = new WeakMap<readonly Item[], readonly Found[]>()

/** Made once for a catalogue: a search reads all of it at every key. */
function allOf(items: readonly Item[]): readonly Found[] {
  const made =
    known.get(items) ??
    items
      .filter(eligible)
      .flatMap((item) =>
        item.variants?.length ? activeVariants(item).map((variant) => found(item, variant)) : found(item),
      )
  known.set(items, made)
  return made
}

/** Null when nothing of it matches. */
function rankOf({ text, codes }: Found, words: string): number | null {
  if (codes.includes(words)) return 0
  if (text.startsWith(words)) return 1
  if (text.includes(words)) return text.split(/[\s·]+/).some((word) => word.startsWith(words)) ? 2 : 3
  return codes.some((code) => code.startsWith(words)) ? 4 : null
}

/** Everything that can be counted, in the order of the catalogue. */
export const stockEntries = ({ items }: Pick<State, 'items'>): StockEntry[] =>
  allOf(items).map(({ text, codes, ...entry }) => entry)

/** The best matches first. */
export function searchEntries({ items }: Pick<State, 'items'>, query: string, limit = 8): StockEntry[] {
  const words = query.trim().toLowerCase()
  if (!words) return []
  const { compare } = new Intl.Collator()
  return allOf(items)
    .flatMap((entry) => {
      const rank = rankOf(entry, words)
      return rank === null ? [] : { entry, rank }
    })
    .sort((a, b) => a.rank - b.rank || compare(a.entry.label, b.entry.label))
    .slice(0, limit)
    .map(({ entry: { text, codes, ...entry } }) => entry)
}

/** What a scanned code names; a variant's own code wins over any item's. */
export function codeEntry({ items }: Pick<State, 'items'>, raw: string): CodeMatch | null {
  const code = raw.trim()
  if (!code) return null
  const stocked = items.filter(eligible)
  const has = (row: Pick<Item | Variant, 'sku' | 'barcode'>) => row.barcode === code || row.sku === code
  for (const item of stocked) {
    const variant = activeVariants(item).find(has)
    if (variant) return { item, itemId: item.id, variantId: variant.id, ambiguous: false }
  }
  const item = stocked.find(has)
  if (!item) return null
  const [first, second] = activeVariants(item)
  return { item, itemId: item.id, ...(first && { variantId: first.id }), ambiguous: second !== undefined }
}
