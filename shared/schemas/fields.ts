import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import {
  assertBoolean,
  assertEnum,
  assertFiniteNumber,
  assertId,
  assertInteger,
  assertISODate,
  assertMoney,
  assertPlainObject,
  assertString,
  findById,
  hasOwn,
  isForbiddenKey,
  type PlainObject,
} from '../core/validate.ts'

/**
 * The state as field validators see it: collections by name. They can't use the typed state, which is built from the
 * field tables.
 */
export interface Rows {
  readonly [collection: string]: unknown
}

export interface FieldContext {
  readonly state: Rows
  /** The command being applied. Its `data.id` is the id of the row being written. */
  readonly command?: { readonly data?: unknown; readonly at: string }
}

/** Returns the value to store, or refuses it. `record` already has the fields that precede this one in the table. */
export type Validator<T> = (
  value: unknown,
  path: string,
  record: PlainObject,
  context: FieldContext,
  existing?: PlainObject,
) => T

type FieldKind = 'string' | 'bool' | 'int' | 'number' | 'money' | 'ref' | 'date' | 'readonly' | 'custom'

export interface Field<T, Presence extends 'always' | 'optional' = 'always' | 'optional'> {
  readonly kind: FieldKind
  readonly default?: unknown
  readonly min?: number
  readonly max?: number
  readonly required?: boolean
  readonly optional?: Presence extends 'optional' ? true : boolean
  readonly collection?: string
  readonly validate?: Validator<T | undefined>
  /** Carries the type of the stored value to the row types; never set. */
  readonly stored?: { value: T; presence: Presence }
}

// biome-ignore lint/suspicious/noExplicitAny: a table holds fields of every type
export type FieldTable = Readonly<Record<string, Field<any>>>

type ValueOf<F> = F extends Field<infer T> ? T : never
type OptionalKeys<F extends FieldTable> = {
  [K in keyof F]: F[K] extends { readonly stored?: { presence: infer P } } ? (P extends 'optional' ? K : never) : never
}[keyof F]

/** The stored form of a record: all fields of its table, the optional ones only if a value was written. */
export type Stored<F extends FieldTable> = {
  -readonly [K in Exclude<keyof F, OptionalKeys<F>>]: ValueOf<F[K]>
} & { -readonly [K in OptionalKeys<F>]?: ValueOf<F[K]> }

/** A row of a collection. Seeded rows have neither `createdAt` nor `updatedAt` until the shop changes them. */
export type Row<F extends FieldTable> = { id: string } & Stored<F> & { createdAt?: string; updatedAt?: string }

/** A row of a collection whose seeded rows have only the fields `Sure`. The others may be absent on any row. */
export type SeededRow<F extends FieldTable, Sure extends keyof Stored<F>> = { id: string } & Pick<Stored<F>, Sure> &
  Partial<Omit<Stored<F>, Sure>> & { createdAt?: string; updatedAt?: string }

interface StringOptions {
  min?: number
  required?: boolean
  default?: string
}

export function str(max: number, options: StringOptions = {}): Field<string, 'always'> {
  return { kind: 'string', min: 0, max, default: '', ...options }
}

export function bool(defaultValue: boolean): Field<boolean, 'always'> {
  return { kind: 'bool', default: defaultValue }
}

export function int(min: number, max: number, defaultValue = 0): Field<number, 'always'> {
  return { kind: 'int', min, max, default: defaultValue }
}

export function num(min: number, max: number, defaultValue = 0): Field<number, 'always'> {
  return { kind: 'number', min, max, default: defaultValue }
}

export function money(options: { required?: boolean; default?: number } = {}): Field<number, 'always'> {
  return { kind: 'money', default: 0, ...options }
}

export function ref(collection: string): Field<string | null, 'always'> {
  return { kind: 'ref', collection, default: null }
}

export function date(): Field<string | null, 'always'> {
  return { kind: 'date', default: null }
}

export function readonly<T>(defaultValue: T): Field<T, 'always'> {
  return { kind: 'readonly', default: defaultValue }
}

export function custom<T>(
  validate: Validator<T>,
  options: { default: NoInfer<T> } | { required: true },
): Field<T, 'always'>
export function custom<T>(validate: Validator<T>): Field<T, 'optional'>
export function custom<T>(validate: Validator<T>, options: { default?: T; required?: boolean } = {}): Field<T> {
  return { kind: 'custom', validate, ...options }
}

/** A field that exists only once written: a later null, or a validator that returns nothing, removes it. */
export function optional<T>(validate: Validator<T | undefined>): Field<T, 'optional'> {
  return { kind: 'custom', validate, optional: true }
}

/** Creates a validator for a choice from a closed list. */
export function oneOf<const T extends string>(values: readonly T[]): (value: unknown, path: string) => T {
  return (value, path) => assertEnum(value, values, path)
}

/** The fields of a new record, without the optional ones. */
export function defaultValues<F extends FieldTable>(fields: F): Stored<F> {
  const alwaysStored = Object.entries(fields).filter(([, field]) => !field.optional)
  return Object.fromEntries(alwaysStored.map(([key, field]) => [key, clone(field.default)])) as Stored<F>
}

/** Field builders for plugin data on core records. */
export const FIELD = Object.freeze({ str, bool, int, num, money, ref, date, custom })

export function rowsOf<T extends { id: string }>(state: Rows, collection: string): T[] {
  const rows = state[collection]
  return Array.isArray(rows) ? rows : []
}

export function assertReference(state: Rows, collection: string, value: unknown, path: string): string {
  const id = assertId(value, path)
  if (!findById(rowsOf(state, collection), id)) {
    fail('UNKNOWN_REFERENCE', `${path} references unknown ${collection} "${id}"`)
  }
  return id
}

export function validateField(
  field: Field<unknown>,
  value: unknown,
  path: string,
  record: PlainObject,
  context: FieldContext,
  existing?: PlainObject,
): unknown {
  switch (field.kind) {
    case 'string':
      return assertString(value, path, field)
    case 'bool':
      return assertBoolean(value, path)
    case 'int':
      return assertInteger(value, path, field)
    case 'number':
      return assertFiniteNumber(value, path, field)
    case 'money':
      return assertMoney(value, path)
    case 'date':
      return assertISODate(value, path)
    case 'ref':
      return assertReference(context.state, field.collection ?? '', value, path)
    case 'custom':
      return field.validate?.(value, path, record, context, existing)
    default:
      return fail('INVALID_SCHEMA', `${path} has an unknown field kind`)
  }
}

/** Keys that every input may contain. Their values are ignored. */
const IGNORED_KEYS = ['id', 'createdAt', 'updatedAt', 'createdBy']

/**
 * Returns a new record. A missing field keeps its stored value, null resets it, and other values are validated in the
 * order of the table.
 */
export function validateRecord(
  input: unknown,
  fields: FieldTable,
  path: string,
  context: FieldContext,
  existing?: PlainObject,
): PlainObject {
  const data = assertPlainObject(input, path)
  for (const key of Object.keys(data)) {
    if (IGNORED_KEYS.includes(key)) continue
    if (isForbiddenKey(key) || !hasOwn(fields, key)) fail('UNKNOWN_FIELD', `${path}.${key} is not a known field`)
  }
  const record: PlainObject = {}
  for (const [key, field] of Object.entries(fields)) {
    const fieldPath = `${path}.${key}`
    const value = data[key]
    const isStored = existing && hasOwn(existing, key)
    if (field.kind === 'readonly') {
      const stored = clone(isStored ? existing[key] : field.default)
      if (stored !== undefined) record[key] = stored
    } else if (value === undefined && isStored) {
      record[key] = clone(existing[key])
    } else if (value === undefined || value === null) {
      if (field.required) fail('REQUIRED_FIELD', `${fieldPath} is required`)
      if (!field.optional && field.default !== undefined) record[key] = clone(field.default)
    } else {
      const result = validateField(field, value, fieldPath, record, context, existing)
      if (result !== undefined) record[key] = result
    }
  }
  return record
}
