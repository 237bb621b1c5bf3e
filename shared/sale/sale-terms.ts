import { orderTypeDining, orderTypePriceList, resolveOrderType, typeListIds } from '../catalogue/order-types.ts'
import { eligibleLists, saleGroup } from '../catalogue/price-lists.ts'
import { fail } from '../core/errors.ts'
import { findById, optionalText } from '../core/validate.ts'
import type { OrderType } from '../schemas/order-types.ts'
import type { Customer } from '../schemas/people.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { requireRow } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'
import type { SalePayload } from './rows.ts'

/** True if the open ticket already has this store, customer or order type, which stays valid until it is paid. */
export type IsKept = (key: 'storeId' | 'customerId' | 'orderTypeId', id: string) => boolean

export function saleStore(state: State, data: SalePayload, at: string, path: string, isKept: IsKept): Store {
  const store = requireRow('store', state.stores, data.storeId ?? MAIN_STORE, `${path}.storeId`)
  // Offline sales may arrive after their store was switched off.
  const wasOpen = store.updatedAt !== undefined && Date.parse(at) < Date.parse(store.updatedAt)
  if (store.active === false && !wasOpen && !isKept('storeId', store.id)) {
    fail('STORE_INACTIVE', `${path}.storeId: store "${store.name}" is inactive`)
  }
  return store
}

/** The platform owes its orders, not the guest. */
function settlementCustomerId(type: OrderType, data: SalePayload, path: string): string {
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
  isKept: IsKept,
): Customer | null {
  const customerId = type?.kind === 'platform' ? settlementCustomerId(type, data, path) : data.customerId
  if (customerId == null) return null
  // Third-party servers send phones no customers, and yet waiters serve their tables. The server checks their points.
  if (state.history?.profile && !findById(state.customers, customerId))
    return { id: customerId, name: '', points: data.redeemedPoints ?? 0 }
  const customer = requireRow('customer', state.customers, customerId, `${path}.customerId`)
  if (customer.active === false && !isKept('customerId', customer.id)) {
    fail('CUSTOMER_INACTIVE', `${path}.customerId: customer "${customer.name}" is inactive`)
  }
  return customer
}

/** Resolves everything that decides prices before any line is read: store, customer, order type and price lists. */
export function saleTerms(state: State, store: Store, data: SalePayload, at: string, path: string, isKept: IsKept) {
  const chosenDining = optionalText(data.diningOption, `${path}.diningOption`, { max: 40 })
  const orderType = resolveOrderType(state, data, store.id, path, (id) => isKept('orderTypeId', id))
  const diningOption = chosenDining || (orderType ? orderTypeDining(orderType) : null)
  const customer = saleCustomer(state, orderType, data, path, isKept)
  const customerGroupId = saleGroup(state, data, customer, path)

  const typePriceList = orderType && orderTypePriceList(state, orderType)
  const generalLists = eligibleLists(state, { at, storeId: store.id, groupId: customerGroupId, diningOption })
  const reservedIds = generalLists.length ? typeListIds(state) : null
  const lists = generalLists.filter((list) => !reservedIds?.has(list.id))
  if (typePriceList) lists.unshift(typePriceList)
  return {
    store,
    orderType,
    customer,
    diningOption,
    customerGroupId,
    /** The price list of the order type. */
    typePriceList,
    /** All lists that apply, in order of precedence. */
    lists,
  }
}

export type SaleTerms = ReturnType<typeof saleTerms>

/** Payment screens keep their prices for this long. */
export const PRICED_WINDOW_MS = 30 * 60_000
const CLOCK_TOLERANCE_MS = 60_000

/**
 * Refuses prices that are older than a payment screen keeps them. `paidAt` is earlier than the sale if guests paid for
 * all of it in shares before.
 */
export function assertPricedAt(pricedAt: string | undefined, at: string, paidAt = at): void {
  if (!pricedAt) return
  const lag = Date.parse(at) - Date.parse(pricedAt)
  const lagWhenPaid = Math.min(lag, Date.parse(paidAt) - Date.parse(pricedAt))
  if (!(lag >= -CLOCK_TOLERANCE_MS && lagWhenPaid <= PRICED_WINDOW_MS)) {
    fail('PRICED_AT_OUT_OF_RANGE', 'data.pricedAt must be within the 30 minutes before the sale')
  }
}
