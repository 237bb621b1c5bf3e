import { resolveMenuLine } from '../catalogue/menus.ts'
import { resolveModifiers } from '../catalogue/modifiers.ts'
import { rowById } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { lineCost } from './line-cost.ts'
import type { BasketLine } from './rows.ts'
import type { SoldGoods } from './sold-stock.ts'

/**
 * The goods that a line would take out of stock if it were sold now. Null for prepaid value and unknown items. Fails if
 * a chosen option or dish isn't offered.
 */
export function goodsSold(state: State, line: BasketLine, storeId: string): SoldGoods | null {
  const item = rowById(state.items, line.itemId)
  if (!item || item.kind === 'value') return null
  const { quantity } = line
  const variant = findById(item.variants, line.variantId) ?? null
  const unit = findById(item.units, line.unitId)
  const baseUnits = unit ? roundQuantity(quantity * unit.factor) : quantity
  const options = resolveModifiers(state, item, line.modifierIds ?? [], 'line.modifierIds')
  // Dishes of an order that is picked up were chosen when it was taken.
  const menu =
    line.engagementLineId == null ? resolveMenuLine(state, item, line, { path: 'line', quantity, storeId }) : null
  return {
    itemId: item.id,
    variantId: variant?.id ?? null,
    quantity,
    ...(unit && { baseQuantity: baseUnits }),
    ...lineCost({ state, storeId }, { item, variant, options, menu, quantity, baseUnits, hasUnit: unit !== undefined }),
  }
}
