import { itemText } from '../../shared/catalogue/item-text.ts'
import { tileLabels } from '../../shared/catalogue/tile-labels.ts'
import { isActive } from '../../shared/core/validate.ts'
import type { Category } from '../../shared/schemas/catalogue.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { State } from '../../shared/state/model.ts'
import { remembered } from '../ui/remembered.ts'

/** The items behind the tiles. All that is done over the whole catalogue is done once, never at a tap. */

export const ALL_ITEMS = 'all'
export const FAVORITES = '__favorites'

/** The favourites and the tiles being arranged come from the whole catalogue. */
const everyItem = (category: string) => category === ALL_ITEMS || category === FAVORITES

/** Items that somebody placed come first, in that order. New ones have the place 0 until then. */
export function asPlaced(items: readonly Item[]): readonly Item[] {
  if (!items.some((item) => item.sortOrder)) return items
  const place = (item: Item) => item.sortOrder || Number.POSITIVE_INFINITY
  return items.toSorted((a, b) => (place(a) === place(b) ? 0 : place(a) - place(b)))
}

const sameNames = (a: readonly Item[], b: readonly Item[]) =>
  a.length === b.length && a.every((item, at) => item.id === b[at]?.id && item.name === b[at]?.name)

interface Asked {
  category: string
  search: string
  /** Rows of the catalogue that the basket froze; those added since can't be sold in it. */
  frozen: number | null
}

export function createTileCatalogue() {
  let tileLabelCache: { items: readonly Item[]; labels: Map<string, string> } = { items: [], labels: new Map() }
  const [known, counted] = [remembered<readonly Item[]>(), remembered<number>()]

  function labels(items: readonly Item[]): Map<string, string> {
    if (tileLabelCache.items === items) return tileLabelCache.labels
    const kept = sameNames(tileLabelCache.items, items) ? tileLabelCache.labels : tileLabels(items)
    tileLabelCache = { items, labels: kept }
    return kept
  }

  /** The items that match, in the order of the till. */
  const matching = ({ items }: State, { category, search, frozen }: Asked): readonly Item[] =>
    known([items, category, search, frozen], () => {
      const words = search.toLowerCase()
      const found = items.filter(
        (item, at) =>
          (frozen === null || at < frozen) &&
          item.active !== false &&
          !item.deleted &&
          (everyItem(category) || item.categoryId === category) &&
          (!words || itemText(item).includes(words)),
      )
      return asPlaced(found)
    })

  /** How many items are on sale at all. */
  const countActive = (items: readonly Item[]): number => counted([items], () => items.filter(isActive).length)

  return { labels, matching, countActive }
}

/** The live row of an item's category, else the frozen one, else its bare id: enough for a colour. */
export function categoryOf(item: Item, live: readonly Category[], frozen?: readonly Category[]) {
  const id = item.categoryId
  if (!id) return undefined
  return live.find((row) => row.id === id) ?? frozen?.find((row) => row.id === id) ?? { id }
}
