/*
 * Builds the priced line for goods that were ordered earlier. Price, options and discount come
 * from the draft that frozenDraft returns, while the current state supplies the recipe, costs and
 * taxes. The cost is computed apart from the price, so a changed catalogue can alter the margin
 * but not what the customer owes. The tax rules are returned beside the line, which itself holds
 * only sums before charges.
 */
import { findItemOption, itemModifierGroups, type ResolvedModifier, resolveModifiers } from '../catalogue/modifiers.ts'
import { mulMoney } from '../core/money.ts'
import { assertQuantity, assertString } from '../core/validate.ts'
import type { EngagementLine } from '../orders/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { frozenDraft } from '../value/engagements.ts'
import { lineCodes, type PricedLine } from './line.ts'
import { lineCost } from './line-cost.ts'
import type { PricingContext } from './line-price.ts'
import { sumsBeforeCharges } from './line-totals.ts'
import type { BasketLine } from './rows.ts'
import { resolveTaxes } from './taxes.ts'

/** Returns the options of the current catalogue, whose ingredients are needed, or none if any of them was deleted. */
function currentOptions(state: State, item: Item, ids: readonly string[], path: string): ResolvedModifier[] {
  const groups = itemModifierGroups(state, item)
  // It is all or nothing: if one of two options is gone, neither adds cost or ingredients, though
  // the line still shows both with their ordered prices. An empty list passes this check.
  const offered = ids.every((id) => findItemOption(state, item, id, groups))
  return offered ? resolveModifiers(state, item, ids, path) : []
}

/** Keeps the price at which a line was ordered for another day. Taxes and stock are those of today. */
export function frozenLine(
  context: PricingContext,
  item: Item,
  line: BasketLine,
  frozen: EngagementLine,
  { id, path }: { id: number; path: string },
): PricedLine {
  const { state, storeId } = context
  // The quantity is that of the order, when the item may have been sold by weight.
  const quantity = assertQuantity(line.quantity, `${path}.quantity`)
  const ordered = frozenDraft(state, item, line, frozen, path)
  // A promotion of 0 adds nothing to the discount below and leaves both promotion fields off the
  // line.
  const { basePrice, unitPrice, variant, discountDetail, promotion = 0, promotions = [], priceList } = ordered
  // Only a missing note falls back to that of the order; an empty one doesn't.
  const note = line.note == null ? ordered.note : assertString(line.note, `${path}.note`, { max: 300 })

  const options = currentOptions(state, item, ordered.modifierIds, path)
  const goods = { item, variant, options, menu: null, quantity, baseUnits: quantity, hasUnit: false }
  // Without a store, lineCost uses the reference costs of the catalogue. The taxes below still
  // depend on the store.
  const cost = lineCost({ ...context, storeId: null }, goods)
  const subtotal = mulMoney(unitPrice, quantity)
  // Both amounts are for the whole line, not for each unit: two cakes at 90,000 with 10,000 off
  // come to 170,000.
  const discount = (discountDetail?.amount ?? 0) + promotion
  return {
    path,
    taxes: resolveTaxes(state, item, storeId),
    line: {
      id,
      itemId: item.id,
      name: frozen.name || item.name,
      ...lineCodes(item, variant, null),
      categoryId: item.categoryId ?? null,
      quantity,
      unit: item.unit ?? '',
      soldByWeight: item.soldByWeight === true,
      variantId: frozen.variantId ?? null,
      variantName: frozen.variantName ?? null,
      modifierIds: ordered.modifierIds,
      modifiers: ordered.modifiers,
      basePrice,
      unitPrice,
      subtotal,
      discount,
      discountDetail,
      ...(promotion && { promotion, promotions }),
      ...(priceList && { priceList }),
      ...cost,
      note,
      ...(line.engagementLineId != null && { engagementLineId: frozen.id }),
      ...sumsBeforeCharges(subtotal - discount),
    },
  }
}
