import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import {
  assertBoolean,
  assertEach,
  assertEnum,
  assertId,
  assertInteger,
  assertMoney,
  assertPlainObject,
  assertString,
  isForbiddenKey,
  type PlainObject,
  type Read,
  reader,
} from '../core/validate.ts'
import { findPlugin } from '../state/hooks.ts'

/** The optional blocks of the shop settings: a shop that never wrote one has no such key, and the feature is off. */

export const OUTCOMES = ['refund', 'credit', 'keep'] as const
export type Outcome = (typeof OUTCOMES)[number]

export interface OutcomeRule {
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

export interface OrderSettings {
  enabled: boolean
  layaway?: boolean
  layawayDays?: number
  leadDays?: number
  reserveStock?: boolean
  unpaidCancelHours?: number
  policies?: CancellationPolicy[]
  defaultPolicyId?: string
}

export interface PrepaidSettings {
  enabled: boolean
  autoRedeem?: boolean
  storeCredit?: boolean
  rechargeBonus?: boolean
}

export interface GiftcardSettings {
  enabled: boolean
  expiryMonths?: number
  offlineLimit?: number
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

const ORDER_KEYS = [
  'enabled',
  'layaway',
  'layawayDays',
  'leadDays',
  'reserveStock',
  'unpaidCancelHours',
  'policies',
  'defaultPolicyId',
]
const POLICY_KEYS = ['id', 'name', 'deposit', 'required', 'refundWindowHours', 'beforeWindow', 'afterWindow', 'noShow']
const PREPAID_KEYS = ['enabled', 'autoRedeem', 'storeCredit', 'rechargeBonus']
const GIFTCARD_KEYS = ['enabled', 'expiryMonths', 'offlineLimit']
export const PLUGIN_SETTING_KEYS = ['enabled', 'dataVersion', 'config', 'stores']
const DEFAULT_POLICY_ID = 'default'

const within =
  (min: number, max: number): Read<number> =>
  (value, path) =>
    assertInteger(value, path, { min, max })

function outcomeRule(value: unknown, path: string): OutcomeRule {
  const read = reader(value, ['outcome', 'percent'], path)
  return {
    outcome: read.required('outcome', (outcome, at) => assertEnum(outcome, OUTCOMES, at)),
    percent: read.or('percent', within(0, 100), 100),
  }
}

function depositRule(value: unknown, path: string): CancellationPolicy['deposit'] {
  const read = reader(value, ['type', 'value', 'min'], path)
  const type = read.required('type', (kind, at) => assertEnum(kind, ['none', 'percent', 'fixed'], at))
  const amount = type === 'percent' ? within(0, 100) : assertMoney
  return {
    type,
    value: type === 'none' ? 0 : read.or('value', amount, 0),
    min: read.or('min', assertMoney, 0),
  }
}

export function normalizePolicy(value: unknown, path: string): CancellationPolicy {
  const read = reader(value, POLICY_KEYS, path)
  const refundAll = (): OutcomeRule => ({ outcome: 'refund', percent: 100 })
  return {
    id: read.required('id', assertId),
    name: read.or('name', (name, at) => assertString(name, at, { max: 120 }), ''),
    deposit: read.or('deposit', depositRule, { type: 'none', value: 0, min: 0 }),
    required: read.or('required', assertBoolean, false),
    refundWindowHours: read.or('refundWindowHours', within(0, 8760), 24),
    beforeWindow: read.or('beforeWindow', (kind, at) => assertEnum(kind, ['refund', 'credit'], at), 'refund'),
    afterWindow: read.or('afterWindow', outcomeRule, refundAll()),
    noShow: read.or('noShow', outcomeRule, refundAll()),
  }
}

export function normalizeOrderSettings(value: unknown, path = 'data.orders'): OrderSettings {
  const read = reader(value, ORDER_KEYS, path)
  const settings: OrderSettings = {
    enabled: read.or('enabled', assertBoolean, false),
    ...read.optional('layaway', assertBoolean),
    ...read.optional('layawayDays', within(1, 365)),
    ...read.optional('leadDays', within(0, 60)),
    ...read.optional('reserveStock', assertBoolean),
    ...read.optional('unpaidCancelHours', within(1, 168)),
    ...read.optional('policies', (policies, at) => assertEach(policies, at, { max: 50 }, normalizePolicy)),
    ...read.optional('defaultPolicyId', assertId),
  }
  const ids = settings.policies?.map((policy) => policy.id) ?? []
  const twice = ids.find((id, index) => ids.indexOf(id) !== index)
  if (twice !== undefined) fail('DUPLICATE', `${path}.policies: duplicate id "${twice}"`)
  const chosen = settings.defaultPolicyId
  if (chosen !== undefined && chosen !== DEFAULT_POLICY_ID && !ids.includes(chosen)) {
    fail('UNKNOWN_POLICY', `${path}.defaultPolicyId references an unknown policy`)
  }
  return settings
}

export function normalizePrepaidSettings(value: unknown, path = 'data.prepaid'): PrepaidSettings {
  const read = reader(value, PREPAID_KEYS, path)
  return {
    enabled: read.or('enabled', assertBoolean, false),
    ...read.optional('autoRedeem', assertBoolean),
    ...read.optional('storeCredit', assertBoolean),
    ...read.optional('rechargeBonus', assertBoolean),
  }
}

export function normalizeGiftcardSettings(value: unknown, path = 'data.giftcards'): GiftcardSettings {
  const read = reader(value, GIFTCARD_KEYS, path)
  return {
    enabled: read.or('enabled', assertBoolean, false),
    ...read.optional('expiryMonths', within(0, 120)),
    ...read.optional('offlineLimit', (amount, at) => assertMoney(amount, at)),
  }
}

/** A store's switch; its own configuration is set aside by the plugin commands before they come here. */
function pluginStores(value: unknown, path: string): Record<string, PluginStoreRow> {
  const rows: Record<string, PluginStoreRow> = {}
  for (const [storeId, row] of Object.entries(assertPlainObject(value, path))) {
    assertId(storeId, `${path} key`)
    rows[storeId] = { enabled: reader(row, ['enabled'], `${path}.${storeId}`).required('enabled', assertBoolean) }
  }
  return rows
}

export function normalizePluginSettings(value: unknown, path = 'data.plugins'): Record<string, PluginSettings> {
  const settings: Record<string, PluginSettings> = {}
  for (const [id, entry] of Object.entries(assertPlainObject(value, path))) {
    if (isForbiddenKey(id) || !findPlugin(id)) fail('UNKNOWN_FIELD', `${path}.${id} is not a registered plugin`)
    const read = reader(entry, PLUGIN_SETTING_KEYS, `${path}.${id}`)
    settings[id] = {
      enabled: read.required('enabled', assertBoolean),
      ...read.optional('dataVersion', within(0, 1_000_000)),
      ...read.optional('config', (config, at) => clone(assertPlainObject(config, at))),
      ...read.optional('stores', pluginStores),
    }
  }
  return settings
}
