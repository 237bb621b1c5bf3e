/*
 * Defines the starting profiles and checks them against the plugins, payment types and roles that
 * the program has. `validateProfile` stops at the first fault and otherwise returns the object it
 * was given, now typed as a profile. `loadProfiles` passes the five JSON files through it on each
 * call, so a faulty file makes the call throw. `createProfileValueCheck` uses the same profiles to
 * recognise values in a shop that match what a profile writes.
 */
import { isEqualJson } from '../core/json.ts'
import { findById, hasOwn, isPlainObject, objectsIn, type PlainObject } from '../core/validate.ts'
import { findLoadedPlugin } from '../plugins/loader.ts'
import { PAYMENT_TYPES, type PaymentType } from '../schemas/payment-methods.ts'
import { DEFAULT_ROLES } from '../schemas/role-rights.ts'
import type { Settings } from '../schemas/settings.ts'
import { findGuardedKey } from './guarded-keys.ts'
import activities from './profiles/activities.json' with { type: 'json' }
import cafe from './profiles/cafe.json' with { type: 'json' }
import lodging from './profiles/lodging.json' with { type: 'json' }
import restaurant from './profiles/restaurant.json' with { type: 'json' }
import retail from './profiles/retail.json' with { type: 'json' }

/**
 * The setup that each kind of business starts with: plugins, payment methods and order types. A profile never sets
 * prices or roles.
 */

export const PROFILE_IDS = ['cafe', 'restaurant', 'retail', 'lodging', 'activities'] as const
export type ProfileId = (typeof PROFILE_IDS)[number]
export type BusinessType = Exclude<Settings['businessType'], ''>

/** One text for all languages, or one for each, at least in English. */
export type ByLanguage = string | Readonly<Record<string, string>>

interface NamedRow extends PlainObject {
  id: string
  name: ByLanguage
}

/**
 * Rows can be partial: an id alone refers to a payment method or order type that should exist
 * already. Name and type, or the kind, are needed to create a missing one.
 */
export interface Profile {
  id: ProfileId
  version: 1
  businessType: BusinessType
  plugins: Array<{ id: string; config?: PlainObject }>
  store?: { proofTags?: Readonly<Record<string, string[]>> }
  paymentMethods: Array<{ id: string; name?: ByLanguage; type?: PaymentType; proofPhoto?: 'optional' | 'required' }>
  orderTypes: Array<{ id: string; kind?: string; serviceCharge?: boolean; active?: boolean }>
  roles: string[]
  catalogue?: { categories?: NamedRow[]; items?: NamedRow[] }
}

/**
 * Has to list the same fields as `Profile`: one that is added to the interface alone is refused as
 * unknown.
 */
const PROFILE_KEYS = [
  'id',
  'version',
  'businessType',
  'plugins',
  'store',
  'paymentMethods',
  'orderTypes',
  'roles',
  'catalogue',
]
/**
 * `satisfies` rejects a wrong entry but doesn't notice a missing one, so a new business type has
 * to be added here by hand.
 */
const BUSINESS_TYPES: readonly unknown[] = ['shop', 'cafe', 'villa_shop'] satisfies BusinessType[]
/**
 * Applies to each language's list in a profile, and in `profilePlan` to the store's tags together
 * with the new ones.
 */
export const TAGS_MAX = 30
const MAX_TAG_LENGTH = 40

/**
 * The length includes surrounding spaces, while a tag of spaces alone is refused.
 */
const isTag = (tag: unknown) => typeof tag === 'string' && tag.trim() !== '' && tag.length <= MAX_TAG_LENGTH
const isTagList = (tags: unknown) => Array.isArray(tags) && tags.length <= TAGS_MAX && tags.every(isTag)

/** Throws an error that names the first fault. */
export function validateProfile(value: unknown): Profile {
  if (!isPlainObject(value)) throw new Error('profile: an object is expected')
  // The return type `never` lets it stand inside an expression, as in `?? refuse(...)` below,
  // where the result then counts as a found plugin.
  const refuse = (detail: string): never => {
    throw new Error(`profile ${value.id || '?'}: ${detail}`)
  }
  // Without a path the message starts with a dot: an extra top-level field gives ".extra is not a
  // profile field".
  const assertKeys = (row: PlainObject, allowed: readonly string[], path = '') => {
    const unknown = Object.keys(row).find((key) => !allowed.includes(key))
    if (unknown !== undefined) refuse(`${path}.${unknown} is not a profile field`)
  }

  assertKeys(value, PROFILE_KEYS)
  if (!PROFILE_IDS.includes(value.id as ProfileId)) refuse('unknown id')
  if (value.version !== 1) refuse('version must be 1')
  if (!BUSINESS_TYPES.includes(value.businessType)) refuse('businessType')
  // Runs on the whole profile, before its rows are checked one by one. The path leads to the
  // nested key, such as `catalogue.items.0.plan`.
  const guarded = findGuardedKey(value, ['price, plan or offer'])
  if (guarded) refuse(`${guarded.path}: no ${guarded.kind} in a profile`)

  for (const row of objectsIn(value.plugins)) {
    assertKeys(row, ['id', 'config'], 'plugins[]')
    const plugin = findLoadedPlugin(String(row.id)) ?? refuse(`plugins: unknown plugin ${row.id}`)
    const settings = plugin.manifest.settings ?? {}
    // Tests own keys, so a setting called `constructor` is unknown although every object inherits
    // that name.
    const unknown = Object.keys(row.config ?? {}).find((key) => !hasOwn(settings, key))
    if (unknown !== undefined) refuse(`plugins.${row.id}.config.${unknown} is not a setting of the plugin`)
  }
  if (isPlainObject(value.store)) {
    assertKeys(value.store, ['proofTags'], 'store')
    if (!Object.values(value.store.proofTags ?? {}).every(isTagList)) refuse('store.proofTags')
  }
  for (const row of objectsIn(value.paymentMethods)) {
    const { id, name, type, proofPhoto } = row
    assertKeys(row, ['id', 'name', 'type', 'proofPhoto'], 'paymentMethods[]')
    if (proofPhoto !== undefined && proofPhoto !== 'optional' && proofPhoto !== 'required') {
      refuse(`paymentMethods.${id}.proofPhoto`)
    }
    if (type !== undefined && !PAYMENT_TYPES.includes(type as PaymentType)) refuse(`paymentMethods.${id}.type`)
    // A name may be left out, but a given one must be an object with an English text, which
    // `localText` falls back on. A plain string is refused here.
    if (name !== undefined && !(isPlainObject(name) && name.en)) refuse(`paymentMethods.${id}.name needs an en text`)
  }
  for (const row of objectsIn(value.orderTypes)) {
    assertKeys(row, ['id', 'kind', 'serviceCharge', 'active'], 'orderTypes[]')
  }
  // `find` looks for a role that doesn't exist, so undefined means that all are known. A missing
  // list counts as empty.
  const role = (Array.isArray(value.roles) ? value.roles : []).find((id) => !findById(DEFAULT_ROLES, id))
  if (role !== undefined) refuse(`roles: ${role} is not an existing role`)
  // This is the same object, not a copy: changing the result changes the caller's value, and for
  // built-in profiles the imported JSON.
  return value as unknown as Profile
}

/** In the order in which they are offered. */
export function loadProfiles(): Profile[] {
  return [cafe, restaurant, retail, lodging, activities].map(validateProfile)
}

/** Returns a test for values that a starting profile has written, so nobody in the shop chose them. */
export function createProfileValueCheck(type: Settings['businessType']) {
  // Five profiles share three business types, so several can match one type. A value counts if it
  // occurs in any of them.
  const profiles = loadProfiles().filter(({ businessType }) => businessType === type)
  return (area: string, id: string, key: string, value: unknown): boolean =>
    profiles.some(({ store, paymentMethods, orderTypes }) => {
      // Store rows in a profile have no id, so each language's list gets the id that was asked
      // for. A store's tags thus match if they equal the list of any language.
      const stores = Object.values(store?.proofTags ?? {}).map((proofTags) => ({ id, proofTags }))
      const rows: Readonly<Record<string, readonly PlainObject[]>> = { stores, paymentMethods, orderTypes }
      // An area without rows gives no match. A field that the profile leaves out isn't counted as
      // written by it, whatever the value.
      return rows[area]?.some((row) => row.id === id && hasOwn(row, key) && isEqualJson(row[key], value))
    })
}
