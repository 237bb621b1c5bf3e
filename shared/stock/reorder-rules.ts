import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertUnique,
  findById,
  hasOwn,
  isPlainObject,
  MAX_QUANTITY,
  type PlainObject,
  roundQuantity,
} from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { pooledAt, requireVariant, slotVariant } from './ledger.ts'
import { isRestockable, requireStore } from './replenish.ts'

/** Minimum and maximum stock of a slot. Set on the restocking page, not on the item's sheet. */
export interface ReorderRule {
  min?: number
  max?: number
}

export const REORDER_RULES_MAX = 500

const RULE_KEYS = ['itemId', 'variantId', 'min', 'max'] as const

function parseRule(entry: unknown): ReorderRule | null {
  if (!isPlainObject(entry)) return null
  const { min, max } = entry
  if (typeof min !== 'number' && typeof max !== 'number') return null
  return { ...(typeof min === 'number' && { min }), ...(typeof max === 'number' && { max }) }
}

const ownValue = (map: unknown, key: string): unknown => (isPlainObject(map) && hasOwn(map, key) ? map[key] : undefined)

export function reorderRule(item: Item, storeId: string, variantId: string | null = null): ReorderRule | null {
  const entry = ownValue(item.reorder, storeId)
  if (pooledAt(item, storeId)) return parseRule(entry)
  return variantId === null ? null : parseRule(ownValue(entry, variantId))
}

interface RuleChange {
  itemId: string
  /** Null if the store keeps one quantity for the whole item. */
  variantId: string | null
  rule: ReorderRule | null
}

function parseBound(value: unknown, item: Item, path: string): number | undefined {
  if (value === undefined || value === null) return undefined
  const isValid =
    typeof value === 'number' &&
    value >= 0 &&
    value <= MAX_QUANTITY &&
    (item.soldByWeight === true || Number.isInteger(value))
  if (!isValid) {
    return fail('INVALID_REORDER_RULE', `${path} must be a quantity ≥ 0${item.soldByWeight ? '' : ' (whole units)'}`)
  }
  return roundQuantity(value)
}

function parseRuleChange(state: State, entry: unknown, storeId: string, path: string): RuleChange {
  const data = allowKeys(entry, RULE_KEYS, path)
  const item = findById(state.items, assertId(data.itemId, `${path}.itemId`))
  if (!item) return fail('UNKNOWN_ITEM', `${path}: unknown item`)
  if (!isRestockable(item)) fail('STOCK_NOT_TRACKED', `item "${item.name}" does not track stock`)
  const namedVariantId =
    data.variantId == null ? null : requireVariant(item, assertId(data.variantId, `${path}.variantId`))
  const variantId = slotVariant(item, storeId, namedVariantId)
  const min = parseBound(data.min, item, `${path}.min`)
  const max = parseBound(data.max, item, `${path}.max`)
  if (min !== undefined && max !== undefined && min > max) fail('INVALID_REORDER_RULE', `${path}: min is above max`)
  const rule = { ...(min !== undefined && { min }), ...(max !== undefined && { max }) }
  return { itemId: item.id, variantId, rule: Object.keys(rule).length ? rule : null }
}

/** Returns a copy of the map with an entry set or removed, or undefined if it is empty then. */
function withEntry(map: unknown, key: string, value: unknown): PlainObject | undefined {
  const { [key]: _old, ...remaining } = isPlainObject(map) ? map : {}
  const next = value ? { ...remaining, [key]: value } : remaining
  return Object.keys(next).length ? next : undefined
}

interface RuleSetting {
  storeId?: string
  /** An entry without bounds deletes the rule. */
  rules: Array<{ itemId: string; variantId?: string | null; min?: number | null; max?: number | null }>
}

/** Sets many rules at once. All are validated before any is written. */
export function reorderRulesCommand(state: State, command: Command<RuleSetting>): void {
  const data = allowKeys(command.data, ['storeId', 'rules'], 'data')
  const storeId = requireStore(state, assertId(data.storeId ?? MAIN_STORE, 'data.storeId')).id
  const entries = assertArray(data.rules, 'data.rules', { min: 1, max: REORDER_RULES_MAX })
  const changes = entries.map((entry, index) => parseRuleChange(state, entry, storeId, `data.rules[${index}]`))
  assertUnique(changes, 'data.rules', 'slot', ({ itemId, variantId }) => `${itemId}:${variantId ?? ''}`)
  for (const { itemId, variantId, rule } of changes) {
    const item = editRow(state.items, findById(state.items, itemId) as Item)
    const entry = ownValue(item.reorder, storeId)
    const variants = parseRule(entry) ? undefined : entry
    const next = variantId === null ? rule : withEntry(variants, variantId, rule)
    const reorder = withEntry(item.reorder, storeId, next)
    if (reorder) item.reorder = reorder
    else delete item.reorder
  }
}
