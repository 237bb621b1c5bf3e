import { mulMoney, sum } from '../core/money.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { BasketLine, MenuPick } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { SetMenu } from '../schemas/menus.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { sameGoods } from '../stock/goods.ts'
import { isMenu } from './menus.ts'
import { itemAvailability } from './recipes.ts'

export const PLAIN_KEYS: readonly string[] = ['id', 'itemId', 'variantId', 'modifierIds', 'quantity']

interface SuggestionOptions {
  storeId?: string
  at?: string
  /** Prices a basket as the sale would. By default, catalogue prices are used. */
  total?: (lines: readonly BasketLine[]) => number
  newId?: string
}

const isEmpty = (value: unknown) => !value || (Array.isArray(value) && !value.length)

/** True if nobody changed the line by hand: it has no discount, note or price of its own. */
function plainLine(line: BasketLine): boolean {
  return !line.choices && Object.entries(line).every(([key, value]) => PLAIN_KEYS.includes(key) || isEmpty(value))
}

function optionPrice(state: State, item: Item | undefined, id: string): number {
  const groups = state.modifierGroups.filter((group) => item?.modifierGroupIds?.includes(group.id))
  const groupOption = groups.flatMap((group) => group.options).find((option) => option.id === id)
  return (groupOption ?? findById(item?.modifiers, id))?.price ?? 0
}

function menuSupplements(state: State, menu: Item & { menu: SetMenu }, picks: readonly MenuPick[]): number {
  return sum(picks, (pick) => {
    const choice = findById(menu.menu.steps, pick.stepId)?.choices.find((candidate) => sameGoods(candidate, pick))
    const item = findById(state.items, pick.itemId)
    const options = sum(pick.modifierIds ?? [], (id) => optionPrice(state, item, id))
    return ((choice?.supplement ?? 0) + options) * (pick.quantity || 1)
  })
}

export function catalogueTotal(state: State, lines: readonly BasketLine[]): number {
  return sum(lines, (line) => {
    const item = findById(state.items, line.itemId)
    if (!item) return 0
    if (isMenu(item)) return mulMoney(item.price + menuSupplements(state, item, line.choices ?? []), line.quantity)
    const price = findById(item.variants, line.variantId)?.price ?? item.price
    return mulMoney(price + sum(line.modifierIds ?? [], (id) => optionPrice(state, item, id)), line.quantity)
  })
}

/**
 * Fills the steps of a menu from plain lines, and returns the quantity used of each line. Null if a step can't be
 * filled, or if the menu would replace fewer than two dishes.
 */
function fillMenu(
  { menu }: Item & { menu: SetMenu },
  lines: readonly BasketLine[],
  isSellable: (line: BasketLine) => boolean,
): { choices: MenuPick[]; usedQuantities: number[] } | null {
  const usedQuantities = lines.map(() => 0)
  const remaining = lines.map((line) => (plainLine(line) && isSellable(line) ? Math.floor(line.quantity) : 0))
  const choices: MenuPick[] = []
  for (const step of menu.steps) {
    let needed = step.min || 1
    for (const [index, line] of lines.entries()) {
      const units = Math.min(remaining[index] ?? 0, needed)
      const isOffered = step.choices.some((choice) => sameGoods(choice, line))
      if (units <= 0 || !isOffered) continue
      remaining[index] = (remaining[index] ?? 0) - units
      usedQuantities[index] = (usedQuantities[index] ?? 0) + units
      needed -= units
      choices.push({
        stepId: step.id,
        itemId: line.itemId,
        ...(line.variantId && { variantId: line.variantId }),
        ...(line.modifierIds?.length && { modifierIds: [...line.modifierIds] }),
        ...(units > 1 && { quantity: units }),
      })
    }
    if (step.min > 0 && needed > 0) return null
  }
  return sum(usedQuantities) < 2 ? null : { choices, usedQuantities }
}

/** Removes the used quantities, and puts the menu in the place of the first line that it uses. */
function replaceWithMenu(
  menuLine: BasketLine,
  lines: readonly BasketLine[],
  usedQuantities: readonly number[],
): BasketLine[] {
  const firstUsedIndex = usedQuantities.findIndex((usedQuantity) => usedQuantity > 0)
  return lines.flatMap((line, index) => {
    const usedQuantity = usedQuantities[index] ?? 0
    const quantity = roundQuantity(line.quantity - usedQuantity)
    const remaining = usedQuantity === 0 ? [line] : quantity > 0 ? [{ ...line, quantity }] : []
    return index === firstUsedIndex ? [menuLine, ...remaining] : remaining
  })
}

/** Finds the set menus that would make the basket cheaper, the best first. */
export function menuCandidates(state: State, lines: readonly BasketLine[], options: SuggestionOptions = {}) {
  const { storeId = MAIN_STORE, at, newId = 'menu', total = (basket) => catalogueTotal(state, basket) } = options
  /** Null if the basket can't be priced: a suggestion must not cause an error. */
  const basketTotal = (basket: readonly BasketLine[]) => {
    try {
      const price = total(basket)
      return Number.isFinite(price) ? price : null
    } catch {
      return null
    }
  }
  if (!lines.some(plainLine)) return []
  const currentTotal = basketTotal(lines)
  if (currentTotal === null) return []

  const moment = { storeId, offsetMinutes: state.settings.utcOffsetMinutes ?? 480, ...(at && { at }) }
  const isOnSale = (item: Item | undefined): item is Item =>
    item !== undefined && item.active !== false && !item.deleted && itemAvailability(item, moment).available
  const isSellable = (line: BasketLine) => {
    const item = findById(state.items, line.itemId)
    return isOnSale(item) && !isMenu(item)
  }

  const candidates = state.items.flatMap((item) => {
    const filledMenu = isMenu(item) && isOnSale(item) ? fillMenu(item, lines, isSellable) : null
    if (!filledMenu) return []
    const { choices, usedQuantities } = filledMenu
    const menuLine = { id: newId, itemId: item.id, quantity: 1, choices }
    // A free set menu, such as the breakfast of house guests, isn't for everybody.
    if (catalogueTotal(state, [menuLine]) === 0) return []
    const basket = replaceWithMenu(menuLine, lines, usedQuantities)
    const menuTotal = basketTotal(basket)
    if (menuTotal === null || menuTotal >= currentTotal) return []
    return [
      {
        itemId: item.id,
        name: item.name,
        saving: currentTotal - menuTotal,
        before: currentTotal,
        after: menuTotal,
        choices,
        lines: basket,
      },
    ]
  })
  return candidates.sort((a, b) => b.saving - a.saving || a.name.localeCompare(b.name))
}

/** A set menu that would replace dishes of the basket, with the resulting basket. */
export type MenuCandidate = ReturnType<typeof menuCandidates>[number]
