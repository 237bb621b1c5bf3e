import { fail } from '../core/errors.ts'
import { roundQuantity } from '../core/validate.ts'

/** Stored amounts are read with care: a report that adds up damaged rows would lie without a word. */

/** An amount that is never negative; absent is 0. The label names the row and the field in a refusal. */
export function amountOf(value: unknown, label: string): number {
  if (value === undefined || value === null) return 0
  if (!Number.isSafeInteger(value) || (value as number) < 0) {
    fail('INVALID_REPORT_AMOUNT', `${label} must be a nonnegative integer`)
  }
  return value as number
}

/** An amount that may go either way, as a rounding does. */
export function signedAmountOf(value: unknown, label: string): number {
  if (value === undefined || value === null) return 0
  if (!Number.isSafeInteger(value)) fail('INVALID_REPORT_AMOUNT', `${label} must be an integer`)
  return value as number
}

export function plus(total: number, amount: number): number {
  const next = total + amount
  if (!Number.isSafeInteger(next)) fail('REPORT_OVERFLOW', 'Report amount exceeds safe integer bounds')
  return next
}

export function soldQuantity(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || value < 0) {
    fail('INVALID_REPORT_QUANTITY', 'Invalid receipt quantity')
  }
  return value
}

export function addQuantity(row: { quantity: number }, quantity: number): void {
  row.quantity = roundQuantity(row.quantity + quantity)
}

/** The row of a key, made when it is first met. */
export function rowOf<Key, Row>(rows: Map<Key, Row>, key: Key, make: () => Row): Row {
  let row = rows.get(key)
  if (row === undefined) {
    row = make()
    rows.set(key, row)
  }
  return row
}
