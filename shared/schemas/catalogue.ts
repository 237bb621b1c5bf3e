/*
 * Declares the fields of categories, taxes, discounts and customer groups as tables that pair each
 * field with its validator and default. The row types are derived from these tables, so a change
 * to a field also changes its type. Validators take the value and its path, and return the value
 * to store or fail with an error code. Two factories at the end build validators for closed lists
 * of numbers or texts.
 */
import { fail } from '../core/errors.ts'
import {
  assertBoolean,
  assertEach,
  assertEnum,
  assertFiniteNumber,
  assertString,
  assertUnique,
  createReader,
  isPlainObject,
  type PlainObject,
} from '../core/validate.ts'
import { DISCOUNT_KINDS, DISCOUNT_TYPES, discountKind } from './discount-kinds.ts'
import { ext } from './ext.ts'
import { bool, custom, int, oneOf, optional, type SeededRow, str } from './fields.ts'
import {
  assertDecimals,
  validateDays,
  validateRefs,
  validateSomeRefs,
  validateTaxClass,
  validateTime,
} from './validators.ts'

/** A weekly sale window of a category. Equal times mean the whole day. */
export interface CategoryWindow {
  days?: number[]
  startTime: string
  endTime: string
}

const MAX_WINDOWS = 4

/**
 * Returns undefined for an empty list, which is how a saved category loses its sale hours. The
 * length is checked before any entry is read, so five windows are refused even if each is valid.
 */
function validateCategoryWindows(value: unknown, path: string): CategoryWindow[] | undefined {
  if (!Array.isArray(value) || value.length > MAX_WINDOWS) {
    fail('AVAILABILITY_WINDOW_INVALID', `${path} holds at most ${MAX_WINDOWS} sale windows`)
  }
  if (!value.length) return undefined
  return value.map((entry, index): CategoryWindow => {
    const entryPath = `${path}[${index}]`
    if (!isPlainObject(entry)) fail('AVAILABILITY_WINDOW_INVALID', `${entryPath} must be a sale window`)
    const reader = createReader(entry, ['days', 'startTime', 'endTime'], entryPath)
    // A missing time becomes 00:00: a window with only a start of 11:00 runs from 11:00 to 00:00,
    // and one without times covers the whole day.
    return {
      ...reader.optional('days', validateDays),
      startTime: reader.or('startTime', validateTime, '00:00'),
      endTime: reader.or('endTime', validateTime, '00:00'),
    }
  })
}

export const CATEGORY_FIELDS = {
  name: str(120, { min: 1, required: true }),
  color: str(32),
  sortOrder: int(-1_000_000, 1_000_000),
  serviceChargeExempt: bool(false),
  modifierGroupIds: custom(validateRefs('modifierGroups'), { default: [] }),
  ext: ext('categories'),
  taxClass: optional(validateTaxClass),
  availability: optional(validateCategoryWindows),
}

export type Category = SeededRow<typeof CATEGORY_FIELDS, 'name'>

/** "pb1" is the older name of an order tax. Stored taxes keep the name they have. */
export const TAX_KINDS = ['standard', 'order', 'pb1'] as const

function validateTaxRate(value: unknown, path: string): number {
  // The range is checked first, then the precision: 10.125 passes, 10.1234 has a decimal too many.
  return assertDecimals(assertFiniteNumber(value, path, { min: 0, max: 100 }), 3, path)
}

function validateReceiptLabel(value: unknown, path: string): string | undefined {
  // An empty label becomes undefined, so it counts as no label.
  return assertString(value, path, { max: 80 }) || undefined
}

/**
 * These validators look at one field at a time; the table itself holds no rule that links fields,
 * such as stores being for order taxes only.
 */
export const TAX_FIELDS = {
  name: str(80, { min: 1, required: true }),
  rate: custom(validateTaxRate, { required: true }),
  included: bool(false),
  active: bool(true),
  kind: custom(oneOf(TAX_KINDS), { default: 'standard' }),
  taxClass: optional(validateTaxClass),
  storeIds: optional(validateSomeRefs('stores')),
  receiptLabel: optional(validateReceiptLabel),
}

export type Tax = SeededRow<typeof TAX_FIELDS, 'name' | 'rate'>

/**
 * The third argument is the row, since the limits of a value depend on its type. An unknown type
 * falls back to the percent check here; `oneOf` on the `type` field is what refuses it.
 */
const validateDiscountValue = (value: unknown, path: string, { type }: PlainObject): number =>
  (discountKind(type) ?? DISCOUNT_KINDS.percent).assertSavedValue(value, path)

export const DISCOUNT_FIELDS = {
  name: str(80, { min: 1, required: true }),
  type: custom(oneOf(DISCOUNT_TYPES), { required: true }),
  value: custom(validateDiscountValue, { required: true }),
  active: bool(true),
  restricted: optional(assertBoolean),
}

export type Discount = SeededRow<typeof DISCOUNT_FIELDS, 'name' | 'type' | 'value'>

export const CUSTOMER_GROUP_FIELDS = {
  name: str(80, { min: 1, required: true }),
  active: bool(true),
  sortOrder: int(-1_000_000, 1_000_000),
}

export type CustomerGroup = SeededRow<typeof CUSTOMER_GROUP_FIELDS, 'name'>

/** Creates a validator for a choice from a list of numbers, such as rounding steps. */
export function oneOfNumbers<const T extends number>(values: readonly T[]): (value: unknown, path: string) => T {
  return (value, path) => {
    // `includes` compares strictly and converts nothing, so the text "100" doesn't match the
    // number 100.
    if (!values.includes(value as T)) fail('INVALID_NUMBER', `${path} must be one of ${values.join(', ')}`)
    return value as T
  }
}

/** Creates a validator for several choices from a closed list, without duplicates. */
export function uniqueListOf<const T extends string>(values: readonly T[]): (value: unknown, path: string) => T[] {
  return (value, path) => {
    // A list without duplicates can't be longer than the choices, so their number is the limit.
    const chosen = assertEach(value, path, { max: values.length }, (entry, entryPath) =>
      assertEnum(entry, values, entryPath),
    )
    return assertUnique(chosen, path, 'value')
  }
}
