import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertArray, assertEnum, assertId, findById, type PlainObject } from '../core/validate.ts'
import type { Category } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import { type Favorite, validateFavorites } from '../schemas/stores.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

const MAX_REORDERED = 5000
/** Leaves room between two tiles for a row that is placed by hand. */
const ORDER_STEP = 10

function setFavorites(state: State, input: PlainObject): void {
  const data = allowKeys(input, ['target', 'storeId', 'favorites'], 'data')
  const known = findById(state.stores, assertId(data.storeId, 'data.storeId'))
  if (!known) fail('UNKNOWN_STORE', 'data.storeId names an unknown store')
  const favorites = validateFavorites(data.favorites ?? [], 'data.favorites', {}, { state })
  const store = editRow(state.stores, known)
  if (favorites.length) store.favorites = favorites
  else delete store.favorites
}

function reorderRows(state: State, input: PlainObject, target: 'categories' | 'items'): void {
  const ofItems = target === 'items'
  const data = allowKeys(input, ofItems ? ['target', 'ids', 'categoryId'] : ['target', 'ids'], 'data')
  const ids = assertArray(data.ids, 'data.ids', { min: 1, max: MAX_REORDERED })
  const categoryId = data.categoryId == null ? null : assertId(data.categoryId, 'data.categoryId')
  if (categoryId !== null && !findById(state.categories, categoryId)) {
    fail('UNKNOWN_CATEGORY', 'data.categoryId names an unknown category')
  }
  const waiting = new Map(state[target].map((row) => [row.id, row]))
  const listed = ids.map((entry, index) => {
    const at = `data.ids[${index}]`
    const id = assertId(entry, at)
    const row = waiting.get(id)
    if (!row) {
      return fail(
        ofItems ? 'UNKNOWN_ITEM' : 'UNKNOWN_CATEGORY',
        `${at} names an unknown or repeated ${ofItems ? 'item' : 'category'}`,
      )
    }
    if (categoryId !== null && !('categoryId' in row && row.categoryId === categoryId)) {
      fail('UNKNOWN_ITEM', `${at} is not in category "${categoryId}"`)
    }
    waiting.delete(id)
    return row
  })
  const rows: Array<Item | Category> = state[target]
  for (const [index, row] of listed.entries()) editRow<Item | Category>(rows, row).sortOrder = (index + 1) * ORDER_STEP
}

export type CatalogOrder =
  | { target: 'categories'; ids: string[] }
  | { target: 'items'; ids: string[]; categoryId?: string | null }
  | { target: 'favorites'; storeId: string; favorites: Favorite[] }

/** The order of categories and tiles on the till, and each store's favourites; the last layout applied wins. */
export function reorderCatalog(state: State, { data }: Command<CatalogOrder>): void {
  const target = assertEnum(data.target, ['categories', 'items', 'favorites'], 'data.target')
  if (target === 'favorites') setFavorites(state, data)
  else reorderRows(state, data, target)
}
