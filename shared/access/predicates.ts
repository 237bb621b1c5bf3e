import type { Shift } from '../cash/rows.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import { roleBase } from '../schemas/role-rights.ts'
import type { Settings } from '../schemas/settings.ts'

/** Questions that the access decision and the screens ask of a command's data. None of them ever throws. */

export function isOpenShift(shift: Shift | undefined): boolean {
  return shift?.status === 'open' && !shift.closedAt
}

export const keeper = (shift: Shift): string => shift.staffId || shift.actor

/**
 * A cashier's drawer is the one of their own shift. Where none is needed, they sell on beside a colleague: what they take lies
 * in the drawer that is open at their till, and counts there.
 */
export function isDrawerOf(state: Rows, shift: Shift, staffId: string | null, deviceId: string | null = null): boolean {
  const { requireShift, personalShifts } = (state.settings ?? {}) as Partial<Settings>
  const isShared = requireShift === false && personalShifts !== true
  return keeper(shift) === staffId || (isShared && shift.deviceId === deviceId)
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

export const CASHIER_CUSTOMER_FIELDS: readonly string[] = [
  ...['id', 'name', 'email', 'phone', 'note', 'points', 'active'],
  // What the form was opened with, which writes nothing by itself.
  'known',
]

/** What a cashier or waiter may send of a customer's card. */
export function allowedPayload(role: string, entity: string, data: PlainObject, state: Rows): PlainObject {
  const base = roleBase(state, role)
  if (entity !== 'customers' || (base !== 'cashier' && base !== 'waiter')) return data
  return Object.fromEntries(Object.entries(data).filter(([key]) => CASHIER_CUSTOMER_FIELDS.includes(key)))
}
