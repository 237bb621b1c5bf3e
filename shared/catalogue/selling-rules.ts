/*
 * Turns the texts and switches of the item form into the selling rules that are stored with an
 * item. sellingFields is the entry point: it checks the discount, then the sale window, then the
 * menu with its steps and choices. The first invalid cell throws a Fault whose key names the
 * problem, so a result always holds complete rules.
 */
import { Fault } from '../core/errors.ts'
import type { Item } from '../schemas/items.ts'
import type { MenuChoice, MenuStep, SetMenu } from '../schemas/menus.ts'
import type { SaleWindow } from '../schemas/recipes.ts'

/** Selling rules in the item form: negotiable price, stores, hours and set menu. */

export type SellingFault =
  | 'price.negotiableInvalid'
  | 'availability.hoursInvalid'
  | 'menu.editor.noRecipe'
  | 'menu.editor.stepsRequired'
  | 'menu.editor.stepNameRequired'
  | 'menu.editor.stepRuleInvalid'
  | 'menu.editor.choicesRequired'
  | 'menu.editor.choiceDuplicate'
  | 'menu.editor.supplementInvalid'
  | 'menu.editor.defaultsOver'

export interface ChoiceCells {
  /** Empty if nothing is chosen. */
  itemId: string
  variantId: string
  /**
   * Text of a whole amount of money; empty counts as 0.
   */
  supplement: string
  isDefault: boolean
}

export interface StepCells {
  id: string
  name: string
  /**
   * Empty counts as 1, while "0" makes the step optional.
   */
  min: string
  max: string
  choices: readonly ChoiceCells[]
}

interface MenuCells {
  allocation: string
  steps: readonly StepCells[]
}

export interface SellingCells {
  /** Largest discount in percent. Null if the price isn't negotiable. */
  maxPercent: string | null
  /** The stores in the form. `on` if the store sells the item. */
  stores: ReadonlyArray<{ id: string; on: boolean }>
  /**
   * Both times are filled in or both are empty.
   */
  startTime: string
  endTime: string
  menu: MenuCells | null
}

export const MAX_DISCOUNT_PERCENT = 90
export const MAX_STEP_PICKS = 10

const refuse = (key: SellingFault, values: Record<string, string | number> = {}): never => {
  throw new Fault<SellingFault>(key, values)
}

const isIntegerBetween = (value: number, min: number, max: number) =>
  Number.isInteger(value) && value >= min && value <= max

/** Keeps the stored days, which the form doesn't show. */
function parseSaleWindow(
  { stores, startTime, endTime }: SellingCells,
  stored: SaleWindow | undefined,
): SaleWindow | null {
  // The negations turn the texts into booleans, so this refuses a window with only one of its two
  // times.
  if (!startTime !== !endTime) refuse('availability.hoursInvalid')
  const sellingStoreIds = stores.filter(({ on }) => on).map(({ id }) => id)
  // Stores are listed only if some but not all are on, such as 2 of 3. Without a list,
  // itemAvailability doesn't limit the stores.
  const isLimited = sellingStoreIds.length > 0 && sellingStoreIds.length < stores.length
  const window: SaleWindow = {
    ...(isLimited && { storeIds: sellingStoreIds }),
    ...(stored?.days && { days: stored.days }),
    ...(startTime && { startTime, endTime }),
  }
  // An empty window becomes null, which removes the stored one.
  return Object.keys(window).length ? window : null
}

function parseChoice({ itemId, variantId, supplement, isDefault }: ChoiceCells, name: string): MenuChoice {
  const price = Number(supplement)
  // Refuses fractions, negative amounts and text that isn't a number, as that becomes NaN.
  if (!Number.isSafeInteger(price) || price < 0) refuse('menu.editor.supplementInvalid', { name })
  return { itemId, ...(variantId && { variantId }), supplement: price, ...(isDefault && { isDefault }) }
}

function parseStep({ id, name: nameText, ...step }: StepCells, index: number): MenuStep {
  const name = nameText.trim()
  if (!name) refuse('menu.editor.stepNameRequired', { index: index + 1 })
  const [min, max] = [step.min, step.max].map((text) => Number(text || 1)) as [number, number]
  // `min` is compared with `max` before `max` itself is checked. That is fine for text that isn't
  // a number, since any comparison with NaN is false and the step is refused.
  if (!isIntegerBetween(min, 0, max) || !isIntegerBetween(max, 1, MAX_STEP_PICKS))
    refuse('menu.editor.stepRuleInvalid', { name })
  // Rows in which no item was chosen are skipped, not refused, but at least one filled row must
  // remain.
  const filledChoices = step.choices.filter(({ itemId }) => itemId)
  if (!filledChoices.length) refuse('menu.editor.choicesRequired', { name })
  const choiceKeys = new Set<string>()
  const choices = filledChoices.map((choice) => {
    // The same item may appear again with another variant, but not twice with the same one.
    const key = `${choice.itemId}|${choice.variantId}`
    if (choiceKeys.has(key)) refuse('menu.editor.choiceDuplicate', { name })
    choiceKeys.add(key)
    return parseChoice(choice, name)
  })
  // Defaults are picks too, so a step with a `max` of 1 can't have two of them.
  if (choices.filter(({ isDefault }) => isDefault).length > max) refuse('menu.editor.defaultsOver', { name })
  return { id, name, min, max, choices }
}

function parseMenu({ steps, allocation }: MenuCells, hasParts: boolean): SetMenu {
  // An item is either a set menu or has a recipe or variants, never both.
  if (hasParts) refuse('menu.editor.noRecipe')
  if (!steps.length) refuse('menu.editor.stepsRequired')
  // map passes the index, which parseStep needs to name a step without a name by its number,
  // counted from 1. Any allocation other than 'equal' is stored as 'list'.
  return { steps: steps.map(parseStep), allocation: allocation === 'equal' ? 'equal' : 'list' }
}

/** Null removes a stored rule. `hasParts` is true if the item has a recipe or variants. */
export function sellingFields(cells: SellingCells, stored: Item | undefined, hasParts: boolean) {
  const { maxPercent, menu } = cells
  const discountPercent = Number(maxPercent)
  // An empty text becomes 0 and is refused, since the range is 1 to 90. Null also becomes 0 but
  // means that the price isn't negotiable, so it is tested first.
  if (maxPercent !== null && !isIntegerBetween(discountPercent, 1, MAX_DISCOUNT_PERCENT))
    refuse('price.negotiableInvalid')
  return {
    negotiable: maxPercent === null ? null : { maxPercent: discountPercent },
    availability: parseSaleWindow(cells, stored?.availability),
    menu: menu && parseMenu(menu, hasParts),
  }
}
