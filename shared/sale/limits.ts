import type { ItemQuantity } from '../catalogue/availability-rows.ts'
import { isMenu } from '../catalogue/menus.ts'
import { findItemOption } from '../catalogue/modifiers.ts'
import { orderedQuantities } from '../catalogue/portions.ts'
import { freezeOptionComponents, itemAvailability } from '../catalogue/recipes.ts'
import { hasRunOut, optionIngredientOut, storeIngredientPolicy, tileAvailability } from '../catalogue/tiles.ts'
import { rowById } from '../core/row-index.ts'
import { isActive, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierOption } from '../schemas/modifiers.ts'
import type { State } from '../state/model.ts'
import { isStockShort } from '../stock/ledger.ts'
import { goodsSold } from './line-goods.ts'
import type { BasketLine } from './rows.ts'
import { type SoldGoods, stockNeeded } from './sold-stock.ts'

/**
 * Tells whether something can be sold now, and how many more. All screens ask here, and the engine applies the same
 * rules.
 */

/** The first three are firm. A manager may override the others. */
export type LimitReason = 'store' | 'hours' | 'stock' | 'paused' | 'portions' | 'ingredient'

export interface SellingLimit {
  reason: LimitReason
  /** Quantity that can still be sold. Infinite if the shop only warns. */
  more: number
  /** The item itself, a dish of its set menu or an ingredient. */
  item: Item
  variantId: string | null
  /** The end of a pause. */
  until?: string
  /** Quantity in stock. */
  stock?: number
  /** Quantity in stock, less what the basket needs. */
  left?: number
}

export const isFirm = ({ reason }: SellingLimit): boolean =>
  reason === 'store' || reason === 'hours' || reason === 'stock'

export const isLimitReached = ({ more }: SellingLimit): boolean => more <= 0

interface SellingContext {
  storeId: string
  at: string
  /** The catalogue by which the basket is priced. */
  catalogue: State
  /** The other lines of the basket. */
  basket: readonly BasketLine[]
  /** The lines of the basket that are on its open ticket already, and so counted there. */
  ordered: readonly BasketLine[]
}

const opposite = (goods: ItemQuantity): ItemQuantity => ({ ...goods, quantity: -goods.quantity })

/** Returns functions that compute the limits of a line, an item or an option next to this basket. */
export function sellingLimits(state: State, { storeId, at, catalogue, basket, ordered }: SellingContext) {
  const reserved = [...orderedQuantities(catalogue, basket), ...orderedQuantities(catalogue, ordered).map(opposite)]
  let inBasket: ReturnType<typeof stockNeeded> | undefined

  /** Returns no goods for lines that can't be priced: the refusal of their price explains why. */
  function goodsOrNone(compute: () => SoldGoods | null): SoldGoods[] {
    try {
      const goods = compute()
      return goods ? [goods] : []
    } catch {
      return []
    }
  }
  const goodsOfLine = (line: BasketLine) => goodsOrNone(() => goodsSold(catalogue, line, storeId))

  /** The quantity that can still be sold: 0 if less than one piece is left, unless the item is sold by weight. */
  const sellableQuantity = (item: Item | undefined, more: number): number =>
    more < 1 && !item?.soldByWeight ? 0 : roundQuantity(more)

  function stockLimits(soldItem: Item | undefined, goods: readonly SoldGoods[]): SellingLimit[] {
    // The shop also sells what isn't in stock.
    if (!isStockShort(state, 0, 1)) return []
    inBasket ??= stockNeeded(state, basket.flatMap(goodsOfLine), storeId)
    return [...stockNeeded(state, goods, storeId)].flatMap(([key, { item, variantId, stock, needed }]) => {
      const left = roundQuantity(stock - (inBasket?.get(key)?.needed ?? 0))
      return needed > 0
        ? { reason: 'stock', more: sellableQuantity(soldItem, left / needed), item, variantId, stock, left }
        : []
    })
  }

  const availabilityOf = (item: Item | undefined, variantId: string | null) =>
    tileAvailability(state, storeId, item, variantId, at, { reserved })

  /** Limits of a dish, alone or in a set menu. Stock is checked for whole lines. */
  function dishLimits({ itemId, variantId, quantity }: ItemQuantity): SellingLimit[] {
    const item = rowById(catalogue.items, itemId)
    if (!item) return []
    const { until, portions, outOfHours, ingredient } = availabilityOf(item, variantId)
    const limit = (reason: LimitReason, more: number, about = {}) => ({ reason, more, item, variantId, ...about })
    const moreWithoutIngredient = storeIngredientPolicy(state, storeId) === 'block' ? 0 : Number.POSITIVE_INFINITY
    return [
      ...(itemAvailability(item, { storeId }).available ? [] : [limit('store', 0)]),
      ...(outOfHours ? [limit('hours', 0)] : []),
      ...(until ? [limit('paused', 0, { until })] : []),
      ...(portions ? [limit('portions', sellableQuantity(item, portions.left / quantity))] : []),
      ...(ingredient ? [limit('ingredient', moreWithoutIngredient)] : []),
    ]
  }

  function optionLimits(item: Item, option: ModifierOption): SellingLimit[] {
    const { ingredient } = option
    const ingredientItem = ingredient && rowById(state.items, ingredient.itemId)
    if (!ingredientItem) return []
    const goods = goodsOrNone(() => {
      const optionComponents = freezeOptionComponents(catalogue, [option], 1, storeId)
      return { itemId: '', variantId: null, quantity: 1, optionComponents }
    })
    const blocks = storeIngredientPolicy(state, storeId) === 'block' && optionIngredientOut(state, storeId, option)
    return [
      ...stockLimits(item, goods),
      ...(blocks ? [{ reason: 'ingredient' as const, more: 0, item: ingredientItem, variantId: null }] : []),
    ]
  }

  const firmFirst = (limits: readonly SellingLimit[]) => [
    ...limits.filter(isFirm),
    ...limits.filter((limit) => !isFirm(limit)),
  ]

  /** Limits for one more of this line. */
  function line(basketLine: BasketLine): SellingLimit[] {
    const oneMore = { ...basketLine, quantity: 1 }
    const item = rowById(catalogue.items, basketLine.itemId)
    const dishes = new Map<string, ItemQuantity>()
    for (const dish of orderedQuantities(catalogue, [oneMore])) {
      const key = JSON.stringify([dish.itemId, dish.variantId])
      dishes.set(key, { ...dish, quantity: dish.quantity + (dishes.get(key)?.quantity ?? 0) })
    }
    const options = item
      ? (basketLine.modifierIds ?? []).flatMap((id) => findItemOption(catalogue, item, id)?.option ?? [])
      : []
    return firmFirst([
      ...stockLimits(item, goodsOfLine(oneMore)),
      ...[...dishes.values()].flatMap(dishLimits),
      ...(item ? options.flatMap((option) => optionLimits(item, option)) : []).filter(
        ({ reason }) => reason !== 'stock',
      ),
    ])
  }

  /** Returns the limit of an unavailable dish if a step of the set menu has too few choices left. */
  function stepLimits(item: Item): SellingLimit[] {
    if (!isMenu(item)) return []
    for (const { min, choices } of item.menu.steps) {
      const unavailable = choices.flatMap(
        ({ itemId, variantId = null }) => line({ itemId, variantId, quantity: 1 }).find(isLimitReached) ?? [],
      )
      if (choices.length - unavailable.length < min) return unavailable.slice(0, 1)
    }
    return []
  }

  /**
   * Limits before a size or dishes are chosen. An item can be sold while one of its sizes can. A set menu opens even if
   * a dish is unavailable, to show which.
   */
  function offer(item: Item, variantId: string | null = null): SellingLimit[] {
    const single = { itemId: item.id, quantity: 1 }
    // A set menu has no stock of its own.
    if (isMenu(item)) return line({ ...single, choices: [] }).filter(({ reason }) => reason !== 'stock')
    const sizes = (item.variants ?? []).filter(isActive)
    if (variantId || !sizes.length) return line({ ...single, variantId })
    const limitsBySize = sizes.map(({ id }) => line({ ...single, variantId: id }))
    return limitsBySize.find((limits) => !limits.some(isLimitReached)) ?? limitsBySize[0] ?? []
  }

  return {
    line,
    offer,
    option: optionLimits,
    tile: (item: Item) => firmFirst([...offer(item), ...stepLimits(item)]),
    /** True if a dish of this line ran out after it was put into the basket. */
    ranOut: (basketLine: BasketLine): boolean =>
      orderedQuantities(catalogue, [basketLine]).some(({ itemId, variantId }) =>
        hasRunOut(availabilityOf(rowById(catalogue.items, itemId), variantId)),
      ),
  }
}

export type SellingLimits = ReturnType<typeof sellingLimits>
