import { accountCustomerId } from '../accounts/model.ts'
import type { Shift } from '../cash/rows.ts'
import { rowById } from '../core/row-index.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { Customer } from '../schemas/people.ts'
import type { Store } from '../schemas/stores.ts'
import type { OpaqueRow } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import type { Ticket } from '../tickets/rows.ts'
import type { RoleBase } from './permissions.ts'
import { roleBase } from './roles.ts'

/** Questions that the access decision and the screens ask of a command's data. None of them ever throws. */

export function isOpenShift(shift: Shift | undefined): boolean {
  return shift?.status === 'open' && !shift.closedAt
}

/** A sale of a closed shift is counted: it is refunded, never voided. */
export function voidOfClosedShift(type: string, data: PlainObject, state: Rows): boolean {
  if (type !== 'sale.refund' || data.void !== true) return false
  const sale = rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)
  const shift = findById(rowsOf<Shift>(state, 'shifts'), sale?.shiftId)
  return shift !== undefined && !isOpenShift(shift)
}

/** A copy of a bill already given, in a shop that reserves copies to managers. */
export function billCopyRefused(base: RoleBase, type: string, data: PlainObject, state: Rows): boolean {
  if (type !== 'ticket.bill' || base === 'owner' || base === 'manager' || typeof data.ticketId !== 'string')
    return false
  const bills = rowsOf<OpaqueRow>(state, 'bills').filter((bill) => bill.ticketId === data.ticketId)
  if (!bills.some((bill) => bill.revision === data.revision)) return false
  const ticket = findById(rowsOf<Ticket>(state, 'tickets'), data.ticketId)
  const storeId = ticket?.storeId || bills.at(-1)?.storeId || MAIN_STORE
  return findById(rowsOf<Store>(state, 'stores'), storeId)?.billReprintRole === 'manager'
}

/** The customer of an account, also of the one that every customer has without opening it. */
function accountCustomer(state: Rows, accountId: unknown): unknown {
  return accountCustomerId(accountId) ?? findById(rowsOf<OpaqueRow>(state, 'accounts'), accountId)?.customerId
}

const address = (value: unknown) => (typeof value === 'string' ? value.trim().toLowerCase() : '')

/** From a shop's till, a named customer's receipt goes to that customer's own address only. */
export function receiptAddressAllowed(data: PlainObject, state: Rows, type = 'receipt.email'): boolean {
  const statement = type === 'statement.email'
  const customerId = statement
    ? accountCustomer(state, data.accountId)
    : rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)?.customerId
  const customer = findById(rowsOf<Customer>(state, 'customers'), customerId)
  if (!customer) return true
  const email = address(customer.email)
  return email !== '' && email === address(statement ? data.recipient : data.to)
}

const qrOf = (method: { qrImage?: unknown } | undefined) => (typeof method?.qrImage === 'string' ? method.qrImage : '')

/** Whoever changes a payment QR code redirects the shop's money. */
export function changesPaymentQr(type: string, data: PlainObject, state: Rows): boolean {
  const methods = rowsOf<PaymentMethod>(state, 'paymentMethods')
  if (type === 'entity.delete') return qrOf(findById(methods, data.id)) !== ''
  const rows = type === 'entity.import' ? (Array.isArray(data.rows) ? data.rows : []) : [data]
  return rows
    .filter(isPlainObject)
    .some((row) => row.qrImage !== undefined && qrOf(row) !== qrOf(findById(methods, row.id)))
}

const PRICED_LINES = ['sale.complete', 'ticket.save', 'ticket.lines.add']

/** A price typed on a line, unless the stored ticket carries that very price already. */
export function typedPrice(type: string, data: PlainObject, state: Rows): boolean {
  if (!PRICED_LINES.includes(type) || !Array.isArray(data.lines)) return false
  const reference = type === 'sale.complete' ? data.ticketId : data.id
  const stored = findById(rowsOf<Ticket>(state, 'tickets'), reference)?.lines ?? []
  return data.lines
    .filter(isPlainObject)
    .some(
      (line) =>
        line.price !== undefined &&
        line.price !== null &&
        !stored.some((before) => before.id !== undefined && before.id === line.id && before.price === line.price),
    )
}

export const CASHIER_CUSTOMER_FIELDS: readonly string[] = ['id', 'name', 'email', 'phone', 'note', 'points', 'active']

/** What a cashier or waiter may send of a customer's card. */
export function allowedPayload(role: string, entity: string, data: PlainObject, state: Rows): PlainObject {
  const base = roleBase(state, role)
  if (entity !== 'customers' || (base !== 'cashier' && base !== 'waiter')) return data
  return Object.fromEntries(Object.entries(data).filter(([key]) => CASHIER_CUSTOMER_FIELDS.includes(key)))
}
