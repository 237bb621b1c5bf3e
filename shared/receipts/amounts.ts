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

export type Sums<Names extends readonly string[]> = Record<Names[number], number>

/** The sums of a row, before anything was added to them. */
export const noSums = <Name extends string>(names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, 0])) as Record<Name, number>

/**
 * Adds amounts to the sums of the same names. Write the amounts out, since reading a spread object takes long; what is added
 * for each receipt of a year is quicker by name.
 */
export function addSums<Amounts extends { [Name in keyof Amounts]: number }>(
  sums: NoInfer<{ [Name in keyof Amounts]: number }>,
  amounts: Amounts,
  sign = 1,
): void {
  for (const name in amounts) sums[name] = plus(sums[name], sign * amounts[name])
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
