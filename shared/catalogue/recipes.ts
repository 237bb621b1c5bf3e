/*
 * Turns recipes into the ingredient rows that a sale keeps, and works out costs, stock changes,
 * refunds and remaining portions from them. A sale freezes the components with names, costs and
 * quantities, so later steps read the frozen rows and not the current recipe. componentKey joins
 * these steps: merging and refunds find an ingredient by it. The last functions answer what can be
 * sold now, from stock and from the stores and hours of an item.
 */
import { fail } from '../core/errors.ts'
import { mulMoney, sum } from '../core/money.ts'
import { assertMoney, assertQuantity, findById, roundQuantity } from '../core/validate.ts'
import type { FrozenComponent, SaleLine } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { Component, SaleWindow } from '../schemas/recipes.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { liveUnitCost } from '../stock/costing.ts'
import { pooledAt, stockOf } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import { alerting, lowStockThreshold, statusOf } from '../stock/thresholds.ts'
import { promotionActive } from './promotions.ts'

export function componentKey(component: { itemId: string; variantId?: string | null }): string {
  // A missing and a null variant give the same key, such as "water:", so rows from either form
  // match.
  return `${component.itemId}:${component.variantId ?? ''}`
}

/**
 * `units` is the number of dishes sold: 0.25 per dish and 2 dishes give a totalQuantity of 0.5.
 * Names and unit cost are copied, so a later change to the ingredient doesn't alter the sale.
 */
function freezeComponent(state: State, component: Component, units: number, storeId: string | null): FrozenComponent {
  const { itemId } = component
  const ingredient = findById(state.items, itemId)
  if (!ingredient || ingredient.active === false) {
    return fail('COMPONENT_UNAVAILABLE', `Ingredient ${itemId} is unavailable`)
  }
  // Recipes are one level deep; availablePortions depends on this, as it reads the stock of each
  // ingredient directly.
  if (ingredient.components?.length) fail('COMPOSITE_NESTING_UNSUPPORTED', 'A recipe cannot contain another recipe')
  const variant = findById(ingredient.variants, component.variantId) ?? null
  if (component.variantId && (!variant || variant.active === false)) {
    fail('COMPONENT_UNAVAILABLE', 'Ingredient variant is unavailable')
  }

  const quantity = assertQuantity(component.quantity, 'component.quantity')
  const totalQuantity = roundQuantity(quantity * units)
  // If the ingredient got variants after the recipe was written, nobody knows which one is used.
  const isCountable = variant !== null || !storeId || pooledAt(ingredient, storeId)
  const isTracked = ingredient.trackStock !== false && isCountable
  // Without this check a very small sale would use a tracked ingredient and leave its stock as it
  // was. For example, 0.3 × 0.001 rounds to 0.
  if (isTracked && totalQuantity === 0) {
    fail('COMPONENT_QUANTITY_TOO_SMALL', 'Ingredient consumption is below the 0.001 stock precision')
  }
  // Zero is still possible here for an ingredient that isn't tracked, as the check above stops
  // only tracked ones.
  assertQuantity(totalQuantity, 'component.totalQuantity', { allowZero: true })
  const reference = assertMoney(variant?.cost ?? ingredient.cost ?? 0, 'ingredient.cost')
  return {
    itemId,
    itemName: ingredient.name,
    variantId: variant?.id ?? null,
    variantName: variant?.name ?? null,
    quantity,
    totalQuantity,
    unitCost: liveUnitCost(state, ingredient, variant, storeId, reference),
    tracked: isTracked,
  }
}

/**
 * Copies the ingredients for a number of units, with their current costs. Without a store, their reference costs are
 * used.
 */
export function freezeComponents(
  state: State,
  item: { components?: readonly Component[] },
  units: number,
  storeId: string | null,
): FrozenComponent[] {
  return (item.components ?? []).map((component) => freezeComponent(state, component, units, storeId))
}

/** Merges rows with the same ingredient and variant into the first of them. */
function mergeRows<T extends { itemId: string; variantId?: string | null }>(
  rows: readonly T[],
  add: (row: T, repeated: T) => T,
): T[] {
  const merged = new Map<string, T>()
  for (const row of rows) {
    const key = componentKey(row)
    const first = merged.get(key)
    // Setting an existing key keeps its place in a Map, so merged rows stay in the order in which
    // their ingredients first appear.
    merged.set(key, first ? add(first, row) : row)
  }
  return [...merged.values()]
}

export function mergeComponents(components: readonly Component[]): Component[] {
  return mergeRows(components, (row, repeated) => ({
    ...row,
    quantity: roundQuantity(row.quantity + repeated.quantity),
  }))
}

/** Merges options with the same ingredient into one row, since refunds find it by its key. */
export function freezeOptionComponents(
  state: State,
  options: ReadonlyArray<{ ingredient?: Component }>,
  units: number,
  storeId: string | null,
): FrozenComponent[] {
  // Options without an ingredient vanish, because flatMap drops the empty list. Merging comes
  // before freezing, so the rounding and the check for too small a quantity see the sum and not
  // each option.
  const components = mergeComponents(options.flatMap(({ ingredient }) => ingredient ?? []))
  return freezeComponents(state, { components }, units, storeId)
}

/**
 * Adds only the two quantities; names, unit cost and the tracked flag stay those of the first row.
 */
export function mergeFrozenComponents(rows: readonly FrozenComponent[]): FrozenComponent[] {
  return mergeRows(rows, (row, repeated) => ({
    ...row,
    quantity: roundQuantity(row.quantity + repeated.quantity),
    totalQuantity: roundQuantity(row.totalQuantity + repeated.totalQuantity),
  }))
}

/** The cost of one unit sold, not rounded. */
export function componentUnitCost(components: readonly FrozenComponent[]): number {
  // Uses the quantity per unit, not totalQuantity, which already includes the units;
  // componentCostTotal multiplies by them later and rounds once.
  return sum(components, (component) => component.unitCost * component.quantity)
}

/** @public */
export function componentCostTotal(components: readonly FrozenComponent[], units: number): number {
  return assertMoney(mulMoney(componentUnitCost(components), units), 'recipe.costTotal')
}

export function componentStockChanges(
  components: readonly FrozenComponent[] | undefined,
  storeId: string,
  sign: 1 | -1,
  type: string,
  reason: string,
): StockChange[] {
  // Rows with nothing to move are left out, such as those of a refund whose share was already
  // returned.
  return (components ?? [])
    .filter((component) => component.tracked && component.totalQuantity > 0)
    .map(({ itemId, variantId, totalQuantity }) => {
      // A sign of -1 takes the ingredients out of stock, as for a sale, and 1 puts them back.
      return { itemId, variantId, storeId, delta: roundQuantity(sign * totalQuantity), type, reason }
    })
}

/**
 * The ingredients that a refund returns: those of all units refunded so far, minus what earlier refunds returned. So
 * all refunds add up exactly.
 */
export function refundComponents(
  components: readonly FrozenComponent[] | undefined,
  line: Pick<SaleLine, 'quantity'>,
  returnedQuantities: ReadonlyMap<string, number>,
  refundedUnits: number,
): FrozenComponent[] {
  // `refundedUnits` counts this refund as well as the earlier ones. The keys of
  // `returnedQuantities` must come from componentKey, because a key that isn't found counts as
  // nothing returned yet.
  return (components ?? []).map((component) => {
    const { totalQuantity } = component
    // Once the whole line is refunded, the stored total itself is due, so the last refund also
    // makes up for the rounding of earlier shares.
    const dueQuantity =
      refundedUnits >= line.quantity ? totalQuantity : roundQuantity((totalQuantity * refundedUnits) / line.quantity)
    return {
      ...component,
      totalQuantity: roundQuantity(dueQuantity - (returnedQuantities.get(componentKey(component)) ?? 0)),
    }
  })
}

/**
 * The stock of an item or, if it has a recipe, the portions that its ingredients are enough for. Null if there is no
 * limit.
 */
export function availablePortions(
  state: State,
  item: Item | null | undefined,
  storeId = MAIN_STORE,
  variantId?: string | null,
): number | null {
  if (!item || item.menu) return null
  // `variantId` matters only here. For a dish, the recipe itself names the variant of each
  // ingredient.
  if (!item.components?.length) return item.trackStock === false ? null : stockOf(item, storeId, variantId)
  const portions = item.components.flatMap((component) => {
    const ingredient = findById(state.items, component.itemId)
    // An ingredient that is unknown, untracked or has no positive quantity sets no limit; the last
    // condition also prevents a division by zero.
    if (!ingredient || ingredient.trackStock === false || component.quantity <= 0) return []
    // Rounding before floor corrects binary fractions: 0.3 / 0.1 gives 2.9999999999999996, which
    // floor alone would turn into 2 portions and not 3.
    return Math.floor(roundQuantity(stockOf(ingredient, storeId, component.variantId) / component.quantity))
  })
  // Math.min without arguments is Infinity, so an empty list has to become null first.
  return portions.length ? Math.min(...portions) : null
}

export function stockLevel(state: State, item: Item, storeId = MAIN_STORE, variantId?: string | null) {
  const quantity = availablePortions(state, item, storeId, variantId)
  const threshold = lowStockThreshold(state, item)
  const status = statusOf(quantity, threshold)
  return { quantity, threshold, low: alerting(status), out: status === 'out' }
}

export type StockLevel = ReturnType<typeof stockLevel>

/** Without an instant, sale hours are ignored, so that an open ticket can still be paid after them. */
export function itemAvailability(
  item: { availability?: SaleWindow },
  options: { storeId?: string; at?: string; offsetMinutes?: number } = {},
): { available: true } | { available: false; reason: 'store' | 'hours' } {
  const { storeId = MAIN_STORE, at, offsetMinutes = 480 } = options
  // Everything but the stores goes into `hours`, which is empty if the item has no limits in time.
  const { storeIds = [], ...hours } = item.availability ?? {}
  if (storeIds.length && !storeIds.includes(storeId)) return { available: false, reason: 'store' }
  // `hours` goes in without the stores, which were checked above. promotionActive gets no storeId
  // here and would compare them with the main store, so an item sold only in 'annex' would be
  // refused there.
  if (at && Object.keys(hours).length && !promotionActive(hours, { at, offsetMinutes })) {
    return { available: false, reason: 'hours' }
  }
  return { available: true }
}
