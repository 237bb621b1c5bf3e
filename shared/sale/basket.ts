import { allocateParts } from '../catalogue/menus.ts'
import { assertExternalRef, estimatedCommission, frozenOrderType } from '../catalogue/order-types.ts'
import { isForPastOrder, ticketsWithDishesOf, withAllOnSale } from '../catalogue/past-orders.ts'
import { itemQuantities } from '../catalogue/price-lists.ts'
import { runningPromotions } from '../catalogue/promotions.ts'
import { itemAvailability } from '../catalogue/recipes.ts'
import { fail } from '../core/errors.ts'
import { allocateWithin, sum, sumsBy, wholePercentOf } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertISODate,
  assertMoney,
  findById,
  isPlainObject,
  MAX_LINES,
  MAX_MONEY,
  optionalText,
  roundQuantity,
} from '../core/validate.ts'
import type { EngagementLine } from '../orders/rows.ts'
import { validateExt } from '../schemas/ext.ts'
import type { Item } from '../schemas/items.ts'
import type { Customer } from '../schemas/people.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { pickupLines } from '../value/engagements.ts'
import { redeemRows } from '../value/punch-cards.ts'
import { valueLine } from '../value/value-lines.ts'
import { storeCashRounding } from './cash-rounding.ts'
import { parseDiscount } from './discounts.ts'
import { frozenLine } from './frozen-line.ts'
import { LINE_KEYS, type PricedLine, priceLine } from './line.ts'
import type { PricingContext } from './line-price.ts'
import { lineTotals } from './line-totals.ts'
import { applyOrderCharges } from './order-charges.ts'
import type { BasketLine, DiscountDetail, PricedBasket, SalePayload, SalePreview, ValueLine } from './rows.ts'
import { type IsKept, type SaleTerms, saleStore, saleTerms } from './sale-terms.ts'
import { settlePayments } from './settlement.ts'
import { receivedTotal, surplusOfShares } from './shares-back.ts'
import { applyLineTaxes } from './taxes.ts'
import { valueDue } from './value-rows.ts'

export const SALE_KEYS = [
  'id',
  'lines',
  'customerId',
  'discount',
  'payments',
  'storeId',
  'shiftId',
  'ticketId',
  'expectedVersion',
  'changedFrom',
  'expectedPaid',
  'givesBack',
  'number',
  'voidReason',
  'limitOverride',
  'tipStaff',
  'offlineAt',
  'note',
  'diningOption',
  'redeemedPoints',
  'pricedAt',
  'ext',
  'customerGroupId',
  'orderTypeId',
  'externalRef',
  'engagementId',
] as const

const validateSaleExt = validateExt('sale')

interface BasketOptions {
  path?: string
  allowedKeys?: readonly string[]
  /** The time of the sale. Defaults to `pricedAt`, else to now, as previews need it. */
  at?: string
  frozen?: ReadonlyArray<EngagementLine | null> | null
  /** Accepts value lines and punch cards. */
  value?: boolean
  /** For the screen: what was ordered has a price, even if a third-party server wouldn't sell it any more. */
  isShown?: boolean
}

interface BasketLines {
  goods: PricedLine[]
  values: ValueLine[]
}

interface LineRules {
  storeId: string
  path: string
  /** Accepts value lines and punch cards. */
  value: boolean
  frozen: boolean
}

/**
 * Refuses lines that can't be sold here, whatever their price. Lines of an order that is picked up (`frozen`) were
 * accepted when it was taken: only their unit is checked.
 */
function assertSellable(item: Item, line: BasketLine, { storeId, path, value, frozen }: LineRules): void {
  const isValue = item.kind === 'value'
  if (line.unitId != null && (frozen || isValue || line.redeem != null)) {
    fail('INVALID_LINE', `${path}.unitId: an engagement, value or punch card line is sold in the base unit`)
  }
  if (frozen) return
  if (item.active === false) fail('ITEM_INACTIVE', `${path}: item "${item.name}" is inactive`)
  if (item.availability && !itemAvailability(item, { storeId }).available) {
    fail('ITEM_NOT_IN_STORE', `${path}: "${item.name}" is not sold in this store`)
  }
  if (isValue && !value) fail('VALUE_ITEM_INVALID', `${path}: "${item.name}" is sold at the payment only`)
  if (!isValue && line.code != null) fail('INVALID_LINE', `${path}.code is for a value line`)
  if (line.redeem != null && !value) {
    fail('INVALID_LINE', `${path}.redeem: a punch card is used at the payment only`)
  }
}

interface LineOptions {
  path: string
  value: boolean
  engagementId: string | null
  /** The line of a customer's order that the payload's line at this index picks up. */
  findPickedUpLine: (index: number) => EngagementLine | null
  /** The state to price lines in that were ordered before. */
  getStateAtOrder: () => State
}

const dishKey = ({ itemId, variantId, choices }: BasketLine) => JSON.stringify([itemId, variantId ?? null, choices])

/**
 * Returns a test for lines whose dishes were ordered already. Each call uses up the quantity of its line. It compares
 * dishes and not line ids, which a merge changes.
 */
function orderedDishTest(ordered: readonly BasketLine[]): (line: BasketLine) => boolean {
  const unclaimed = sumsBy(ordered, (line) => [dishKey(line), line.quantity])
  return (line) => {
    const remaining = Number.isFinite(line.quantity) ? (unclaimed.get(dishKey(line)) ?? 0) - line.quantity : -1
    if (roundQuantity(remaining) < 0) return false
    unclaimed.set(dishKey(line), remaining)
    return true
  }
}

function priceLines(context: PricingContext, entries: readonly unknown[], options: LineOptions): BasketLines {
  const { state, storeId, customerId, valueAt } = context
  const { path, value, engagementId, findPickedUpLine, getStateAtOrder } = options
  const codes = new Set<string>()
  const goods: PricedLine[] = []
  const values: ValueLine[] = []
  const isOrdered = orderedDishTest(context.orderedLines)
  let contextAtOrder: PricingContext | undefined
  const getContextAtOrder = () => (contextAtOrder ??= { ...context, state: getStateAtOrder() })
  for (const [index, entry] of entries.entries()) {
    const at = `${path}.lines[${index}]`
    const line = allowKeys(entry, LINE_KEYS, at) as unknown as BasketLine
    const itemId = assertId(line.itemId, `${at}.itemId`)
    const lineContext = isOrdered(line) ? getContextAtOrder() : context
    const item =
      rowById(lineContext.state.items, itemId) ??
      fail('UNKNOWN_ITEM', `${at}.itemId references unknown item "${itemId}"`)
    const frozen = findPickedUpLine(index)
    if (line.engagementLineId != null && engagementId === null) {
      fail('UNKNOWN_ENGAGEMENT', `${at}.engagementLineId needs ${path}.engagementId`)
    }
    assertSellable(item, line, { storeId, path: at, value, frozen: frozen !== null })
    if (frozen) {
      goods.push(frozenLine(lineContext, item, line, frozen, { id: goods.length + 1, path: at }))
    } else if (item.kind === 'value') {
      values.push(valueLine(state, item, line, { at: valueAt, path: at, customerId, codes }))
    } else {
      goods.push(priceLine(lineContext, item, line, { id: goods.length + 1, path: at }))
    }
  }
  for (const [index, line] of values.entries()) line.id = goods.length + index + 1
  return { goods, values }
}

const presetId = (discount: unknown) => (isPlainObject(discount) ? discount.id : undefined)

/** Spreads the ticket discount over the lines, except those that a punch card pays. */
function applyTicketDiscount(
  state: State,
  spec: unknown,
  goods: readonly PricedLine[],
  path: string,
): DiscountDetail | null {
  const weight = ({ line }: PricedLine) => (line.redeem ? 0 : line.taxable)
  const allRedeemed = goods.length > 0 && goods.every(({ line }) => line.redeem)
  if (allRedeemed && parseDiscount(spec, MAX_MONEY, state, path)) {
    fail('INVALID_DISCOUNT', `${path}: a punch card line takes no ticket discount`)
  }
  const detail = parseDiscount(spec, sum(goods, weight), state, path)
  if (!detail) return null
  const shares = allocateWithin(detail.amount, goods.map(weight))
  for (const [index, { line }] of goods.entries()) {
    line.ticketDiscount = shares[index] ?? 0
    line.taxable -= line.ticketDiscount
  }
  return detail
}

/** Points pay through the ticket discount, which must be at least their worth. */
function assertRedeemedPoints(state: State, value: unknown, customer: Customer | null, discount: number): number {
  const points = value ?? 0
  if (!Number.isSafeInteger(points) || (points as number) < 0) {
    fail('INVALID_POINTS', 'Redeemed points must be a nonnegative integer')
  }
  const redeemed = points as number
  if (redeemed === 0) return 0
  if (!customer || (customer.points ?? 0) < redeemed) fail('INSUFFICIENT_POINTS', 'Insufficient loyalty points')
  if (redeemed * (state.settings.pointsValue || 0) > discount) {
    fail('INVALID_POINTS', 'Redeemed points must be covered by the receipt discount')
  }
  return redeemed
}

function earnedPoints(state: State, customer: Customer | null, total: number): number {
  const { loyaltyRate } = state.settings
  return customer && Number.isFinite(loyaltyRate) ? wholePercentOf(total, loyaltyRate) : 0
}

function pricingContext(
  state: State,
  terms: SaleTerms,
  { ticket, orderedLines }: Pick<PricingContext, 'ticket' | 'orderedLines'>,
  entries: readonly unknown[],
  at: string,
  valueAt: string,
): PricingContext {
  const { store, customer, orderType, typePriceList, lists } = terms
  return {
    state,
    storeId: store.id,
    at,
    valueAt,
    customerId: customer?.id ?? null,
    orderType,
    typePriceList,
    lists,
    promotions: runningPromotions(state, { at, storeId: store.id }),
    quantities: lists.length ? itemQuantities(entries.filter(isPlainObject) as unknown as BasketLine[]) : new Map(),
    redeemedLots: new Map(),
    ticket,
    orderedLines,
  }
}

/** Prices a basket: its lines, the order's charges, the totals and the points. Never changes the state. */
export function computeBasket(state: State, payload: unknown, options: BasketOptions = {}): PricedBasket {
  const { path = 'data', value = false } = options
  const allowedKeys: readonly string[] = options.allowedKeys ?? SALE_KEYS
  const data = allowKeys(payload, allowedKeys, path) as unknown as SalePayload
  const pickup = data.engagementId == null ? null : pickupLines(state, data, path)
  const pricedAt = data.pricedAt == null ? null : assertISODate(data.pricedAt, `${path}.pricedAt`)
  const at = pricedAt ?? options.at ?? new Date().toISOString()

  // A ticket's data has the ticket id in `id`, a sale's in `ticketId`.
  const ticket = findById(state.tickets, allowedKeys === SALE_KEYS ? data.ticketId : data.id) ?? null
  const engagement: Partial<Record<Parameters<IsKept>[0], string>> = pickup?.engagement ?? {}
  const keepsOrdered = !state.thirdParty || options.isShown === true
  const getStateAtOrder = () => (keepsOrdered ? withAllOnSale(state) : state)
  const isKept: IsKept = (key, id) =>
    isForPastOrder(state) ||
    (keepsOrdered &&
      (engagement[key] === id || (ticket !== null && (ticket[key] ?? (key === 'storeId' && MAIN_STORE)) === id)))
  const store = saleStore(state, data, options.at ?? at, path, isKept)
  const entries = assertArray(data.lines, `${path}.lines`, { min: 1, max: MAX_LINES })
  const note = optionalText(data.note, `${path}.note`, { max: 1000 })
  const ext = data.ext == null ? undefined : validateSaleExt(data.ext, `${path}.ext`, {}, { state })
  const externalRef = data.externalRef == null ? '' : assertExternalRef(data.externalRef, `${path}.externalRef`)
  const terms = saleTerms(state, store, data, at, path, isKept)
  const { orderType, customer, customerGroupId } = terms

  // Only a till that may have missed a split or a merge can pay dishes of other tickets.
  const tickets = data.changedFrom && allowedKeys === SALE_KEYS ? ticketsWithDishesOf(state, data.ticketId) : [ticket]
  const orderedLines = tickets.flatMap((row) => row?.lines ?? [])
  const context = pricingContext(state, terms, { ticket, orderedLines }, entries, at, options.at ?? at)
  const { goods, values } = priceLines(context, entries, {
    path,
    value,
    engagementId: pickup?.engagement.id ?? null,
    findPickedUpLine: (index) => options.frozen?.[index] ?? pickup?.lines[index] ?? null,
    getStateAtOrder,
  })

  // A preset discount that was switched off stays valid for the tickets that have it.
  const preset = presetId(data.discount)
  const discountState = preset !== undefined && preset === presetId(ticket?.discount) ? getStateAtOrder() : state
  const discount = applyTicketDiscount(discountState, data.discount, goods, `${path}.discount`)
  const lines = goods.map(({ line }) => line)
  const orderTaxes = goods.map(({ line, taxes, path: at }) => {
    if (line.menu) line.menu.parts = allocateParts(line.menu.parts, line.taxable)
    return applyLineTaxes(state, store, line, taxes, at)
  })
  // The fee of a split order is charged on one of its bills only, but on each at a third-party server.
  const { feeWith = ticket?.orderTypeId === orderType?.id ? ticket?.feeWith : null } = data.changedFrom ?? {}
  const chargedType = feeWith && orderType && !state.thirdParty ? { ...orderType, fee: null } : orderType
  const charges = applyOrderCharges(state, store, lines, orderTaxes, chargedType)

  const total = sum(lines, (line) => line.total)
  return {
    storeId: store.id,
    storeName: store.name,
    customerId: customer?.id ?? null,
    customerName: customer?.name ?? null,
    ...lineTotals(lines, discount),
    ...charges,
    total,
    costTotal: sum(lines, (line) => line.costTotal),
    redeemedPoints: assertRedeemedPoints(state, data.redeemedPoints, customer, discount?.amount ?? 0),
    loyaltyEarned: earnedPoints(state, customer, total),
    note,
    diningOption: terms.diningOption,
    ...(orderType && { orderTypeId: orderType.id, orderType: frozenOrderType(orderType) }),
    ...(orderType?.commission && { channelCommission: estimatedCommission(orderType, total) }),
    ...(externalRef && { externalRef }),
    ...(pricedAt && { pricedAt }),
    ...(ext && { ext }),
    ...(customerGroupId && { customerGroupId }),
    ...(pickup && { engagementId: pickup.engagement.id }),
    ...(values.length && { valueLines: values, valueTotal: sum(values, (line) => line.amount) }),
  }
}

/** Previews a sale with the payments entered so far. */
export function calculateSale(state: State, payload: unknown, options: BasketOptions = {}): SalePreview {
  const { path = 'data' } = options
  const basket = computeBasket(state, payload, { ...options, value: true })
  const data = payload as SalePayload
  const punchCardRows = redeemRows(basket)
  // Shares that were paid on the ticket reduce what is due. Any surplus is refunded in cash.
  const sharesPaid = data.expectedPaid == null ? 0 : assertMoney(data.expectedPaid, `${path}.expectedPaid`)
  const sharesBack = surplusOfShares(sharesPaid, valueDue(basket, punchCardRows), receivedTotal(data.payments))
  const settlement = settlePayments(
    state,
    valueDue(basket, punchCardRows) - sharesPaid + sharesBack,
    data.payments ?? [],
    `${path}.payments`,
    storeCashRounding(state, basket.storeId),
    basket.lines,
    basket.storeId,
    { value: true, tips: true, proofs: true },
  )
  return {
    id: data.id == null ? null : assertId(data.id, `${path}.id`),
    ...basket,
    ...settlement,
    payments: [...punchCardRows, ...settlement.payments],
    paid: settlement.paid + sum(punchCardRows, (row) => row.amount),
    ...(sharesBack && { sharesBack }),
  }
}
