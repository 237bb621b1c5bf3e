/*
 * Checks and stores the rules by which sellers earn commission, and picks the one rule that a sold
 * line earns under. Saved rows carry a start day but no end day: `ruleVersions` sorts them and
 * derives each end from the version that follows, and both `currentRules` and `pickRule` work on
 * that result. `saveRule` first parses the whole payload, then compares it with the latest version
 * of the same rule, and assigns `state.commissionRules` as its last step. A command that is
 * refused therefore leaves the stored rules as they were.
 */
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

/** Commission rules, as the owner sets them. A version applies from its day until the next one does. */

export const COMMISSION_BASES = ['net', 'margin'] as const
export const COMMISSION_TYPES = ['percent', 'fixed'] as const
export const TIER_MODES = ['progressive', 'retroactive'] as const

const MAX_TIERS = 10

type RulesState = Partial<Pick<State, 'commissionRules'>>

export interface RuleVersion extends CommissionRule {
  /** Last day of the version; null for the latest. */
  effectiveTo: string | null
}

export function ruleVersions({ commissionRules }: RulesState): RuleVersion[] {
  // `filter` returns a new array, so the sort doesn't reorder the rows in the state. Sorting by
  // rule and then by day puts the versions of a rule side by side, which the look at the next row
  // below relies on.
  const versions = (commissionRules ?? [])
    .filter(isPlainObject as unknown as (row: CommissionRule) => boolean)
    .sort((a, b) => compareStrings(a.ruleId, b.ruleId) || compareStrings(a.effectiveFrom, b.effectiveFrom))
  return versions.map((version, index) => {
    const next = versions[index + 1]
    // Versions of one rule from 2026-03-02 and 2026-03-05 give the first an end of 2026-03-04. If
    // the next row belongs to another rule, or there is none, the end stays null. Inactive
    // versions count here too, so switching a rule off also ends the version before it.
    return { ...version, effectiveTo: next?.ruleId === version.ruleId ? shiftDay(next.effectiveFrom, -1) : null }
  })
}

/** The latest version of each rule. */
export const currentRules = (state: RulesState): RuleVersion[] =>
  ruleVersions(state).filter(({ effectiveTo }) => effectiveTo === null)

interface SoldLine {
  day: string
  storeId: string
  staffId: string
  role: string | null
  itemId: string
  categoryId: string | null
}

/**
 * A null id matches no list, so a seller without a role or goods without a category can't match a
 * rule that names roles or categories.
 */
const includesId = (list: readonly string[] | undefined, id: string | null) =>
  id !== null && list?.includes(id) === true
/**
 * A missing list counts as empty, and an empty list means no restriction.
 */
const areAllEmpty = (...lists: Array<readonly string[] | undefined>) => lists.every((list) => !list?.length)

/**
 * Ranks how closely a version names a seller or goods: 2 by id, 1 by role or category, 0 if it names none; null if it
 * doesn't match.
 */
function specificity(
  ids: readonly string[],
  groupIds: readonly string[],
  id: string,
  groupId: string | null,
): number | null {
  // The id is tested before the group, so a version that lists both the item and its category
  // ranks 2. Either list is enough to match: with `itemIds` ['coffee'] and `categoryIds` ['food'],
  // tea in the category food still ranks 1.
  if (includesId(ids, id)) return 2
  if (includesId(groupIds, groupId)) return 1
  return areAllEmpty(ids, groupIds) ? 0 : null
}

/** A line earns under one version: that which names its goods most closely, then its seller, then the latest. */
export function pickRule(versions: readonly RuleVersion[], line: SoldLine): RuleVersion | null {
  let best: { version: RuleVersion; goodsRank: number; sellerRank: number } | null = null
  for (const version of versions) {
    const { effectiveFrom, effectiveTo, active, storeIds } = version
    // Days are YYYY-MM-DD strings, so comparing them as text gives calendar order. Both ends are
    // inclusive. A row without `active` counts as active.
    const applies = effectiveFrom <= line.day && (effectiveTo === null || effectiveTo >= line.day) && active !== false
    // Stores only let a version in or keep it out. Naming the store adds nothing to the rank, so
    // such a version doesn't beat one for all stores.
    if (!applies || !(areAllEmpty(storeIds) || includesId(storeIds, line.storeId))) continue
    const goodsRank = specificity(version.itemIds, version.categoryIds, line.itemId, line.categoryId)
    const sellerRank = specificity(version.staffIds, version.roles, line.staffId, line.role)
    if (goodsRank === null || sellerRank === null) continue
    // Each comparison decides only if those before it give 0. Goods rank 2 with seller rank 0
    // beats goods rank 1 with seller rank 2, because 2 - 1 is already positive. The last
    // comparison prefers the lower `ruleId`, so the choice doesn't depend on the order of the
    // versions.
    const comparison = best
      ? goodsRank - best.goodsRank ||
        sellerRank - best.sellerRank ||
        compareStrings(effectiveFrom, best.version.effectiveFrom) ||
        compareStrings(best.version.ruleId, version.ruleId)
      : 1
    if (comparison > 0) best = { version, goodsRank, sellerRank }
  }
  return best?.version ?? null
}

// ---------- saving ----------

function failInvalid(detail: string): never {
  return fail('TEAM_COMMISSION_RULE_INVALID', detail)
}

/** Compares with the rounded value, since 8.2 has no exact binary form. */
export const hasAtMostTwoDecimals = (value: number): boolean => Math.round(value * 100) / 100 === value

/**
 * A fixed value is a whole amount of money, and a percentage is a number from 0 to 100, where 5
 * means 5 %.
 */
function parseRate(value: unknown, type: CommissionType, path: string): number {
  if (type === 'fixed') return assertInteger(value, path, { min: 0, max: MAX_MONEY })
  // The wider limit of 1000 lets a rate such as 100.5 through to the next check, which names the
  // real limit in its message.
  const rate = assertFiniteNumber(value, path, { min: 0, max: 1000 })
  if (rate > 100) failInvalid(`${path} is above 100 %`)
  // 1.125 becomes 112.5, rounds to 113 and comes back as 1.13, so it is refused.
  return hasAtMostTwoDecimals(rate) ? rate : failInvalid(`${path} has more than 2 decimals`)
}

function parseTiers(value: unknown, type: CommissionType): CommissionRule['tiers'] {
  if (value === undefined) return []
  const tiers = assertEach(value, 'data.tiers', { max: MAX_TIERS }, (entry, path) => {
    if (!isPlainObject(entry)) return failInvalid(`${path} must be an object`)
    const tier = allowKeys(entry, ['from', 'value'], path)
    const from = assertInteger(tier.from, `${path}.from`, { min: 1, max: MAX_MONEY })
    // A tier holds a percentage whatever the type of the rule. A fixed rule with tiers is refused
    // further down, while an empty list is accepted for it.
    return { from, value: parseRate(tier.value, 'percent', `${path}.value`) }
  })
  if (tiers.length && type === 'fixed') failInvalid('tiers apply to a percentage rule only')
  // Equal starts are refused as well: with 5 and 5, it would be unclear which rate applies from 5
  // on.
  const isUnordered = tiers.some(({ from }, index) => index > 0 && from <= (tiers[index - 1]?.from ?? 0))
  return isUnordered ? failInvalid('tiers must start at increasing amounts') : tiers
}

function parseIds(value: unknown, path: string, max: number): string[] {
  if (value === undefined) return []
  const ids = assertEach(value, path, { max }, assertId)
  return new Set(ids).size === ids.length ? ids : failInvalid(`${path} lists an id twice`)
}

/**
 * Keys a client may send. `ruleId`, `by` and `at` are left out because `saveRule` sets them
 * itself; the `id` sent here is that of the rule, not of the stored version.
 */
const RULE_FIELDS = [
  ...(['id', 'name', 'effectiveFrom', 'active', 'staffIds', 'roles', 'storeIds', 'itemIds', 'categoryIds'] as const),
  ...(['basis', 'type', 'value', 'tiers', 'tierMode'] as const),
]

/**
 * A version can be replaced on its own day only until a statement covers that day, in any store of the old or the new
 * version.
 */
function assertNoStatement(state: State, day: string, versions: ReadonlyArray<Pick<CommissionRule, 'storeIds'>>): void {
  // Voided statements don't count, so voiding one opens its days for a replacement again.
  const statements = (state.commissionStatements ?? []).filter(
    ({ status, from, to }) => status !== 'voided' && from <= day && to >= day,
  )
  const isAffected = ({ storeId }: { storeId: string }) =>
    versions.some(({ storeIds }) => areAllEmpty(storeIds) || includesId(storeIds, storeId))
  if (statements.some(isAffected)) {
    fail('TEAM_COMMISSION_OVERLAP', `${day} is in a validated statement: start the new version on a later day`)
  }
}

export type RuleSaving = Pick<CommissionRule, 'id' | 'name' | 'effectiveFrom' | 'type' | 'value'> &
  Partial<Omit<CommissionRule, 'ruleId' | 'by' | 'at'>>

/** `team.commission.rule`: creates a version that applies from its day on, or replaces the one of that day. */
export function saveRule(state: State, { data: payload, actor, at }: Command<RuleSaving>): void {
  const data = allowKeys(payload, RULE_FIELDS, 'data')
  const ruleId = assertId(data.id, 'data.id')
  // The length check sees the text before trimming, so a name of two spaces passes it and is
  // caught by the `||`.
  const name = assertString(data.name, 'data.name', { min: 1, max: 80 }).trim() || failInvalid('data.name is empty')
  const { effectiveFrom } = data
  if (!isDayString(effectiveFrom)) failInvalid('data.effectiveFrom must be a YYYY-MM-DD day')
  const type = assertEnum(data.type, COMMISSION_TYPES, 'data.type')
  const basis = data.basis === undefined ? 'net' : assertEnum(data.basis, COMMISSION_BASES, 'data.basis')
  const value = parseRate(data.value, type, 'data.value')
  const tiers = parseTiers(data.tiers, type)
  const tierMode = data.tierMode === undefined ? 'progressive' : assertEnum(data.tierMode, TIER_MODES, 'data.tierMode')
  const staffIds = parseIds(data.staffIds, 'data.staffIds', 200)
  const roles = parseIds(data.roles, 'data.roles', 20)
  const storeIds = parseIds(data.storeIds, 'data.storeIds', 50)
  const itemIds = parseIds(data.itemIds, 'data.itemIds', 500)
  const categoryIds = parseIds(data.categoryIds, 'data.categoryIds', 200)
  const unknownStaffId = staffIds.find((id) => !findById(state.staff, id))
  if (unknownStaffId) failInvalid(`unknown staff member ${unknownStaffId}`)
  const unknownStoreId = storeIds.find((id) => !findById(state.stores, id))
  if (unknownStoreId) fail('UNKNOWN_STORE', `Unknown store ${unknownStoreId}`)
  // Omitted means active. An explicit false goes through `assertBoolean` and stays false.
  const active = data.active === undefined || assertBoolean(data.active, 'data.active')

  const rows = state.commissionRules ?? []
  const latest = currentRules(state).find((rule) => rule.ruleId === ruleId)
  // Versions can be added only at the end of a rule's history. An earlier start would change the
  // end days derived for versions that already exist.
  if (latest && effectiveFrom < latest.effectiveFrom) {
    failInvalid(`a new version of ${ruleId} cannot start before ${latest.effectiveFrom}`)
  }
  // Both store lists count. A version for all stores that is replaced by one for a single store
  // also changes what the other stores pay, so a statement in any of them blocks it.
  if (latest?.effectiveFrom === effectiveFrom) assertNoStatement(state, effectiveFrom, [latest, { storeIds }])
  // One id per rule and day, such as `coffee@2026-03-05`. Saving again on that day drops the old
  // row by this id, so a rule doesn't get two versions that start together.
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
