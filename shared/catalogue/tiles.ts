import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { CategoryWindow } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierOption } from '../schemas/modifiers.ts'
import type { SaleWindow } from '../schemas/recipes.ts'
import type { Favorite, IngredientPolicy, OutOfHours } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import type { Goods } from '../stock/goods.ts'
import { stockOf } from '../stock/ledger.ts'
import { availabilityRowsFor, type ItemQuantity } from './availability-rows.ts'
import { offsetOrDefault } from './business-clock.ts'
import { latestPauseEnd, tightestCount } from './portions.ts'
import { promotionActive } from './promotions.ts'

export const DEFAULT_PORTION_ALERT = 2

/** The store's rule for items with an ingredient that is out of stock: tills warn, refuse the item, or ignore it. */
export function storeIngredientPolicy(state: State, storeId: string): IngredientPolicy {
  return findById(state.stores, storeId)?.ingredientOut ?? 'warn'
}

/** The store's rule for items outside their sale hours: tills grey them out, or hide them. */
export function storeOutOfHours(state: State, storeId: string): OutOfHours {
  return findById(state.stores, storeId)?.outOfHours ?? 'grey'
}

/** The number of portions left from which the store's tills warn. */
export function storePortionAlert(state: State, storeId: string): number {
  return findById(state.stores, storeId)?.portionAlert ?? DEFAULT_PORTION_ALERT
}

type Hours = Pick<SaleWindow, 'days' | 'startTime' | 'endTime'> | CategoryWindow

/** The item's own sale hours, or those of its category. */
function saleHours(state: State, item: Item | null | undefined): readonly Hours[] {
  const { days, startTime, endTime } = item?.availability ?? {}
  if (days || startTime || endTime) {
    return [{ ...(days && { days }), ...(startTime && { startTime }), ...(endTime && { endTime }) }]
  }
  return (item?.categoryId && findById(state.categories, item.categoryId)?.availability) || []
}

/** Returns the item's sale hours in `windows`. `ok` is true if it is within them, or has none. */
export function inWindow(
  state: State,
  item: Item | null | undefined,
  at: string,
): { ok: boolean; windows: readonly Hours[] } {
  const windows = saleHours(state, item)
  const options = { at, offsetMinutes: offsetOrDefault(state.settings?.utcOffsetMinutes) }
  return { ok: !windows.length || windows.some((window) => promotionActive(window, options)), windows }
}

function isOutOfStock(state: State, storeId: string, { itemId, variantId }: Goods): boolean {
  const item = rowById(state.items, itemId)
  return !!item && item.trackStock !== false && !(stockOf(item, storeId, variantId) > 0)
}

/** True if a tracked ingredient of the recipe is out of stock. */
export function ingredientOut(state: State, storeId: string, item: Item | null | undefined): boolean {
  return item?.components?.some((component) => isOutOfStock(state, storeId, component)) ?? false
}

export function optionIngredientOut(
  state: State,
  storeId: string,
  option: Pick<ModifierOption, 'ingredient'> | null | undefined,
): boolean {
  return option?.ingredient ? isOutOfStock(state, storeId, option.ingredient) : false
}

type TileReason = 'paused' | 'portions' | 'hours' | 'ingredient' | ''

interface TileOptions {
  openTickets?: boolean
  /** Quantities in the till's basket that aren't on an open ticket yet. */
  reserved?: readonly ItemQuantity[]
}

/** Checks if a tile can be sold now, and why not. Only a hint for the till: the engine accepts sales all the same. */
export function tileAvailability(
  state: State,
  storeId: string,
  item: Item | null | undefined,
  variantId: string | null,
  at: string,
  { openTickets = true, reserved = [] }: TileOptions = {},
) {
  const rows = item ? availabilityRowsFor(state, storeId, item.id, variantId) : []
  const until = latestPauseEnd(rows, at)
  const portions = tightestCount(state, rows, at, openTickets, reserved)
  const { ok, windows } = inWindow(state, item, at)
  const policy = storeIngredientPolicy(state, storeId)
  const ingredient = policy !== 'allow' && ingredientOut(state, storeId, item)
  const out = !!portions && portions.left <= 0

  let reason: TileReason = ''
  if (until) reason = 'paused'
  else if (out) reason = 'portions'
  else if (!ok) reason = 'hours'
  else if (ingredient && policy === 'block') reason = 'ingredient'
  return {
    paused: until !== null,
    until,
    portions,
    low: !!portions && !out && portions.left <= storePortionAlert(state, storeId),
    out,
    window: windows,
    outOfHours: !ok,
    hidden: !ok && storeOutOfHours(state, storeId) === 'hide',
    ingredient,
    blocked: reason !== '',
    reason,
  }
}

type TileVerdict = ReturnType<typeof tileAvailability>

/** True if the item is paused, or more was ordered than there is. */
export const hasRunOut = ({ paused, portions }: Pick<TileVerdict, 'paused' | 'portions'>): boolean =>
  paused || (portions !== null && portions.left < 0)

/** Skips favourites whose item or variant is gone, or whose item is switched off. */
export function storeFavorites(state: State, storeId: string): Favorite[] {
  return (findById(state.stores, storeId)?.favorites ?? []).filter(({ itemId, variantId }) => {
    const item = rowById(state.items, itemId)
    return !!item && item.active !== false && (variantId === undefined || !!findById(item.variants, variantId))
  })
}
