/*
 * Turns the lines that a command sends into checked lines with names and quantities in the stock
 * unit. `parseLines` resolves each line's item and variant against the state, then reads either a
 * plain quantity or entries by unit, which are added up. `LineRules` adjusts the checks for each
 * kind of document: without rules, a list needs at least one line, a line needs a quantity above
 * zero, and its item must track stock. Line keys then keep the same goods from appearing twice.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import {
  allowKeys,
  assertArray,
  assertEach,
  assertId,
  assertQuantity,
  assertUnique,
  findById,
  roundQuantity,
} from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import { findUnit } from '../schemas/units.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { parseCountTime } from '../stock/last-count.ts'
import { baseQuantity } from '../stock/units.ts'
import type { CountSession, StaffLine, UnitEntry } from './rows.ts'

/** Lines of staff documents: goods that were counted, received, removed or requested. */

const LINE_KEYS = ['itemId', 'variantId', 'quantity', 'countedAt', 'unitId', 'entries'] as const

/** A line as a command sends it. */
export interface LineInput {
  itemId: string
  variantId?: string | null
  /** In the stock unit, or in that of `unitId`. `entries` count in several units. */
  quantity?: number
  unitId?: string | null
  entries?: Array<{ unitId?: string | null; quantity: number }> | null
  countedAt?: string | null
}

const MAX_ENTRIES = 5

interface LineRules {
  /** A quantity may be zero: somebody looked, and found none. */
  allowZero?: boolean
  /** A document may have no lines. */
  allowEmpty?: boolean
  /** A line may have no quantity. */
  allowNoQuantity?: boolean
  scope?: CountSession['scope']
  /** A line may have no variant, as in orders. */
  anyVariant?: boolean
  /** Items without stock tracking that are allowed: all (`true`), or those listed. */
  untracked?: true | readonly string[]
}

/**
 * A missing variant and a null one give the same key, such as `["a",null]`. JSON keeps the two ids
 * apart whatever characters they contain.
 */
export const staffLineKey = ({ itemId, variantId }: { itemId: string; variantId?: string | null }): string =>
  JSON.stringify([itemId, variantId ?? null])

/** An empty list excludes nothing. */
export function isInScope({ itemIds, categoryIds }: CountSession['scope'], item: Item): boolean {
  // Both lists must admit the item: if the scope names item `a` and category `c`, item `a` in
  // another category is outside.
  return (
    (!itemIds?.length || itemIds.includes(item.id)) &&
    (!categoryIds?.length || categoryIds.includes(item.categoryId as string))
  )
}

function assertInScope(scope: CountSession['scope'], item: Item): void {
  // Tests the item list alone first, so a failure of the full test below can only come from the
  // category.
  if (!isInScope({ itemIds: scope.itemIds ?? null }, item)) {
    fail('COUNT_OUT_OF_SCOPE', 'This item is outside the count scope')
  }
  if (!isInScope(scope, item)) fail('COUNT_OUT_OF_SCOPE', 'This item category is outside the count scope')
}

function parseUnitEntry(item: Item, value: unknown, path: string): UnitEntry {
  const data = allowKeys(value, ['unitId', 'quantity'], path)
  const unit = data.unitId == null ? null : findUnit(item, data.unitId, { usage: 'count', path: `${path}.unitId` })
  const quantity = assertQuantity(data.quantity, `${path}.quantity`, { allowZero: true })
  // Without a unit, the quantity is already in the stock unit. Three of a unit with factor 12 give
  // a base quantity of 36.
  const unitFactor = unit?.factor ?? 1
  return {
    unitId: unit?.id ?? null,
    unitName: unit?.name ?? item.unit ?? '',
    unitFactor,
    quantity,
    baseQuantity: baseQuantity(item, quantity, unitFactor, `${path}.quantity`),
  }
}

type LineData = Partial<Record<(typeof LINE_KEYS)[number], unknown>>

/**
 * Returns the quantities by unit: cartons and single pieces of one item add up. Null for a plain quantity in the stock
 * unit.
 */
function unitEntries(item: Item, { entries, unitId, quantity }: LineData): UnitEntry[] | null {
  // A single quantity with a unit becomes one entry, so the line still records the unit it was
  // counted in.
  if (entries == null) return unitId == null ? null : [parseUnitEntry(item, { unitId, quantity }, 'lines[].entries[0]')]
  if (unitId != null || quantity != null) {
    fail('INVALID_QUANTITY', 'lines[]: entries replace quantity and unitId')
  }
  const parsed = assertEach(entries, 'lines[].entries', { min: 1, max: MAX_ENTRIES }, (entry, path) =>
    parseUnitEntry(item, entry, path),
  )
  // Entries in the stock unit have no id and share one key, so that unit can't appear twice
  // either.
  return assertUnique(parsed, 'lines[].entries', 'unit', (entry) => entry.unitId ?? '')
}

function parseQuantity(
  item: Item,
  data: LineData,
  { allowZero: canBeZero = false, allowNoQuantity = false }: LineRules,
) {
  const entries = unitEntries(item, data)
  if (entries) {
    const quantity = roundQuantity(sum(entries, (entry) => entry.baseQuantity))
    // Entries may be zero one by one; the rule applies to their total. No cartons and 5 pieces
    // pass, while zero in every unit fails unless zero is allowed.
    if (quantity === 0 && !canBeZero) fail('INVALID_QUANTITY', 'quantity must not be zero')
    return { quantity, entries }
  }
  // Only an absent quantity is skipped: null still goes through the check below.
  if (allowNoQuantity && data.quantity === undefined) return {}
  return { quantity: assertQuantity(data.quantity, 'quantity', { allowZero: canBeZero }) }
}

function parseLine(state: State, command: Command, value: unknown, rules: LineRules) {
  const data = allowKeys(value as LineInput, LINE_KEYS, 'lines[]')
  const item = findById(state.items, assertId(data.itemId, 'itemId'))
  if (!item) return fail('UNKNOWN_ITEM', 'Unknown counted item')
  const { untracked = [], scope } = rules
  // Only an explicit `false` marks an item as untracked; items without the setting pass.
  if (item.trackStock === false && untracked !== true && !untracked.includes(item.id)) {
    fail('STOCK_NOT_TRACKED', `${item.name} does not track stock`)
  }
  if (scope) assertInScope(scope, item)
  const { variantId } = data
  // With `anyVariant`, a line may leave the variant out, but one that is sent must still exist.
  const needsVariant = Boolean(item.variants?.length) && !(rules.anyVariant && variantId == null)
  if (!needsVariant && variantId != null) fail('UNKNOWN_VARIANT', 'Item has no variants')
  const variant = needsVariant ? findById(item.variants, assertId(variantId, 'variantId')) : undefined
  if (needsVariant && !variant) fail('UNKNOWN_VARIANT', 'Choose the counted variant')
  return {
    itemId: item.id,
    variantId: variant?.id ?? null,
    name: item.name,
    variantName: variant?.name ?? null,
    sku: variant?.sku || item.sku || '',
    ...parseQuantity(item, data, rules),
    countedAt: parseCountTime(data.countedAt, command.at),
  }
}

type LineWithOptionalQuantity = Omit<StaffLine, 'quantity'> & { quantity?: number }

/**
 * The result may lack quantities only for callers that pass `allowNoQuantity: true`; the other
 * overload promises a number on each line.
 */
export function parseLines(
  state: State,
  command: Command,
  rules: LineRules & { allowNoQuantity: true },
  value?: unknown,
): LineWithOptionalQuantity[]
export function parseLines(state: State, command: Command, rules?: LineRules, value?: unknown): StaffLine[]
export function parseLines(
  state: State,
  command: Command,
  rules: LineRules = {},
  value: unknown = command.data.lines,
): LineWithOptionalQuantity[] {
  // A missing list counts as empty, so it fails unless `allowEmpty` is set.
  const lines = assertArray(value ?? [], 'lines', { min: rules.allowEmpty ? 0 : 1 }).map((line) =>
    parseLine(state, command, line, rules),
  )
  // Two variants of one item may have a line each. The same goods in several units belong in the
  // `entries` of one line.
  return assertUnique(lines, 'lines', 'item', staffLineKey)
}
