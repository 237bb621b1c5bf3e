import { fail } from '../core/errors.ts'
import { findById, isActive } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { pooledAt, stockOf } from './ledger.ts'
import { PURCHASE_TYPES } from './purchase-movements.ts'
import { keepsStock } from './slots.ts'
import { variantLabel } from './thresholds.ts'

/** Shared by all restocking reports: defaults, types of movements, and slots. */

export const REPLENISH_DEFAULTS = Object.freeze({
  /** Business days whose sales count as demand. */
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
/** The demand of a warehouse is what other shops take. */
export const EXIT_TYPES: readonly string[] = [
  'transfer_out',
  'transfer_shipped',
  'transfer_shipment',
  'staff_transfer_shipped',
]
/** Goods that arrive from another shop. */
export const ARRIVAL_TYPES: readonly string[] = ['transfer_in', 'transfer_received', 'staff_transfer_received']
export const RECEIPT_TYPES: readonly string[] = [...PURCHASE_TYPES, ...ARRIVAL_TYPES]

export function isWarehouse(store: Pick<Store, 'kind'>): boolean {
  return store.kind === 'warehouse'
}

export function isRestockable(item: Item): boolean {
  return keepsStock(item) && item.kind !== 'value'
}

/** Slots of an item at a store: a single one, or one for each active variant. */
export function slotsOf(item: Item, storeId: string): Array<{ variantId: string | null }> {
  if (!isRestockable(item)) return []
  if (pooledAt(item, storeId)) return [{ variantId: null }]
  return (item.variants ?? []).filter(isActive).map(({ id }) => ({ variantId: id }))
}

/** Ids and names of a slot, for lists. */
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

export function requireStore(state: State, storeId: unknown): Store {
  return findById(state.stores, storeId) ?? fail('UNKNOWN_STORE', `unknown store "${storeId}"`)
}

/** Business days can't be calculated near the limits of `Date`. */
const MAX_INSTANT = Date.UTC(10_000, 0)

/** Reports get their time from the caller and never read a clock. */
export function assertInstant(at: string | number): number {
  const instant = typeof at === 'number' ? at : Date.parse(at)
  return instant >= 0 && instant < MAX_INSTANT ? instant : fail('INVALID_FILTER', 'at must be an instant')
}

export function assertDays(value: number, name: string, min: number, max: number): number {
  const isValid = Number.isInteger(value) && value >= min && value <= max
  return isValid ? value : fail('INVALID_FILTER', `${name} must be an integer from ${min} to ${max}`)
}
