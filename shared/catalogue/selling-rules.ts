import { Fault } from '../core/errors.ts'
import type { Item } from '../schemas/items.ts'
import type { MenuChoice, MenuStep, SetMenu } from '../schemas/menus.ts'
import type { SaleWindow } from '../schemas/recipes.ts'

/** How an item is sold, as its form says it: a price to bargain over, shops and hours, a set with steps to choose from. */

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
  /** Of the item, and of its variant where it has any; empty while nothing is picked. */
  itemId: string
  variantId: string
  supplement: string
  isDefault: boolean
}

export interface StepCells {
  id: string
  name: string
  min: string
  max: string
  choices: readonly ChoiceCells[]
}

interface MenuCells {
  allocation: string
  steps: readonly StepCells[]
}

export interface SellingCells {
  /** The largest cut in percent; null where the price stands. */
  maxPercent: string | null
  /** Every shop that the form offers, and whether it sells the item. */
  stores: ReadonlyArray<{ id: string; on: boolean }>
  startTime: string
  endTime: string
  menu: MenuCells | null
}

const MOST_CUT = 90
const MOST_PICKS = 10

const refuse = (key: SellingFault, values: Record<string, string | number> = {}): never => {
  throw new Fault<SellingFault>(key, values)
}

const within = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most

/** The days that somebody else set stay: this form doesn't show them. */
function saleWindow({ stores, startTime, endTime }: SellingCells, stored: SaleWindow | undefined): SaleWindow | null {
  if (!startTime !== !endTime) refuse('availability.hoursInvalid')
  const selling = stores.filter(({ on }) => on).map(({ id }) => id)
  const some = selling.length > 0 && selling.length < stores.length
  const window: SaleWindow = {
    ...(some && { storeIds: selling }),
    ...(stored?.days && { days: stored.days }),
    ...(startTime && { startTime, endTime }),
  }
  return Object.keys(window).length ? window : null
}

function menuChoice({ itemId, variantId, supplement, isDefault }: ChoiceCells, name: string): MenuChoice {
  const price = Number(supplement)
  if (!Number.isSafeInteger(price) || price < 0) refuse('menu.editor.supplementInvalid', { name })
  return { itemId, ...(variantId && { variantId }), supplement: price, ...(isDefault && { isDefault }) }
}

function menuStep({ id, name: typed, ...step }: StepCells, at: number): MenuStep {
  const name = typed.trim()
  if (!name) refuse('menu.editor.stepNameRequired', { index: at + 1 })
  const [min, max] = [step.min, step.max].map((text) => Number(text || 1)) as [number, number]
  if (!within(min, 0, max) || !within(max, 1, MOST_PICKS)) refuse('menu.editor.stepRuleInvalid', { name })
  const picked = step.choices.filter(({ itemId }) => itemId)
  if (!picked.length) refuse('menu.editor.choicesRequired', { name })
  const seen = new Set<string>()
  const choices = picked.map((choice) => {
    const key = `${choice.itemId}|${choice.variantId}`
    if (seen.has(key)) refuse('menu.editor.choiceDuplicate', { name })
    seen.add(key)
    return menuChoice(choice, name)
  })
  if (choices.filter(({ isDefault }) => isDefault).length > max) refuse('menu.editor.defaultsOver', { name })
  return { id, name, min, max, choices }
}

function setMenu({ steps, allocation }: MenuCells, hasParts: boolean): SetMenu {
  if (hasParts) refuse('menu.editor.noRecipe')
  if (!steps.length) refuse('menu.editor.stepsRequired')
  return { steps: steps.map(menuStep), allocation: allocation === 'equal' ? 'equal' : 'list' }
}

/** The fields to store; null takes a rule away. `hasParts`: the item has a recipe or variants. */
export function sellingFields(cells: SellingCells, stored: Item | undefined, hasParts: boolean) {
  const { maxPercent, menu } = cells
  const cut = Number(maxPercent)
  if (maxPercent !== null && !within(cut, 1, MOST_CUT)) refuse('price.negotiableInvalid')
  return {
    negotiable: maxPercent === null ? null : { maxPercent: cut },
    availability: saleWindow(cells, stored?.availability),
    menu: menu && setMenu(menu, hasParts),
  }
}
