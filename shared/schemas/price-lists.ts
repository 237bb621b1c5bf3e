/*
 * Validates price lists: an optional general rule, entries for single items or variants, and the
 * conditions under which a list applies. Each entry is checked against the items in the state and
 * reduced to its target plus one way of pricing. `finalizePriceList` holds the rules that span
 * several fields, so it needs a row whose fields have already been checked. Prices are not
 * computed here.
 */
import { fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertEnum,
  assertFiniteNumber,
  assertId,
  assertMoney,
  assertQuantity,
  assertString,
  assertUnique,
  findById,
} from '../core/validate.ts'
import { oneOfNumbers } from './catalogue.ts'
import { bool, custom, type FieldContext, int, oneOf, rowsOf, type SeededRow, str, type Validator } from './fields.ts'
import { assertSeason, WINDOW_FIELDS } from './promotions.ts'
import { assertDecimals, validateRefs } from './validators.ts'

export const ROUND_STEPS = [0, 100, 500, 1000, 5000] as const
export const ROUND_MODES = ['nearest', 'up', 'down'] as const
export const TIER_SCOPES = ['line', 'item'] as const
export const MAX_TIERS = 5
export const MAX_ENTRIES = 2000

export type RoundMode = (typeof ROUND_MODES)[number]

/**
 * `validateRule` fills in both rounding keys, so a checked rule has all three.
 */
interface PriceRule {
  percent: number
  roundTo: number
  roundMode: RoundMode
}

export interface PriceTier {
  minQuantity: number
  price: number
}

/** The price of an item or variant in a list, by exactly one of hidden, price, percent and tiers. */
export interface PriceEntry {
  itemId: string
  variantId?: string
  hidden?: true
  price?: number
  percent?: number
  tiers?: PriceTier[]
}

/**
 * Shared by rules and entries, so both have the same range, -90 to 200, and at most two decimals.
 */
function validateListPercent(value: unknown, path: string): number {
  return assertDecimals(assertFiniteNumber(value, path, { min: -90, max: 200 }), 2, path)
}

function validateRule(value: unknown, path: string): PriceRule {
  const data = allowKeys(value, ['percent', 'roundTo', 'roundMode'], path)
  // Null and a missing key mean the same for rounding: step 0 and mode "nearest". `percent` has no
  // such default.
  return {
    percent: validateListPercent(data.percent, `${path}.percent`),
    roundTo: data.roundTo == null ? 0 : oneOfNumbers(ROUND_STEPS)(data.roundTo, `${path}.roundTo`),
    roundMode: data.roundMode == null ? 'nearest' : assertEnum(data.roundMode, ROUND_MODES, `${path}.roundMode`),
  }
}

function validateTiers(value: unknown, path: string): PriceTier[] {
  const tiers = assertEach(value, path, { min: 1, max: MAX_TIERS }, (entry, entryPath): PriceTier => {
    const data = allowKeys(entry, ['minQuantity', 'price'], entryPath)
    return {
      minQuantity: assertQuantity(data.minQuantity, `${entryPath}.minQuantity`),
      price: assertMoney(data.price, `${entryPath}.price`),
    }
  })
  // Tiers must arrive in order, as they are compared and not sorted. After 1 at 10000 and 10 at
  // 9000, a tier of 10 at 8000 fails for its equal quantity, and 20 at 9000 for its equal price.
  for (const [index, tier] of tiers.entries()) {
    if (tier.price === 0) fail('PRICE_LIST_INVALID_TIERS', `${path}[${index}].price must be above zero`)
    // The first tier has no predecessor, so only its price above zero is checked here.
    const previous = tiers[index - 1]
    if (previous && (tier.minQuantity <= previous.minQuantity || tier.price >= previous.price)) {
      fail(
        'PRICE_LIST_INVALID_TIERS',
        `${path}: each tier needs a larger quantity and a lower price than the one before`,
      )
    }
  }
  return tiers
}

interface ListedItem {
  id: string
  name: string
  variablePrice?: boolean
  variants?: Array<{ id: string }>
}

function validateEntry(entry: unknown, path: string, context: FieldContext): PriceEntry {
  const data = allowKeys(entry, ['itemId', 'variantId', 'hidden', 'price', 'percent', 'tiers'], path)
  const itemId = assertId(data.itemId, `${path}.itemId`)
  const item = rowById(rowsOf<ListedItem>(context.state, 'items'), itemId)
  if (!item) return fail('UNKNOWN_REFERENCE', `${path}.itemId references an unknown item`)
  // Checked before the variant and the kind of price, so an item with a free price is refused even
  // for an entry that would only hide it.
  if (item.variablePrice) fail('PRICE_LOCKED', `${path}: "${item.name}" has a free price, a list cannot price it`)
  const priced: PriceEntry = { itemId }
  if (data.variantId != null) {
    priced.variantId = assertId(data.variantId, `${path}.variantId`)
    if (!findById(item.variants, priced.variantId)) {
      fail('UNKNOWN_VARIANT', `${path}.variantId does not belong to "${item.name}"`)
    }
  }
  // Null and false count as not given, but zero counts. `hidden: false` with `price: 5000` is
  // therefore one kind, while `price: 0` with `percent: -10` is two and is refused.
  const kinds = (['hidden', 'price', 'percent', 'tiers'] as const).filter(
    (key) => data[key] != null && data[key] !== false,
  )
  if (kinds.length !== 1) {
    fail('PRICE_LIST_INVALID_ENTRY', `${path}: give exactly one of price, percent, tiers or hidden`)
  }
  // `hidden: false` falls through to the price that came with it. A value such as "yes" was
  // counted as a kind above, and is refused only here by `assertBoolean`.
  if (data.hidden != null && assertBoolean(data.hidden, `${path}.hidden`)) return { ...priced, hidden: true }
  if (data.price != null) return { ...priced, price: assertMoney(data.price, `${path}.price`) }
  if (data.percent != null) return { ...priced, percent: validateListPercent(data.percent, `${path}.percent`) }
  // Exactly one kind was given, so once the other three are ruled out it must be `tiers`.
  return { ...priced, tiers: validateTiers(data.tiers, `${path}.tiers`) }
}

const validateEntries: Validator<PriceEntry[]> = (value, path, _record, context) => {
  const entries = assertEach(value, path, { max: MAX_ENTRIES }, (entry, entryPath) =>
    validateEntry(entry, entryPath, context),
  )
  // An entry without a variant has the key "itemId:", so an item may have one entry for itself and
  // one for each variant, but no second entry for the same target.
  return assertUnique(entries, path, 'entry', ({ itemId, variantId = '' }) => `${itemId}:${variantId}`)
}

function validateDiningOptions(value: unknown, path: string): string[] {
  const options = assertEach(value, path, { max: 20 }, (option, entryPath) =>
    assertString(option, entryPath, { min: 1, max: 40 }),
  )
  return assertUnique(options, path, 'dining option')
}

export const PRICE_LIST_FIELDS = {
  name: str(80, { min: 1, required: true }),
  active: bool(true),
  priority: int(-1000, 1000),
  storeIds: custom(validateRefs('stores'), { default: [] }),
  customerGroupIds: custom(validateRefs('customerGroups'), { default: [] }),
  diningOptions: custom(validateDiningOptions, { default: [] }),
  ...WINDOW_FIELDS,
  rule: custom<PriceRule | null>(validateRule, { default: null }),
  entries: custom(validateEntries, { default: [] }),
  tierScope: custom(oneOf(TIER_SCOPES), { default: 'line' }),
}

export type PriceList = SeededRow<typeof PRICE_LIST_FIELDS, 'name'>

export function finalizePriceList(list: PriceList, { path }: { path: string }): PriceList {
  assertSeason(list, path)
  // A rule alone is enough, and so is a single entry; only a list with neither is refused.
  if (!list.rule && !list.entries?.length) fail('PRICE_LIST_EMPTY', `${path}: give a rule or at least one entry`)
  return list
}
