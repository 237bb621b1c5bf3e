import { fail } from '../core/errors.ts'
import { findById, isActive } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { isRestockable } from './replenish.ts'

/** Stock of other stores, for tills that know only their own. Has quantities, never costs. */

/**
 * In bytes: above it, the state sent to tills leaves the map out and they ask item by item.
 * @public
 */
export const STOCK_ELSEWHERE_BUDGET = 100_000

/** The key of a store that keeps one quantity for all variants. */
export const POOLED_SLOT = '_'

/** By slot, then by store. */
export type ElsewhereStores = Record<string, Record<string, number>>
type ElsewhereMap = Record<string, ElsewhereStores>

interface ElsewhereOptions {
  /** The till's own store. */
  exceptStoreId?: string | null
}

function positiveSlots(item: Item, storeIds: readonly string[]): ElsewhereStores {
  const slots: ElsewhereStores = {}
  for (const storeId of storeIds) {
    const entry = item.stockByStore?.[storeId] ?? {}
    const stock = typeof entry === 'number' ? { [POOLED_SLOT]: entry } : entry
    for (const [slot, quantity] of Object.entries(stock)) {
      if (quantity > 0) slots[slot] = { ...slots[slot], [storeId]: quantity }
    }
  }
  return slots
}

/** Null if the business has only one store. */
export function stockElsewhere(state: State, { exceptStoreId = null }: ElsewhereOptions = {}): ElsewhereMap | null {
  const activeStores = state.stores.filter(isActive)
  if (activeStores.length < 2) return null
  const storeIds = activeStores.map(({ id }) => id).filter((id) => id !== exceptStoreId)
  const items = state.items.filter((item) => item.active !== false && isRestockable(item))
  const entries = items.map((item): [string, ElsewhereStores] => [item.id, positiveSlots(item, storeIds)])
  return Object.fromEntries(entries.filter(([, slots]) => Object.keys(slots).length))
}

export function stockElsewhereOf(
  state: State,
  itemId: string,
  options: ElsewhereOptions = {},
): { itemId: string; stores: ElsewhereStores } {
  const item = findById(state.items, itemId) ?? fail('UNKNOWN_ITEM', 'Unknown item')
  return { itemId, stores: stockElsewhere({ ...state, items: [item] }, options)?.[itemId] ?? {} }
}

/** Time of the latest movement that a map of this state includes. @public */
export function stockElsewhereAt(state: State): string | null {
  return state.stockMovements.reduce<string | null>((last, { at }) => (last === null || at > last ? at : last), null)
}
