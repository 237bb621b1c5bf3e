/*
 * Turns the entries of a refund command into priced refund lines, based on the sale and its
 * earlier refunds. Entries are first split into prepaid value and goods. Goods entries are then
 * matched to a sold line, checked against what is left of it, and priced in proportion. The totals
 * of goods and value are returned separately. Nothing is stored here, so the caller must pass all
 * earlier refunds for the limits and amounts to be right.
 */
import { componentKey, refundComponents } from '../catalogue/recipes.ts'
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { prorate, sum, sumsBy } from '../core/money.ts'
import {
  allowKeys,
  assertBoolean,
  assertQuantity,
  idText,
  isPlainObject,
  type PlainObject,
  roundQuantity,
} from '../core/validate.ts'
import { refundedQuantity, refundsOfLine } from '../receipts/refund-status.ts'
import type { EffectiveSale, RefundLine, RefundRow } from '../receipts/rows.ts'
import type { FrozenComponent, SaleLine, ValueLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { valueRefundLines } from '../value/value-lines.ts'

export const REFUND_LINE_KEYS = ['lineId', 'itemId', 'quantity', 'restock'] as const

/** An entry of the command, with its path for refusals. */
interface SentEntry {
  entry: unknown
  path: string
}

/** An entry that refunds prepaid value. */
interface ValueEntry extends SentEntry {
  entry: PlainObject
  line: ValueLine
}

/**
 * Returns undefined for anything that isn't clearly prepaid value, even malformed entries. These
 * go on as goods, where the checks refuse them with their path.
 */
function findValueLine(sale: EffectiveSale, entry: unknown): ValueLine | undefined {
  if (!isPlainObject(entry)) return undefined
  const { lineId, itemId } = entry
  if (lineId !== undefined) return sale.valueLines?.find((line) => String(line.id) === idText(lineId))
  // Goods win if an item is on both kinds of lines; the value line can then be reached only by its
  // lineId.
  if (sale.lines.some((line) => line.itemId === itemId)) return undefined
  return sale.valueLines?.find((line) => line.itemId === itemId)
}

function splitValueEntries(sale: EffectiveSale, entries: readonly unknown[]): [ValueEntry[], SentEntry[]] {
  const value: ValueEntry[] = []
  const goods: SentEntry[] = []
  for (const [index, entry] of entries.entries()) {
    // The index is that of the command's list, so a refusal points at the sent entry even after
    // the split.
    const path = `data.lines[${index}]`
    const line = findValueLine(sale, entry)
    if (line) value.push({ entry: allowKeys(entry, REFUND_LINE_KEYS, path), path, line })
    else goods.push({ entry, path })
  }
  return [value, goods]
}

function findSoldLine(sale: EffectiveSale, { lineId, itemId }: PlainObject, path: string): SaleLine {
  if (lineId !== undefined) {
    if (typeof lineId !== 'number' && typeof lineId !== 'string') {
      fail('INVALID_TYPE', `${path}.lineId must be a line id`)
    }
    // Compared as text, so that 2 and "2" find the same line.
    const line = sale.lines.find((row) => String(row.id) === String(lineId))
    return line ?? fail('UNKNOWN_LINE', `${path}.lineId "${lineId}" is not on sale "${sale.id}"`)
  }
  if (itemId === undefined) fail('INVALID_REFUND_LINE', `${path} needs lineId or itemId`)
  // A second match is enough to refuse: the lines may differ in price or discount, so the item
  // alone can't decide.
  const [line, another] = sale.lines.filter((row) => row.itemId === itemId)
  if (another) fail('AMBIGUOUS_LINE', `${path}.itemId "${itemId}" matches several lines; pass lineId`)
  return line ?? fail('UNKNOWN_LINE', `${path}.itemId "${itemId}" is not on sale "${sale.id}"`)
}

/**
 * Adds up by component what earlier refunds gave back, so that refundComponents can work from the
 * cumulative quantity. Earlier lines without components add nothing.
 */
function returnedComponents(earlier: ReadonlyArray<readonly FrozenComponent[] | undefined>): Map<string, number> {
  const returned = earlier.flatMap((components) => components ?? [])
  return sumsBy(returned, (component) => [componentKey(component), component.totalQuantity])
}

/** What was paid of the price, without taxes and charges that were added to it. */
const paidPrice = ({ taxable, serviceCharge, pricesInclude }: SaleLine | RefundLine): number =>
  taxable + (pricesInclude ? serviceCharge : 0)

/**
 * Computes the refund for a quantity of one sold line. Each figure is the share of everything refunded so far, less
 * earlier refunds, so that all refunds of a line add up exactly to what was sold.
 */
function refundLine(
  { thirdParty }: State,
  sold: SaleLine,
  quantity: number,
  earlier: readonly RefundLine[],
): Omit<RefundLine, 'id'> {
  // For example, if two of three pieces already returned 66 of a discount of 100, the third gives
  // 100 - 66 = 34.
  const cumulative = roundQuantity(refundedQuantity(earlier) + quantity)
  const share = (amount: number | undefined, refundedAmount: (line: RefundLine) => number | undefined) =>
    prorate(amount ?? 0, cumulative, sold.quantity) - sum(earlier, refundedAmount)
  const components = (kind: 'stockComponents' | 'optionComponents') =>
    refundComponents(sold[kind], sold, returnedComponents(earlier.map((line) => line[kind])), cumulative)

  const taxAmount = (line: RefundLine, taxId: string) =>
    line.taxDetails.find((detail) => detail.taxId === taxId)?.amount
  const taxDetails = sold.taxDetails.map((detail) => ({
    ...detail,
    amount: share(detail.amount, (line) => taxAmount(line, detail.taxId)),
  }))
  // The revenue excludes taxes that are inside the price. Earlier refunds must leave out the same
  // taxes, so both sides use this list.
  const included = sold.taxDetails.filter((detail) => detail.included)
  const revenue = share(
    sold.taxable - sold.taxInclusive,
    (line) => line.taxable - sum(included, ({ taxId }) => taxAmount(line, taxId)),
  )
  // Summed from the details already rounded, not prorated again, so the tax of the line always
  // equals its details.
  const taxInclusive = sum(taxDetails, (detail) => (detail.included ? detail.amount : 0))
  const taxExclusive = sum(taxDetails, (detail) => (detail.included ? 0 : detail.amount))
  const discount = share(sold.discount, (line) => line.discount)
  const ticketDiscount = share(sold.ticketDiscount, (line) => line.ticketDiscount)
  // Needed before taxable, which subtracts it if prices include the charge. Price and charge then
  // add up to one rounded share: of two pieces paid 66,000 together, one returns 33,000 however it
  // is divided.
  const serviceCharge = share(sold.serviceCharge, (line) => line.serviceCharge)
  // Third-party servers round price and tax apart: of two pieces at 33,000, one may return 33,001.
  const taxable = thirdParty
    ? revenue + taxInclusive
    : share(paidPrice(sold), paidPrice) - (sold.pricesInclude ? serviceCharge : 0)
  const orderFee = share(sold.orderFee, (line) => line.orderFee)

  const { unitId, unitName, unitFactor } = sold
  // The total leaves out taxInclusive because taxable already contains it. Optional fields are
  // copied only if the sold line has them, so a refund of a line without units or fees doesn't
  // gain such keys.
  return {
    lineId: sold.id,
    itemId: sold.itemId,
    name: sold.name,
    sku: sold.sku,
    categoryId: sold.categoryId ?? null,
    variantId: sold.variantId ?? null,
    variantName: sold.variantName ?? null,
    modifierIds: [...sold.modifierIds],
    soldByWeight: sold.soldByWeight === true,
    quantity,
    ...(unitId !== undefined && { unitId }),
    ...(unitName !== undefined && { unitName }),
    ...(unitFactor !== undefined && { unitFactor, baseQuantity: roundQuantity(quantity * unitFactor) }),
    unitPrice: sold.unitPrice,
    subtotal: taxable + discount + ticketDiscount + (sold.pricesInclude ? serviceCharge : 0),
    discount,
    ...(sold.promotion !== undefined && { promotion: share(sold.promotion, (line) => line.promotion) }),
    ticketDiscount,
    taxable,
    tax: taxExclusive + taxInclusive,
    taxExclusive,
    taxInclusive,
    taxDetails,
    serviceCharge,
    ...(sold.orderFee !== undefined && { orderFee }),
    total: taxable + taxExclusive + serviceCharge + orderFee,
    costTotal: share(sold.costTotal, (line) => line.costTotal),
    ...(sold.pricesInclude && { pricesInclude: sold.pricesInclude }),
    ...(sold.stockComponents && { stockComponents: components('stockComponents') }),
    ...(sold.optionComponents && { optionComponents: components('optionComponents') }),
  }
}

/** Archived receipts may have fractions of items that aren't weighed. */
export const isDivisible = ({ soldByWeight, quantity }: SaleLine) => soldByWeight || !Number.isInteger(quantity)

function refundLines(
  state: State,
  sale: EffectiveSale,
  refunds: readonly RefundRow[],
  entries: readonly SentEntry[],
): RefundLine[] {
  // Each entry is checked only against earlier refunds, not against its neighbours. Without this
  // set, two entries of 1 could both take the last piece of a line.
  const lineIds = new Set<number>()
  return entries.map(({ entry, path }, index) => {
    const data = allowKeys(entry, REFUND_LINE_KEYS, path)
    const sold = findSoldLine(sale, data, path)
    if (lineIds.has(sold.id)) fail('DUPLICATE_LINE', `${path} targets line ${sold.id} twice`)
    lineIds.add(sold.id)
    const quantity = assertQuantity(data.quantity, `${path}.quantity`, { integer: !isDivisible(sold) })
    // Goods go back to stock unless the entry says false, and only that case is recorded on the
    // line.
    const restock = data.restock === undefined || assertBoolean(data.restock, `${path}.restock`)
    const earlier = refundsOfLine(refunds, sold.id)
    const refunded = refundedQuantity(earlier)
    // Rounded before comparing, since 0.1 + 0.2 is slightly more than 0.3 in floating point and
    // would refuse the last part of a weighed item.
    if (roundQuantity(refunded + quantity) > sold.quantity) {
      fail(
        'REFUND_EXCEEDS_SOLD',
        `${path}: ${quantity} + ${refunded} already refunded exceeds the ${sold.quantity} sold`,
      )
    }
    // Ids count the goods entries from 1. If the first entry is prepaid value, the goods entry at
    // data.lines[1] still gets id 1.
    return {
      id: index + 1,
      ...refundLine(state, sold, quantity, earlier),
      ...(!restock && { restocked: false }),
      ...(sold.ext && { ext: clone(sold.ext) }),
      ...(sold.taxClass && { taxClass: sold.taxClass }),
    }
  })
}

/** Computes the lines of a refund, given the earlier refunds of the sale. */
export function refundedLines(
  state: State,
  sale: EffectiveSale,
  refunds: readonly RefundRow[],
  entries: readonly unknown[],
  at: string,
) {
  // Either list may be empty, which gives a total of 0 for that kind.
  const [value, goods] = splitValueEntries(sale, entries)
  const valueLines = valueRefundLines(state, sale, value, at)
  const lines = refundLines(state, sale, refunds, goods)
  return {
    lines,
    total: sum(lines, (line) => line.total),
    valueLines,
    valueTotal: sum(valueLines, (line) => line.amount),
  }
}

export type RefundedLines = ReturnType<typeof refundedLines>
