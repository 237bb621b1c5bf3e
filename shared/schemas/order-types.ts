/*
 * Defines order types, with their fee, commission and allowed payment methods, and the types that
 * apply while a shop has stored none. Field validators check single values; `finalizeOrderType`
 * then checks a whole type against the payment methods and stores in the state. Readers go through
 * `orderTypeList`, which doesn't change the state, while `seedOrderTypes` writes the default types
 * into it. `assertFeesFit` takes plain lists, so it can check one type against all stores or many
 * types at once.
 */
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import {
  allowKeys,
  assertBoolean,
  assertMoney,
  createReader,
  findById,
  isActive,
  optionalText,
} from '../core/validate.ts'
import { uniqueListOf } from './catalogue.ts'
import { bool, custom, defaultValues, int, oneOf, type Rows, rowsOf, type SeededRow, str } from './fields.ts'
import type { PaymentMethod } from './payment-methods.ts'
import type { Store } from './stores.ts'
import { assertPercent, validateRef, validateRefs } from './validators.ts'

export const ORDER_TYPE_KINDS = ['dine_in', 'takeaway', 'delivery', 'platform'] as const
export type OrderTypeKind = (typeof ORDER_TYPE_KINDS)[number]
export const ORDER_TYPE_REQUIRES = ['ticketName', 'phone', 'externalRef'] as const

export interface OrderFee {
  name: string
  /**
   * At least 1: an order type without a fee has null instead of a fee of 0.
   */
  amount: number
  /** Order taxes apply to the fee too. */
  pb1: boolean
}

export interface Commission {
  percent: number
  fixed: number
}

/**
 * The name may be empty, and `pb1` is true unless the input says otherwise.
 */
function validateFee(value: unknown, path: string): OrderFee {
  const data = allowKeys(value, ['name', 'amount', 'pb1'], path)
  return {
    name: optionalText(data.name, `${path}.name`, { max: 60 }).trim(),
    amount: assertMoney(data.amount, `${path}.amount`, { min: 1 }),
    pb1: data.pb1 == null ? true : assertBoolean(data.pb1, `${path}.pb1`),
  }
}

/**
 * Both parts fall back to 0, so { percent: 20 } becomes 20 percent with no fixed amount, and an
 * empty object is valid.
 */
function validateCommission(value: unknown, path: string): Commission {
  const reader = createReader(value, ['percent', 'fixed'], path)
  return { percent: reader.or('percent', assertPercent, 0), fixed: reader.or('fixed', assertMoney, 0) }
}

const validateKind = oneOf(ORDER_TYPE_KINDS)
const validateServiceRate = assertPercent
const validateRequires = uniqueListOf(ORDER_TYPE_REQUIRES)
const validatePriceListRef = validateRef('priceLists')
const validateCustomerRef = validateRef('customers')

export const ORDER_TYPE_FIELDS = {
  name: str(80),
  key: str(40),
  kind: custom(validateKind, { required: true }),
  storeIds: custom(validateRefs('stores'), { default: [] }),
  active: bool(true),
  sortOrder: int(-1_000_000, 1_000_000),
  color: str(20),
  serviceCharge: bool(true),
  serviceChargeRate: custom<number | null>(validateServiceRate, { default: null }),
  fee: custom<OrderFee | null>(validateFee, { default: null }),
  priceListId: custom<string | null>(validatePriceListRef, { default: null }),
  paymentMethodIds: custom(validateRefs('paymentMethods'), { default: [] }),
  requires: custom(validateRequires, { default: [] }),
  commission: custom<Commission | null>(validateCommission, { default: null }),
  settlementCustomerId: custom<string | null>(validateCustomerRef, { default: null }),
  slipBanner: str(12),
}

export type OrderType = SeededRow<typeof ORDER_TYPE_FIELDS, 'name' | 'kind'>

/**
 * The kind serves as id and key as well. The values after the spread replace the defaults of the
 * field table, so their position matters. Only the outer object is frozen, not the lists in it.
 */
const createDefaultType = (kind: OrderTypeKind, serviceCharge: boolean, sortOrder: number): OrderType =>
  Object.freeze({ id: kind, ...defaultValues(ORDER_TYPE_FIELDS), key: kind, kind, sortOrder, serviceCharge })

/** These must never change: old sales with a default type are replayed with these values. */
export const DEFAULT_ORDER_TYPES: readonly OrderType[] = Object.freeze([
  createDefaultType('dine_in', true, 0),
  createDefaultType('takeaway', false, 1),
  createDefaultType('delivery', false, 2),
])
/**
 * Has the same order as the default types, which is also that of their `sortOrder`.
 */
export const DEFAULT_ORDER_TYPE_IDS: readonly string[] = DEFAULT_ORDER_TYPES.map((type) => type.id)

/**
 * One stored type is enough to hide all the defaults; the two lists are never merged. The defaults
 * are shared and frozen, so callers must not change the result.
 */
export function orderTypeList(state: Rows): readonly OrderType[] {
  const stored = rowsOf<OrderType>(state, 'orderTypes')
  return stored.length ? stored : DEFAULT_ORDER_TYPES
}

/** Stores the default order types if the shop has stored none. */
export function seedOrderTypes(state: { orderTypes?: OrderType[] }): OrderType[] {
  // Stores a clone, because the defaults are frozen and shared, while rows in the state must stay
  // open to edits. A second call finds the stored types and changes nothing.
  if (!state.orderTypes?.length) state.orderTypes = clone([...DEFAULT_ORDER_TYPES])
  return state.orderTypes
}

/**
 * Refuses a fee in stores whose prices include service and taxes, since each of their orders would be refused later.
 */
export function assertFeesFit(types: readonly OrderType[], stores: readonly Store[]): void {
  // `type` keeps the remaining fields, among them the name and whether the type is active. A
  // missing `storeIds` is read as an empty list.
  for (const { fee, storeIds = [], ...type } of types) {
    // An empty `storeIds` means every store. A type limited to store a can thus have a fee
    // although store b includes taxes in its prices. Inactive stores don't count.
    const includesTaxes = (row: Store) =>
      isActive(row) && row.pricesInclude === 'all' && (!storeIds.length || storeIds.includes(row.id))
    // Stores are searched only for an active type with a fee, so switching the type off is enough
    // to keep its fee on record.
    const store = fee && isActive(type) ? stores.find(includesTaxes) : undefined
    if (store) fail('TAX_MIX_UNSUPPORTED', `fee of "${type.name}": the prices of store "${store.name}" include taxes`)
  }
}

/**
 * Requires a name, except for default types. A delivery platform is paid on account only and, while it's active, needs
 * a customer who settles its orders.
 */
export function finalizeOrderType(
  type: OrderType,
  { path, context }: { path: string; context: { state: Rows } },
): OrderType {
  const name = type.name.trim()
  // A default type has a key, so it may go without a name. A name of spaces counts as none.
  if (!name && !type.key) fail('REQUIRED_FIELD', `${path}.name`)
  if (type.kind === 'platform') {
    // An inactive platform type may be saved before its customer is known; the check applies once
    // it's switched on.
    if (isActive(type) && !type.settlementCustomerId) {
      fail(
        'ORDER_TYPE_FIELD_REQUIRED',
        `${path}.settlementCustomerId: a platform type is charged to its settlement customer`,
      )
    }
    const methods = rowsOf<PaymentMethod>(context.state, 'paymentMethods')
    // An id that matches no stored method gives `undefined` and is refused like a method of
    // another type. An empty or missing list passes.
    if (type.paymentMethodIds?.some((id) => findById(methods, id)?.type !== 'account')) {
      fail('PAYMENT_METHOD_NOT_ALLOWED', `${path}.paymentMethodIds: a platform type is settled on account only`)
    }
  }
  // Checks only the type being saved, but against all stores, since its `storeIds` may be empty.
  assertFeesFit([type], rowsOf<Store>(context.state, 'stores'))
  return { ...type, name }
}
