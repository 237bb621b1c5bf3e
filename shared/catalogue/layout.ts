/*
 * Applies a command that sets the order of categories or items, or the favourites of one store.
 * `reorderCatalog` picks the branch by `data.target`, and each branch checks its input completely
 * before it edits a row, so a refused command leaves the order and favourites as they were. The
 * order is kept in `sortOrder` on the rows.
 */
import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertArray, assertEnum, assertId, findById, type PlainObject } from '../core/validate.ts'
import type { Category } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import { type Favorite, validateFavorites } from '../schemas/stores.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

const MAX_REORDERED = 5000
/** Leaves room to place a row between two others. */
const ORDER_STEP = 10

function setFavorites(state: State, input: PlainObject): void {
  const data = allowKeys(input, ['target', 'storeId', 'favorites'], 'data')
  const stored = findById(state.stores, assertId(data.storeId, 'data.storeId'))
  if (!stored) fail('UNKNOWN_STORE', 'data.storeId names an unknown store')
  const favorites = validateFavorites(data.favorites ?? [], 'data.favorites', {}, { state })
  const store = editRow(state.stores, stored)
  // An empty or missing list removes the field, so a store isn't left with an empty array.
  if (favorites.length) store.favorites = favorites
  else delete store.favorites
}

/**
 * Rows that aren't listed keep their `sortOrder`. The ids b, a give b 10 and a 20. Numbering
 * starts at 10 again with each command, also if it sorts just one category.
 */
function reorderRows(state: State, input: PlainObject, target: 'categories' | 'items'): void {
  const isItems = target === 'items'
  const data = allowKeys(input, isItems ? ['target', 'ids', 'categoryId'] : ['target', 'ids'], 'data')
  const ids = assertArray(data.ids, 'data.ids', { min: 1, max: MAX_REORDERED })
  const categoryId = data.categoryId == null ? null : assertId(data.categoryId, 'data.categoryId')
  if (categoryId !== null && !findById(state.categories, categoryId)) {
    fail('UNKNOWN_CATEGORY', 'data.categoryId names an unknown category')
  }
  // A row leaves the map once it is placed, so a repeated id is no longer found and fails like an
  // unknown one.
  const unplacedRows = new Map(state[target].map((row) => [row.id, row]))
  const orderedRows = ids.map((entry, index) => {
    const path = `data.ids[${index}]`
    const id = assertId(entry, path)
    const row = unplacedRows.get(id)
    if (!row) {
      return fail(
        isItems ? 'UNKNOWN_ITEM' : 'UNKNOWN_CATEGORY',
        `${path} names an unknown or repeated ${isItems ? 'item' : 'category'}`,
      )
    }
    // With a category given, a single item from elsewhere refuses the whole command. Without one,
    // items of different categories can be sorted together.
    if (categoryId !== null && !('categoryId' in row && row.categoryId === categoryId)) {
      fail('UNKNOWN_ITEM', `${path} is not in category "${categoryId}"`)
    }
    unplacedRows.delete(id)
    return row
  })
  const rows: Array<Item | Category> = state[target]
  for (const [index, row] of orderedRows.entries())
    editRow<Item | Category>(rows, row).sortOrder = (index + 1) * ORDER_STEP
}

export type CatalogOrder =
  | { target: 'categories'; ids: string[] }
  | { target: 'items'; ids: string[]; categoryId?: string | null }
  | { target: 'favorites'; storeId: string; favorites: Favorite[] }

/** Sorts the categories or items on the till, or sets a store's favourites. The last command applied wins. */
export function reorderCatalog(state: State, { data }: Command<CatalogOrder>): void {
  const target = assertEnum(data.target, ['categories', 'items', 'favorites'], 'data.target')
  if (target === 'favorites') setFavorites(state, data)
  else reorderRows(state, data, target)
}
