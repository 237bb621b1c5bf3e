/*
 * Turns untrusted settings of optional features into a checked form, and refuses unknown keys and
 * values out of range. Orders, prepaid value and gift cards share one reader driven by a table of
 * members, where only `enabled` has a default. Policies inside the order settings are filled in
 * completely instead, so that code using a policy needs no defaults of its own. Plugin settings
 * are read separately, since their ids must belong to registered plugins and `enabled` has to be
 * sent.
 */
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import {
  assertBoolean,
  assertEach,
  assertId,
  assertMoney,
  assertPlainObject,
  assertString,
  createReader,
  isForbiddenKey,
  type PlainObject,
  type Read,
} from '../core/validate.ts'
import { oneOf } from './fields.ts'
import { findPlugin } from './hooks.ts'
import { integerIn } from './validators.ts'

/** Settings of optional features. Shops that never saved them lack the key, and the feature is off. */

export const OUTCOMES = ['refund', 'credit', 'keep'] as const
export type Outcome = (typeof OUTCOMES)[number]

interface OutcomeRule {
  outcome: Outcome
  percent: number
}

export interface CancellationPolicy {
  id: string
  name: string
  /**
   * `type` decides how `value` is read: whole percent from 0 to 100, an amount of money for
   * `fixed`, and 0 for `none`. `min` is an amount of money for each type.
   */
  deposit: { type: 'none' | 'percent' | 'fixed'; value: number; min: number }
  required: boolean
  refundWindowHours: number
  beforeWindow: 'refund' | 'credit'
  afterWindow: OutcomeRule
  noShow: OutcomeRule
}

export interface PluginStoreRow {
  enabled?: boolean
  config?: PlainObject
}

export interface PluginSettings {
  enabled: boolean
  dataVersion?: number
  config?: PlainObject
  stores?: Record<string, PluginStoreRow>
}

/**
 * The reader accepts no other keys, so a new member of a policy must be added here as well as in
 * `normalizePolicy`.
 */
const POLICY_KEYS = ['id', 'name', 'deposit', 'required', 'refundWindowHours', 'beforeWindow', 'afterWindow', 'noShow']
export const PLUGIN_SETTING_KEYS = ['enabled', 'dataVersion', 'config', 'stores']
/**
 * May be chosen as the default policy without being in the saved list.
 */
const DEFAULT_POLICY_ID = 'default'

function validateOutcomeRule(value: unknown, path: string): OutcomeRule {
  const reader = createReader(value, ['outcome', 'percent'], path)
  return {
    outcome: reader.required('outcome', oneOf(OUTCOMES)),
    percent: reader.or('percent', integerIn(0, 100), 100),
  }
}

function validateDepositRule(value: unknown, path: string): CancellationPolicy['deposit'] {
  const reader = createReader(value, ['type', 'value', 'min'], path)
  // Read first, because it selects the check for `value`: 150 is refused as a percentage, but is
  // checked as money for `fixed`. With `none`, `value` isn't read, and whatever was sent becomes
  // 0.
  const type = reader.required('type', oneOf(['none', 'percent', 'fixed']))
  const validateAmount = type === 'percent' ? integerIn(0, 100) : assertMoney
  return {
    type,
    value: type === 'none' ? 0 : reader.or('value', validateAmount, 0),
    min: reader.or('min', assertMoney, 0),
  }
}

export function normalizePolicy(value: unknown, path: string): CancellationPolicy {
  const reader = createReader(value, POLICY_KEYS, path)
  // A function, so that `afterWindow` and `noShow` get an object each. With a shared one, a later
  // change to one rule would change the other too.
  const refundAll = (): OutcomeRule => ({ outcome: 'refund', percent: 100 })
  return {
    id: reader.required('id', assertId),
    name: reader.or('name', (name, fieldPath) => assertString(name, fieldPath, { max: 120 }), ''),
    deposit: reader.or('deposit', validateDepositRule, { type: 'none', value: 0, min: 0 }),
    required: reader.or('required', assertBoolean, false),
    refundWindowHours: reader.or('refundWindowHours', integerIn(0, 8760), 24),
    beforeWindow: reader.or('beforeWindow', oneOf(['refund', 'credit']), 'refund'),
    afterWindow: reader.or('afterWindow', validateOutcomeRule, refundAll()),
    noShow: reader.or('noShow', validateOutcomeRule, refundAll()),
  }
}

type FieldReaders = Readonly<Record<string, Read<unknown>>>
/** Stored settings of an optional feature. A member is absent until somebody sets it. */
type Feature<Of extends FieldReaders> = { enabled: boolean } & { -readonly [Name in keyof Of]?: ReturnType<Of[Name]> }

/**
 * The keys of `members` serve as the list of allowed keys, and their readers check the values.
 * Each optional read gives an object to merge, which adds nothing if the member wasn't set. Thus
 * `{ autoRedeem: true }` becomes `{ enabled: false, autoRedeem: true }`.
 */
function readFeature<Of extends FieldReaders>(value: unknown, members: Of, path: string): Feature<Of> {
  const reader = createReader(value, ['enabled', ...Object.keys(members)], path)
  const enabled = reader.or('enabled', assertBoolean, false)
  return Object.assign(
    { enabled },
    ...Object.entries(members).map(([name, readMember]) => reader.optional(name, readMember)),
  )
}

/**
 * `OrderSettings` is derived from the return types of these readers, so a setting added here
 * appears in the type and among the allowed keys at once.
 */
const ORDER_KEYS = {
  layaway: assertBoolean,
  layawayDays: integerIn(1, 365),
  leadDays: integerIn(0, 60),
  reserveStock: assertBoolean,
  unpaidCancelHours: integerIn(1, 168),
  policies: (policies: unknown, path: string) => assertEach(policies, path, { max: 50 }, normalizePolicy),
  defaultPolicyId: (id: unknown, path: string) => assertId(id, path),
}
export type OrderSettings = Feature<typeof ORDER_KEYS>

/**
 * Checks each member first, then the rules that involve several: policy ids are unique, and the
 * default policy is one of them or `default`. Without `policies` the list of ids is empty, so
 * `default` is the only id that passes.
 */
export function normalizeOrderSettings(value: unknown, path = 'data.orders'): OrderSettings {
  const settings = readFeature(value, ORDER_KEYS, path)
  const ids = settings.policies?.map((policy) => policy.id) ?? []
  // `indexOf` finds the first place of an id, so a later repeat differs from its own index. For
  // `a`, `b`, `a` the third has index 2 but is found at 0, and `a` is reported.
  const duplicate = ids.find((id, index) => ids.indexOf(id) !== index)
  if (duplicate !== undefined) fail('DUPLICATE', `${path}.policies: duplicate id "${duplicate}"`)
  const defaultId = settings.defaultPolicyId
  if (defaultId !== undefined && defaultId !== DEFAULT_POLICY_ID && !ids.includes(defaultId)) {
    fail('UNKNOWN_POLICY', `${path}.defaultPolicyId references an unknown policy`)
  }
  return settings
}

const PREPAID_KEYS = { autoRedeem: assertBoolean, storeCredit: assertBoolean, rechargeBonus: assertBoolean }

export const normalizePrepaidSettings = (value: unknown, path = 'data.prepaid') =>
  readFeature(value, PREPAID_KEYS, path)

const GIFTCARD_KEYS = {
  expiryMonths: integerIn(0, 120),
  offlineLimit: (limit: unknown, path: string) => assertMoney(limit, path),
}

export const normalizeGiftcardSettings = (value: unknown, path = 'data.giftcards') =>
  readFeature(value, GIFTCARD_KEYS, path)

/** Accepts only `enabled` for each store: the plugin commands take out a store's `config` before. */
function validatePluginStores(value: unknown, path: string): Record<string, PluginStoreRow> {
  const rows: Record<string, PluginStoreRow> = {}
  for (const [storeId, row] of Object.entries(assertPlainObject(value, path))) {
    // The store id is a key of the object, so the reader for the row doesn't check it. Whether
    // such a store exists isn't looked up here.
    assertId(storeId, `${path} key`)
    rows[storeId] = { enabled: createReader(row, ['enabled'], `${path}.${storeId}`).required('enabled', assertBoolean) }
  }
  return rows
}

/**
 * Unlike the other features, an entry without `enabled` is refused, so `{ team: {} }` fails.
 * `config` must be a plain object but its contents aren't checked here; it is cloned, so the
 * result shares no objects with the input.
 */
export function normalizePluginSettings(value: unknown, path = 'data.plugins'): Record<string, PluginSettings> {
  const settings: Record<string, PluginSettings> = {}
  for (const [id, entry] of Object.entries(assertPlainObject(value, path))) {
    // Must come before the assignment to `settings[id]`, as the id becomes a property name there.
    if (isForbiddenKey(id) || !findPlugin(id)) fail('UNKNOWN_FIELD', `${path}.${id} is not a registered plugin`)
    const reader = createReader(entry, PLUGIN_SETTING_KEYS, `${path}.${id}`)
    settings[id] = {
      enabled: reader.required('enabled', assertBoolean),
      ...reader.optional('dataVersion', integerIn(0, 1_000_000)),
      ...reader.optional('config', (config, fieldPath) => clone(assertPlainObject(config, fieldPath))),
      ...reader.optional('stores', validatePluginStores),
    }
  }
  return settings
}
