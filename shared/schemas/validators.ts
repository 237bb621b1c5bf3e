import { fail } from '../core/errors.ts'
import {
  assertEach,
  assertFiniteNumber,
  assertInteger,
  assertString,
  assertUnique,
  isDayString,
  roundQuantity,
} from '../core/validate.ts'
import { assertReference, type Validator } from './fields.ts'

/** Validators that several field tables share. */

export const ALL_DAYS: readonly number[] = [0, 1, 2, 3, 4, 5, 6]
const TIME_PATTERN = /^([01]\d|2[0-3]):[0-5]\d$/
const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
export const CURRENCY_PATTERN = /^[A-Z]{3}$/
/** Fiscal classes of the regional tax. They decide which order tax applies to an item. */
export const TAX_CLASSES = ['food_beverage', 'entertainment', 'hotel', 'activity', 'exempt'] as const
export type TaxClass = (typeof TAX_CLASSES)[number]

const MAX_REFS = 500

/** Creates a validator for the id of an existing row. */
export function validateRef(collection: string): Validator<string> {
  return (value, path, _record, context) => assertReference(context.state, collection, value, path)
}

/** Creates a validator for a list of ids of existing rows, without duplicates. */
export function validateRefs(collection: string): Validator<string[]> {
  const validateId = validateRef(collection)
  return (value, path, record, context) => {
    const ids = assertEach(value, path, { max: MAX_REFS }, (id, entryPath) =>
      validateId(id, entryPath, record, context),
    )
    return assertUnique(ids, path)
  }
}

/** Like `validateRefs`, but an empty list isn't stored. */
export function validateSomeRefs(collection: string): Validator<string[] | undefined> {
  const validate = validateRefs(collection)
  return (...args) => {
    const ids = validate(...args)
    return ids.length ? ids : undefined
  }
}

/** Creates a validator for a list of typed words. They are trimmed, and duplicates are refused regardless of case. */
export function validateWords(maxCount: number, maxLength: number, label?: string) {
  return (value: unknown, path: string): string[] => {
    const words = assertEach(value, path, { max: maxCount }, (entry, entryPath) => {
      const word = assertString(entry, entryPath, { min: 1, max: maxLength }).trim()
      if (!word) fail('INVALID_STRING', `${path} entries cannot be blank`)
      return word
    })
    return assertUnique(words, path, label, (word) => word.toLowerCase())
  }
}

export const validateTags = validateWords(20, 40, 'tag')

export function validateTime(value: unknown, path: string): string {
  if (typeof value !== 'string' || !TIME_PATTERN.test(value))
    fail('INVALID_TIME', `${path} must be HH:MM (00:00-23:59)`)
  return value
}

/** Also accepts an empty text. */
export function validateDay(value: unknown, path: string): string {
  if (value !== '' && !isDayString(value)) fail('INVALID_DATE', `${path} must be a YYYY-MM-DD day`)
  return value
}

export function validateDays(value: unknown, path: string): number[] {
  const days = assertEach(value, path, { min: 1, max: 7 }, (day, entryPath) => {
    if (!ALL_DAYS.includes(day as number)) {
      fail('INVALID_DAY', `${entryPath} must be a weekday 0 (Sunday) to 6`)
    }
    return day as number
  })
  return [...assertUnique(days, path, 'day')].sort((a, b) => a - b)
}

/** Also accepts an empty text. */
export function validateEmail(value: unknown, path: string): string {
  const email = assertString(value, path, { max: 120 })
  if (email && !EMAIL_PATTERN.test(email)) fail('INVALID_EMAIL', `${path} is not a valid e-mail`)
  return email
}

export function assertTaxClass(value: unknown, path: string): TaxClass {
  if (!TAX_CLASSES.includes(value as TaxClass)) {
    fail('TAX_CLASS_UNKNOWN', `${path} must be one of ${TAX_CLASSES.join(', ')}`)
  }
  return value as TaxClass
}

/** An empty text, as forms send it, removes the class. */
export function validateTaxClass(value: unknown, path: string): TaxClass | undefined {
  return value === '' ? undefined : assertTaxClass(value, path)
}

export function assertDecimals(value: number, decimals: 2 | 3, path: string): number {
  const rounded = decimals === 3 ? roundQuantity(value) : Math.round(value * 100) / 100
  if (rounded !== value) fail('INVALID_NUMBER', `${path} allows at most ${decimals} decimals`)
  return value
}

export function assertPercent(value: unknown, path: string): number {
  return assertDecimals(assertFiniteNumber(value, path, { min: 0, max: 100 }), 2, path)
}

export function integerIn(min: number, max: number): (value: unknown, path: string) => number {
  return (value, path) => assertInteger(value, path, { min, max })
}
