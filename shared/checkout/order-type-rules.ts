import { orderTypeName } from '../catalogue/order-types.ts'
import { fail } from '../core/errors.ts'
import { rowsBetween } from '../core/row-index.ts'
import { addDays } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import { heldPart } from '../receipts/held-parts.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { PaymentRow, PricedBasket, SalePayload } from '../sale/rows.ts'
import { type OrderType, orderTypeList } from '../schemas/order-types.ts'
import type { State } from '../state/model.ts'
import { tableOf } from '../tickets/seats.ts'
import { isStoredValue } from '../value/payments.ts'

/** An order type may require some fields of a sale, and limit its payment methods. */

function assertRequiredFields(state: State, type: OrderType, sale: PricedBasket, data: SalePayload): void {
  const refuse = (at: string, what: string) =>
    fail('ORDER_TYPE_FIELD_REQUIRED', `${at}: order type "${orderTypeName(type)}" needs ${what}`)
  const needs = new Set(type.requires)
  // Guests may pay before their order is saved: then their table counts, but not at third-party servers.
  const table = state.thirdParty ? null : tableOf(data)
  const hasTicketName = findById(state.tickets, data.ticketId)?.name?.trim() || table
  if (needs.has('ticketName') && !hasTicketName) refuse('data', 'a ticket name')
  if (needs.has('phone') && !findById(state.customers, sale.customerId)?.phone?.trim()) {
    refuse('data', 'a customer with a phone number')
  }
  if ((needs.has('externalRef') || type.kind === 'platform') && !sale.externalRef) {
    refuse('data.externalRef', 'the platform order number')
  }
}

function assertPaymentMethods(state: State, type: OrderType, payments: readonly PaymentRow[], due: number): void {
  const refuse = (detail: string) => fail('PAYMENT_METHOD_NOT_ALLOWED', `data.payments${detail}`)
  const label = orderTypeName(type)
  for (const [index, row] of payments.entries()) {
    // Shares were taken while the order type still accepted their method.
    if (heldPart(row)) continue
    const method = row.name || row.methodId
    if (type.kind === 'platform' && row.type !== 'account') {
      refuse(`[${index}]: a ${label} order is settled on the platform's account, not by ${method}`)
    }
    // No list of methods can name these, and yet third-party servers ask for it.
    if (isStoredValue(row) && !state.thirdParty) continue
    if (type.paymentMethodIds?.length && !type.paymentMethodIds.includes(row.methodId)) {
      refuse(`[${index}]: order type "${label}" does not accept ${method}`)
    }
  }
  if (type.kind === 'platform' && !payments.length && due > 0) {
    refuse(`: a ${label} order is charged to the platform's account`)
  }
}

const normalizePlatformNumber = (number?: string | null): string => (number ?? '').trim().toUpperCase()

/**
 * Platforms reuse their short order numbers. Tills and the shop server both have the sales of these days. Third-party
 * servers never take a number again.
 */
const SAME_REF_DAYS = 3

/** Refuses a platform order that was entered twice. */
function assertFreshRef(state: State, sale: PricedBasket, at: string): void {
  const number = normalizePlatformNumber(sale.externalRef)
  if (!number) return
  const [from, to] = [addDays(at, -SAME_REF_DAYS), addDays(at, SAME_REF_DAYS)]
  const hasSameNumber = (row: ReceiptRow) =>
    row.type === 'SALE' && row.storeId === sale.storeId && normalizePlatformNumber(row.externalRef) === number
  const sales = state.thirdParty ? state.sales : rowsBetween(state.sales, 'at', from, to)
  if (sales.some(hasSameNumber)) {
    fail('EXTERNAL_REF_TAKEN', `data.externalRef: order number ${sale.externalRef} is already on a sale of this store`)
  }
}

export function assertOrderTypeRules(
  state: State,
  sale: PricedBasket,
  payments: readonly PaymentRow[],
  data: SalePayload,
  at: string,
): void {
  const type = findById(orderTypeList(state), sale.orderTypeId)
  if (!type) return
  assertRequiredFields(state, type, sale, data)
  assertPaymentMethods(state, type, payments, sale.total)
  assertFreshRef(state, sale, at)
}
