import { lineChoices } from '../catalogue/menus.ts'
import { findItemOption } from '../catalogue/modifiers.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { sameGoods } from '../stock/goods.ts'
import { unitSalePrice } from '../stock/units.ts'

const optionsPrice = (state: State, item: Item, ids: readonly string[] = []): number =>
  sum(ids, (id) => findItemOption(state, item, id)?.option.price)

/** Supplements and options of the dishes chosen for a set menu. */
const choicesPrice = (state: State, menu: Item, line: BasketLine): number =>
  sum(lineChoices(menu, line), (pick) => {
    const dish = rowById(state.items, pick.itemId)
    const chosen = findById(menu.menu?.steps, pick.stepId)?.choices.find((choice) => sameGoods(choice, pick))
    const options = dish ? optionsPrice(state, dish, pick.modifierIds) : 0
    return ((chosen?.supplement ?? 0) + options) * (pick.quantity || 1)
  })

/** The lines that a sale is about to pay, with their quantity and unit price at this till. */
export const pricedCopy = (state: State, lines: readonly BasketLine[]) =>
  lines.map((line) => ({ id: line.id, quantity: line.quantity, worth: unitPrice(state, line) }))

/** The typed or catalogue price with options, before discounts and taxes. */
export function unitPrice(state: State, line: BasketLine): number {
  const item = rowById(state.items, line.itemId)
  if (!item) return 0
  const unit = findById(item.units, line.unitId) ?? null
  const ownPrice = Number.isSafeInteger(line.price)
    ? line.price
    : unitSalePrice(item, findById(item.variants, line.variantId) ?? null, unit)
  return (ownPrice ?? 0) + optionsPrice(state, item, line.modifierIds) + choicesPrice(state, item, line)
}
