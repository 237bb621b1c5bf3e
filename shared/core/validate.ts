import { fail } from './errors.ts'

export const MAX_MONEY = 10_000_000_000_000
export const MAX_QUANTITY = 1_000_000
/** @public */
export const QUANTITY_DECIMALS = 3
export const MAX_LINES = 500
export const MAX_PHOTO_LENGTH = 1_000_000
export const MAX_JSON_NODES = 60_000
export const MAX_JSON_DEPTH = 12

const MAX_KEY_LENGTH = 100
const FORBIDDEN_KEYS: readonly string[] = ['__proto__', 'constructor', 'prototype']
const ID = /^[A-Za-z0-9][A-Za-z0-9_.:-]{0,63}$/
const COMMAND_ID = /^[A-Za-z0-9][A-Za-z0-9_.:-]{0,159}$/
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to refuse
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/
const ISO_DATE = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2}):(\d{2})(?:\.\d{1,3})?(?:Z|[+-]\d{2}:\d{2})$/
const DAY = /^\d{4}-\d{2}-\d{2}$/

export type PlainObject = Record<string, unknown>

export interface Bounds {
  min?: number
  max?: number
}

const plural = (count: number) => (count === 1 ? '' : 's')

export function isPlainObject(value: unknown): value is PlainObject {
  if (value === null || typeof value !== 'object' || Array.isArray(value)) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === null || prototype === Object.prototype || Object.getPrototypeOf(prototype) === null
}

/** Objects in a value that should be a list of them but came from another device, a file or an older version. */
export const objectsIn = (value: unknown): PlainObject[] => (Array.isArray(value) ? value.filter(isPlainObject) : [])

/** Returns 0 for anything but a finite number, such as in data from another device, a file or an older version. */
export const finiteOr0 = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

/** Returns 0 for anything but a whole number. */
export const wholeOr0 = (value: unknown): number => (Number.isSafeInteger(value) ? (value as number) : 0)

export const textOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '')

/** Rows are active unless they were switched off. */
export const isActive = ({ active }: { active?: unknown }): boolean => active !== false

export const isGiven = (value: unknown): value is NonNullable<unknown> => value !== undefined && value !== null

export function isForbiddenKey(key: string): boolean {
  return FORBIDDEN_KEYS.includes(key)
}

export function hasOwn(object: object, key: string): boolean {
  return Object.hasOwn(object, key)
}

/** Looks up an own property: an id may be any word, and `valueOf` exists on every object. */
export function valueById<T>(record: Readonly<Record<string, T>> | undefined, id: string): T | undefined {
  return record && hasOwn(record, id) ? record[id] : undefined
}

export function assertPlainObject(value: unknown, path: string): PlainObject {
  if (!isPlainObject(value)) fail('INVALID_TYPE', `${path} must be an object`)
  const forbidden = Object.keys(value).find(isForbiddenKey)
  if (forbidden !== undefined) fail('FORBIDDEN_KEY', `${path}.${forbidden} is not allowed`)
  return value
}

/** Member names of a type, or any string if it has none. */
type MemberOf<Given> = [KeyOfAny<Given>] extends [never] ? string : KeyOfAny<Given>
type KeyOfAny<Given> = Given extends unknown ? keyof Given & string : never

/**
 * Compile error if the list lacks a member of the type: a command with that member would compile and always be refused.
 */
type WithAll<Given, Key> =
  string extends MemberOf<Given>
    ? unknown
    : [Exclude<MemberOf<Given>, Key>] extends [never]
      ? unknown
      : { forgotten: Exclude<MemberOf<Given>, Key> }

/** Refuses unknown keys. The result has only the allowed ones; if the value has a type, they must be its members. */
export function allowKeys<Given, const Key extends MemberOf<Given>>(
  value: Given,
  allowed: readonly Key[] & WithAll<Given, Key>,
  path: string,
): Partial<Record<Key, unknown>> {
  const object = assertPlainObject(value, path)
  const unknown = Object.keys(object).find((key) => !(allowed as readonly unknown[]).includes(key))
  if (unknown !== undefined) fail('UNKNOWN_FIELD', `${path}.${unknown} is not a known field`)
  return object as Partial<Record<Key, unknown>>
}

/** With `command`, accepts the ids of commands, which are longer. */
export function assertId(value: unknown, path: string, { command = false } = {}): string {
  if (typeof value !== 'string' || !(command ? COMMAND_ID : ID).test(value) || isForbiddenKey(value)) {
    const length = command ? 160 : 64
    fail(
      'INVALID_ID',
      `${path} must be 1-${length} chars of letters, digits, "_", ".", ":" or "-" starting with a letter or digit`,
    )
  }
  return value
}

/** Line ids as text: some tills send them as numbers. Empty for anything else. */
export function idText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}

export function assertString(value: unknown, path: string, { min = 0, max = 200 }: Bounds = {}): string {
  if (typeof value !== 'string') fail('INVALID_TYPE', `${path} must be a string`)
  if (value.length < min) fail('INVALID_STRING', `${path} must have at least ${min} character${plural(min)}`)
  if (value.length > max) fail('INVALID_STRING', `${path} must have at most ${max} characters`)
  if (CONTROL_CHARACTERS.test(value)) fail('INVALID_STRING', `${path} contains control characters`)
  return value
}

/** Returns '' if none is given. */
export function optionalText(value: unknown, path: string, bounds?: Bounds): string {
  return value === undefined || value === null ? '' : assertString(value, path, bounds)
}

export function assertName(value: unknown, path: string, { max = 120 }: { max?: number } = {}): string {
  const name = assertString(value, path, { min: 1, max })
  if (!name.trim()) fail('BLANK_NAME', `${path} must not be blank`)
  return name
}

export function assertPhone(value: unknown, path: string, { max = 40 }: { max?: number } = {}): string {
  const phone = assertString(value, path, { max })
  const digits = phone.replace(/[^0-9]/g, '').length
  if (phone && (!/^[0-9\s+().-]+$/.test(phone) || digits < 3)) {
    fail(
      'INVALID_PHONE_NUMBER',
      `${path} must be a phone number: digits, spaces, "+", "-", "(", ")" or "." with at least 3 digits`,
    )
  }
  return phone
}

export function assertBoolean(value: unknown, path: string): boolean {
  if (typeof value !== 'boolean') fail('INVALID_TYPE', `${path} must be a boolean`)
  return value
}

export function assertEnum<const T extends string>(value: unknown, values: readonly T[], path: string): T {
  if (!values.includes(value as T)) fail('INVALID_ENUM', `${path} must be one of ${values.join(', ')}`)
  return value as T
}

/** Screens may compute -0, which would be shown with its sign. */
const withoutMinusZero = (value: number) => value || 0

function assertBounds(value: number, path: string, { min, max }: Bounds): number {
  if (min !== undefined && value < min) fail('INVALID_NUMBER', `${path} must be >= ${min}`)
  if (max !== undefined && value > max) fail('INVALID_NUMBER', `${path} must be <= ${max}`)
  return withoutMinusZero(value)
}

export function assertFiniteNumber(value: unknown, path: string, bounds: Bounds = {}): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) fail('INVALID_NUMBER', `${path} must be a finite number`)
  return assertBounds(value, path, bounds)
}

export function assertInteger(value: unknown, path: string, bounds: Bounds = {}): number {
  if (!Number.isSafeInteger(value)) fail('INVALID_NUMBER', `${path} must be an integer`)
  return assertBounds(value as number, path, bounds)
}

export function assertMoney(value: unknown, path: string, { min = 0, max = MAX_MONEY }: Bounds = {}): number {
  if (!Number.isSafeInteger(value)) fail('INVALID_MONEY', `${path} must be an integer amount`)
  const amount = value as number
  if (amount < min) fail('INVALID_MONEY', `${path} must be >= ${min}`)
  if (amount > max) fail('INVALID_MONEY', `${path} exceeds the maximum amount`)
  return withoutMinusZero(amount)
}

/** Keeps 3 decimals. A half is rounded up, so that a stock count read twice gives the same figure. */
export function roundQuantity(value: number): number {
  return Math.round(value * 1000) / 1000 || 0
}

/** Reduces the quantities of lines, and drops those with nothing left. */
export const linesWithout = <Line extends { quantity: number }>(
  lines: readonly Line[],
  removedQuantity: (line: Line, index: number) => number,
): Line[] =>
  lines.flatMap((line, index) => {
    const quantity = roundQuantity(line.quantity - removedQuantity(line, index))
    return quantity > 0 ? { ...line, quantity } : []
  })

export interface QuantityRules {
  integer?: boolean
  allowNegative?: boolean
  allowZero?: boolean
  max?: number
}

export function assertQuantity(value: unknown, path: string, rules: QuantityRules = {}): number {
  const { integer = false, allowNegative = false, allowZero = false, max = MAX_QUANTITY } = rules
  const refuse = (detail: string) => fail('INVALID_QUANTITY', `${path} ${detail}`)
  if (typeof value !== 'number' || !Number.isFinite(value)) return refuse('must be a finite number')
  if (!allowNegative && value < 0) refuse('must not be negative')
  if (!allowZero && value === 0) refuse('must not be zero')
  if (Math.abs(value) > max) refuse(`exceeds the maximum quantity ${max}`)
  if (integer && !Number.isInteger(value)) refuse('must be a whole number for this item')
  if (!integer && value !== roundQuantity(value)) refuse('allows at most 3 decimals')
  return withoutMinusZero(value)
}

function isDate(year: number, month: number, day: number): boolean {
  const date = new Date(Date.UTC(year, month - 1, day))
  return month >= 1 && month <= 12 && day >= 1 && date.getUTCMonth() === month - 1
}

export function assertISODate(value: unknown, path: string): string {
  const match = typeof value === 'string' ? ISO_DATE.exec(value) : null
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = match ? match.slice(1, 7).map(Number) : []
  const valid = match && isDate(year, month, day) && hour < 24 && minute < 60 && second < 60
  if (!valid || Number.isNaN(Date.parse(value as string))) {
    fail('INVALID_DATE', `${path} must be an ISO 8601 date-time string`)
  }
  return value as string
}

export function isDayString(value: unknown): value is string {
  if (typeof value !== 'string' || !DAY.test(value)) return false
  const [year = 0, month = 0, day = 0] = value.split('-').map(Number)
  return isDate(year, month, day)
}

export function assertArray(value: unknown, path: string, { min = 0, max = MAX_LINES }: Bounds = {}): unknown[] {
  if (!Array.isArray(value)) fail('INVALID_TYPE', `${path} must be an array`)
  if (value.length < min) fail('INVALID_ARRAY', `${path} needs at least ${min} item${plural(min)}`)
  if (value.length > max) fail('INVALID_ARRAY', `${path} may hold at most ${max} items`)
  return value
}

/** Reads each entry with its path, such as `data.lines[2]`. */
export function assertEach<T>(
  value: unknown,
  path: string,
  bounds: Bounds,
  read: (entry: unknown, at: string) => T,
): T[] {
  return assertArray(value, path, bounds).map((entry, index) => read(entry, `${path}[${index}]`))
}

export type Read<T> = (value: unknown, path: string) => T

/** Reads the members of a nested object. Undefined and null both count as not given. */
export function createReader(value: unknown, keys: readonly string[], path: string) {
  const data = allowKeys(value, keys, path)
  const has = (key: string) => data[key] !== undefined && data[key] !== null
  return {
    or: <T>(key: string, read: Read<T>, fallback: T): T => (has(key) ? read(data[key], `${path}.${key}`) : fallback),
    optional: <K extends string, T>(key: K, read: Read<T>) =>
      (has(key) ? { [key]: read(data[key], `${path}.${key}`) } : {}) as { [P in K]?: T },
    required: <T>(key: string, read: Read<T>): T => read(data[key], `${path}.${key}`),
  }
}

/** Refuses duplicates, compared by `keyOf`. */
export function assertUnique<Row>(
  values: Row[],
  path: string,
  label = 'id',
  keyOf: (value: Row) => unknown = (value) => value,
): Row[] {
  const keys = new Set<unknown>()
  for (const value of values) {
    const key = keyOf(value)
    if (keys.has(key)) fail('DUPLICATE', `${path} contains duplicate ${label} "${key}"`)
    keys.add(key)
  }
  return values
}

/** Checks untrusted input once, so that the rest of the engine only sees plain, bounded JSON. */
export function assertSafeJson<T>(value: T, path: string): T {
  let count = 0
  const walk = (node: unknown, at: string, depth: number): void => {
    count += 1
    if (count > MAX_JSON_NODES) fail('PAYLOAD_TOO_LARGE', `${at} holds too many values`)
    if (depth > MAX_JSON_DEPTH) fail('PAYLOAD_TOO_DEEP', `${at} is nested too deeply`)
    if (node === null || typeof node === 'string' || typeof node === 'boolean') return
    if (typeof node === 'number') {
      if (!Number.isFinite(node)) fail('INVALID_NUMBER', `${at} must be finite`)
      return
    }
    if (Array.isArray(node)) {
      for (let index = 0; index < node.length; index++) walk(node[index], `${at}[${index}]`, depth + 1)
      return
    }
    if (!isPlainObject(node)) fail('INVALID_TYPE', `${at} holds an unsupported value`)
    for (const key of Object.keys(node)) {
      if (isForbiddenKey(key)) fail('FORBIDDEN_KEY', `${at}.${key} is not allowed`)
      if (key.length > MAX_KEY_LENGTH) fail('INVALID_STRING', `${at} has an over-long key`)
      walk(node[key], `${at}.${key}`, depth + 1)
    }
  }
  walk(value, path, 0)
  return value
}

export function findById<T extends { id: string }>(
  list: readonly (T | null | undefined)[] | undefined,
  id: unknown,
): T | undefined {
  if (typeof id !== 'string' || !list) return undefined
  return list.find((row) => row?.id === id) ?? undefined
}
