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
  /** Prices a basket as the sale would; without it, catalogue prices decide. */
  total?: (lines: readonly BasketLine[]) => number
  newId?: string
}

const isEmpty = (value: unknown) => !value || (Array.isArray(value) && !value.length)

/** A line that nobody shaped by hand: no discount, note or price of its own. */
function plainLine(line: BasketLine): boolean {
  return !line.choices && Object.entries(line).every(([key, value]) => PLAIN_KEYS.includes(key) || isEmpty(value))
}

function optionPrice(state: State, item: Item | undefined, id: string): number {
  const groups = state.modifierGroups.filter((group) => item?.modifierGroupIds?.includes(group.id))
  const shared = groups.flatMap((group) => group.options).find((option) => option.id === id)
  return (shared ?? findById(item?.modifiers, id))?.price ?? 0
}

function menuSupplements(state: State, menu: Item & { menu: SetMenu }, picks: readonly MenuPick[]): number {
  return sum(picks, (pick) => {
    const choice = findById(menu.menu.steps, pick.stepId)?.choices.find((other) => sameGoods(other, pick))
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

/** Takes from the plain lines what each step of a menu asks for; null when they cannot fill it. */
function fillMenu(
  { menu }: Item & { menu: SetMenu },
  lines: readonly BasketLine[],
  sellable: (line: BasketLine) => boolean,
): { choices: MenuPick[]; taken: number[] } | null {
  const taken = lines.map(() => 0)
  const left = lines.map((line) => (plainLine(line) && sellable(line) ? Math.floor(line.quantity) : 0))
  const choices: MenuPick[] = []
  for (const step of menu.steps) {
    let wanted = step.min || 1
    for (const [index, line] of lines.entries()) {
      const units = Math.min(left[index] ?? 0, wanted)
      const offered = step.choices.some((choice) => sameGoods(choice, line))
      if (units <= 0 || !offered) continue
      left[index] = (left[index] ?? 0) - units
      taken[index] = (taken[index] ?? 0) + units
      wanted -= units
      choices.push({
        stepId: step.id,
        itemId: line.itemId,
        ...(line.variantId && { variantId: line.variantId }),
        ...(line.modifierIds?.length && { modifierIds: [...line.modifierIds] }),
        ...(units > 1 && { quantity: units }),
      })
    }
    if (step.min > 0 && wanted > 0) return null
  }
  return sum(taken) < 2 ? null : { choices, taken }
}

/** The basket with the menu in the place of the first line that gave to it. */
function basketWith(menuLine: BasketLine, lines: readonly BasketLine[], taken: readonly number[]): BasketLine[] {
  const first = taken.findIndex((units) => units > 0)
  return lines.flatMap((line, index) => {
    const units = taken[index] ?? 0
    const quantity = roundQuantity(line.quantity - units)
    const rest = units === 0 ? [line] : quantity > 0 ? [{ ...line, quantity }] : []
    return index === first ? [menuLine, ...rest] : rest
  })
}

/** The set menus that would make this basket cheaper, best first. */
export function menuCandidates(state: State, lines: readonly BasketLine[], options: SuggestionOptions = {}) {
  const { storeId = MAIN_STORE, at, newId = 'menu', total = (basket) => catalogueTotal(state, basket) } = options
  /** A basket that cannot be priced gives no suggestion, and no error: the till only asks in passing. */
  const priceOf = (basket: readonly BasketLine[]) => {
    try {
      const price = total(basket)
      return Number.isFinite(price) ? price : null
    } catch {
      return null
    }
  }
  if (!lines.some(plainLine)) return []
  const before = priceOf(lines)
  if (before === null) return []

  const moment = { storeId, offsetMinutes: state.settings.utcOffsetMinutes ?? 480, ...(at && { at }) }
  const onSale = (item: Item | undefined): item is Item =>
    item !== undefined && item.active !== false && !item.deleted && itemAvailability(item, moment).available
  const sellable = (line: BasketLine) => {
    const item = findById(state.items, line.itemId)
    return onSale(item) && !isMenu(item)
  }

  const candidates = state.items.flatMap((item) => {
    const filled = isMenu(item) && onSale(item) ? fillMenu(item, lines, sellable) : null
    if (!filled) return []
    const { choices, taken } = filled
    const basket = basketWith({ id: newId, itemId: item.id, quantity: 1, choices }, lines, taken)
    const after = priceOf(basket)
    if (after === null || after >= before) return []
    return [{ itemId: item.id, name: item.name, saving: before - after, before, after, choices, lines: basket }]
  })
  return candidates.sort((a, b) => b.saving - a.saving || a.name.localeCompare(b.name))
}

/** A set menu that the basket could be turned into, with the basket that this would give. */
export type MenuCandidate = ReturnType<typeof menuCandidates>[number]
