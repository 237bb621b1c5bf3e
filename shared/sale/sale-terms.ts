import { orderTypeDining, orderTypePriceList, resolveOrderType, typeListIds } from '../catalogue/order-types.ts'
import { eligibleLists, saleGroup } from '../catalogue/price-lists.ts'
import { fail } from '../core/errors.ts'
import { optionalText } from '../core/validate.ts'
import type { OrderType } from '../schemas/order-types.ts'
import type { Customer } from '../schemas/people.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { rowNamed } from '../state/named.ts'
import { MAIN_STORE } from '../state/shops.ts'
import type { SalePayload } from './rows.ts'

/** Whether the guests ordered on a ticket with this store, customer or order type: it is theirs until they pay. */
export type IsKept = (key: 'storeId' | 'customerId' | 'orderTypeId', id: string) => boolean

export function saleStore(state: State, data: SalePayload, at: string, path: string, kept: IsKept): Store {
  const store = rowNamed('store', state.stores, data.storeId ?? MAIN_STORE, `${path}.storeId`)
  // What a till sold without a network before the store was switched off arrives after it.
  const wasOpen = store.updatedAt !== undefined && Date.parse(at) < Date.parse(store.updatedAt)
  if (store.active === false && !wasOpen && !kept('storeId', store.id)) {
    fail('STORE_INACTIVE', `${path}.storeId: store "${store.name}" is inactive`)
  }
  return store
}

/** An order taken by a platform is owed by the platform, never by the guest. */
function settlementCustomer(type: OrderType, data: SalePayload, path: string): string {
  const name = type.name || type.id
  if (!type.settlementCustomerId) {
    return fail('ORDER_TYPE_FIELD_REQUIRED', `${path}.orderTypeId: order type "${name}" has no settlement customer`)
  }
  if (data.customerId != null && data.customerId !== type.settlementCustomerId) {
    fail('ORDER_TYPE_CUSTOMER_MISMATCH', `${path}.customerId: a ${name} order belongs to its settlement customer`)
  }
  return type.settlementCustomerId
}

function saleCustomer(
  state: State,
  type: OrderType | null,
  data: SalePayload,
  path: string,
  kept: IsKept,
): Customer | null {
  const given = type?.kind === 'platform' ? settlementCustomer(type, data, path) : data.customerId
  if (given == null) return null
  const customer = rowNamed('customer', state.customers, given, `${path}.customerId`)
  if (customer.active === false && !kept('customerId', customer.id)) {
    fail('CUSTOMER_INACTIVE', `${path}.customerId: customer "${customer.name}" is inactive`)
  }
  return customer
}

/** To whom and how a basket is sold: what decides its prices before any line is read. */
export function saleTerms(state: State, store: Store, data: SalePayload, at: string, path: string, kept: IsKept) {
  const given = optionalText(data.diningOption, `${path}.diningOption`, { max: 40 })
  const orderType = resolveOrderType(state, data, store.id, path, (id) => kept('orderTypeId', id))
  const diningOption = given || (orderType ? orderTypeDining(orderType) : null)
  const customer = saleCustomer(state, orderType, data, path, kept)
  const customerGroupId = saleGroup(state, data, customer, path)

  const ownList = orderType && orderTypePriceList(state, orderType)
  const general = eligibleLists(state, { at, storeId: store.id, groupId: customerGroupId, diningOption })
  const reserved = general.length ? typeListIds(state) : null
  const lists = general.filter((list) => !reserved?.has(list.id))
  if (ownList) lists.unshift(ownList)
  return {
    store,
    orderType,
    customer,
    diningOption,
    customerGroupId,
    /** The price list that belongs to the order type alone. */
    ownList,
    /** Every list that applies, in the order in which they are tried. */
    lists,
  }
}

export type SaleTerms = ReturnType<typeof saleTerms>

/** A payment screen keeps its prices this long; a till's clock may run a little ahead. */
export const PRICED_WINDOW = 30 * 60_000
const CLOCK_TOLERANCE = 60_000

export function assertPricedAt(pricedAt: string | undefined, at: string): void {
  if (!pricedAt) return
  const lag = Date.parse(at) - Date.parse(pricedAt)
  if (!(lag >= -CLOCK_TOLERANCE && lag <= PRICED_WINDOW)) {
    fail('PRICED_AT_OUT_OF_RANGE', 'data.pricedAt must be within the 30 minutes before the sale')
  }
}
