import { itemSearchText } from '../../shared/catalogue/item-text.ts'
import { tileLabels } from '../../shared/catalogue/tile-labels.ts'
import { isActive } from '../../shared/core/validate.ts'
import type { Category } from '../../shared/schemas/catalogue.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { State } from '../../shared/state/model.ts'
import { createMemo } from '../ui/memo.ts'

/** Filters and sorts the items for the tiles. Work on the whole catalogue is cached, so that no tap repeats it. */

export const ALL_ITEMS = 'all'
export const FAVORITES = '__favorites'

/** Favourites may come from any category. */
const includesAllCategories = (category: string) => category === ALL_ITEMS || category === FAVORITES

/** Arranged items come first, in that order. New items have position 0 and follow. */
export function sortByPlace(
  items: readonly Item[],
  placeOf = (item: Item): number | undefined => item.sortOrder,
): readonly Item[] {
  if (!items.some((item) => placeOf(item))) return items
  const sortPosition = (item: Item) => placeOf(item) || Number.POSITIVE_INFINITY
  return items.toSorted((a, b) => (sortPosition(a) === sortPosition(b) ? 0 : sortPosition(a) - sortPosition(b)))
}

const haveSameNames = (a: readonly Item[], b: readonly Item[]) =>
  a.length === b.length && a.every((item, index) => item.id === b[index]?.id && item.name === b[index]?.name)

interface TileFilter {
  category: string
  search: string
  /** The number of items in the basket's catalogue. Later ones can't be sold in it. */
  frozenCount: number | null
}

export function createTileCatalogue() {
  let tileLabelCache: { items: readonly Item[]; labels: Map<string, string> } = { items: [], labels: new Map() }
  const [matchingMemo, countMemo] = [createMemo<readonly Item[]>(), createMemo<number>()]

  function labels(items: readonly Item[]): Map<string, string> {
    if (tileLabelCache.items === items) return tileLabelCache.labels
    const labelsById = haveSameNames(tileLabelCache.items, items) ? tileLabelCache.labels : tileLabels(items)
    tileLabelCache = { items, labels: labelsById }
    return labelsById
  }

  /** The items that match, in the order of the catalogue. */
  const matching = ({ items }: State, { category, search, frozenCount }: TileFilter): readonly Item[] =>
    matchingMemo([items, category, search, frozenCount], () => {
      const query = search.trim().toLowerCase()
      return items.filter(
        (item, index) =>
          (frozenCount === null || index < frozenCount) &&
          item.active !== false &&
          !item.deleted &&
          (includesAllCategories(category) || item.categoryId === category) &&
          (!query || itemSearchText(item).includes(query)),
      )
    })

  const countActive = (items: readonly Item[]): number => countMemo([items], () => items.filter(isActive).length)

  return { labels, matching, countActive }
}

/** The item's category. Falls back to the frozen row, and then to the bare id, which is enough for a colour. */
export function categoryOf(item: Item, live: readonly Category[], frozen?: readonly Category[]) {
  const id = item.categoryId
  if (!id) return undefined
  return live.find((row) => row.id === id) ?? frozen?.find((row) => row.id === id) ?? { id }
}
