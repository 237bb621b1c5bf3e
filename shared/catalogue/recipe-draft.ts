/*
 * Checks and prices a recipe while it is being edited, before it is saved. ingredientsFor offers
 * the items to choose from, recipeCost adds up their reference costs, and assertRecipe throws a
 * Fault with a RecipeFault key at the first problem it finds.
 */
import { Fault } from '../core/errors.ts'
import { roundMoney, sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import { hasStock, type Item } from '../schemas/items.ts'
import type { Component } from '../schemas/recipes.ts'
import type { State } from '../state/model.ts'

/** Recipes in the item form. */

export type RecipeFault =
  | 'recipe.required'
  | 'recipe.lineInvalid'
  | 'recipe.unavailableIngredient'
  | 'recipe.variantRequired'
  | 'recipe.finishedStock'

/** Active items without a recipe of their own. */
export const ingredientsFor = (state: State, itemId: string): Item[] =>
  state.items.filter((item) => item.id !== itemId && item.active !== false && !item.deleted && !item.components?.length)

/** The cost of one unit, from the reference costs of its ingredients. */
export function recipeCost(state: State, components: readonly Component[]): number {
  const costs = components.map(({ itemId, variantId, quantity }) => {
    const ingredient = findById(state.items, itemId)
    // The variant's cost goes before the item's, and an unknown ingredient or a quantity that
    // isn't filled in counts as 0.
    return (findById(ingredient?.variants, variantId)?.cost ?? ingredient?.cost ?? 0) * (quantity || 0)
  })
  // Rounded once after adding, so that cheap ingredients don't each lose a fraction.
  return roundMoney(sum(costs))
}

function assertIngredient(state: State, { itemId, variantId }: Component): void {
  const ingredient = findById(state.items, itemId)
  if (!ingredient || ingredient.active === false || ingredient.components?.length) {
    throw new Fault<RecipeFault>('recipe.unavailableIngredient')
  }
  const variant = findById(ingredient.variants, variantId)
  // A recipe must name the variant, because stock and cost can differ between variants.
  if (ingredient.variants?.length && (!variant || variant.active === false)) {
    throw new Fault<RecipeFault>('recipe.variantRequired')
  }
}

export function assertRecipe(state: State, components: readonly Component[], stored: Item | undefined): void {
  if (!components.length) throw new Fault<RecipeFault>('recipe.required')
  // Written as `!(quantity > 0)` so that NaN is refused too.
  if (components.some(({ itemId, quantity }) => !itemId || !(quantity > 0))) {
    throw new Fault<RecipeFault>('recipe.lineInvalid')
  }
  for (const component of components) assertIngredient(state, component)
  // An item with stock of its own can't become a dish; one that already has a recipe skips this
  // check.
  if (!stored?.components?.length && hasStock(stored?.stockByStore))
    throw new Fault<RecipeFault>('recipe.finishedStock')
}
