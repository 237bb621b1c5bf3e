import { fail } from '../core/errors.ts'
import { percentOf } from '../core/money.ts'
import { assertMoney } from '../core/validate.ts'
import { assertPercent } from './validators.ts'

/** How an amount is taken off. What people read of each kind stands in `web/till/discount-words.ts`. */

interface DiscountKind {
  /** Reads the value of one given at the till, or refuses it; 0 takes nothing off. */
  given(value: unknown, path: string): number
  /** The same of one that the owner saves, which takes something off. */
  saved(value: unknown, path: string): number
  /** The most that may be typed. */
  most: number
  amountOf(base: number, value: number): number
  /** Holds for each part of a bill that is divided; what doesn't goes with one of them. */
  forEachPart: boolean
}

export const DISCOUNT_KINDS = {
  percent: {
    given: assertPercent,
    saved: (value, path) => assertPercent(value, path) || fail('INVALID_NUMBER', `${path} must be > 0`),
    most: 100,
    amountOf: percentOf,
    forEachPart: true,
  },
  fixed: {
    given: assertMoney,
    saved: (value, path) => assertMoney(value, path, { min: 1 }),
    most: Infinity,
    amountOf: (_base, value) => value,
    forEachPart: false,
  },
} as const satisfies Record<string, DiscountKind>

export type DiscountType = keyof typeof DISCOUNT_KINDS
export const DISCOUNT_TYPES = Object.keys(DISCOUNT_KINDS) as readonly DiscountType[]

/** The kind that a stored or received discount names, if any. */
export const discountKind = (type: unknown): DiscountKind | undefined =>
  DISCOUNT_TYPES.includes(type as DiscountType) ? DISCOUNT_KINDS[type as DiscountType] : undefined
