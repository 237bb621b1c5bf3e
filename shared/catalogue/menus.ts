import { fail } from '../core/errors.ts'
import { allocate, mulMoney, sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertEach,
  assertId,
  assertInteger,
  assertUnique,
  findById,
  finiteOr0,
  isPlainObject,
  roundQuantity,
} from '../core/validate.ts'
import type { BasketLine, FrozenComponent, MenuPart, MenuPick } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import { MAX_CHOICES, type SetMenu } from '../schemas/menus.ts'
import type { Component } from '../schemas/recipes.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { sameGoods } from '../stock/goods.ts'
import { findModifierProblem, resolveModifiers } from './modifiers.ts'
import { isForPastOrder } from './past-orders.ts'
import { componentUnitCost, freezeComponents, itemAvailability, mergeComponents } from './recipes.ts'

const MAX_PICK_OPTIONS = 20
const MAX_NOTE_LENGTH = 300

export function isMenu(item: Item | null | undefined): item is Item & { menu: SetMenu } {
  return isPlainObject(item?.menu) && Array.isArray(item.menu.steps)
}

export function defaultChoices(item: Item | null | undefined): MenuPick[] {
  if (!isMenu(item)) return []
  return item.menu.steps.flatMap((step) =>
    step.choices
      .filter((choice) => choice.isDefault)
      .map(({ itemId, variantId }) => ({ stepId: step.id, itemId, ...(variantId && { variantId }) })),
  )
}

/** An empty list means that nothing was chosen: only a line without a list gets the defaults. */
export function lineChoices(item: Item | null | undefined, line: Pick<BasketLine, 'choices'>): MenuPick[] {
  return Array.isArray(line.choices) ? line.choices : defaultChoices(item)
}

export interface ResolvedMenu {
  /** Supplements and option prices of the picks, per menu. */
  extra: number
  parts: MenuPart[]
  stockComponents: FrozenComponent[]
  optionComponents: FrozenComponent[]
  unitCost: number
}

interface ResolveOptions {
  /** Path of the line in the command, for errors. */
  path: string
  /** Number of set menus on the line. */
  quantity: number
  storeId?: string
}

/** Finds the step, item and supplement of a pick, which must be on sale. */
function resolveChoice(
  state: State,
  menu: Item & { menu: SetMenu },
  pick: MenuPick,
  path: string,
  { storeId = MAIN_STORE }: ResolveOptions,
) {
  // Guests keep what they ordered, even if the menu no longer offers it.
  const isPastOrder = isForPastOrder(state)
  const step = findById(menu.menu.steps, pick.stepId)
  if (!step && !isPastOrder) return fail('UNKNOWN_MENU_STEP', `${path}.stepId is not a step of "${menu.name}"`)
  const choice = step?.choices.find((candidate) => sameGoods(candidate, pick))
  if (!choice && !isPastOrder) {
    return fail('MENU_CHOICE_NOT_ALLOWED', `${path}: this choice is not offered in "${step?.name}"`)
  }

  const item = rowById(state.items, pick.itemId)
  const variant = findById(item?.variants, pick.variantId) ?? null
  const isUnavailable = !item || item.active === false || (pick.variantId && (!variant || variant.active === false))
  if (isUnavailable) return fail('MENU_CHOICE_UNAVAILABLE', `${path}: "${item?.name ?? pick.itemId}" is unavailable`)
  if (isMenu(item)) fail('MENU_NESTED', `${path}: a set menu cannot hold a set menu`)
  if (!itemAvailability(item, { storeId }).available) {
    fail('MENU_CHOICE_UNAVAILABLE', `${path}: "${item.name}" is not sold in this store`)
  }
  // The supplement is lost if the choice was removed from the menu.
  return { stepName: step?.name ?? '', supplement: choice?.supplement ?? 0, item, variant }
}

function multiplyComponent(component: Component, count: number): Component {
  const { itemId, variantId, quantity } = component
  return { itemId, quantity: roundQuantity(quantity * count), ...(variantId && { variantId }) }
}

function resolvePick(
  state: State,
  menu: Item & { menu: SetMenu },
  pick: MenuPick,
  path: string,
  context: ResolveOptions,
) {
  const { quantity } = context
  allowKeys(pick, ['stepId', 'itemId', 'variantId', 'modifierIds', 'quantity'], path)
  const { stepName, supplement, item, variant } = resolveChoice(state, menu, pick, path, context)
  const count = pick.quantity == null ? 1 : assertInteger(pick.quantity, `${path}.quantity`, { min: 1, max: 10 })
  const modifierIds = assertEach(pick.modifierIds ?? [], `${path}.modifierIds`, { max: MAX_PICK_OPTIONS }, assertId)
  assertUnique(modifierIds, `${path}.modifierIds`, 'modifier')
  const options = resolveModifiers(state, item, modifierIds, `${path}.modifierIds`)
  const optionPrice = sum(options, (option) => option.price)
  const unitValue = (variant?.price ?? item.price) + supplement + optionPrice
  const ownComponent: Component = { itemId: item.id, quantity: 1, ...(variant && { variantId: variant.id }) }
  return {
    count,
    extra: (supplement + optionPrice) * count,
    optionCost: sum(options, (option) => (option.ingredient ? 0 : option.cost)) * count,
    goods: (item.components?.length ? item.components : [ownComponent]).map((component) =>
      multiplyComponent(component, count),
    ),
    ingredients: options.flatMap(({ ingredient }) => (ingredient ? multiplyComponent(ingredient, count) : [])),
    part: {
      stepId: pick.stepId,
      stepName,
      itemId: item.id,
      name: item.name,
      variantId: variant?.id ?? null,
      variantName: variant?.name ?? null,
      categoryId: item.categoryId ?? null,
      quantity: roundQuantity(count * quantity),
      supplement,
      modifierIds,
      modifiers: options.map(({ id, name, price, groupId, groupName }) => {
        return { id, name, price, ...(groupId && { groupId }), ...(groupName && { groupName }) }
      }),
      weight: menu.menu.allocation === 'equal' ? count : mulMoney(unitValue, count),
      net: 0,
    },
  }
}

/** Computes what the picks of a line add to its price, cost and stock. Null if the item isn't a set menu. */
export function resolveMenuLine(
  state: State,
  item: Item,
  line: BasketLine,
  options: ResolveOptions,
): ResolvedMenu | null {
  const path = `${options.path}.choices`
  if (!isMenu(item)) {
    if (line.choices != null && !isForPastOrder(state)) {
      fail('CHOICES_ON_NON_MENU', `${path}: "${item.name}" is not a set menu`)
    }
    return null
  }
  if (line.choices != null) assertArray(line.choices, path, { max: MAX_CHOICES })
  const picks = lineChoices(item, line).map((pick, index) =>
    resolvePick(state, item, pick, `${path}[${index}]`, options),
  )
  const freeze = (components: Component[]) =>
    freezeComponents(state, { components: mergeComponents(components) }, options.quantity, options.storeId ?? null)
  const stockComponents = freeze(picks.flatMap((pick) => pick.goods))
  const optionComponents = freeze(picks.flatMap((pick) => pick.ingredients))
  return {
    extra: sum(picks, (pick) => pick.extra),
    parts: picks.map((pick) => pick.part),
    stockComponents,
    optionComponents,
    unitCost:
      componentUnitCost(stockComponents) + componentUnitCost(optionComponents) + sum(picks, (pick) => pick.optionCost),
  }
}

/** Sets `net` to each part's share of the line's amount. */
export function allocateParts(parts: readonly MenuPart[], amount: number): MenuPart[] {
  const hasWeights = parts.some((part) => part.weight > 0)
  const shares = allocate(
    amount,
    parts.map((part) => (hasWeights ? part.weight : 1)),
  )
  return parts.map((part, index) => ({ ...part, net: shares[index] ?? 0 }))
}

export function menuStepCounts(item: Item | null | undefined, picks: readonly MenuPick[]) {
  if (!isMenu(item)) return []
  return item.menu.steps.map((step) => {
    const chosen = picks.filter((pick) => pick.stepId === step.id)
    const count = sum(chosen, (pick) => pick.quantity || 1)
    return { step, count, missing: count < step.min, over: count > step.max }
  })
}

/**
 * For payments: on an open ticket, set menus may still be incomplete. Lines of an engagement were accepted as they are,
 * but not by third-party servers.
 */
export function assertMenuRules(
  state: State,
  lines: readonly BasketLine[],
  path = 'data.lines',
  shouldCheck: (line: BasketLine) => boolean = () => true,
): void {
  for (const [index, line] of lines.entries()) {
    const menu = rowById(state.items, line.itemId)
    if (!isMenu(menu) || (line.engagementLineId != null && !state.thirdParty) || !shouldCheck(line)) continue
    const linePath = `${path}[${index}]`
    const picks = lineChoices(menu, line)
    // If a picked step was removed from the menu since, other steps may stay empty.
    const hasRemovedStep = picks.some(({ stepId }) => !findById(menu.menu.steps, stepId))
    const invalidStep = menuStepCounts(menu, picks).find(({ missing, over }) => over || (missing && !hasRemovedStep))
    if (invalidStep) {
      const { step, count, missing } = invalidStep
      const rule = missing ? `needs ${step.min}` : `allows ${step.max}`
      fail(
        missing ? 'MENU_STEP_MIN' : 'MENU_STEP_MAX',
        `${linePath}: "${menu.name}" ${rule} choice(s) in "${step.name}", got ${count}`,
      )
    }
    for (const [pickIndex, pick] of picks.entries()) {
      const item = rowById(state.items, pick.itemId)
      const problem = item && findModifierProblem(state, item, pick.modifierIds ?? [])
      if (!problem) continue
      fail(
        problem.missing ? 'MODIFIER_REQUIRED' : 'MODIFIER_LIMIT',
        `${linePath}.choices[${pickIndex}]: "${item.name}" needs its options of "${problem.group.name}"`,
      )
    }
  }
}

/** Marks the dishes of a set menu in notes for the kitchen stations. */
export const menuMark = (menu: Item): string => `[${menu.name}]`
/** Finds the set menu of a dish by the mark in its note. */
export const findMenuByNote = ({ items }: State, note: string): Item | undefined =>
  items.find((item) => isMenu(item) && note.startsWith(menuMark(item)))

/**
 * Replaces each set menu by lines for its picks, as the kitchen stations prepare them. Their notes begin with the
 * menu's name.
 */
export function expandMenuLines(state: State, lines: readonly BasketLine[]): readonly BasketLine[] {
  const findMenu = (line: BasketLine) => {
    const item = rowById(state.items, line.itemId)
    return isMenu(item) ? item : null
  }
  if (!lines.some(findMenu)) return lines
  return lines.flatMap((line) => {
    const menu = findMenu(line)
    // It was ordered before it became a set menu.
    const isPlainDish = !line.choices && !defaultChoices(menu).length
    if (!menu || isPlainDish) return line
    const quantity = finiteOr0(line.quantity)
    const note = `${menuMark(menu)}${line.note ? ` ${line.note}` : ''}`.slice(0, MAX_NOTE_LENGTH)
    return lineChoices(menu, line).map(
      (pick): BasketLine => ({
        itemId: pick.itemId,
        ...(pick.variantId && { variantId: pick.variantId }),
        modifierIds: [...(pick.modifierIds ?? [])],
        quantity: roundQuantity(quantity * (pick.quantity || 1)),
        note,
      }),
    )
  })
}
