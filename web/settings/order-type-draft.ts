import { estimatedCommission, orderTypeDining } from '../../shared/catalogue/order-types.ts'
import { serviceExempt } from '../../shared/receipts/charges.ts'
import { calculateSale } from '../../shared/sale/basket.ts'
import type { Item } from '../../shared/schemas/items.ts'
import {
  ORDER_TYPE_KINDS,
  ORDER_TYPE_REQUIRES,
  type OrderType,
  orderTypeList,
} from '../../shared/schemas/order-types.ts'
import type { State } from '../../shared/state/model.ts'

/** Reads an order type from its form, and calculates what an item costs with it. */

/** The price of the preview's item. */
export const PREVIEW_BASE = 100_000
const PREVIEW_ID = 'ot-preview'
const MAX_BANNER_LENGTH = 12

/** Texts, switches, and lists of ticked ids. */
type OrderTypeValues = Readonly<Record<string, string | boolean | readonly string[] | undefined>>

/** The order type that a form describes. Its other fields are those of `base`. */
export function draftRecord(values: OrderTypeValues, base: OrderType): OrderType {
  const text = (name: string) => String(values[name] ?? '').trim()
  const number = (name: string) => (text(name) && Number.isFinite(Number(text(name))) ? Number(text(name)) : null)
  const wholeNumber = (name: string) => Math.round(number(name) ?? 0)
  const tickedIds = (name: string) => (values[name] ?? []) as readonly string[]

  const kind = ORDER_TYPE_KINDS.find((option) => option === values.kind) ?? base.kind
  const isPlatform = kind === 'platform'
  /** The form itself ticks a platform's order number: it isn't kept if a new type becomes another kind. */
  const ignoredKey = base.kind === 'platform' && !isPlatform && 'externalRef'
  const commission = { percent: number('commissionPercent') ?? 0, fixed: wholeNumber('commissionFixed') }
  const amount = wholeNumber('feeAmount')
  return {
    ...base,
    name: values.name === undefined ? (base.name ?? '') : text('name'),
    kind,
    active: values.active !== false,
    serviceCharge: values.serviceCharge !== false,
    serviceChargeRate: number('serviceChargeRate'),
    fee: amount > 0 ? { name: text('feeName'), amount, pb1: values.feePb1 !== false } : null,
    priceListId: text('priceListId') || null,
    paymentMethodIds: isPlatform ? [] : [...tickedIds('paymentMethodIds')],
    requires: ORDER_TYPE_REQUIRES.filter((key) => key !== ignoredKey && tickedIds('requires').includes(key)),
    commission: isPlatform && (commission.percent || commission.fixed) ? commission : null,
    settlementCustomerId: (isPlatform && text('settlementCustomerId')) || null,
    slipBanner: text('slipBanner').slice(0, MAX_BANNER_LENGTH),
  }
}

/** Has the taxes of the shop's first item with a service charge, at a round price. */
function previewItem(state: State): Item {
  const template = state.items.find((item) => item.active !== false && !serviceExempt(state, item))
  return {
    id: PREVIEW_ID,
    name: 'Preview',
    price: PREVIEW_BASE,
    cost: 0,
    trackStock: false,
    active: true,
    categoryId: template?.categoryId ?? null,
    ...(template?.taxIds && { taxIds: [...template.taxIds] }),
    ...(template?.taxClass && { taxClass: template.taxClass }),
  }
}

/**
 * The total of the preview's item with this order type, and the platform's commission. Uses the rules of real sales, so
 * that the preview never differs from them.
 */
export function previewTotal(state: State, draft: OrderType, storeId: string): { total: number; commission: number } {
  const type: OrderType = { ...draft, active: true, storeIds: [] }
  const otherTypes = orderTypeList(state).filter(({ id }) => id !== type.id)
  const trialState = { ...state, items: [...state.items, previewItem(state)], orderTypes: [...otherTypes, type] }
  const { total } = calculateSale(trialState, {
    storeId,
    lines: [{ itemId: PREVIEW_ID, quantity: 1 }],
    orderTypeId: type.id,
    diningOption: orderTypeDining(type),
    ...(type.settlementCustomerId && { customerId: type.settlementCustomerId }),
  })
  return { total, commission: estimatedCommission(type, total) }
}
