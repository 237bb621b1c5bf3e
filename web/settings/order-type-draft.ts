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

/** An order type as its form says it, and what an item costs with it. */

/** The price of the item that the preview sells. */
export const PREVIEW_BASE = 100_000
const PREVIEW_ID = 'ot-preview'
const LONGEST_BANNER = 12

/** Texts as typed, switches as they stand, and lists of what is ticked. */
type OrderTypeValues = Readonly<Record<string, string | boolean | readonly string[] | undefined>>

export function draftRecord(values: OrderTypeValues, base: OrderType): OrderType {
  const text = (name: string) => String(values[name] ?? '').trim()
  const number = (name: string) => (text(name) && Number.isFinite(Number(text(name))) ? Number(text(name)) : null)
  const whole = (name: string) => Math.round(number(name) ?? 0)
  const list = (name: string) => (values[name] ?? []) as readonly string[]

  const kind = ORDER_TYPE_KINDS.find((known) => known === values.kind) ?? base.kind
  const platform = kind === 'platform'
  const commission = { percent: number('commissionPercent') ?? 0, fixed: whole('commissionFixed') }
  const amount = whole('feeAmount')
  return {
    ...base,
    name: values.name === undefined ? (base.name ?? '') : text('name'),
    kind,
    active: values.active !== false,
    serviceCharge: values.serviceCharge !== false,
    serviceChargeRate: number('serviceChargeRate'),
    fee: amount > 0 ? { name: text('feeName'), amount, pb1: values.feePb1 !== false } : null,
    priceListId: text('priceListId') || null,
    paymentMethodIds: platform ? [] : [...list('paymentMethodIds')],
    requires: ORDER_TYPE_REQUIRES.filter((key) => list('requires').includes(key)),
    commission: platform && (commission.percent || commission.fixed) ? commission : null,
    settlementCustomerId: (platform && text('settlementCustomerId')) || null,
    slipBanner: text('slipBanner').slice(0, LONGEST_BANNER),
  }
}

/** Like the first item of the shop that takes the service charge, at a round price. */
function previewItem(state: State): Item {
  const like = state.items.find((item) => item.active !== false && !serviceExempt(state, item))
  return {
    id: PREVIEW_ID,
    name: 'Preview',
    price: PREVIEW_BASE,
    cost: 0,
    trackStock: false,
    active: true,
    categoryId: like?.categoryId ?? null,
    ...(like?.taxIds && { taxIds: [...like.taxIds] }),
    ...(like?.taxClass && { taxClass: like.taxClass }),
  }
}

/** Priced by the rules of real sales, so that it never promises something else. */
export function previewTotal(state: State, draft: OrderType, storeId: string): { total: number; commission: number } {
  const type: OrderType = { ...draft, active: true, storeIds: [] }
  const others = orderTypeList(state).filter(({ id }) => id !== type.id)
  const trial = { ...state, items: [...state.items, previewItem(state)], orderTypes: [...others, type] }
  const { total } = calculateSale(trial, {
    storeId,
    lines: [{ itemId: PREVIEW_ID, quantity: 1 }],
    orderTypeId: type.id,
    diningOption: orderTypeDining(type),
    ...(type.settlementCustomerId && { customerId: type.settlementCustomerId }),
  })
  return { total, commission: estimatedCommission(type, total) }
}
