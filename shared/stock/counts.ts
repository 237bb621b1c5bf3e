import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { instantAt } from '../core/time.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { recordCost, recordedCost } from './average-cost.ts'
import { type CheckedLine, lineKey } from './document-lines.ts'
import type { SimpleDocument } from './document-rows.ts'
import { COUNT, movedAt } from './last-count.ts'
import { applyStockChanges, keepByVariant, pooledAt, stockOf } from './ledger.ts'
import type { StockChange } from './rows.ts'

/** Stock counts: what lay on the shelf at the time of the count, whenever it arrives. */

interface Counted {
  storeId: string
  lines: readonly CheckedLine[]
  reason: string
  countedAt: Readonly<Record<string, string>>
}

/** A draft may be applied hours after the shelf was counted: a line keeps its time for as long as its number stands. */
export function countTimes(lines: readonly CheckedLine[], stored: SimpleDocument | undefined, at: string) {
  const before = new Map(stored?.lines.map((line) => [lineKey(line), line.quantity]))
  const timeOf = ({ key, quantity }: CheckedLine) =>
    (before.get(key) === quantity && (stored?.countedAt?.[key] ?? stored?.updatedAt)) || at
  return Object.fromEntries(lines.map((line) => [line.key, timeOf(line)]))
}

/** What a slot holds now, by a count of some time ago: what moved since then stays moved, and a later count rules. */
function countedNow(state: State, { item, variantId, quantity }: CheckedLine, storeId: string, at: string): number {
  const counted = instantAt(at)
  const isPooled = pooledAt(item, storeId)
  const since = rowsWith(state.stockMovements, 'itemId', item.id).filter((row) => {
    if (row.storeId !== storeId || movedAt(row) <= counted) return false
    const moved = row.variantId ?? row.pooledVariantId ?? null
    return variantId === null ? isPooled || moved === null : moved === variantId
  })
  if (since.some((row) => row.type === COUNT)) return stockOf(item, storeId, variantId)
  const now = roundQuantity(since.reduce((sofar, row) => sofar + row.quantity, quantity))
  return state.settings.allowNegativeStock === true ? now : Math.max(0, now)
}

/** Sizes that were added to an item share the stock that it had, until all of them are counted: then each has its own. */
function separateSizes(state: State, command: Command, refs: object, counted: Counted, { id }: Item): void {
  const item = findById(state.items, id) as Item
  const { storeId, lines, reason } = counted
  const inCommon = stockOf(item, storeId)
  const missing = (item.variants ?? []).filter(
    (variant) =>
      variant.active !== false && !lines.some((line) => line.item.id === id && line.variantId === variant.id),
  )
  if (inCommon !== 0 && missing.length) {
    fail('COUNT_EVERY_VARIANT', `${item.name}: ${missing.map(({ name }) => name).join(', ')}`)
  }
  const cost = recordedCost(state, id, storeId, null)
  if (inCommon !== 0) {
    applyStockChanges(state, [{ itemId: id, storeId, type: COUNT, reason, absolute: true, quantity: 0 }], command, refs)
  }
  keepByVariant(state, id, storeId)
  if (cost === null) return
  for (const variant of item.variants ?? []) recordCost(state, id, storeId, variant.id, cost)
}

export function applyCount(
  state: State,
  command: Command,
  refs: { refId: string; refType: string },
  counted: Counted,
): void {
  const { storeId, lines, reason, countedAt } = counted
  const changes = lines.map((line): StockChange => {
    const { item, variantId } = line
    const at = countedAt[line.key] ?? command.at
    const quantity = countedNow(state, line, storeId, at)
    return { itemId: item.id, variantId, storeId, type: COUNT, reason, absolute: true, quantity, countedAt: at }
  })
  const sized = lines.filter(({ item, variantId }) => variantId !== null && pooledAt(item, storeId))
  for (const item of new Set(sized.map((line) => line.item))) separateSizes(state, command, refs, counted, item)
  applyStockChanges(state, changes, command, refs)
}
