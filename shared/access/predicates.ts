import type { Shift } from '../cash/rows.ts'
import { findById, isPlainObject, type PlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import { roleBase } from '../schemas/role-rights.ts'
import type { Settings } from '../schemas/settings.ts'

/** Checks that access rules and screens share. None of them throws. */

export function isOpenShift(shift: Shift | undefined): boolean {
  return shift?.status === 'open' && !shift.closedAt
}

export const shiftKeeper = (shift: Shift): string => shift.staffId || shift.actor

/**
 * Cashiers use the drawer of their own shift. If shifts are optional, and not personal, they may also use a colleague's
 * drawer that is open at their till: what they take is counted there.
 */
export function canUseDrawer(
  state: Rows,
  shift: Shift,
  staffId: string | null,
  deviceId: string | null = null,
): boolean {
  const { requireShift, personalShifts } = (state.settings ?? {}) as Partial<Settings>
  const isShared = requireShift === false && personalShifts !== true
  return shiftKeeper(shift) === staffId || (isShared && shift.deviceId === deviceId)
}

const qrImage = (method: { qrImage?: unknown } | undefined) =>
  typeof method?.qrImage === 'string' ? method.qrImage : ''

/** True if a command changes or deletes a payment QR code, which could redirect the shop's money. */
export function changesPaymentQr(type: string, data: PlainObject, state: Rows): boolean {
  const methods = rowsOf<PaymentMethod>(state, 'paymentMethods')
  if (type === 'entity.delete') return qrImage(findById(methods, data.id)) !== ''
  const rows = type === 'entity.import' ? (Array.isArray(data.rows) ? data.rows : []) : [data]
  return rows
    .filter(isPlainObject)
    .some((row) => row.qrImage !== undefined && qrImage(row) !== qrImage(findById(methods, row.id)))
}

/** The fields of a customer that cashiers and waiters may write. */
export const CASHIER_CUSTOMER_FIELDS: readonly string[] = [
  ...['id', 'name', 'email', 'phone', 'note', 'points', 'active'],
  // Edited lists and points as they were when the form was opened. They aren't written.
  'known',
]

/** Removes the other fields from a customer that cashiers and waiters send. */
export function allowedPayload(role: string, entity: string, data: PlainObject, state: Rows): PlainObject {
  const base = roleBase(state, role)
  if (entity !== 'customers' || (base !== 'cashier' && base !== 'waiter')) return data
  return Object.fromEntries(Object.entries(data).filter(([key]) => CASHIER_CUSTOMER_FIELDS.includes(key)))
}
