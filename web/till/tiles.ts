/*
 * Works out what the till needs to know about an item: a price from the price lists, why it is
 * unavailable, its stock level and the lowest negotiable price. tilePricer does the work that is
 * the same for all tiles once and returns a function to call per item, so a grid should reuse one
 * pricer; tileListPrice builds a new one for each call. No results are kept between calls.
 */
import { offsetOrDefault } from '../../shared/catalogue/business-clock.ts'
import { orderTypePriceList, typeListIds } from '../../shared/catalogue/order-types.ts'
import {
  eligibleLists,
  listUnitPrice,
  negotiationFloor,
  type PriceContext,
  resolveLinePrice,
} from '../../shared/catalogue/price-lists.ts'
import { itemAvailability, type StockLevel, stockLevel } from '../../shared/catalogue/recipes.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import type { State } from '../../shared/state/model.ts'

/** Answers the till's questions about single items, with the engine's rules. */

export type TillPriceContext = PriceContext & { orderTypeId?: string }

export type TileListPrice = { hidden: true } | { hidden?: undefined; price: number; catalogPrice: number; name: string }

/** Determines the price lists once for all tiles. */
export function tilePricer(state: State, context: TillPriceContext): (item: Item | undefined) => TileListPrice | null {
  if (!state.priceLists?.length) return () => null
  const type = findById<OrderType>(state.orderTypes, context.orderTypeId)
  const typeList = type ? orderTypePriceList(state, type) : null
  const orderTypeListIds = typeListIds(state)
  // Lists that belong to order types are taken out here, so that one applies only through the
  // chosen type, whose list is then put first.
  const generalLists = eligibleLists(state, context).filter((list) => !orderTypeListIds.has(list.id))
  const lists = typeList ? [typeList, ...generalLists] : generalLists

  return (item) => {
    // With variants or a variable price there is no single price to show on the tile.
    if (!item || item.variablePrice || item.variants?.length) return null
    try {
      if (typeList && listUnitPrice(typeList, item, null)?.hidden) return { hidden: true }
      const found = resolveLinePrice(lists, item, null)
      if (!found || found.price === item.price) return null
      return { price: found.price, catalogPrice: item.price, name: found.priceList.name }
    } catch {
      // If the price can't be resolved, the tile counts as hidden instead of showing a price that
      // may not hold.
      return { hidden: true }
    }
  }
}

/** Null if no price list changes the item's price. @public */
export const tileListPrice = (state: State, item: Item, context: TillPriceContext): TileListPrice | null =>
  tilePricer(state, context)(item)

type UnavailableReason = 'store' | 'hours' | ''

export function unavailableReason(
  state: State,
  item: Item | undefined,
  storeId: string,
  at = new Date().toISOString(),
): UnavailableReason {
  if (!item?.availability) return ''
  const verdict = itemAvailability(item, {
    storeId,
    at,
    offsetMinutes: offsetOrDefault(state.settings.utcOffsetMinutes),
  })
  return verdict.available ? '' : verdict.reason
}

export const tileStock = (state: State, item: Item, storeId: string): StockLevel => stockLevel(state, item, storeId)

/** Null if the price isn't negotiable. */
export function negotiableFloor(item: Item, listPrice: number): number | null {
  // A missing percentage and 0 both mean not negotiable. Otherwise the floor is capped at the list
  // price.
  const percent = item.negotiable?.maxPercent
  return percent ? Math.min(listPrice, negotiationFloor(listPrice, percent)) : null
}
