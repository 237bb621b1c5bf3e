/*
 * Turns one line of a basket into a priced sale line. A hook may replace the sent line first, and
 * every later step reads the result. Variant and unit are settled before the price, because price,
 * cost and codes depend on them. The unit price then gives the subtotal, from which either a
 * discount or a promotion is taken. Taxes are only looked up here and returned beside the line,
 * whose tax and charge sums start at zero. Bad input is reported through `fail` or the validators,
 * with the path of the line.
 */
import { resolveMenuLine } from '../catalogue/menus.ts'
import { type ResolvedModifier, resolveModifiers } from '../catalogue/modifiers.ts'
import { isForPastOrder } from '../catalogue/past-orders.ts'
import { promotionReduction, promotionTargets, unitPromotions } from '../catalogue/promotions.ts'
import { fail } from '../core/errors.ts'
import { mulMoney, sum } from '../core/money.ts'
import {
  allowKeys,
  assertEach,
  assertId,
  assertMoney,
  assertQuantity,
  assertUnique,
  findById,
  optionalText,
} from '../core/validate.ts'
import type { Tax } from '../schemas/catalogue.ts'
import { validateExt } from '../schemas/ext.ts'
import { itemKind, runHooks } from '../schemas/hooks.ts'
import type { Item, Variant } from '../schemas/items.ts'
import { findUnit, type ItemUnit } from '../schemas/units.ts'
import { itemHasVariants } from '../stock/ledger.ts'
import { baseQuantity, unitCodes } from '../stock/units.ts'
import { PUNCH_CARD_DISCOUNT, redeemUnits } from '../value/punch-cards.ts'
import { parseDiscount } from './discounts.ts'
import { lineCost } from './line-cost.ts'
import { type LinePrice, linePrice, type PricingContext, type QuotedLine } from './line-price.ts'
import { sumsBeforeCharges } from './line-totals.ts'
import type { BasketLine, DiscountDetail, FrozenModifier, FrozenPromotion, RedeemedUnits, SaleLine } from './rows.ts'
import { resolveTaxes } from './taxes.ts'

/**
 * The keys that a line may have after a hook has replaced it. A new field of basket lines must be
 * added here too, or `resolveLine` passes a list to `allowKeys` that lacks it.
 */
export const LINE_KEYS = [
  'id',
  'itemId',
  'quantity',
  'variantId',
  'modifierIds',
  'discount',
  'price',
  'note',
  'ext',
  'negotiatedPrice',
  'choices',
  'engagementLineId',
  'code',
  'redeem',
  'unitId',
] as const

const MAX_OPTIONS = 50
const validateLineExt = validateExt('saleLine')

/** A priced line, before the ticket discount, taxes and the order's charges. */
export interface PricedLine {
  line: SaleLine
  /**
   * The taxes that apply to the item, not yet their amounts.
   */
  taxes: Tax[]
  path: string
}

/** Plugins may change a line before it is priced, but not its item. */
function resolveLine(context: PricingContext, item: Item, sent: BasketLine, path: string): BasketLine {
  const { state, storeId, at } = context
  const line = runHooks('sale.lineResolve', state, sent, { storeId, item, kind: itemKind(item), path, at })
  // The same object means that no hook replaced the line, so the checks below have nothing to
  // compare.
  if (line === sent) return sent
  allowKeys(line, LINE_KEYS, path)
  // The caller has already looked up `item`, and price, cost and taxes are all taken from it.
  // Another id would mix two items in one line.
  if (line.itemId !== sent.itemId) fail('INVALID_LINE', `${path}: a plugin cannot change the item of a line`)
  return line
}

/**
 * Returns null if the item has no variants. Otherwise the line must name an active variant of this
 * item, except that `isOrdered` lets a missing one pass.
 */
function lineVariant(item: Item, line: BasketLine, path: string, isOrdered: boolean): Variant | null {
  // A null id counts as a missing one, so clients may send either.
  const id = line.variantId ?? undefined
  if (!itemHasVariants(item)) {
    if (id !== undefined) fail('UNKNOWN_VARIANT', `${path}: item "${item.name}" has no variants`)
    return null
  }
  // The dish was ordered before it had variants.
  if (id === undefined && isOrdered) return null
  if (id === undefined) fail('VARIANT_REQUIRED', `${path}: item "${item.name}" requires a variant`)
  const variant = findById(item.variants, id)
  if (!variant) {
    return fail('UNKNOWN_VARIANT', `${path}.variantId ${JSON.stringify(id)} does not belong to "${item.name}"`)
  }
  // Only an explicit false makes a variant inactive. A variant without the field can be sold.
  if (variant.active === false) fail('VARIANT_INACTIVE', `${path}: variant "${variant.name}" is inactive`)
  return variant
}

/**
 * Null means that the line is sold in the base unit.
 */
function lineUnit(item: Item, line: BasketLine, path: string): ItemUnit | null {
  if (line.unitId == null) return null
  if (line.price != null || line.negotiatedPrice != null || item.variablePrice || item.menu) {
    fail('INVALID_LINE', `${path}.unitId: a free, negotiated or set-menu price is in the base unit`)
  }
  return findUnit(item, line.unitId, { usage: 'sale', path: `${path}.unitId` })
}

function lineOptions(context: PricingContext, item: Item, line: BasketLine, path: string): ResolvedModifier[] {
  if (line.modifierIds == null) return []
  const at = `${path}.modifierIds`
  const ids = assertEach(line.modifierIds, at, { max: MAX_OPTIONS }, assertId)
  // An empty list gives no options, just as a missing one does, and does not reach
  // `resolveModifiers`.
  return ids.length ? resolveModifiers(context.state, item, assertUnique(ids, at, 'modifier'), at) : []
}

/**
 * Copies name and price, so that the line keeps them apart from the catalogue. An option of a
 * group without a name gets an empty `groupName`, and one without a group gets neither group key.
 */
function frozenOption({ id, name, price, groupId, groupName }: ResolvedModifier): FrozenModifier {
  return { id, name, price, ...(groupId !== undefined && { groupId, groupName: groupName ?? '' }) }
}

/**
 * At most one of `detail` and `promotion` reduces a line: each path in `lineReduction` that sets
 * one leaves the other at null or 0. `priceLine` can therefore add both.
 */
interface Reduction {
  /** The discount of the cashier or of a punch card. */
  detail: DiscountDetail | null
  /**
   * Set for each line that redeems units, even if no amount had to be taken off.
   */
  redeem?: RedeemedUnits
  promotion: number
  promotions: FrozenPromotion[]
}

interface ReducedLine extends Omit<QuotedLine, 'variant'> {
  price: LinePrice
  subtotal: number
}

/** Reduces the line to the worth of its punch card units. No other discount applies. */
function punchCardReduction(context: PricingContext, { item, line, subtotal, path }: ReducedLine): Reduction {
  const { state, valueAt, customerId, redeemedLots } = context
  const redeem = redeemUnits(state, item, line, { at: valueAt, path, customerId, used: redeemedLots })
  // With a subtotal of 50,000 and a target of 20,000 the discount is 30,000, which leaves 20,000.
  // A target above the subtotal gives 0, so redeeming never raises the price, and `detail` is then
  // null.
  const amount = Math.max(0, subtotal - redeem.target)
  const detail: DiscountDetail = { type: 'fixed', value: amount, amount, name: PUNCH_CARD_DISCOUNT, redeem: true }
  return { detail: amount ? detail : null, redeem, promotion: 0, promotions: [] }
}

/** Promotions don't apply to a line with a chosen price or discount. */
function lineReduction(context: PricingContext, priced: ReducedLine): Reduction {
  const { state, promotions } = context
  const { item, line, unit, price, quantity, subtotal, path } = priced
  // This comes before the discount is parsed: a discount sent with redeemed units is not read
  // here.
  if (line.redeem != null) return punchCardReduction(context, priced)
  const detail = parseDiscount(line.discount, subtotal, state, `${path}.discount`)
  if (detail || price.chosen) return { detail, promotion: 0, promotions: [] }
  const matching = promotions.filter((promotion) => promotionTargets(promotion, item))
  // Promotions must match the item first and then the unit in which it is sold.
  const applicable = unitPromotions(matching, unit)
  if (!applicable.length) return { detail, promotion: 0, promotions: [] }
  // `price.base` lacks the options and menu extras, while `subtotal` includes them and the
  // quantity.
  const { amount, details } = promotionReduction(applicable, { basePrice: price.base, quantity, subtotal })
  return { detail, promotion: amount, promotions: details }
}

export function lineCodes(
  item: Item,
  variant: Variant | null,
  unit: ItemUnit | null,
): { sku: string; barcode: string } {
  // Each code falls back on its own, from unit to variant to item. An empty string counts as
  // missing: a unit with a barcode but an empty SKU keeps its barcode and takes the SKU of the
  // variant.
  const codes = unit && unitCodes(variant, unit)
  return {
    sku: codes?.sku || variant?.sku || item.sku || '',
    barcode: codes?.barcode || variant?.barcode || item.barcode || '',
  }
}

/** Prices one line of goods. `id` is its position among them, from 1. */
export function priceLine(
  context: PricingContext,
  item: Item,
  sent: BasketLine,
  { id, path }: { id: number; path: string },
): PricedLine {
  const { state, storeId, at } = context
  // Must come first. From here on `sent` is not used, or changes made by the hook would be lost.
  const line = resolveLine(context, item, sent, path)
  const ext = line.ext == null ? undefined : validateLineExt(line.ext, `${path}.ext`, {}, { state })
  const note = optionalText(line.note, `${path}.note`, { max: 300 })
  // The item may have been sold by weight when it was ordered.
  const isWeighed = ({ itemId, quantity }: BasketLine) => itemId === item.id && !Number.isInteger(quantity)
  const isByWeight = item.soldByWeight || (isForPastOrder(state) && context.orderedLines.some(isWeighed))
  // Fractions such as 1.5 are accepted only for goods sold by weight.
  const quantity = assertQuantity(line.quantity, `${path}.quantity`, { integer: !isByWeight })
  const variant = lineVariant(item, line, path, isForPastOrder(state))
  const unit = lineUnit(item, line, path)
  // `quantity` stays in the unit sold and multiplies the price. `baseUnits` is the same amount in
  // the item's base unit, for the cost and the stored `baseQuantity`.
  const baseUnits = unit ? baseQuantity(item, quantity, unit.factor, `${path}.quantity`) : quantity

  const price = linePrice(context, { item, variant, unit, line, quantity, path })
  const options = lineOptions(context, item, line, path)
  const menu = resolveMenuLine(state, item, line, { path, quantity, storeId })
  // The price of one unit. A base of 20,000 with options of 3,000 and 2,000 gives 25,000, so a
  // quantity of 2 has a subtotal of 50,000. A discount of 5,000 then leaves 45,000 as taxable.
  const listedPrice = price.base + sum(options, (option) => option.price) + (menu?.extra ?? 0)
  const adjusted = runHooks('pricing.lineAdjust', state, listedPrice, {
    storeId,
    item,
    variant,
    line,
    quantity,
    path,
    at,
  })
  // The hook may return another price, so the check is on its result and not on the listed price.
  const unitPrice = assertMoney(adjusted, `${path}.unitPrice`)

  const cost = lineCost(context, { item, variant, options, menu, quantity, baseUnits, hasUnit: unit !== null })
  const subtotal = mulMoney(unitPrice, quantity)
  const reduction = lineReduction(context, { item, line, unit, price, quantity, subtotal, path })
  const discount = (reduction.detail?.amount ?? 0) + reduction.promotion

  // Keys that are spread in conditionally are absent rather than null or 0: a line without a
  // promotion has neither `promotion` nor `promotions`.
  return {
    path,
    taxes: resolveTaxes(state, item, storeId),
    line: {
      id,
      itemId: item.id,
      name: item.name,
      ...lineCodes(item, variant, unit),
      categoryId: item.categoryId ?? null,
      quantity,
      unit: item.unit ?? '',
      ...(unit && { unitId: unit.id, unitName: unit.name, unitFactor: unit.factor, baseQuantity: baseUnits }),
      soldByWeight: item.soldByWeight === true,
      variantId: variant?.id ?? null,
      variantName: variant?.name ?? null,
      modifierIds: [...(line.modifierIds ?? [])],
      modifiers: options.map(frozenOption),
      basePrice: price.base,
      unitPrice,
      subtotal,
      discount,
      discountDetail: reduction.detail,
      ...(reduction.promotion && { promotion: reduction.promotion, promotions: reduction.promotions }),
      ...(price.list && { priceList: price.list }),
      ...(price.negotiated && { negotiated: price.negotiated }),
      ...(menu && { menu: { allocation: item.menu?.allocation ?? 'list', parts: menu.parts } }),
      ...cost,
      note,
      ...(ext && { ext }),
      ...(reduction.redeem && { redeem: reduction.redeem }),
      ...sumsBeforeCharges(subtotal - discount),
    },
  }
}
