import { fail } from '../core/errors.ts'
import { MAX_MONEY, valueById } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { CostSource, MovementValuation, StockMovement } from './rows.ts'

/** The moving weighted average cost of every slot, stored apart from the catalogue. */

export const UNIT_COST_DECIMALS = 4
const COST_SCALE = 10 ** UNIT_COST_DECIMALS
const POOLED_SLOT = '_'

/** True if sales are costed at the average cost of their goods. If not, the cost in the catalogue is used. */
export function averageCosting(state: State): boolean {
  return state.settings.costing === 'average'
}

export function roundUnitCost(value: number): number {
  return Math.round(value * COST_SCALE) / COST_SCALE || 0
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

/** The key of a slot in `stockCosts`. */
export function costSlot(variantId: string | null | undefined): string {
  return variantId || POOLED_SLOT
}

export function recordedCost(state: State, itemId: string, storeId: string, variantId: string | null): number | null {
  return valueById(valueById(valueById(state.stockCosts, itemId), storeId), costSlot(variantId)) ?? null
}

/**
 * States that have copied `stockCosts`, which they share with earlier ones until then. A copy for each line of a delivery
 * would take seconds.
 */
const statesWithOwnCosts = new WeakSet<State>()

/** Creates `stockCosts` with the first cost, so that shops without costs store nothing. */
export function recordCost(
  state: State,
  itemId: string,
  storeId: string,
  variantId: string | null,
  unitCost: number,
): void {
  const costs = (statesWithOwnCosts.has(state) && state.stockCosts) || { ...state.stockCosts }
  const stores = valueById(costs, itemId)
  const slots = { ...valueById(stores, storeId), [costSlot(variantId)]: unitCost }
  costs[itemId] = { ...stores, [storeId]: slots }
  state.stockCosts = costs
  statesWithOwnCosts.add(state)
}

/** Cost in the catalogue: the variant's own, else that of the item. */
export function referenceCost(item: Item, variantId: string | null): number {
  const variant = variantId ? item.variants?.find((entry) => entry.id === variantId) : undefined
  return variant?.cost ?? item.cost ?? 0
}

/** Current cost of one unit of a slot: its average, else the cost in the catalogue. */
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

/**
 * The average after goods came in. If the stock had run out, or had no cost, it restarts at the cost of the new goods.
 */
export function averageCost(
  previousQuantity: number,
  previousCost: number | null,
  quantity: number,
  unitCost: number,
): number {
  if (previousQuantity <= 0 || previousCost === null) return roundUnitCost(unitCost)
  return roundUnitCost((previousQuantity * previousCost + quantity * unitCost) / (previousQuantity + quantity))
}

/** A validated change that is still to be written. */
export interface PlannedChange {
  item: Item
  storeId: string
  variantId: string | null
  /** The variant that the change named, if its slot is pooled. */
  namedVariantId: string | null | undefined
  before: number
  after: number
  quantity: number
  type: string
  reason: string
  unitCost: number | undefined
  valued: boolean
  countedAt?: string | undefined
  /** The count that had already included a late change. Set on the row that cancels that change out. */
  count?: StockMovement
}

/**
 * Returns the value of a change, at its slot's cost. If goods come in at a cost of their own, saves the slot's new
 * average. Empty if the slot has no average and the shop doesn't use them.
 */
export function valuation(state: State, change: PlannedChange): MovementValuation {
  const { item, storeId, variantId, quantity } = change
  const average = recordedCost(state, item.id, storeId, variantId)
  if (change.valued && change.unitCost !== undefined && change.unitCost > 0 && quantity > 0) {
    const unitCost = roundUnitCost(change.unitCost)
    // Stock from before the first purchase counts at its cost in the catalogue.
    const previousCost = (average ?? referenceCost(item, variantId)) || null
    const costAfter = averageCost(change.before, previousCost, quantity, unitCost)
    recordCost(state, item.id, storeId, variantId, costAfter)
    return { unitCost, value: stockValue(quantity, unitCost), costBefore: average, costAfter }
  }
  if (average !== null) return { unitCost: average, value: stockValue(quantity, average), costAfter: average }
  if (!averageCosting(state)) return {}
  const { unitCost, source } = costOf(state, item, storeId, variantId)
  return { unitCost, value: stockValue(quantity, unitCost), costAfter: unitCost, costSource: source }
}
