/*
 * Turns raw input into checked units of an item, or a variant's overrides for them, and picks a
 * unit by id for a given use. A raw list first passes the array and size check, then each entry is
 * checked and rebuilt, and duplicates are looked for last. Units and overrides share one reader
 * for price and codes. A broken rule ends the work through fail, so callers get the complete list
 * or none.
 */
import { type ErrorCode, fail } from '../core/errors.ts'
import {
  allowKeys,
  assertBoolean,
  assertId,
  assertString,
  findById,
  optionalText,
  type PlainObject,
  roundQuantity,
} from '../core/validate.ts'

/** An extra unit of an item, such as a carton of 24. The base unit has factor 1 and is never listed. */
export interface ItemUnit {
  id: string
  name: string
  /**
   * Base units in one of this unit, so 24 for a carton of 24. It may be a fraction such as 0.5,
   * but not 1.
   */
  factor: number
  price?: number
  barcode?: string
  sku?: string
  sellable: boolean
  purchasable: boolean
  active: boolean
}

/** A variant's own price and codes for a unit of its item. */
export interface VariantUnit {
  unitId: string
  price?: number
  barcode?: string
  sku?: string
}

export const MAX_UNITS = 10
export const UNIT_KEYS = [
  'id',
  'name',
  'factor',
  'barcode',
  'sku',
  'price',
  'sellable',
  'purchasable',
  'active',
] as const
export const VARIANT_UNIT_KEYS = ['unitId', 'price', 'barcode', 'sku'] as const
const MAX_UNIT_FACTOR = 100_000

export function assertUnitFactor(value: unknown, path: string): number {
  // NaN fails the comparisons and Infinity the maximum. 2.125 equals its rounded value and passes,
  // while 2.1255 doesn't and is refused.
  const isValid = typeof value === 'number' && value > 0 && value <= MAX_UNIT_FACTOR && value === roundQuantity(value)
  if (!isValid) fail('INVALID_UNIT_FACTOR', `${path} must be a number above 0 with at most 3 decimals`)
  return value
}

function assertUnitList(value: unknown, path: string, label: string): unknown[] {
  if (!Array.isArray(value)) fail('INVALID_TYPE', `${path} must be an array`)
  if (value.length > MAX_UNITS) fail('INVALID_ARRAY', `${path} holds at most ${MAX_UNITS} ${label}`)
  return value
}

/** Empty codes are dropped. */
function validatePriceAndCodes(data: PlainObject, path: string): Pick<ItemUnit, 'price' | 'barcode' | 'sku'> {
  const { price } = data
  if (price != null && !(Number.isSafeInteger(price) && (price as number) >= 0)) {
    fail('INVALID_MONEY', `${path}.price must be a whole amount`)
  }
  const readCode = (key: 'barcode' | 'sku') => optionalText(data[key], `${path}.${key}`, { max: 64 }).trim()
  const barcode = readCode('barcode')
  const sku = readCode('sku')
  // A price of 0 stays, because only null and undefined count as missing. Price 0, barcode "" and
  // sku "A1" give { price: 0, sku: "A1" }.
  return { ...(price != null && { price: price as number }), ...(barcode && { barcode }), ...(sku && { sku }) }
}

function validateUnit(value: unknown, path: string): ItemUnit {
  const data = allowKeys(value, UNIT_KEYS, path)
  const factor = assertUnitFactor(data.factor, `${path}.factor`)
  if (factor === 1) fail('INVALID_UNIT_FACTOR', `${path}.factor: the base unit is factor 1 already`)
  const id = assertId(data.id, `${path}.id`)
  const name = assertString(data.name, `${path}.name`, { min: 1, max: 20 }).trim()
  if (!name) fail('INVALID_STRING', `${path}.name cannot be blank`)
  // Only a missing field takes the fallback; null goes on to assertBoolean. A unit sent without
  // flags is active, but neither sold nor bought.
  const readFlag = (key: keyof typeof data, fallback: boolean) =>
    data[key] === undefined ? fallback : assertBoolean(data[key], `${path}.${key}`)
  return {
    id,
    name,
    factor,
    ...validatePriceAndCodes(data, path),
    sellable: readFlag('sellable', false),
    purchasable: readFlag('purchasable', false),
    active: readFlag('active', true),
  }
}

export function validateUnits(value: unknown, path: string, record: PlainObject): ItemUnit[] | undefined {
  const units = assertUnitList(value, path, 'units').map((entry, index) => validateUnit(entry, `${path}[${index}]`))
  const ids = new Set<string>()
  const base = String(record.unit ?? '').trim()
  // The base unit's name takes part from the start: with base "Pcs", an extra unit "pcs" is
  // refused. A missing base name becomes an empty text, which no unit can match since blank names
  // were refused above.
  const names = new Set([base.toLowerCase()])
  for (const [index, { id, name }] of units.entries()) {
    if (ids.has(id)) fail('DUPLICATE', `${path}[${index}].id "${id}" is used twice`)
    if (names.has(name.toLowerCase())) {
      fail('DUPLICATE', `${path}[${index}].name "${name}" is used twice (base unit included)`)
    }
    ids.add(id)
    names.add(name.toLowerCase())
  }
  return units.length ? units : undefined
}

/**
 * Gets no item, so it can't tell whether the item has the unit. Unlike validateUnits, it returns
 * an empty list as it is.
 */
export function validateVariantUnits(value: unknown, path: string): VariantUnit[] {
  const units = assertUnitList(value, path, 'unit overrides').map((entry, index): VariantUnit => {
    const entryPath = `${path}[${index}]`
    const data = allowKeys(entry, VARIANT_UNIT_KEYS, entryPath)
    return { unitId: assertId(data.unitId, `${entryPath}.unitId`), ...validatePriceAndCodes(data, entryPath) }
  })
  const seenIds = new Set<string>()
  for (const { unitId } of units) {
    if (seenIds.has(unitId)) fail('DUPLICATE', `${path}: unit "${unitId}" is overridden twice`)
    seenIds.add(unitId)
  }
  return units
}

/**
 * recipe and count have no flag of their own, so findUnit asks only that the unit is active.
 */
type UnitUsage = 'sale' | 'purchase' | 'recipe' | 'count'

/**
 * Returns the item's unit with this id. Refuses an unknown or inactive one, and one that isn't meant for this `usage`.
 */
export function findUnit(
  item: { readonly name: string; readonly units?: readonly ItemUnit[] },
  unitId: unknown,
  { usage = 'sale', path = 'unitId' }: { usage?: UnitUsage; path?: string } = {},
): ItemUnit {
  const id = assertId(unitId, path)
  const unit = findById(item.units, id)
  if (!unit) return fail('UNKNOWN_UNIT', `${path}: "${item.name}" has no unit "${id}"`)
  const refuse = (code: ErrorCode, detail: string) =>
    fail(code, `${path}: unit "${unit.name}" of "${item.name}" ${detail}`)
  // Compared with false, so a unit without this field counts as active. Without sellable or
  // purchasable, it is refused for that use.
  if (unit.active === false) refuse('UNIT_INACTIVE', 'is inactive')
  if (usage === 'sale' && !unit.sellable) refuse('UNIT_NOT_FOR_SALE', 'is not sold')
  if (usage === 'purchase' && !unit.purchasable) refuse('UNIT_NOT_FOR_PURCHASE', 'is not bought')
  return unit
}
