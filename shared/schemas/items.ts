/*
 * Holds the field table of catalogue items and the validators that turn untyped input into the
 * values to store. A validator gets a value and its path, and those that look up other rows also
 * get the record and a context with the state. Lists and nested objects are rebuilt from the keys
 * that were read, and optional parts are mostly left out when empty. Stock is checked against the
 * record's own variants, so these must be in place first, and the allowed item kinds depend on the
 * plugins installed at the time of the call.
 */
import { fail } from '../core/errors.ts'
import { stockTotal } from '../core/stock-total.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertEnum,
  assertFiniteNumber,
  assertId,
  assertInteger,
  assertMoney,
  assertPlainObject,
  assertQuantity,
  assertString,
  assertUnique,
  createReader,
  findById,
  isPlainObject,
  roundQuantity,
} from '../core/validate.ts'
import { validateAllergens, validateDiet } from './allergens.ts'
import { ext } from './ext.ts'
import { bool, custom, int, money, optional, ref, rowsOf, type SeededRow, str, type Validator } from './fields.ts'
import { itemKinds } from './hooks.ts'
import { validateMenu } from './menus.ts'
import { validateAvailability, validateComponents } from './recipes.ts'
import { type VariantUnit, validateUnits, validateVariantUnits } from './units.ts'
import { validateRefs, validateTags, validateTaxClass } from './validators.ts'

/** An add-on of a single item, from before modifier groups that items share. */
export interface LegacyModifier {
  id: string
  name: string
  price: number
  cost?: number
}

export interface Variant extends LegacyModifier {
  sku?: string
  barcode?: string
  active?: boolean
  /**
   * Left out when empty: `validateVariants` doesn't store an empty list.
   */
  units?: VariantUnit[]
}

/** Quantities by store: a number, or numbers by variant. */
export type StockMap = Record<string, number | Record<string, number>>

export const VALUE_ITEM_TYPES = ['stored', 'units', 'giftcard'] as const
export type ValueItemType = (typeof VALUE_ITEM_TYPES)[number]

/**
 * At least one of the lists has an entry, because `validateTargets` turns three empty ones into
 * `undefined`.
 */
export interface ValueTargets {
  itemIds: string[]
  categoryIds: string[]
  tags: string[]
}

/** The prepaid value that an item sells: a balance, a punch card or a gift card. */
export interface ValueConfig {
  type: ValueItemType
  /**
   * 'fixed' if the input doesn't say. 'free' is refused for the type 'units'.
   */
  amountMode: 'fixed' | 'free'
  /**
   * Set for the type 'units' and refused for the others.
   */
  units?: number
  targets?: ValueTargets
  validityDays?: number
  /**
   * Set together with `max` for a free amount, even if the input gave neither; a fixed amount has
   * neither.
   */
  min?: number
  max?: number
  facial?: number
  /**
   * True or absent: an input of false is accepted but not stored.
   */
  bearer?: true
}

const VALUE_CONFIG_KEYS = [
  'type',
  'amountMode',
  'units',
  'targets',
  'validityDays',
  'min',
  'max',
  'facial',
  'bearer',
] as const
/**
 * Upper bound of a free amount whose input sets no `max`.
 */
const MAX_FREE_AMOUNT = 100_000_000
/**
 * Shared by the codes of items and of their variants, so both accept the same length.
 */
const MAX_CODE = 64

const validateName = (value: unknown, path: string) => assertString(value, path, { min: 1, max: 120 })
const validateCode = (value: unknown, path: string) => assertString(value, path, { max: MAX_CODE })

/**
 * Reads the four fields that variants and modifiers have in common. The caller creates the reader
 * with its own list of keys, which has to include these four. `cost` is spread in, so that it adds
 * no key when it's missing.
 */
const readPricedRow = (reader: ReturnType<typeof createReader>): LegacyModifier => ({
  id: reader.required('id', assertId),
  name: reader.required('name', validateName),
  price: reader.required('price', assertMoney),
  ...reader.optional('cost', assertMoney),
})

/**
 * Builds each variant from its priced row and its optional codes. Ids have to be unique within the
 * item only, since stock quantities are kept under them.
 */
function validateVariants(value: unknown, path: string): Variant[] {
  const variants = assertEach(value, path, { max: 100 }, (entry, entryPath): Variant => {
    const reader = createReader(entry, ['id', 'name', 'price', 'cost', 'sku', 'barcode', 'active', 'units'], entryPath)
    const variant = {
      ...readPricedRow(reader),
      ...reader.optional('sku', validateCode),
      ...reader.optional('barcode', validateCode),
      ...reader.optional('active', assertBoolean),
    }
    // A missing list and an empty one give the same row, without a `units` key.
    const units = reader.or('units', validateVariantUnits, [])
    return units.length ? { ...variant, units } : variant
  })
  return assertUnique(variants, path, 'id', ({ id }) => id)
}

function validateModifiers(value: unknown, path: string): LegacyModifier[] {
  const keys = ['id', 'name', 'price', 'cost']
  const modifiers = assertEach(value, path, { max: 100 }, (entry, entryPath) =>
    readPricedRow(createReader(entry, keys, entryPath)),
  )
  return assertUnique(modifiers, path, 'id', ({ id }) => id)
}

/**
 * Each id must belong to a stored tax, and the first unknown one is refused with its own path.
 * Duplicates are looked for last, once all entries are known to be valid ids.
 */
const validateTaxIds: Validator<string[]> = (value, path, _record, context) => {
  const ids = assertEach(value, path, { max: 10 }, (id, entryPath) => {
    const taxId = assertId(id, entryPath)
    if (!findById(rowsOf(context.state, 'taxes'), taxId)) {
      fail('UNKNOWN_REFERENCE', `${entryPath} references unknown tax "${taxId}"`)
    }
    return taxId
  })
  return assertUnique(ids, path)
}

/**
 * Accepts one number per store or a map of numbers by variant, and both forms can occur in one
 * value: { a: 5, b: { red: 2 } } is valid if the item has a variant "red". Needs `record.variants`
 * to be an array already, because its length and ids are read without a check.
 */
const validateStockByStore: Validator<StockMap> = (value, path, record, context) => {
  const variants = record.variants as Variant[]
  // Negative and zero quantities are allowed here, unlike in a plain quantity check, so stock that
  // was oversold can still be written. Rounding comes after the check.
  const validateQuantity = (amount: unknown, quantityPath: string) =>
    roundQuantity(assertQuantity(amount, quantityPath, { allowNegative: true, allowZero: true }))
  const stock: StockMap = {}
  for (const [storeId, entry] of Object.entries(assertPlainObject(value, path))) {
    const entryPath = `${path}.${storeId}`
    if (!findById(rowsOf(context.state, 'stores'), storeId)) {
      fail('UNKNOWN_REFERENCE', `${entryPath} references an unknown store`)
    }
    // A single number is accepted for an item with variants too; the variants matter only for a
    // map.
    if (typeof entry === 'number') {
      stock[storeId] = validateQuantity(entry, entryPath)
      continue
    }
    if (!isPlainObject(entry)) fail('INVALID_TYPE', `${entryPath} must be a quantity or a per-variant map`)
    // Refuses an empty map as well, since the length of the variants is tested before any entry is
    // read.
    if (!variants.length) fail('INVALID_STOCK', `${entryPath} is per variant but the item has no variants`)
    stock[storeId] = Object.fromEntries(
      Object.entries(assertPlainObject(entry, entryPath)).map(([variantId, amount]) => {
        if (!findById(variants, variantId)) {
          fail('UNKNOWN_REFERENCE', `${entryPath}.${variantId} references an unknown variant`)
        }
        return [variantId, validateQuantity(amount, `${entryPath}.${variantId}`)]
      }),
    )
  }
  return stock
}

/**
 * Need not be a whole number, so a threshold of 0.5 is valid for goods sold by weight.
 */
function validateThreshold(value: unknown, path: string): number {
  return assertFiniteNumber(value, path, { min: 0, max: 1_000_000 })
}

function validateNegotiable(value: unknown, path: string): { maxPercent: number } {
  const data = allowKeys(value, ['maxPercent'], path)
  const percent = assertFiniteNumber(data.maxPercent, `${path}.maxPercent`, { min: 1, max: 90 })
  // The range alone would let 12.5 through.
  if (!Number.isInteger(percent)) fail('INVALID_NUMBER', `${path}.maxPercent must be a whole percent`)
  return { maxPercent: percent }
}

/**
 * 'value' is added here because `itemKinds()` lists only the product, the service and the kinds of
 * plugins. The list is built on each call, so a plugin's kind is accepted only while that plugin
 * is installed.
 */
function validateItemKind(value: unknown, path: string): string {
  return assertEnum(value, ['value', ...itemKinds()], path)
}

/**
 * Missing lists become empty ones, and three empty lists become `undefined`, which the caller
 * leaves out of the config. An input of { tags: [] } thus stores the same as no targets at all.
 */
const validateTargets: Validator<ValueTargets | undefined> = (value, path, record, context) => {
  const data = allowKeys(value, ['itemIds', 'categoryIds', 'tags'], path)
  const validateIds = (key: keyof typeof data, collection: string) =>
    data[key] == null ? [] : validateRefs(collection)(data[key], `${path}.${key}`, record, context)
  const targets = {
    itemIds: validateIds('itemIds', 'items'),
    categoryIds: validateIds('categoryIds', 'categories'),
    tags: data.tags == null ? [] : validateTags(data.tags, `${path}.tags`),
  }
  return targets.itemIds.length || targets.categoryIds.length || targets.tags.length ? targets : undefined
}

/**
 * Reads the type and the amount mode first, because they decide which other keys may be present. A
 * key that doesn't fit them is refused and not dropped, so the sender learns that the setting
 * would have no effect. The result holds only keys that were read here.
 */
const validateValueConfig: Validator<ValueConfig> = (value, path, record, context) => {
  const refuse = (detail: string) => fail('VALUE_ITEM_INVALID', `${path}${detail}`)
  const data = allowKeys(value, VALUE_CONFIG_KEYS, path)
  // Null counts as missing, so a form may send null for a field that doesn't fit the type.
  const has = (key: keyof typeof data) => data[key] !== undefined && data[key] !== null
  const readAmount = (key: keyof typeof data, fallback: number) =>
    has(key) ? assertMoney(data[key], `${path}.${key}`, { min: 1 }) : fallback

  const type = assertEnum(data.type, VALUE_ITEM_TYPES, `${path}.type`)
  const config: ValueConfig = {
    type,
    amountMode: has('amountMode') ? assertEnum(data.amountMode, ['fixed', 'free'], `${path}.amountMode`) : 'fixed',
  }
  // A punch card has no fallback for its number of units, so the value goes straight to the check,
  // even when it's missing.
  if (type === 'units') config.units = assertInteger(data.units, `${path}.units`, { min: 1, max: 1000 })
  else if (has('units')) refuse('.units is for a punch card')
  if (has('targets')) {
    if (type === 'giftcard') refuse('.targets: a gift card pays for anything')
    const targets = validateTargets(data.targets, `${path}.targets`, record, context)
    if (targets) config.targets = targets
  }
  if (has('validityDays')) {
    config.validityDays = assertInteger(data.validityDays, `${path}.validityDays`, { min: 1, max: 3650 })
  }
  if (config.amountMode === 'free') {
    if (type === 'units') refuse('.amountMode: a punch card has a fixed price')
    config.min = readAmount('min', 1)
    config.max = readAmount('max', MAX_FREE_AMOUNT)
    // Compared after the fallbacks are filled in. With only `max` 200 the range is 1 to 200, while
    // `min` 500 with `max` 200 is refused.
    if (config.min > config.max) refuse(`.min is above ${path}.max`)
  } else if (has('min') || has('max')) {
    refuse('.min/max are for a free amount')
  }
  if (has('facial')) {
    // The amount mode has its default by now, so a balance without `amountMode` counts as fixed
    // and may have a `facial`.
    if (type === 'units' || config.amountMode === 'free') refuse('.facial is for a fixed balance or gift card')
    config.facial = readAmount('facial', 1)
  }
  // False passes for every type and is then dropped; only true is tested against the type.
  if (has('bearer') && assertBoolean(data.bearer, `${path}.bearer`)) {
    if (type !== 'units') refuse('.bearer is for a punch card (a gift card is always a bearer card)')
    config.bearer = true
  }
  return config
}

/** Ignores any input: the pack size is derived from the item's units. */
function dropPackSize(): number | undefined {
  // The result doesn't depend on what was sent, so a pack size in the input neither fails nor gets
  // stored.
  return undefined
}

/**
 * The keys are the fields of an item, and the `Item` type is derived from them, so a new field
 * needs an entry here. `stockByStore` reads the record's `variants`, which stand above it.
 */
export const ITEM_FIELDS = {
  name: str(120, { min: 1, required: true }),
  categoryId: ref('categories'),
  supplierId: ref('suppliers'),
  price: money({ required: true }),
  cost: money(),
  sku: str(MAX_CODE),
  barcode: str(MAX_CODE),
  description: str(1000),
  color: str(32),
  unit: str(20),
  image: str(1_000_000),
  imageUrl: str(1_000_000),
  emoji: str(32),
  sortOrder: int(-1_000_000, 1_000_000),
  soldByWeight: bool(false),
  trackStock: bool(true),
  variablePrice: bool(false),
  active: bool(true),
  lowStockThreshold: custom<number | null>(validateThreshold, { default: null }),
  variants: custom(validateVariants, { default: [] }),
  units: optional(validateUnits),
  packSize: optional(dropPackSize),
  modifiers: custom(validateModifiers, { default: [] }),
  modifierGroupIds: custom(validateRefs('modifierGroups'), { default: [] }),
  components: custom(validateComponents, { default: [] }),
  taxIds: custom(validateTaxIds, { default: [] }),
  stockByStore: custom(validateStockByStore, { default: {} }),
  tags: custom(validateTags, { default: [] }),
  menu: optional(validateMenu),
  negotiable: optional(validateNegotiable),
  availability: optional(validateAvailability),
  kind: optional(validateItemKind),
  value: optional(validateValueConfig),
  allergens: optional(validateAllergens),
  diet: optional(validateDiet),
  taxClass: optional(validateTaxClass),
  ext: ext('items'),
  reorder: optional(assertPlainObject),
}

/** Rows of older versions and of the demo may lack newer fields. */
export type Item = SeededRow<typeof ITEM_FIELDS, 'name' | 'price'> & {
  /** The quantity at the main store, on rows from before `stockByStore`. */
  stock?: number
  reorderPoint?: number
  /** Older versions marked deleted items instead of removing them. */
  deleted?: boolean
}

/**
 * Looks at each store by itself: 3 in one store and -3 in another count as stock, although they
 * add up to zero. Anything but a plain object counts as no stock.
 */
export function hasStock(stock: unknown): boolean {
  return isPlainObject(stock) && Object.values(stock).some((entry) => stockTotal(entry) !== 0)
}
