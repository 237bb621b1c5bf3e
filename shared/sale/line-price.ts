import { isForPastOrder } from '../catalogue/past-orders.ts'
import { listUnitPrice, negotiatePrice, resolveLinePrice } from '../catalogue/price-lists.ts'
import { fail } from '../core/errors.ts'
import { assertMoney } from '../core/validate.ts'
import type { Item, Variant } from '../schemas/items.ts'
import type { PriceList } from '../schemas/price-lists.ts'
import type { Promotion } from '../schemas/promotions.ts'
import type { ItemUnit } from '../schemas/units.ts'
import type { State } from '../state/model.ts'
import { unitSalePrice } from '../stock/units.ts'
import type { Ticket } from '../tickets/rows.ts'
import type { TakenUses } from '../value/punch-cards.ts'
import type { BasketLine, ListProvenance, SaleLine } from './rows.ts'
import type { SaleTerms } from './sale-terms.ts'

/** Shared by all lines of one basket. */
export interface PricingContext extends Pick<SaleTerms, 'orderType' | 'typePriceList' | 'lists'> {
  state: State
  storeId: string
  /** The time at which price lists and promotions must be valid. */
  at: string
  /** The time at which prepaid value must be valid: that of the sale. */
  valueAt: string
  customerId: string | null
  /** In the order in which they apply. */
  promotions: readonly Promotion[]
  /** Quantities in the whole basket, by item id. */
  quantities: ReadonlyMap<string, number>
  /** Punch-card units that earlier lines of the basket take. */
  redeemedLots: TakenUses
  /** The open ticket that is priced or paid. */
  ticket: Ticket | null
  /** Lines that its guests have ordered already, even if a split or merge moved them to another ticket. */
  orderedLines: readonly BasketLine[]
}

export interface LinePrice {
  /** The price of one unit before options. */
  base: number
  list?: ListProvenance
  negotiated?: NonNullable<SaleLine['negotiated']>
  /** Somebody typed or negotiated this price. */
  chosen?: true
}

export interface QuotedLine {
  item: Item
  variant: Variant | null
  unit: ItemUnit | null
  line: BasketLine
  quantity: number
  path: string
}

/** True if the line has the price of an open ticket: that price stays valid if the item's price changes. */
function isPriceAgreed(state: State, line: BasketLine): boolean {
  const isSamePrice = ({ itemId, price, negotiatedPrice }: BasketLine) =>
    itemId === line.itemId && price === line.price && negotiatedPrice === line.negotiatedPrice
  return isForPastOrder(state) && state.tickets.some(({ lines }) => lines.some(isSamePrice))
}

function priceBeforeNegotiation(
  context: PricingContext,
  { item, variant, unit, line, quantity, path }: QuotedLine,
): LinePrice {
  const { state, orderType, typePriceList, lists, quantities, ticket } = context
  const isOrdered = isForPastOrder(state)
  if (line.price != null) {
    if (!item.variablePrice && !isPriceAgreed(state, line)) {
      fail('PRICE_LOCKED', `${path}.price: "${item.name}" is not a variable-priced item`)
    }
    return { base: assertMoney(line.price, `${path}.price`), chosen: true }
  }
  const counts = { quantity, itemQuantity: quantities.get(item.id) ?? quantity }
  const isHiddenBy = (list: PriceList) =>
    !item.variablePrice && listUnitPrice(list, item, variant, counts)?.hidden === true
  const isOrderedAsType = isOrdered && (!ticket || ticket.orderTypeId === orderType?.id)
  if (orderType && typePriceList && !isOrderedAsType && isHiddenBy(typePriceList)) {
    fail('ITEM_HIDDEN_FOR_ORDER_TYPE', `${path}: "${item.name}" is not sold as ${orderType.name || orderType.id}`)
  }
  // An item that a list hides is also hidden in units with their own price. Guests who ordered it before pay the price
  // of the other lists.
  const applicableLists = isOrdered ? lists.filter((list) => !isHiddenBy(list)) : lists
  const fromList = applicableLists.length ? resolveLinePrice(applicableLists, item, variant, { ...counts, path }) : null
  if (unit) return { base: unitSalePrice(item, variant, unit) }
  return fromList ? { base: fromList.price, list: fromList.priceList } : { base: variant?.price ?? item.price }
}

/**
 * Returns the price of one unit: typed, of the unit, of a price list or of the catalogue, and then perhaps negotiated.
 */
export function linePrice(context: PricingContext, quoted: QuotedLine): LinePrice {
  const { item, line, path } = quoted
  const price = priceBeforeNegotiation(context, quoted)
  if (line.negotiatedPrice == null) return price
  if (line.price != null) {
    fail('INVALID_LINE', `${path}: a line has a free price or a negotiated price, not both`)
  }
  const negotiated = negotiatePrice(item, price.base, line.negotiatedPrice, path, isPriceAgreed(context.state, line))
  return { ...price, base: negotiated.price, negotiated, chosen: true }
}
