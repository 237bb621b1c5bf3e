import type { Unit } from '../catalogue/availability-rows.ts'
import { isMenu } from '../catalogue/menus.ts'
import { findItemOption } from '../catalogue/modifiers.ts'
import { orderedUnits } from '../catalogue/portions.ts'
import { freezeOptionComponents, itemAvailability } from '../catalogue/recipes.ts'
import { hasRunOut, optionIngredientOut, storeIngredientPolicy, tileAvailability } from '../catalogue/tiles.ts'
import { rowById } from '../core/row-index.ts'
import { isActive, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierOption } from '../schemas/modifiers.ts'
import type { State } from '../state/model.ts'
import { lacks } from '../stock/ledger.ts'
import { goodsSold } from './line-goods.ts'
import type { BasketLine } from './rows.ts'
import { type SoldGoods, takenGoods } from './sold-stock.ts'

/** Whether something can be sold now, and how many more: one answer for every place that sells, by the engine's rules. */

/** The first three hold for everybody; a manager may pass over the others. */
export type LimitReason = 'store' | 'hours' | 'stock' | 'paused' | 'portions' | 'ingredient'

export interface SellingLimit {
  reason: LimitReason
  /** How many more can be sold; as many as wished where it only warns. */
  more: number
  /** What runs out: the item itself, a dish of its set or an ingredient. */
  item: Item
  variantId: string | null
  /** The end of a pause. */
  until?: string
  /** What the shop holds of it. */
  stock?: number
  /** That without what the basket takes. */
  left?: number
}

export const isFirm = ({ reason }: SellingLimit): boolean =>
  reason === 'store' || reason === 'hours' || reason === 'stock'

export const isOut = ({ more }: SellingLimit): boolean => more <= 0

interface Selling {
  storeId: string
  at: string
  /** The catalogue that the basket is priced on. */
  catalogue: State
  /** What the basket holds beside what is asked about. */
  basket: readonly BasketLine[]
  /** What of the basket stands among the open tickets already. */
  ordered: readonly BasketLine[]
}

const opposite = (unit: Unit): Unit => ({ ...unit, quantity: -unit.quantity })

/** Answers for any line beside one basket. */
export function sellingLimits(state: State, { storeId, at, catalogue, basket, ordered }: Selling) {
  const taken = [...orderedUnits(catalogue, basket), ...orderedUnits(catalogue, ordered).map(opposite)]
  let inBasket: ReturnType<typeof takenGoods> | undefined

  /** What can't be sold at all takes nothing: its price says why. */
  function goodsOf(read: () => SoldGoods | null): SoldGoods[] {
    try {
      const goods = read()
      return goods ? [goods] : []
    } catch {
      return []
    }
  }
  const goodsIn = (line: BasketLine) => goodsOf(() => goodsSold(catalogue, line, storeId))

  /** Less than a whole piece is none, but of what is weighed. */
  const pieces = (item: Item | undefined, more: number): number =>
    more < 1 && !item?.soldByWeight ? 0 : roundQuantity(more)

  function stockLimits(sold: Item | undefined, goods: readonly SoldGoods[]): SellingLimit[] {
    if (!lacks(state, 0, 1)) return []
    inBasket ??= takenGoods(state, basket.flatMap(goodsIn), storeId)
    return [...takenGoods(state, goods, storeId)].flatMap(([key, { item, variantId, stock, needed }]) => {
      const left = roundQuantity(stock - (inBasket?.get(key)?.needed ?? 0))
      return needed > 0 ? { reason: 'stock', more: pieces(sold, left / needed), item, variantId, stock, left } : []
    })
  }

  const verdictOn = (item: Item | undefined, variantId: string | null) =>
    tileAvailability(state, storeId, item, variantId, at, { taken })

  /** What rules a dish by itself, as a line of its own or in a set. */
  function dishLimits({ itemId, variantId, quantity }: Unit): SellingLimit[] {
    const item = rowById(catalogue.items, itemId)
    if (!item) return []
    const { until, portions, outOfHours, ingredient } = verdictOn(item, variantId)
    const limit = (reason: LimitReason, more: number, about = {}) => ({ reason, more, item, variantId, ...about })
    const most = storeIngredientPolicy(state, storeId) === 'block' ? 0 : Number.POSITIVE_INFINITY
    return [
      ...(itemAvailability(item, { storeId }).available ? [] : [limit('store', 0)]),
      ...(outOfHours ? [limit('hours', 0)] : []),
      ...(until ? [limit('paused', 0, { until })] : []),
      ...(portions ? [limit('portions', pieces(item, portions.left / quantity))] : []),
      ...(ingredient ? [limit('ingredient', most)] : []),
    ]
  }

  function optionLimits(item: Item, option: ModifierOption): SellingLimit[] {
    const { ingredient } = option
    const used = ingredient && rowById(state.items, ingredient.itemId)
    if (!used) return []
    const goods = goodsOf(() => {
      const optionComponents = freezeOptionComponents(catalogue, [option], 1, storeId)
      return { itemId: '', variantId: null, quantity: 1, optionComponents }
    })
    const blocks = storeIngredientPolicy(state, storeId) === 'block' && optionIngredientOut(state, storeId, option)
    return [
      ...stockLimits(item, goods),
      ...(blocks ? [{ reason: 'ingredient' as const, more: 0, item: used, variantId: null }] : []),
    ]
  }

  /** What holds for everybody comes first. */
  const inOrder = (limits: readonly SellingLimit[]) => [
    ...limits.filter(isFirm),
    ...limits.filter((limit) => !isFirm(limit)),
  ]

  /** What stands in the way of a line, for each one more of it. */
  function line(asked: BasketLine): SellingLimit[] {
    const one = { ...asked, quantity: 1 }
    const item = rowById(catalogue.items, asked.itemId)
    const dishes = new Map<string, Unit>()
    for (const unit of orderedUnits(catalogue, [one])) {
      const key = JSON.stringify([unit.itemId, unit.variantId])
      dishes.set(key, { ...unit, quantity: unit.quantity + (dishes.get(key)?.quantity ?? 0) })
    }
    const options = item
      ? (asked.modifierIds ?? []).flatMap((id) => findItemOption(catalogue, item, id)?.option ?? [])
      : []
    return inOrder([
      ...stockLimits(item, goodsIn(one)),
      ...[...dishes.values()].flatMap(dishLimits),
      ...(item ? options.flatMap((option) => optionLimits(item, option)) : []).filter(
        ({ reason }) => reason !== 'stock',
      ),
    ])
  }

  /** The first dish that leaves a step of a set without enough to choose from. */
  function stepLimits(item: Item): SellingLimit[] {
    if (!isMenu(item)) return []
    for (const { min, choices } of item.menu.steps) {
      const out = choices.flatMap(
        ({ itemId, variantId = null }) => line({ itemId, variantId, quantity: 1 }).find(isOut) ?? [],
      )
      if (choices.length - out.length < min) return out.slice(0, 1)
    }
    return []
  }

  /** Before anybody chose: an item can be sold while one of its sizes can. A set opens to show which dish is out. */
  function offer(item: Item, variantId: string | null = null): SellingLimit[] {
    const asked = { itemId: item.id, quantity: 1 }
    // Only its dishes are goods.
    if (isMenu(item)) return line({ ...asked, choices: [] }).filter(({ reason }) => reason !== 'stock')
    const sizes = (item.variants ?? []).filter(isActive)
    if (variantId || !sizes.length) return line({ ...asked, variantId })
    const each = sizes.map(({ id }) => line({ ...asked, variantId: id }))
    return each.find((limits) => !limits.some(isOut)) ?? each[0] ?? []
  }

  return {
    line,
    offer,
    option: optionLimits,
    tile: (item: Item) => inOrder([...offer(item), ...stepLimits(item)]),
    /** Whether a dish of this line ran out while it lay in the basket. */
    ranOut: (asked: BasketLine): boolean =>
      orderedUnits(catalogue, [asked]).some(({ itemId, variantId }) =>
        hasRunOut(verdictOn(rowById(catalogue.items, itemId), variantId)),
      ),
  }
}

export type SellingLimits = ReturnType<typeof sellingLimits>
