import { shiftDay } from '../../core/business-day.ts'
import { fail } from '../../core/errors.ts'
import { compareStrings } from '../../core/groups.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertEnum,
  assertFiniteNumber,
  assertId,
  assertInteger,
  assertString,
  findById,
  isDayString,
  isPlainObject,
  MAX_MONEY,
} from '../../core/validate.ts'
import type { Command } from '../../state/command.ts'
import type { State } from '../../state/model.ts'
import type { CommissionRule, CommissionType } from './rows.ts'

/** What sellers earn, as the owner decides it: each rule holds from its day on, until its next version does. */

export const COMMISSION_BASES = ['net', 'margin'] as const
export const COMMISSION_TYPES = ['percent', 'fixed'] as const
export const TIER_MODES = ['progressive', 'retroactive'] as const

const MAX_TIERS = 10

type Rules = Partial<Pick<State, 'commissionRules'>>

export interface RuleVersion extends CommissionRule {
  /** Its last day; null for the latest. */
  effectiveTo: string | null
}

export function ruleVersions({ commissionRules }: Rules): RuleVersion[] {
  const versions = (commissionRules ?? [])
    .filter(isPlainObject as unknown as (row: CommissionRule) => boolean)
    .sort((a, b) => compareStrings(a.ruleId, b.ruleId) || compareStrings(a.effectiveFrom, b.effectiveFrom))
  return versions.map((version, index) => {
    const next = versions[index + 1]
    return { ...version, effectiveTo: next?.ruleId === version.ruleId ? shiftDay(next.effectiveFrom, -1) : null }
  })
}

/** The latest version of each rule. */
export const currentRules = (state: Rules): RuleVersion[] =>
  ruleVersions(state).filter(({ effectiveTo }) => effectiveTo === null)

interface SoldLine {
  day: string
  storeId: string
  staffId: string
  role: string | null
  itemId: string
  categoryId: string | null
}

const holds = (list: readonly string[] | undefined, id: string | null) => id !== null && list?.includes(id) === true
const isEmpty = (...lists: Array<readonly string[] | undefined>) => lists.every((list) => !list?.length)

/** How closely a version names the seller or the goods: by name, by their kind, or everything; null where it doesn't. */
function closeness(named: readonly string[], kinds: readonly string[], id: string, kind: string | null): number | null {
  if (holds(named, id)) return 2
  if (holds(kinds, kind)) return 1
  return isEmpty(named, kinds) ? 0 : null
}

/** The one version that a line earns under: what names the goods more closely wins, then what names the seller. */
export function pickRule(versions: readonly RuleVersion[], line: SoldLine): RuleVersion | null {
  let best: { version: RuleVersion; scope: number; target: number } | null = null
  for (const version of versions) {
    const { effectiveFrom, effectiveTo, active, storeIds } = version
    const applies = effectiveFrom <= line.day && (effectiveTo === null || effectiveTo >= line.day) && active !== false
    if (!applies || !(isEmpty(storeIds) || holds(storeIds, line.storeId))) continue
    const scope = closeness(version.itemIds, version.categoryIds, line.itemId, line.categoryId)
    const target = closeness(version.staffIds, version.roles, line.staffId, line.role)
    if (scope === null || target === null) continue
    const order = best
      ? scope - best.scope ||
        target - best.target ||
        compareStrings(effectiveFrom, best.version.effectiveFrom) ||
        compareStrings(best.version.ruleId, version.ruleId)
      : 1
    if (order > 0) best = { version, scope, target }
  }
  return best?.version ?? null
}

// ---------- saving ----------

function invalid(detail: string): never {
  return fail('TEAM_COMMISSION_RULE_INVALID', detail)
}

/** 8.2 has no exact form in a computer, and is one all the same. */
export const hasTwoDecimals = (value: number): boolean => Math.round(value * 100) / 100 === value

function rateOf(value: unknown, type: CommissionType, path: string): number {
  if (type === 'fixed') return assertInteger(value, path, { min: 0, max: MAX_MONEY })
  const rate = assertFiniteNumber(value, path, { min: 0, max: 1000 })
  if (rate > 100) invalid(`${path} is above 100 %`)
  return hasTwoDecimals(rate) ? rate : invalid(`${path} has more than 2 decimals`)
}

function tiersOf(value: unknown, type: CommissionType): CommissionRule['tiers'] {
  if (value === undefined) return []
  const tiers = assertEach(value, 'data.tiers', { max: MAX_TIERS }, (entry, path) => {
    if (!isPlainObject(entry)) return invalid(`${path} must be an object`)
    const tier = allowKeys(entry, ['from', 'value'], path)
    const from = assertInteger(tier.from, `${path}.from`, { min: 1, max: MAX_MONEY })
    return { from, value: rateOf(tier.value, 'percent', `${path}.value`) }
  })
  if (tiers.length && type === 'fixed') invalid('tiers apply to a percentage rule only')
  const falls = tiers.some(({ from }, index) => index > 0 && from <= (tiers[index - 1]?.from ?? 0))
  return falls ? invalid('tiers must start at increasing amounts') : tiers
}

function idsOf(value: unknown, path: string, max: number): string[] {
  if (value === undefined) return []
  const ids = assertEach(value, path, { max }, assertId)
  return new Set(ids).size === ids.length ? ids : invalid(`${path} lists an id twice`)
}

const FIELDS = [
  ...(['id', 'name', 'effectiveFrom', 'active', 'staffIds', 'roles', 'storeIds', 'itemIds', 'categoryIds'] as const),
  ...(['basis', 'type', 'value', 'tiers', 'tierMode'] as const),
]

/** The day's version may be put right as long as nothing was paid on it, neither where it holds now nor where it did. */
function assertUnpaid(state: State, day: string, versions: ReadonlyArray<Pick<CommissionRule, 'storeIds'>>): void {
  const covered = (state.commissionStatements ?? []).filter(
    ({ status, from, to }) => status !== 'voided' && from <= day && to >= day,
  )
  const touched = ({ storeId }: { storeId: string }) =>
    versions.some(({ storeIds }) => isEmpty(storeIds) || holds(storeIds, storeId))
  if (covered.some(touched)) {
    fail('TEAM_COMMISSION_OVERLAP', `${day} is in a validated statement: start the new version on a later day`)
  }
}

export type RuleSaving = Pick<CommissionRule, 'id' | 'name' | 'effectiveFrom' | 'type' | 'value'> &
  Partial<Omit<CommissionRule, 'ruleId' | 'by' | 'at'>>

/** `team.commission.rule` */
export function saveRule(state: State, { data: sent, actor, at }: Command<RuleSaving>): void {
  const data = allowKeys(sent, FIELDS, 'data')
  const ruleId = assertId(data.id, 'data.id')
  const name = assertString(data.name, 'data.name', { min: 1, max: 80 }).trim() || invalid('data.name is empty')
  const { effectiveFrom } = data
  if (!isDayString(effectiveFrom)) invalid('data.effectiveFrom must be a YYYY-MM-DD day')
  const type = assertEnum(data.type, COMMISSION_TYPES, 'data.type')
  const basis = data.basis === undefined ? 'net' : assertEnum(data.basis, COMMISSION_BASES, 'data.basis')
  const value = rateOf(data.value, type, 'data.value')
  const tiers = tiersOf(data.tiers, type)
  const tierMode = data.tierMode === undefined ? 'progressive' : assertEnum(data.tierMode, TIER_MODES, 'data.tierMode')
  const staffIds = idsOf(data.staffIds, 'data.staffIds', 200)
  const roles = idsOf(data.roles, 'data.roles', 20)
  const storeIds = idsOf(data.storeIds, 'data.storeIds', 50)
  const itemIds = idsOf(data.itemIds, 'data.itemIds', 500)
  const categoryIds = idsOf(data.categoryIds, 'data.categoryIds', 200)
  const stranger = staffIds.find((id) => !findById(state.staff, id))
  if (stranger) invalid(`unknown staff member ${stranger}`)
  const elsewhere = storeIds.find((id) => !findById(state.stores, id))
  if (elsewhere) fail('UNKNOWN_STORE', `Unknown store ${elsewhere}`)
  const active = data.active === undefined || assertBoolean(data.active, 'data.active')

  const rows = state.commissionRules ?? []
  const latest = currentRules(state).find((rule) => rule.ruleId === ruleId)
  if (latest && effectiveFrom < latest.effectiveFrom) {
    invalid(`a new version of ${ruleId} cannot start before ${latest.effectiveFrom}`)
  }
  if (latest?.effectiveFrom === effectiveFrom) assertUnpaid(state, effectiveFrom, [latest, { storeIds }])
  const id = `${ruleId}@${effectiveFrom}`
  const rule: CommissionRule = {
    id,
    ruleId,
    name,
    effectiveFrom,
    active,
    staffIds,
    roles,
    storeIds,
    itemIds,
    categoryIds,
    basis,
    type,
    value,
    tiers,
    tierMode,
    by: actor,
    at,
  }
  state.commissionRules = [...rows.filter((row) => row.id !== id), rule]
}
