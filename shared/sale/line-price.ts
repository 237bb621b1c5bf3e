import { isAsOrdered } from '../catalogue/as-ordered.ts'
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

/** What all lines of one basket share while they are priced. */
export interface PricingContext extends Pick<SaleTerms, 'orderType' | 'ownList' | 'lists'> {
  state: State
  storeId: string
  /** The clock of price lists and promotions. */
  at: string
  /** The clock of prepaid value: the sale's own time. */
  valueAt: string
  customerId: string | null
  /** The promotions running now, in the order in which they apply. */
  promotions: readonly Promotion[]
  /** How much of each item the whole basket holds. */
  quantities: ReadonlyMap<string, number>
  /** Punch-card units that earlier lines of the basket take. */
  redeemedLots: TakenUses
  /** The open ticket that is priced or paid. */
  ticket: Ticket | null
  /** What its guests have ordered already, wherever it stands by now. */
  ordered: readonly BasketLine[]
}

export interface LinePrice {
  /** The price of one unit before options. */
  base: number
  list?: ListProvenance
  negotiated?: NonNullable<SaleLine['negotiated']>
  /** Someone typed or negotiated this price. */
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

/** A price that guests were promised on their ticket stands, whatever the item costs since. */
function isAgreed(state: State, line: BasketLine): boolean {
  const isIt = ({ itemId, price, negotiatedPrice }: BasketLine) =>
    itemId === line.itemId && price === line.price && negotiatedPrice === line.negotiatedPrice
  return isAsOrdered(state) && state.tickets.some(({ lines }) => lines.some(isIt))
}

function listPrice(context: PricingContext, { item, variant, unit, line, quantity, path }: QuotedLine): LinePrice {
  const { state, orderType, ownList, lists, quantities, ticket } = context
  const ordered = isAsOrdered(state)
  if (line.price != null) {
    if (!item.variablePrice && !isAgreed(state, line)) {
      fail('PRICE_LOCKED', `${path}.price: "${item.name}" is not a variable-priced item`)
    }
    return { base: assertMoney(line.price, `${path}.price`), chosen: true }
  }
  const counted = { quantity, itemQuantity: quantities.get(item.id) ?? quantity }
  const hides = (list: PriceList) => !item.variablePrice && listUnitPrice(list, item, variant, counted)?.hidden === true
  const asBegun = ordered && (!ticket || ticket.orderTypeId === orderType?.id)
  if (orderType && ownList && !asBegun && hides(ownList)) {
    fail('ITEM_HIDDEN_FOR_ORDER_TYPE', `${path}: "${item.name}" is not sold as ${orderType.name || orderType.id}`)
  }
  // Also for a unit with a price of its own: what a list hides is hidden by the crate too.
  // Guests who have it already pay it by the other lists.
  const pricing = ordered ? lists.filter((list) => !hides(list)) : lists
  const listed = pricing.length ? resolveLinePrice(pricing, item, variant, { ...counted, path }) : null
  if (unit) return { base: unitSalePrice(item, variant, unit) }
  return listed ? { base: listed.price, list: listed.priceList } : { base: variant?.price ?? item.price }
}

/** The price of one unit: typed, of the unit sold, of a price list or of the catalogue, then perhaps negotiated. */
export function linePrice(context: PricingContext, quoted: QuotedLine): LinePrice {
  const { item, line, path } = quoted
  const price = listPrice(context, quoted)
  if (line.negotiatedPrice == null) return price
  if (line.price != null) {
    fail('INVALID_LINE', `${path}: a line has a free price or a negotiated price, not both`)
  }
  const negotiated = negotiatePrice(item, price.base, line.negotiatedPrice, path, isAgreed(context.state, line))
  return { ...price, base: negotiated.price, negotiated, chosen: true }
}
