import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { percentOf, sum } from '../core/money.ts'
import { assertString, findById } from '../core/validate.ts'
import type { FrozenOrderType } from '../sale/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import { DEFAULT_ORDER_TYPE_IDS, type OrderType, orderTypeList } from '../schemas/order-types.ts'
import type { PriceList } from '../schemas/price-lists.ts'
import type { State } from '../state/model.ts'
import { rowNamed } from '../state/named.ts'

export const EXTERNAL_REF_MAX = 60

function platform(id: string, name: string, sortOrder: number) {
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

/** Delivery platforms that the settings offer to add; the owner then names who settles them. */
export const PLATFORM_PRESETS = Object.freeze([
  platform('gofood', 'GoFood', 10),
  platform('grabfood', 'GrabFood', 11),
  platform('shopeefood', 'ShopeeFood', 12),
])

export function isSeededOrderType(id: string): boolean {
  return DEFAULT_ORDER_TYPE_IDS.includes(id)
}

export const labelOf = (type: OrderType) => type.name || type.key || type.id

/**
 * The type that a sale or ticket names; without one, no rule of order types applies to it. Guests who ordered as `kept`
 * stay with it.
 */
export function resolveOrderType(
  state: State,
  payload: { orderTypeId?: unknown },
  storeId: string,
  path = 'data',
  kept?: (orderTypeId: string) => boolean,
): OrderType | null {
  if (payload.orderTypeId === undefined || payload.orderTypeId === null) return null
  const at = `${path}.orderTypeId`
  const type = rowNamed('order type', orderTypeList(state), payload.orderTypeId, at)
  if (kept?.(type.id)) return type
  if (type.active === false) fail('ORDER_TYPE_INACTIVE', `${at}: order type "${labelOf(type)}" is inactive`)
  if (type.storeIds?.length && !type.storeIds.includes(storeId)) {
    fail('ORDER_TYPE_STORE_MISMATCH', `${at}: order type "${labelOf(type)}" is not offered in store "${storeId}"`)
  }
  return type
}

/** The older dining option that slips and price lists still read. */
export function orderTypeDining(type: OrderType): string {
  return type.kind === 'platform' ? 'delivery' : type.kind
}

/** The order types that a till offers in a store, in their order. */
export function offeredOrderTypes(types: readonly OrderType[] | undefined, storeId: string): OrderType[] {
  return (types ?? [])
    .filter((type) => type.active !== false && (!type.storeIds?.length || type.storeIds.includes(storeId)))
    .sort((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0))
}

/** What an order is sold as that tells only how it is eaten: the first that is offered for that. */
export const typeOfDining = (offered: readonly OrderType[], diningOption: unknown): OrderType | undefined =>
  offered.find(({ kind }) => kind === diningOption)

export function orderTypePriceList(state: State, type: OrderType): PriceList | null {
  const list = type.priceListId ? findById(state.priceLists, type.priceListId) : undefined
  return list && list.active !== false ? list : null
}

/** Lists that belong to an order type, and so never to other sales. */
export function typeListIds(state: State): Set<string> {
  return new Set(rowsOf<OrderType>(state, 'orderTypes').flatMap((type) => type.priceListId ?? []))
}

export function orderTypeServiceRate(type: OrderType | null, storeRate: number): number {
  if (!type) return storeRate
  return type.serviceCharge === false ? 0 : (type.serviceChargeRate ?? storeRate)
}

/** What a sale keeps of its type, so that later changes never touch it. */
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

/** The order number of the platform, as the cashier typed it; blanks alone are no number. */
export function assertExternalRef(value: unknown, path: string): string {
  return assertString(value, path, { min: 1, max: EXTERNAL_REF_MAX }).trim()
}
