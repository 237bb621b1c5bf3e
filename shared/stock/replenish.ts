import { fail } from '../core/errors.ts'
import { findById, isActive } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { PURCHASE_TYPES } from './bought.ts'
import { pooledAt, stockOf } from './ledger.ts'
import { keepsStock } from './slots.ts'
import { variantLabel } from './thresholds.ts'

/** What every reading of restocking shares: its defaults, the kinds of movement that it tells apart, and its slots. */

export const REPLENISH_DEFAULTS = Object.freeze({
  /** Business days whose sales tell the demand. */
  days: 42,
  minDays: 14,
  maxDays: 90,
  /** Days of sales that an order covers beyond the supplier's lead time. */
  horizon: 14,
  leadTimeDays: 7,
  dormantDays: 60,
  method: 'sales',
} as const)

export const SALE_TYPES: readonly string[] = ['sale', 'sale_component']
/** What other shops take is what a warehouse sells. */
export const EXIT_TYPES: readonly string[] = [
  'transfer_out',
  'transfer_shipped',
  'transfer_shipment',
  'staff_transfer_shipped',
]
/** How goods come in from another shop. */
export const ARRIVAL_TYPES: readonly string[] = ['transfer_in', 'transfer_received', 'staff_transfer_received']
export const RECEIPT_TYPES: readonly string[] = [...PURCHASE_TYPES, ...ARRIVAL_TYPES]

export function isWarehouse(store: Pick<Store, 'kind'>): boolean {
  return store.kind === 'warehouse'
}

export function restocked(item: Item): boolean {
  return keepsStock(item) && item.kind !== 'value'
}

/** The quantities that an item keeps at a store: one, or one for each variant on sale. */
export function slotsOf(item: Item, storeId: string): Array<{ variantId: string | null }> {
  if (!restocked(item)) return []
  if (pooledAt(item, storeId)) return [{ variantId: null }]
  return (item.variants ?? []).filter(isActive).map(({ id }) => ({ variantId: id }))
}

/** What names a slot in every list. */
export interface SlotName {
  itemId: string
  variantId: string | null
  name: string
  variantName: string
}

/** Every slot of a store's active items, in the order of the catalogue. */
export function storeSlots(state: State, storeId: string) {
  return state.items.filter(isActive).flatMap((item) =>
    slotsOf(item, storeId).map(({ variantId }) => ({
      item,
      variantId,
      stock: stockOf(item, storeId, variantId),
      names: { itemId: item.id, variantId, name: item.name, variantName: variantLabel(item, variantId) },
    })),
  )
}

export type StoreSlot = ReturnType<typeof storeSlots>[number]

export function knownStore(state: State, storeId: unknown): Store {
  return findById(state.stores, storeId) ?? fail('UNKNOWN_STORE', `unknown store "${storeId}"`)
}

/** No day can be told from an instant at either end of what a date can hold. */
const END_OF_TIME = Date.UTC(10_000, 0)

/** The instant that a caller reads at: nothing here looks at a clock. */
export function instantOf(at: string | number): number {
  const instant = typeof at === 'number' ? at : Date.parse(at)
  return instant >= 0 && instant < END_OF_TIME ? instant : fail('INVALID_FILTER', 'at must be an instant')
}

export function wholeDays(value: number, name: string, min: number, max: number): number {
  const valid = Number.isInteger(value) && value >= min && value <= max
  return valid ? value : fail('INVALID_FILTER', `${name} must be an integer from ${min} to ${max}`)
}
