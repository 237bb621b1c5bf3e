import { getOrCreate } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { newestWith } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { costOf, stockValue } from './average-cost.ts'
import { demandWindow } from './demand.ts'
import { incomingAt } from './incoming.ts'
import { pastPrice, supplierPrice } from './past-stock.ts'
import { boughtItem } from './purchase-movements.ts'
import { wholeUp } from './refill.ts'
import { reorderRule } from './reorder-rules.ts'
import {
  assertDays,
  assertInstant,
  REPLENISH_DEFAULTS,
  requireStore,
  type SlotName,
  type StoreSlot,
  storeSlots,
} from './replenish.ts'

/** Suggested orders by supplier, so that the stock lasts until the delivery after this one. */

export interface SuggestedLine extends SlotName {
  quantity: number
  need: number
  pack: number
  stock: number
  incoming: number
  target: number
  /** Null if the target comes from the shop's own rule. */
  velocity: number | null
  unitCost: number
  amount: number
  basis: 'max' | 'velocity'
}

export interface SupplierSuggestion {
  supplierId: string | null
  supplierName: string
  leadTimeDays: number
  orderNote: string
  lines: SuggestedLine[]
  total: number
}

export interface InsufficientRow extends SlotName {
  sold: number
  usableDays: number
}

interface SuggestionOptions {
  storeId: string
  /** Limits the suggestions to one supplier, or with null to items without one. */
  supplierId?: string | null
  horizon?: number
  days?: number
  at: string | number
  /** Stores whose purchase prices the reader may see; all if omitted. */
  pricesOf?: readonly string[] | null
}

const MAX_HORIZON = 365

/** Number of units in a purchase pack; 1 if the item comes in no packs. */
export function packOf({ packSize }: Pick<Item, 'packSize'>): number {
  return packSize !== undefined && Number.isFinite(packSize) && packSize > 0 ? packSize : 1
}

/** Last purchase price of a unit in the stores of `pricesOf`, else its current cost. */
function lastPurchaseCost(
  state: State,
  { item, variantId }: StoreSlot,
  storeId: string,
  pricesOf: SuggestionOptions['pricesOf'],
): number {
  for (const row of newestWith(state.stockMovements, boughtItem, item.id)) {
    if (variantId !== null && row.variantId !== variantId) continue
    if (pricesOf && !pricesOf.includes(row.storeId)) continue
    const price = supplierPrice(state, row)
    if (price > 0) return price
  }
  return pastPrice(state, item.id, variantId, pricesOf) ?? costOf(state, item, storeId, variantId).unitCost
}

export function supplierLeadDays(state: State, supplierId: string | null | undefined): number {
  return findById(state.suppliers, supplierId)?.leadTimeDays ?? REPLENISH_DEFAULTS.leadTimeDays
}

function roundUpToPacks(item: Item, need: number): number {
  const pack = packOf(item)
  return pack > 1 ? roundQuantity(Math.ceil(need / pack - 1e-9) * pack) : wholeUp(item, need)
}

/** Yields after each row that it reads. */
export function* suggestionSteps(state: State, options: SuggestionOptions) {
  const store = requireStore(state, options.storeId)
  const horizon = assertDays(options.horizon ?? REPLENISH_DEFAULTS.horizon, 'horizon', 0, MAX_HORIZON)
  const days = options.days ?? REPLENISH_DEFAULTS.days
  const at = assertInstant(options.at)
  const slotDemand = demandWindow(state, store, at, days)
  const incomingQuantity = incomingAt(state, store.id)
  /** Slots that were in stock for too few days to suggest a quantity. */
  const insufficient: InsufficientRow[] = []

  /**
   * The quantity that a slot should hold; null if nothing is suggested for it. Slots that were in stock for too few
   * days go to `insufficient`, unless they have stock and sold none.
   */
  function* targetLevel(
    slot: StoreSlot,
    incoming: number,
  ): Generator<void, Pick<SuggestedLine, 'target' | 'velocity'> | null> {
    const { item, variantId, stock, names } = slot
    const { min, max } = reorderRule(item, store.id, variantId) ?? {}
    if (max !== undefined) {
      return min !== undefined && roundQuantity(stock + incoming) > min ? null : { target: max, velocity: null }
    }
    const { velocity, sold, usableDays, ...demand } = yield* slotDemand(item, variantId)
    if (!demand.insufficient)
      return { target: velocity * (supplierLeadDays(state, item.supplierId) + horizon), velocity }
    if (sold > 0 || stock <= 0) insufficient.push({ ...names, sold, usableDays })
    return null
  }

  const groups = new Map<string | null, SupplierSuggestion>()
  const newGroup = (supplierId: string | null): SupplierSuggestion => {
    const { name = '', orderNote = '' } = findById(state.suppliers, supplierId) ?? {}
    const leadTimeDays = supplierLeadDays(state, supplierId)
    return { supplierId, supplierName: name, leadTimeDays, orderNote, lines: [], total: 0 }
  }

  for (const slot of storeSlots(state, store.id)) {
    yield
    const { item, variantId, stock, names } = slot
    const supplierId = item.supplierId ?? null
    if (options.supplierId !== undefined && options.supplierId !== supplierId) continue
    const incoming = incomingQuantity(item.id, variantId)
    const level = yield* targetLevel(slot, incoming)
    const need = level ? level.target - stock - incoming : 0
    const quantity = need > 0 ? roundUpToPacks(item, need) : 0
    if (!level || quantity <= 0) continue
    const unitCost = lastPurchaseCost(state, slot, store.id, options.pricesOf)
    const amount = stockValue(quantity, unitCost)
    const group = getOrCreate(groups, supplierId, () => newGroup(supplierId))
    group.total += amount
    group.lines.push({
      ...names,
      quantity,
      need: roundQuantity(need),
      pack: packOf(item),
      stock,
      incoming,
      target: roundQuantity(level.target),
      velocity: level.velocity,
      unitCost,
      amount,
      basis: level.velocity === null ? 'max' : 'velocity',
    })
  }
  const suppliers = [...groups.values()].sort(
    (a, b) => a.supplierName.localeCompare(b.supplierName) || String(a.supplierId).localeCompare(String(b.supplierId)),
  )
  return { storeId: store.id, horizon, days, at: new Date(at).toISOString(), suppliers, insufficient }
}

export const orderSuggestions = (...search: Parameters<typeof suggestionSteps>) => runToEnd(suggestionSteps(...search))

export type OrderSuggestions = ReturnType<typeof orderSuggestions>
