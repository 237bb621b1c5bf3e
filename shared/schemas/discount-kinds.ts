import { fail } from '../core/errors.ts'
import { percentOf } from '../core/money.ts'
import { assertMoney } from '../core/validate.ts'
import { assertPercent } from './validators.ts'

/** Kinds of discounts. Their texts are in `web/till/discount-words.ts`. */

interface DiscountKind {
  /** Returns the value of a discount given at the till, or refuses it. 0 is allowed. */
  assertTillValue(value: unknown, path: string): number
  /** Returns the value of a discount that the owner saves, or refuses it. 0 is refused. */
  assertSavedValue(value: unknown, path: string): number
  max: number
  amountOf(base: number, value: number): number
  /** True if the discount applies to each part of a divided bill. If false, one part gets all of it. */
  appliesToParts: boolean
}

export const DISCOUNT_KINDS = {
  percent: {
    assertTillValue: assertPercent,
    assertSavedValue: (value, path) => assertPercent(value, path) || fail('INVALID_NUMBER', `${path} must be > 0`),
    max: 100,
    amountOf: percentOf,
    appliesToParts: true,
  },
  fixed: {
    assertTillValue: assertMoney,
    assertSavedValue: (value, path) => assertMoney(value, path, { min: 1 }),
    max: Infinity,
    amountOf: (_base, value) => value,
    appliesToParts: false,
  },
} as const satisfies Record<string, DiscountKind>

export type DiscountType = keyof typeof DISCOUNT_KINDS
export const DISCOUNT_TYPES = Object.keys(DISCOUNT_KINDS) as readonly DiscountType[]

export const discountKind = (type: unknown): DiscountKind | undefined =>
  DISCOUNT_TYPES.includes(type as DiscountType) ? DISCOUNT_KINDS[type as DiscountType] : undefined
