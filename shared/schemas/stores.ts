/*
 * Defines the fields of a store and the checks for those with a structure of their own, such as
 * services, digest recipients and favourites. A validator returns the value to keep, which can
 * differ from the input, or refuses it through `fail`. Favourites also depend on the items in the
 * state, and `replenishFrom` on the row that is being changed. The `Store` type is derived from
 * the field table.
 */
import { fail } from '../core/errors.ts'
import { CASH_ROUNDING_MODES, CASH_ROUNDING_STEPS } from '../core/money.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertId,
  assertMoney,
  assertString,
  assertUnique,
  findById,
  isPlainObject,
  optionalText,
} from '../core/validate.ts'
import { ext } from './ext.ts'
import { bool, custom, money, oneOf, optional, rowsOf, type SeededRow, str, type Validator } from './fields.ts'
import { assertPercent, integerIn, validateRef, validateTime, validateWords } from './validators.ts'

/**
 * The lists serve twice: `oneOf` checks input against them, and types such as `LimitPolicy` are
 * derived from them. A value added to a list extends both.
 */
export const LIMIT_POLICIES = ['warn', 'block'] as const
export type LimitPolicy = (typeof LIMIT_POLICIES)[number]
export const STORE_KINDS = ['shop', 'warehouse'] as const
export const REPLENISH_METHODS = ['sales', 'max'] as const
export const BILL_REPRINT_ROLES = ['any', 'manager'] as const
export const PRICES_INCLUDE = ['none', 'all'] as const
export const TIP_MODES = ['direct', 'pool'] as const
export const INGREDIENT_POLICIES = ['allow', 'warn', 'block'] as const
export type IngredientPolicy = (typeof INGREDIENT_POLICIES)[number]
export const OUT_OF_HOURS = ['grey', 'hide'] as const
export type OutOfHours = (typeof OUT_OF_HOURS)[number]
export const MAX_FAVORITES = 40
const MAX_SERVICES = 24
const MINUTES_PER_DAY = 1440
const MAX_MAILBOXES = 5
const MAX_MAILBOX_LENGTH = 254
const DIGEST_MAILBOX =
  /^[A-Za-z0-9!#$%&'*+/=?^_{|}~`-]+(\.[A-Za-z0-9!#$%&'*+/=?^_{|}~`-]+)*@([A-Za-z0-9]([A-Za-z0-9-]{0,61}[A-Za-z0-9])?\.)+[A-Za-z]{2,63}$/

/** A named period of the day, such as lunch; it may cross midnight. */
export interface Service {
  id: string
  name: string
  /**
   * `from` belongs to the service and `to` doesn't, so one service can end at 15:00 and the next
   * start at 15:00.
   */
  from: string
  to: string
}

export interface Favorite {
  itemId: string
  /**
   * Missing if the favourite is the item itself rather than one of its variants.
   */
  variantId?: string
}

export interface TaxRegistration {
  npwpd?: string
  nitku?: string
}

const validateTicketNames = validateWords(200, 60)

/**
 * Expects two digits for the hour, as in '07:30': 7 * 60 + 30 = 450.
 */
const minuteOfDay = (time: string) => Number(time.slice(0, 2)) * 60 + Number(time.slice(3))

/**
 * Checks each service by itself, then the ids across the list, and last the overlaps, which need
 * valid times.
 */
function validateServices(value: unknown, path: string): Service[] {
  const services = assertEach(value, path, { max: MAX_SERVICES }, (entry, entryPath): Service => {
    const data = allowKeys(entry, ['id', 'name', 'from', 'to'], entryPath)
    const from = validateTime(data.from, `${entryPath}.from`)
    const to = validateTime(data.to, `${entryPath}.to`)
    // With equal times, the loop below would stop before its first step, and the service would
    // cover no minute at all.
    if (from === to) fail('INVALID_TIME', 'A service needs two different HH:MM boundaries')
    return {
      id: assertId(data.id, `${entryPath}.id`),
      name: assertString(data.name, `${entryPath}.name`, { min: 1, max: 100 }),
      from,
      to,
    }
  })
  assertUnique(services, path, 'id', ({ id }) => id)
  // Marks each minute of the day that a service covers. This treats services that cross midnight
  // like the others, without comparing their boundaries in pairs.
  const coveredMinutes = new Set<number>()
  for (const { from, to } of services) {
    // From 22:00 to 02:00, the loop starts at 1320, goes from 1439 to 0 and stops at 120, after
    // 240 minutes. The condition must be `!==`, because with `<` a service that crosses midnight
    // would cover nothing.
    for (let minute = minuteOfDay(from); minute !== minuteOfDay(to); minute = (minute + 1) % MINUTES_PER_DAY) {
      if (coveredMinutes.has(minute)) fail('INVALID_TIME', 'Services must not overlap')
      coveredMinutes.add(minute)
    }
  }
  return services
}

/** Splits typed e-mail addresses at spaces, line breaks, commas and semicolons. */
export const splitMailboxes = (text: string): string[] => text.split(/[\s,;]+/).filter(Boolean)

/**
 * Doesn't trim: an address with a space around it is refused, so typed text has to be split first.
 */
export const isMailbox = (entry: unknown): entry is string =>
  typeof entry === 'string' && entry.length <= MAX_MAILBOX_LENGTH && DIGEST_MAILBOX.test(entry)

function validateDigestRecipients(value: unknown, path: string): string[] {
  // Text from an input field is split into addresses, and a list is taken as it is. Empty text
  // becomes an empty list.
  const entries = typeof value === 'string' ? splitMailboxes(value) : value
  const mailboxes = assertEach(entries, path, { max: MAX_MAILBOXES }, (entry, entryPath) => {
    if (!isMailbox(entry)) return fail('INVALID_EMAIL', `${entryPath} is not a valid e-mail`)
    // Only the domain is made lowercase, because the part before the @ may be case-sensitive.
    const domain = entry.lastIndexOf('@')
    return entry.slice(0, domain) + entry.slice(domain).toLowerCase()
  })
  // Repeated addresses are dropped here rather than refused, but they still count towards the
  // maximum above: six copies of one address are too many.
  return [...new Set(mailboxes)]
}

function validateTaxRegistration(value: unknown, path: string): TaxRegistration | undefined {
  const data = allowKeys(value, ['npwpd', 'nitku'], path)
  const registration: TaxRegistration = {}
  for (const key of ['npwpd', 'nitku'] as const) {
    // A number of only spaces is empty after the trim and is left out, like a missing one.
    const number = optionalText(data[key], `${path}.${key}`, { max: 40 }).trim()
    if (number) registration[key] = number
  }
  return Object.keys(registration).length ? registration : undefined
}

const validateReplenishFrom: Validator<string> = (value, path, record, context, existing) => {
  // This has to be checked separately, because a saved store would find itself among the stores in
  // the lookup below. For a new store, `existing` can be missing, and then no id matches.
  if (value === existing?.id) fail('REPLENISH_SAME_STORE', `${path}: a store does not replenish from itself`)
  return validateRef('stores')(value, path, record, context)
}

function validateCashRounding(value: unknown, path: string): number {
  // The cast only satisfies the type of `includes`. The comparison is strict, so the text '100' is
  // refused.
  if (!CASH_ROUNDING_STEPS.includes(value as 0)) {
    fail('INVALID_CASH_ROUNDING', `${path} must be one of ${CASH_ROUNDING_STEPS.join(', ')}`)
  }
  return value as number
}

/**
 * Stops at the first entry that it refuses, and otherwise keeps the order of the list.
 */
export const validateFavorites: Validator<Favorite[]> = (value, path, _record, context) => {
  const refuse = (detail: string) => fail('UNKNOWN_FAVORITE', detail)
  if (!Array.isArray(value)) return refuse(`${path} must be a list of favourites`)
  // Checked before the entries, so 41 copies of one item are reported as too many, not as listed
  // twice.
  if (value.length > MAX_FAVORITES) fail('FAVORITES_TOO_MANY', `${path} holds at most ${MAX_FAVORITES} favourites`)
  const seenKeys = new Set<string>()
  return value.map((entry, index): Favorite => {
    const entryPath = `${path}[${index}]`
    if (!isPlainObject(entry) || entry.itemId == null) return refuse(`${entryPath} must name an item`)
    allowKeys(entry, ['itemId', 'variantId'], entryPath)
    const itemId = assertId(entry.itemId, `${entryPath}.itemId`)
    // Null and undefined both mean the item without a variant, so they give the same key below.
    const variantId = entry.variantId == null ? undefined : assertId(entry.variantId, `${entryPath}.variantId`)
    const item = findById(rowsOf<{ id: string; variants?: Array<{ id: string }> }>(context.state, 'items'), itemId)
    // The variant is looked up within this item, so the id of another item's variant is refused.
    if (!item || (variantId !== undefined && !findById(item.variants, variantId))) {
      refuse(`${entryPath} names an unknown item or variant`)
    }
    // An item and its variant have different keys, such as 'tea:' and 'tea:large', so both may be
    // favourites.
    const key = `${itemId}:${variantId ?? ''}`
    if (seenKeys.has(key)) refuse(`${entryPath} is listed twice`)
    seenKeys.add(key)
    // Leaves `variantId` out instead of setting it to undefined.
    return variantId === undefined ? { itemId } : { itemId, variantId }
  })
}

function validateTipSuggestions(value: unknown, path: string): number[] {
  // With a minimum of 1, a suggested tip of zero is refused.
  return assertEach(value, path, { max: 4 }, (amount, entryPath) => assertMoney(amount, entryPath, { min: 1 }))
}

export const STORE_PROOF_TAGS_MAX = 30

function validateProofTags(value: unknown, path: string): string[] {
  const tags = assertEach(value, path, { max: STORE_PROOF_TAGS_MAX }, (entry, entryPath) => {
    const tag = assertString(entry, entryPath, { min: 1, max: 40 })
    // The trim is only for this test: the tag is kept as `assertString` returned it.
    if (!tag.trim()) fail('INVALID_STRING', `${entryPath} must not be blank`)
    return tag
  })
  return assertUnique(tags, path, 'tag')
}

const validateIngredientPolicy = oneOf(INGREDIENT_POLICIES)
const validateOutOfHours = oneOf(OUT_OF_HOURS)
const validatePortionAlert = integerIn(0, 1000)

/**
 * Entries under `optional` name no default here. Their validator can return undefined to leave the
 * field out, as `validateTaxRegistration` does when both numbers are blank.
 */
export const STORE_FIELDS = {
  name: str(120, { min: 1, required: true }),
  address: str(300),
  phone: str(40),
  active: bool(true),
  serviceChargeRate: custom(assertPercent, { default: 0 }),
  serviceChargeName: str(80),
  ticketNames: custom(validateTicketNames, { default: [] }),
  cashRounding: custom(validateCashRounding, { default: 0 }),
  cashRoundingMode: custom(oneOf(CASH_ROUNDING_MODES), { default: 'nearest' }),
  maxCashDifference: money(),
  cashOutPhotoThreshold: money(),
  services: optional(validateServices),
  dayStartsAt: custom(validateTime, { default: '00:00' }),
  digestEnabled: bool(false),
  digestTime: custom(validateTime, { default: '07:00' }),
  digestRecipients: custom(validateDigestRecipients, { default: [] }),
  ext: ext('stores'),
  ticketsVisibleToAll: optional(assertBoolean),
  maxDiscountPercent: optional(assertPercent),
  noSaleReasonRequired: optional(assertBoolean),
  accountLimitPolicy: optional(oneOf(LIMIT_POLICIES)),
  accountTermsDays: optional(integerIn(0, 365)),
  businessTermsDays: optional(integerIn(0, 365)),
  billReprintRole: optional(oneOf(BILL_REPRINT_ROLES)),
  billRequiredInStore: optional(assertBoolean),
  refundRestockDefault: optional(assertBoolean),
  pricesInclude: optional(oneOf(PRICES_INCLUDE)),
  taxRegistration: optional(validateTaxRegistration),
  receiptApprover: optional(assertBoolean),
  accountVerifyName: optional(assertBoolean),
  favorites: optional(validateFavorites),
  ingredientOut: optional(validateIngredientPolicy),
  outOfHours: optional(validateOutOfHours),
  portionAlert: optional(validatePortionAlert),
  tipsEnabled: optional(assertBoolean),
  tipSuggestions: optional(validateTipSuggestions),
  tipsMode: optional(oneOf(TIP_MODES)),
  proofTags: optional(validateProofTags),
  menuSuggest: optional(assertBoolean),
  kind: optional(oneOf(STORE_KINDS)),
  replenishFrom: optional(validateReplenishFrom),
  replenishMethod: optional(oneOf(REPLENISH_METHODS)),
}

/** The first store of a business has only a name. Missing fields mean their defaults. */
export type Store = SeededRow<typeof STORE_FIELDS, 'name'>
