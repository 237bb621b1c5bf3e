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

/** What somebody counted, received, took away or asks for, line by line. */

const LINE_KEYS = ['itemId', 'variantId', 'quantity', 'countedAt', 'unitId', 'entries'] as const

/** Goods as somebody writes them down. */
export interface LineInput {
  itemId: string
  variantId?: string | null
  /** In the stock unit, or in the one that is named; `entries` count in several. */
  quantity?: number
  unitId?: string | null
  entries?: Array<{ unitId?: string | null; quantity: number }> | null
  countedAt?: string | null
}

const MAX_ENTRIES = 5

interface LineRules {
  /** Nothing may be there, and is said so. */
  zero?: boolean
  /** A paper may have no line at all. */
  empty?: boolean
  /** A line may leave its quantity open. */
  open?: boolean
  scope?: CountSession['scope']
  /** A line may leave its variant open, as an order does. */
  anyVariant?: boolean
  /** Goods that the shop keeps no stock of: all of them, or these items. */
  untracked?: true | readonly string[]
}

export const staffLineKey = ({ itemId, variantId }: { itemId: string; variantId?: string | null }): string =>
  JSON.stringify([itemId, variantId ?? null])

/** Whether a count takes an item in; an empty list leaves nothing out. */
export function inScope({ itemIds, categoryIds }: CountSession['scope'], item: Item): boolean {
  return (
    (!itemIds?.length || itemIds.includes(item.id)) &&
    (!categoryIds?.length || categoryIds.includes(item.categoryId as string))
  )
}

function assertInScope(scope: CountSession['scope'], item: Item): void {
  if (!inScope({ itemIds: scope.itemIds ?? null }, item)) {
    fail('COUNT_OUT_OF_SCOPE', 'This item is outside the count scope')
  }
  if (!inScope(scope, item)) fail('COUNT_OUT_OF_SCOPE', 'This item category is outside the count scope')
}

function unitEntry(item: Item, value: unknown, path: string): UnitEntry {
  const data = allowKeys(value, ['unitId', 'quantity'], path)
  const unit = data.unitId == null ? null : findUnit(item, data.unitId, { usage: 'count', path: `${path}.unitId` })
  const quantity = assertQuantity(data.quantity, `${path}.quantity`, { allowZero: true })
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

/** Cartons and single pieces of one item add up. */
function unitEntries(item: Item, { entries, unitId, quantity }: LineData): UnitEntry[] | null {
  if (entries == null) return unitId == null ? null : [unitEntry(item, { unitId, quantity }, 'lines[].entries[0]')]
  if (unitId != null || quantity != null) {
    fail('INVALID_QUANTITY', 'lines[]: entries replace quantity and unitId')
  }
  const read = assertEach(entries, 'lines[].entries', { min: 1, max: MAX_ENTRIES }, (entry, at) =>
    unitEntry(item, entry, at),
  )
  return assertUnique(read, 'lines[].entries', 'unit', (entry) => entry.unitId ?? '')
}

function quantityOf(item: Item, data: LineData, { zero = false, open = false }: LineRules) {
  const entries = unitEntries(item, data)
  if (entries) {
    const quantity = roundQuantity(sum(entries, (entry) => entry.baseQuantity))
    if (quantity === 0 && !zero) fail('INVALID_QUANTITY', 'quantity must not be zero')
    return { quantity, entries }
  }
  if (open && data.quantity === undefined) return {}
  return { quantity: assertQuantity(data.quantity, 'quantity', { allowZero: zero }) }
}

function staffLine(state: State, command: Command, value: unknown, rules: LineRules) {
  const data = allowKeys(value as LineInput, LINE_KEYS, 'lines[]')
  const item = findById(state.items, assertId(data.itemId, 'itemId'))
  if (!item) return fail('UNKNOWN_ITEM', 'Unknown counted item')
  const { untracked = [], scope } = rules
  if (item.trackStock === false && untracked !== true && !untracked.includes(item.id)) {
    fail('STOCK_NOT_TRACKED', `${item.name} does not track stock`)
  }
  if (scope) assertInScope(scope, item)
  const { variantId } = data
  const sized = Boolean(item.variants?.length) && !(rules.anyVariant && variantId == null)
  if (!sized && variantId != null) fail('UNKNOWN_VARIANT', 'Item has no variants')
  const variant = sized ? findById(item.variants, assertId(variantId, 'variantId')) : undefined
  if (sized && !variant) fail('UNKNOWN_VARIANT', 'Choose the counted variant')
  return {
    itemId: item.id,
    variantId: variant?.id ?? null,
    name: item.name,
    variantName: variant?.name ?? null,
    sku: variant?.sku || item.sku || '',
    ...quantityOf(item, data, rules),
    countedAt: parseCountTime(data.countedAt, command.at),
  }
}

type OpenLine = Omit<StaffLine, 'quantity'> & { quantity?: number }

export function staffLines(
  state: State,
  command: Command,
  rules: LineRules & { open: true },
  value?: unknown,
): OpenLine[]
export function staffLines(state: State, command: Command, rules?: LineRules, value?: unknown): StaffLine[]
export function staffLines(
  state: State,
  command: Command,
  rules: LineRules = {},
  value: unknown = command.data.lines,
): OpenLine[] {
  const lines = assertArray(value ?? [], 'lines', { min: rules.empty ? 0 : 1 }).map((line) =>
    staffLine(state, command, line, rules),
  )
  return assertUnique(lines, 'lines', 'item', staffLineKey)
}
