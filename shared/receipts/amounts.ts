import { fail } from '../core/errors.ts'
import { roundQuantity } from '../core/validate.ts'

/** Reports check the amounts that they read: a damaged row must fail, and not lead to a wrong total. */

/** Returns 0 if absent. `label` names the row and the field in the refusal. */
export function storedAmount(value: unknown, label: string): number {
  if (value === undefined || value === null) return 0
  if (!Number.isSafeInteger(value) || (value as number) < 0) {
    fail('INVALID_REPORT_AMOUNT', `${label} must be a nonnegative integer`)
  }
  return value as number
}

/** Returns 0 if absent. The amount may be negative, such as a rounding. */
export function storedSignedAmount(value: unknown, label: string): number {
  if (value === undefined || value === null) return 0
  if (!Number.isSafeInteger(value)) fail('INVALID_REPORT_AMOUNT', `${label} must be an integer`)
  return value as number
}

export function safeAdd(total: number, amount: number): number {
  const next = total + amount
  if (!Number.isSafeInteger(next)) fail('REPORT_OVERFLOW', 'Report amount exceeds safe integer bounds')
  return next
}

export type Sums<Names extends readonly string[]> = Record<Names[number], number>

export const zeroSums = <Name extends string>(names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, 0])) as Record<Name, number>

/**
 * Adds each amount to the sum of its name. Pass an object literal: reading a spread object is slow. In loops over a
 * year of receipts, add to the members directly.
 */
export function addSums<Amounts extends { [Name in keyof Amounts]: number }>(
  sums: NoInfer<{ [Name in keyof Amounts]: number }>,
  amounts: Amounts,
  sign = 1,
): void {
  for (const name in amounts) sums[name] = safeAdd(sums[name], sign * amounts[name])
}

export function assertStoredQuantity(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || value < 0) {
    fail('INVALID_REPORT_QUANTITY', 'Invalid receipt quantity')
  }
  return value
}

export function addQuantity(row: { quantity: number }, quantity: number): void {
  row.quantity = roundQuantity(row.quantity + quantity)
}
