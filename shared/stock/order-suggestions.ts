import { newestWith } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import { getOrCreate } from '../receipts/amounts.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { costOf, stockValue } from './average-cost.ts'
import { boughtItem } from './bought.ts'
import { demandWindow } from './demand.ts'
import { incomingAt } from './incoming.ts'
import { pastPrice, supplierPrice } from './past-stock.ts'
import { wholeUp } from './refill.ts'
import { reorderRule } from './reorder-rules.ts'
import {
  instantOf,
  knownStore,
  REPLENISH_DEFAULTS,
  type SlotName,
  type StoreSlot,
  storeSlots,
  wholeDays,
} from './replenish.ts'

/** What to order from each supplier, so that a store lasts until the delivery after this one. */

export interface SuggestedLine extends SlotName {
  quantity: number
  need: number
  pack: number
  stock: number
  incoming: number
  target: number
  /** Null where the shop's own rule says how much to keep. */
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
  /** One supplier's items, or with null those without a supplier. */
  supplierId?: string | null
  horizon?: number
  days?: number
  at: string | number
  /** The stores whose purchase prices the reader may see; all where none are named. */
  pricesOf?: readonly string[] | null
}

const MAX_HORIZON = 365

export function packOf({ packSize }: Pick<Item, 'packSize'>): number {
  return packSize !== undefined && Number.isFinite(packSize) && packSize > 0 ? packSize : 1
}

/** What one unit cost when it was last bought, in any store whose prices are asked for; else what the shop counts it at. */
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

export function leadTimeOf(state: State, supplierId: string | null | undefined): number {
  return findById(state.suppliers, supplierId)?.leadTimeDays ?? REPLENISH_DEFAULTS.leadTimeDays
}

function wholePacks(item: Item, need: number): number {
  const pack = packOf(item)
  return pack > 1 ? roundQuantity(Math.ceil(need / pack - 1e-9) * pack) : wholeUp(item, need)
}

export function orderSuggestions(state: State, options: SuggestionOptions) {
  const store = knownStore(state, options.storeId)
  const horizon = wholeDays(options.horizon ?? REPLENISH_DEFAULTS.horizon, 'horizon', 0, MAX_HORIZON)
  const days = options.days ?? REPLENISH_DEFAULTS.days
  const at = instantOf(options.at)
  const demandOf = demandWindow(state, store, at, days)
  const incomingOf = incomingAt(state, store.id)
  /** Too little of them was sold to say how much to order. */
  const insufficient: InsufficientRow[] = []

  /** How much a slot should hold; null for one that is left alone. */
  const targetOf = (slot: StoreSlot, arriving: number): Pick<SuggestedLine, 'target' | 'velocity'> | null => {
    const { item, variantId, stock, names } = slot
    const { min, max } = reorderRule(item, store.id, variantId) ?? {}
    if (max !== undefined) {
      return min !== undefined && roundQuantity(stock + arriving) > min ? null : { target: max, velocity: null }
    }
    const { velocity, sold, usableDays, ...demand } = demandOf(item, variantId)
    if (!demand.insufficient) return { target: velocity * (leadTimeOf(state, item.supplierId) + horizon), velocity }
    if (sold > 0 || stock <= 0) insufficient.push({ ...names, sold, usableDays })
    return null
  }

  const groups = new Map<string | null, SupplierSuggestion>()
  const newGroup = (supplierId: string | null): SupplierSuggestion => {
    const { name = '', orderNote = '' } = findById(state.suppliers, supplierId) ?? {}
    const leadTimeDays = leadTimeOf(state, supplierId)
    return { supplierId, supplierName: name, leadTimeDays, orderNote, lines: [], total: 0 }
  }

  for (const slot of storeSlots(state, store.id)) {
    const { item, variantId, stock, names } = slot
    const supplierId = item.supplierId ?? null
    if (options.supplierId !== undefined && options.supplierId !== supplierId) continue
    const incoming = incomingOf(item.id, variantId)
    const wanted = targetOf(slot, incoming)
    const need = wanted ? wanted.target - stock - incoming : 0
    const quantity = need > 0 ? wholePacks(item, need) : 0
    if (!wanted || quantity <= 0) continue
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
      target: roundQuantity(wanted.target),
      velocity: wanted.velocity,
      unitCost,
      amount,
      basis: wanted.velocity === null ? 'max' : 'velocity',
    })
  }
  const suppliers = [...groups.values()].sort(
    (a, b) => a.supplierName.localeCompare(b.supplierName) || String(a.supplierId).localeCompare(String(b.supplierId)),
  )
  return { storeId: store.id, horizon, days, at: new Date(at).toISOString(), suppliers, insufficient }
}

export type OrderSuggestions = ReturnType<typeof orderSuggestions>
