import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { percentOf, sum } from '../core/money.ts'
import { assertString, findById } from '../core/validate.ts'
import type { FrozenOrderType } from '../sale/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import { DEFAULT_ORDER_TYPE_IDS, type OrderType, orderTypeList } from '../schemas/order-types.ts'
import type { PriceList } from '../schemas/price-lists.ts'
import type { State } from '../state/model.ts'
import { requireRow } from '../state/require-row.ts'

export const EXTERNAL_REF_MAX = 60

function platformPreset(id: string, name: string, sortOrder: number) {
  return Object.freeze({
    id,
    name,
    kind: 'platform',
    active: false,
    sortOrder,
    serviceCharge: false,
    requires: Object.freeze(['externalRef'] as const),
    commission: null,
    settlementCustomerId: null,
    slipBanner: name.toUpperCase(),
  } as const)
}

/** Delivery platforms that can be added in the settings. The owner then chooses the customer who settles them. */
export const PLATFORM_PRESETS = Object.freeze([
  platformPreset('gofood', 'GoFood', 10),
  platformPreset('grabfood', 'GrabFood', 11),
  platformPreset('shopeefood', 'ShopeeFood', 12),
])

export function isSeededOrderType(id: string): boolean {
  return DEFAULT_ORDER_TYPE_IDS.includes(id)
}

export const orderTypeName = (type: OrderType) => type.name || type.key || type.id

/**
 * Null if the sale or ticket has no order type: then no rules of order types apply. Refuses a type that is switched off
 * or not offered in the store, unless `isKept` returns true for it: guests have already ordered with it.
 */
export function resolveOrderType(
  state: State,
  payload: { orderTypeId?: unknown },
  storeId: string,
  path = 'data',
  isKept?: (orderTypeId: string) => boolean,
): OrderType | null {
  if (payload.orderTypeId === undefined || payload.orderTypeId === null) return null
  const typePath = `${path}.orderTypeId`
  const type = requireRow('order type', orderTypeList(state), payload.orderTypeId, typePath)
  if (isKept?.(type.id)) return type
  if (type.active === false) fail('ORDER_TYPE_INACTIVE', `${typePath}: order type "${orderTypeName(type)}" is inactive`)
  if (type.storeIds?.length && !type.storeIds.includes(storeId)) {
    fail(
      'ORDER_TYPE_STORE_MISMATCH',
      `${typePath}: order type "${orderTypeName(type)}" is not offered in store "${storeId}"`,
    )
  }
  return type
}

/** The older dining option, which slips and price lists still use. */
export function orderTypeDining(type: OrderType): string {
  return type.kind === 'platform' ? 'delivery' : type.kind
}

/** The order types of a store's tills, sorted. */
export function offeredOrderTypes(types: readonly OrderType[] | undefined, storeId: string): OrderType[] {
  return (types ?? [])
    .filter((type) => type.active !== false && (!type.storeIds?.length || type.storeIds.includes(storeId)))
    .sort((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0))
}

/** Finds the order type of an order that only has a dining option. */
export const findTypeByDining = (offered: readonly OrderType[], diningOption: unknown): OrderType | undefined =>
  offered.find(({ kind }) => kind === diningOption)

export function orderTypePriceList(state: State, type: OrderType): PriceList | null {
  const list = type.priceListId ? findById(state.priceLists, type.priceListId) : undefined
  return list && list.active !== false ? list : null
}

/** Price lists of order types, which don't apply to other sales. */
export function typeListIds(state: State): Set<string> {
  return new Set(rowsOf<OrderType>(state, 'orderTypes').flatMap((type) => type.priceListId ?? []))
}

export function orderTypeServiceRate(type: OrderType | null, storeRate: number): number {
  if (!type) return storeRate
  return type.serviceCharge === false ? 0 : (type.serviceChargeRate ?? storeRate)
}

/** Copies what a sale stores of its order type, so that later changes don't affect it. */
export function frozenOrderType(type: OrderType): FrozenOrderType {
  return {
    id: type.id,
    ...(type.name && { name: type.name }),
    ...(type.key && { key: type.key }),
    kind: type.kind,
    serviceCharge: type.serviceCharge !== false,
    ...(type.serviceChargeRate != null && { serviceChargeRate: type.serviceChargeRate }),
    ...(type.priceListId && { priceListId: type.priceListId }),
    ...(type.fee && { fee: clone(type.fee) }),
    ...(type.commission && { commission: clone(type.commission) }),
    ...(type.slipBanner && { slipBanner: type.slipBanner }),
  }
}

export function estimatedCommission({ commission }: OrderType, total: number): number {
  return commission ? percentOf(total, commission.percent) + commission.fixed : 0
}

/** @public */
export function feeTotal(lines: ReadonlyArray<{ orderFee?: number }>): number {
  return sum(lines, (line) => line.orderFee)
}

/** Trims the platform's order number. Blanks alone give an empty string. */
export function assertExternalRef(value: unknown, path: string): string {
  return assertString(value, path, { min: 1, max: EXTERNAL_REF_MAX }).trim()
}
