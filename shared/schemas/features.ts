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

/** The optional blocks of the shop settings: a shop that never wrote one has no such key, and the feature is off. */

export const OUTCOMES = ['refund', 'credit', 'keep'] as const
export type Outcome = (typeof OUTCOMES)[number]

interface OutcomeRule {
  outcome: Outcome
  percent: number
}

export interface CancellationPolicy {
  id: string
  name: string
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

const POLICY_KEYS = ['id', 'name', 'deposit', 'required', 'refundWindowHours', 'beforeWindow', 'afterWindow', 'noShow']
export const PLUGIN_SETTING_KEYS = ['enabled', 'dataVersion', 'config', 'stores']
const DEFAULT_POLICY_ID = 'default'

function outcomeRule(value: unknown, path: string): OutcomeRule {
  const read = createReader(value, ['outcome', 'percent'], path)
  return {
    outcome: read.required('outcome', oneOf(OUTCOMES)),
    percent: read.or('percent', integerIn(0, 100), 100),
  }
}

function depositRule(value: unknown, path: string): CancellationPolicy['deposit'] {
  const read = createReader(value, ['type', 'value', 'min'], path)
  const type = read.required('type', oneOf(['none', 'percent', 'fixed']))
  const amount = type === 'percent' ? integerIn(0, 100) : assertMoney
  return {
    type,
    value: type === 'none' ? 0 : read.or('value', amount, 0),
    min: read.or('min', assertMoney, 0),
  }
}

export function normalizePolicy(value: unknown, path: string): CancellationPolicy {
  const read = createReader(value, POLICY_KEYS, path)
  const refundAll = (): OutcomeRule => ({ outcome: 'refund', percent: 100 })
  return {
    id: read.required('id', assertId),
    name: read.or('name', (name, at) => assertString(name, at, { max: 120 }), ''),
    deposit: read.or('deposit', depositRule, { type: 'none', value: 0, min: 0 }),
    required: read.or('required', assertBoolean, false),
    refundWindowHours: read.or('refundWindowHours', integerIn(0, 8760), 24),
    beforeWindow: read.or('beforeWindow', oneOf(['refund', 'credit']), 'refund'),
    afterWindow: read.or('afterWindow', outcomeRule, refundAll()),
    noShow: read.or('noShow', outcomeRule, refundAll()),
  }
}

type Members = Readonly<Record<string, Read<unknown>>>
/** What is stored of a feature that can be off: a member is absent until somebody sets it. */
type Feature<Of extends Members> = { enabled: boolean } & { -readonly [Name in keyof Of]?: ReturnType<Of[Name]> }

function readFeature<Of extends Members>(value: unknown, members: Of, path: string): Feature<Of> {
  const read = createReader(value, ['enabled', ...Object.keys(members)], path)
  const enabled = read.or('enabled', assertBoolean, false)
  return Object.assign({ enabled }, ...Object.entries(members).map(([name, member]) => read.optional(name, member)))
}

const ORDER_KEYS = {
  layaway: assertBoolean,
  layawayDays: integerIn(1, 365),
  leadDays: integerIn(0, 60),
  reserveStock: assertBoolean,
  unpaidCancelHours: integerIn(1, 168),
  policies: (policies: unknown, at: string) => assertEach(policies, at, { max: 50 }, normalizePolicy),
  defaultPolicyId: (id: unknown, at: string) => assertId(id, at),
}
export type OrderSettings = Feature<typeof ORDER_KEYS>

export function normalizeOrderSettings(value: unknown, path = 'data.orders'): OrderSettings {
  const settings = readFeature(value, ORDER_KEYS, path)
  const ids = settings.policies?.map((policy) => policy.id) ?? []
  const twice = ids.find((id, index) => ids.indexOf(id) !== index)
  if (twice !== undefined) fail('DUPLICATE', `${path}.policies: duplicate id "${twice}"`)
  const chosen = settings.defaultPolicyId
  if (chosen !== undefined && chosen !== DEFAULT_POLICY_ID && !ids.includes(chosen)) {
    fail('UNKNOWN_POLICY', `${path}.defaultPolicyId references an unknown policy`)
  }
  return settings
}

const PREPAID_KEYS = { autoRedeem: assertBoolean, storeCredit: assertBoolean, rechargeBonus: assertBoolean }

export const normalizePrepaidSettings = (value: unknown, path = 'data.prepaid') =>
  readFeature(value, PREPAID_KEYS, path)

const GIFTCARD_KEYS = {
  expiryMonths: integerIn(0, 120),
  offlineLimit: (limit: unknown, at: string) => assertMoney(limit, at),
}

export const normalizeGiftcardSettings = (value: unknown, path = 'data.giftcards') =>
  readFeature(value, GIFTCARD_KEYS, path)

/** A store's switch; its own configuration is set aside by the plugin commands before they come here. */
function pluginStores(value: unknown, path: string): Record<string, PluginStoreRow> {
  const rows: Record<string, PluginStoreRow> = {}
  for (const [storeId, row] of Object.entries(assertPlainObject(value, path))) {
    assertId(storeId, `${path} key`)
    rows[storeId] = { enabled: createReader(row, ['enabled'], `${path}.${storeId}`).required('enabled', assertBoolean) }
  }
  return rows
}

export function normalizePluginSettings(value: unknown, path = 'data.plugins'): Record<string, PluginSettings> {
  const settings: Record<string, PluginSettings> = {}
  for (const [id, entry] of Object.entries(assertPlainObject(value, path))) {
    if (isForbiddenKey(id) || !findPlugin(id)) fail('UNKNOWN_FIELD', `${path}.${id} is not a registered plugin`)
    const read = createReader(entry, PLUGIN_SETTING_KEYS, `${path}.${id}`)
    settings[id] = {
      enabled: read.required('enabled', assertBoolean),
      ...read.optional('dataVersion', integerIn(0, 1_000_000)),
      ...read.optional('config', (config, at) => clone(assertPlainObject(config, at))),
      ...read.optional('stores', pluginStores),
    }
  }
  return settings
}
