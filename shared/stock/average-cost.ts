import { fail } from '../core/errors.ts'
import { MAX_MONEY, valueById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { CostSource, MovementValuation, StockMovement } from './rows.ts'

/** The perpetual weighted average cost of every slot, kept apart from the catalogue. */

export const UNIT_COST_DECIMALS = 4
const SCALE = 10 ** UNIT_COST_DECIMALS
const POOLED = '_'

/** Whether the shop costs its sales at the moving average; otherwise at the cost typed on the catalogue. */
export function averageCosting(state: State): boolean {
  return state.settings.costing === 'average'
}

export function roundUnitCost(value: number): number {
  return Math.round(value * SCALE) / SCALE || 0
}

/** Stock values are whole amounts; a half goes up, also below zero. */
export function stockValue(quantity: number, unitCost: number): number {
  return Math.round(quantity * unitCost) || 0
}

export function assertUnitCost(value: unknown, path: string): number {
  if (typeof value !== 'number' || !(value >= 0 && value <= MAX_MONEY)) {
    return fail('INVALID_UNIT_COST', `${path} must be a cost between 0 and the maximum amount`)
  }
  if (value !== roundUnitCost(value)) {
    fail('INVALID_UNIT_COST', `${path} allows at most ${UNIT_COST_DECIMALS} decimals`)
  }
  return value
}

export function costSlot(variantId: string | null | undefined): string {
  return variantId || POOLED
}

export function recordedCost(state: State, itemId: string, storeId: string, variantId: string | null): number | null {
  return valueById(valueById(valueById(state.stockCosts, itemId), storeId), costSlot(variantId)) ?? null
}

/** The map exists from the first cost on, so that a shop that never had one stores nothing. */
export function recordCost(
  state: State,
  itemId: string,
  storeId: string,
  variantId: string | null,
  unitCost: number,
): void {
  state.stockCosts ??= {}
  const stores = valueById(state.stockCosts, itemId) ?? {}
  state.stockCosts[itemId] = stores
  stores[storeId] = { ...valueById(stores, storeId), [costSlot(variantId)]: unitCost }
}

export function referenceCost(item: Item, variantId: string | null): number {
  const variant = variantId ? item.variants?.find((entry) => entry.id === variantId) : undefined
  return variant?.cost ?? item.cost ?? 0
}

/** What one unit of a slot is worth today. */
export function costOf(
  state: State,
  item: Item,
  storeId: string,
  variantId: string | null = null,
): { unitCost: number; source: CostSource } {
  const average = recordedCost(state, item.id, storeId, variantId)
  if (average !== null) return { unitCost: average, source: 'average' }
  const unitCost = referenceCost(item, variantId)
  return { unitCost, source: unitCost > 0 ? 'reference' : 'none' }
}

/** Stock that ran out, or was never valued, has no say: the average starts again at the entry's cost. */
export function averageCost(before: number, costBefore: number | null, quantity: number, unitCost: number): number {
  if (before <= 0 || costBefore === null) return roundUnitCost(unitCost)
  return roundUnitCost((before * costBefore + quantity * unitCost) / (before + quantity))
}

/** A change that passed every check and waits to be written. */
export interface PlannedChange {
  item: Item
  storeId: string
  variantId: string | null
  /** The variant that was named for a pooled slot. */
  named: string | null | undefined
  before: number
  after: number
  quantity: number
  type: string
  reason: string
  unitCost: number | undefined
  valued: boolean
  countedAt?: string | undefined
  /** The count that saw the change already: this row of it keeps what was counted. */
  count?: StockMovement
}

/** Values one change at its slot's cost; an entry with a cost of its own moves the average. */
export function valuation(state: State, change: PlannedChange): MovementValuation {
  const { item, storeId, variantId, quantity } = change
  const average = recordedCost(state, item.id, storeId, variantId)
  if (change.valued && change.unitCost !== undefined && change.unitCost > 0 && quantity > 0) {
    const unitCost = roundUnitCost(change.unitCost)
    // What was there before the first purchase counts at its cost in the catalogue.
    const stocked = (average ?? referenceCost(item, variantId)) || null
    const costAfter = averageCost(change.before, stocked, quantity, unitCost)
    recordCost(state, item.id, storeId, variantId, costAfter)
    return { unitCost, value: stockValue(quantity, unitCost), costBefore: average, costAfter }
  }
  if (average !== null) return { unitCost: average, value: stockValue(quantity, average), costAfter: average }
  if (!averageCosting(state)) return {}
  const { unitCost, source } = costOf(state, item, storeId, variantId)
  return { unitCost, value: stockValue(quantity, unitCost), costAfter: unitCost, costSource: source }
}
