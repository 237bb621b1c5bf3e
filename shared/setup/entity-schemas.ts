import { finalizeRole, finalizeStaff } from '../access/people-rules.ts'
import { finalizeItem } from '../catalogue/item-rules.ts'
import { fail } from '../core/errors.ts'
import { isActive, type PlainObject } from '../core/validate.ts'
import { assertStationRules } from '../plugins/production/stations.ts'
import { CATEGORY_FIELDS, CUSTOMER_GROUP_FIELDS, DISCOUNT_FIELDS, TAX_FIELDS, type Tax } from '../schemas/catalogue.ts'
import { type FieldTable, rowsOf } from '../schemas/fields.ts'
import { ITEM_FIELDS } from '../schemas/items.ts'
import { finalizeGroup, MODIFIER_GROUP_FIELDS } from '../schemas/modifiers.ts'
import { assertFeesFit, finalizeOrderType, ORDER_TYPE_FIELDS } from '../schemas/order-types.ts'
import { PAYMENT_METHOD_FIELDS, type PaymentMethod, REGULATED_SURCHARGE_TYPES } from '../schemas/payment-methods.ts'
import { CUSTOMER_FIELDS, STAFF_FIELDS, SUPPLIER_FIELDS } from '../schemas/people.ts'
import { finalizePriceList, PRICE_LIST_FIELDS } from '../schemas/price-lists.ts'
import { finalizePromotion, PROMOTION_FIELDS } from '../schemas/promotions.ts'
import { REASON_FIELDS, type Reason } from '../schemas/reasons.ts'
import { ROLE_FIELDS } from '../schemas/roles.ts'
import { STATION_FIELDS, type Station, stationList } from '../schemas/stations.ts'
import { STORE_FIELDS, type Store } from '../schemas/stores.ts'
import type { WritableCollection } from '../state/collections.ts'
import type { FinalizeOptions } from '../state/finalize.ts'

interface EntitySchema {
  fields: FieldTable
  /** Judges the row as a whole, once every field has passed, and returns the row to keep. */
  // biome-ignore lint/suspicious/noExplicitAny: each rule reads the row of its own collection
  finalize?: (record: any, options: FinalizeOptions<any>) => PlainObject
}

/** A store can't begin to include taxes in its prices if one of its order types has a fee. */
function finalizeStore(store: Store, { id, existing, context }: FinalizeOptions<Store>): Store {
  if (existing?.pricesInclude !== 'all') assertFeesFit(rowsOf(context.state, 'orderTypes'), [{ ...store, id }])
  return store
}

/**
 * Refuses an order tax that is included in prices by itself, since only a store's setting can include it. Other taxes
 * can't have a tax class or be limited to stores.
 */
function finalizeTax(tax: Tax): Tax {
  const isOrderTax = tax.kind === 'order' || tax.kind === 'pb1'
  if (isOrderTax && tax.included) {
    fail('PB1_INCLUDED', 'An order tax is never included on its own: set the store prices to include taxes')
  }
  if (!isOrderTax && (tax.taxClass || tax.storeIds)) {
    fail('INVALID_TAX', 'Only an order tax targets a fiscal class or stores')
  }
  return tax
}

function finalizeReason(reason: Reason): Reason {
  const name = reason.name.trim()
  if (!name && !reason.key) fail('REQUIRED_FIELD', 'data.name')
  return { ...reason, name }
}

function finalizeStation(station: Station, { id, path, context }: FinalizeOptions<Station>): Station {
  const otherStations = stationList(context.state).filter((row) => row.id !== id)
  if (station.active === false && !otherStations.some(isActive)) {
    fail('LAST_STATION', `${path}: at least one active station must remain`)
  }
  assertStationRules(station, { id, path, stations: otherStations })
  return station
}

/**
 * Refuses a surcharge on cash, accounts, cards and QRIS. A card or QRIS rate stored before the rule existed may stay,
 * so that the method can still be edited.
 */
function finalizePaymentMethod(method: PaymentMethod, { existing }: FinalizeOptions<PaymentMethod>): PaymentMethod {
  const refuse = (detail: string) =>
    fail('INVALID_SURCHARGE', `data.surchargePercent: ${method.type} payments cannot carry a surcharge${detail}`)
  if (!method.surchargePercent) return method
  if (method.type === 'cash' || method.type === 'account') refuse('')
  const isUnchanged = existing?.type === method.type && existing.surchargePercent === method.surchargePercent
  if (REGULATED_SURCHARGE_TYPES.includes(method.type) && !isUnchanged) {
    refuse(' to the customer (PBI 23/6/PBI/2021 art. 52)')
  }
  return method
}

/** The fields and the whole-row rule of every collection that the entity commands write. */
export const ENTITY_SCHEMAS: Readonly<Record<string, EntitySchema>> = {
  stores: { fields: STORE_FIELDS, finalize: finalizeStore },
  categories: { fields: CATEGORY_FIELDS },
  items: { fields: ITEM_FIELDS, finalize: finalizeItem },
  customers: { fields: CUSTOMER_FIELDS },
  staff: { fields: STAFF_FIELDS, finalize: finalizeStaff },
  suppliers: { fields: SUPPLIER_FIELDS },
  taxes: { fields: TAX_FIELDS, finalize: finalizeTax },
  discounts: { fields: DISCOUNT_FIELDS },
  promotions: { fields: PROMOTION_FIELDS, finalize: finalizePromotion },
  paymentMethods: { fields: PAYMENT_METHOD_FIELDS, finalize: finalizePaymentMethod },
  reasons: { fields: REASON_FIELDS, finalize: finalizeReason },
  modifierGroups: { fields: MODIFIER_GROUP_FIELDS, finalize: finalizeGroup },
  stations: { fields: STATION_FIELDS, finalize: finalizeStation },
  roles: { fields: ROLE_FIELDS, finalize: finalizeRole },
  priceLists: { fields: PRICE_LIST_FIELDS, finalize: finalizePriceList },
  customerGroups: { fields: CUSTOMER_GROUP_FIELDS },
  orderTypes: { fields: ORDER_TYPE_FIELDS, finalize: finalizeOrderType },
} satisfies Record<WritableCollection, EntitySchema>
