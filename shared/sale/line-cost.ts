import type { ResolvedMenu } from '../catalogue/menus.ts'
import type { ResolvedModifier } from '../catalogue/modifiers.ts'
import {
  componentKey,
  componentUnitCost,
  freezeComponents,
  freezeOptionComponents,
  mergeFrozenComponents,
} from '../catalogue/recipes.ts'
import { mulMoney, sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { assertMoney } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { Component } from '../schemas/recipes.ts'
import type { State } from '../state/model.ts'
import { liveUnitCost } from '../stock/costing.ts'
import type { PricingContext } from './line-price.ts'
import type { FrozenComponent, SaleLine } from './rows.ts'

/** Without a store, the reference costs of the catalogue apply. */
type CostContext = Pick<PricingContext, 'state'> & { storeId: string | null }

interface CostedLine {
  item: Item
  variant: Variant | null
  options: readonly ResolvedModifier[]
  menu: ResolvedMenu | null
  quantity: number
  /** The quantity in base units. It differs if the line is sold by the carton, for example. */
  baseUnits: number
  hasUnit: boolean
}

/** Reduces the state to these ingredients, since searching a long catalogue for each of them is slow. */
function withIngredients({ state }: CostContext, components: readonly Component[]): State {
  return { ...state, items: components.flatMap(({ itemId }) => rowById(state.items, itemId) ?? []) }
}

function freezeRecipe(context: CostContext, item: Item, baseUnits: number): FrozenComponent[] {
  if (!item.components?.length) return []
  return freezeComponents(withIngredients(context, item.components), item, baseUnits, context.storeId)
}

function freezeOptions(
  context: CostContext,
  options: readonly ResolvedModifier[],
  quantity: number,
): FrozenComponent[] {
  const ingredients = options.flatMap(({ ingredient }) => ingredient ?? [])
  if (!ingredients.length) return []
  return freezeOptionComponents(withIngredients(context, ingredients), options, quantity, context.storeId)
}

/** The cost of the option itself, else that of its ingredient. */
function optionCost({ cost, ingredient }: ResolvedModifier, frozen: readonly FrozenComponent[]): number {
  if (cost !== undefined || !ingredient) return cost ?? 0
  const key = componentKey(ingredient)
  return (frozen.find((component) => componentKey(component) === key)?.unitCost ?? 0) * ingredient.quantity
}

/** The cost of one base unit: of the chosen dishes of a set menu, of the recipe, or of the item in stock. */
function goodsCost(context: CostContext, line: CostedLine, recipe: readonly FrozenComponent[]): number {
  const { item, variant, menu } = line
  if (menu) return menu.unitCost
  if (recipe.length) return componentUnitCost(recipe)
  return liveUnitCost(context.state, item, variant, context.storeId, variant?.cost ?? item.cost ?? 0)
}

/**
 * The cost of a line counts up to this amount. With a barcode in the place of each cost, a thousand lines would add up to
 * more than reports can read, for good.
 */
const MAX_COST = 10_000_000_000

/** Freezes the cost and the ingredients of a line, so that later catalogue changes don't affect it. */
export function lineCost(
  context: CostContext,
  line: CostedLine,
): Pick<SaleLine, 'costTotal' | 'stockComponents' | 'optionComponents'> {
  const { item, options, menu, quantity, baseUnits, hasUnit } = line
  const recipe = menu ? [] : freezeRecipe(context, item, baseUnits)
  const ownOptions = freezeOptions(context, options, quantity)
  const stockComponents = menu?.stockComponents ?? recipe
  const optionComponents = menu ? mergeFrozenComponents([...ownOptions, ...menu.optionComponents]) : ownOptions

  const perUnit = goodsCost(context, line, recipe)
  const perOptions = sum(options, (option) => optionCost(option, ownOptions))
  const costTotal = hasUnit
    ? mulMoney(perUnit, baseUnits) + mulMoney(perOptions, quantity)
    : mulMoney(perUnit + perOptions, quantity)
  if (stockComponents.length) assertMoney(costTotal, 'recipe.costTotal')
  return {
    costTotal: Math.min(costTotal, MAX_COST),
    ...(stockComponents.length && { stockComponents }),
    ...(optionComponents.length && { optionComponents }),
  }
}
