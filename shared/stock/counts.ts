import { sum } from '../core/money.ts'
import { rowsWithSince } from '../core/row-index.ts'
import { parseInstant, previousDayInUtc } from '../core/time.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { recordCost, recordedCost } from './average-cost.ts'
import { type CheckedLine, lineKey } from './document-lines.ts'
import type { SimpleDocument } from './document-rows.ts'
import { COUNT_TYPE, isCount, movedAt, parseCountTime, ZERO_COUNT_TYPE } from './last-count.ts'
import { applyStockChanges, itemHasVariants, pooledAt, splitByVariant, stockOf } from './ledger.ts'
import type { StockChange } from './rows.ts'

/** Stock counts. They apply as of the time when the shelf was counted, even if they arrive later. */

/** The counted quantity of one slot, and the time of the count. */
export interface SlotCount {
  item: Item
  variantId: string | null
  quantity: number
  at: string
}

interface StockCount {
  storeId: string
  type: string
  reason: string
  counts: readonly SlotCount[]
}

/** A count brought up to date with later movements. */
export interface CurrentCount extends SlotCount {
  /** Moved since the count. */
  movedQuantity: number
  /** In the slot now. */
  stock: number
}

/**
 * Count time by line key. A draft may be applied hours after the count, so a line keeps its time until its quantity
 * changes.
 */
export function lineCountTimes(lines: readonly CheckedLine[], stored: SimpleDocument | undefined, at: string) {
  const previousQuantities = new Map(stored?.lines.map((line) => [lineKey(line), line.quantity]))
  const lineTime = ({ key, quantity, data }: CheckedLine) =>
    (data.countedAt == null &&
      previousQuantities.get(key) === quantity &&
      (stored?.countedAt?.[key] ?? stored?.updatedAt)) ||
    parseCountTime(data.countedAt, at)
  return Object.fromEntries(lines.map((line) => [line.key, lineTime(line)]))
}

/** Movements of a slot since its count, without zeros that a full count set because nobody had counted it. */
function movementsSince(state: State, storeId: string, { item, variantId, at }: Omit<SlotCount, 'quantity'>) {
  const countInstant = parseInstant(at)
  const isPooled = pooledAt(item, storeId)
  // Movements are recorded after they happened, never before, so older rows can't matter.
  const movements = rowsWithSince(state.stockMovements, 'itemId', item.id, ['at', previousDayInUtc(countInstant)])
  return movements.filter((row) => {
    if (row.storeId !== storeId || row.type === ZERO_COUNT_TYPE || movedAt(row) <= countInstant) return false
    const movedVariantId = row.variantId ?? row.pooledVariantId ?? null
    return variantId === null ? isPooled || movedVariantId === null : movedVariantId === variantId
  })
}

/** Marks opening counts in the ledger; the same in every language. */
export const OPENING_REASON = 'Opening physical inventory'

/**
 * The current stock according to an opening count, but at least 0. Includes later sales and deliveries, but not the
 * differences that other counts recorded.
 */
export function openingStock(state: State, storeId: string, count: SlotCount): number {
  const movements = movementsSince(state, storeId, count).filter(
    (row) => row.reason !== OPENING_REASON && !isCount(row),
  )
  return Math.max(0, roundQuantity(count.quantity + sum(movements, (row) => row.quantity)))
}

/** Adds later movements to a count. If the slot was counted again since, the later count decides. */
function currentCount(state: State, storeId: string, count: SlotCount): CurrentCount {
  const { item, variantId, quantity } = count
  const movements = movementsSince(state, storeId, count)
  const laterCount = movements.filter(isCount).sort((a, b) => movedAt(b) - movedAt(a))[0]
  if (laterCount) {
    const stock = stockOf(item, storeId, variantId)
    // The slot's stock now dates from the later count.
    return {
      ...count,
      at: laterCount.countedAt ?? laterCount.at,
      stock,
      movedQuantity: roundQuantity(stock - quantity),
    }
  }
  const movedQuantity = roundQuantity(sum(movements, (row) => row.quantity))
  return { ...count, movedQuantity, stock: roundQuantity(quantity + movedQuantity) }
}

/** Lines of each applied count: first those of staff documents, then those of the office, both newest first. */
function* appliedCountLines({ documents, staffDocuments }: State, storeId: string) {
  for (const document of staffDocuments.toReversed()) {
    if (document.type !== COUNT_TYPE || !document.stockApplied || document.storeId !== storeId) continue
    yield document.lines.map((line) => ({ ...line, at: line.countedAt }))
  }
  for (const document of documents.toReversed()) {
    if (document.type !== COUNT_TYPE || !document.stockApplied || document.storeId !== storeId) continue
    const { countedAt, updatedAt } = document
    yield document.lines.map((line) => ({ ...line, at: countedAt?.[lineKey(line)] ?? updatedAt ?? '' }))
  }
}

/** The latest count of one size. It takes effect once all sizes of its item are counted. */
function findLatestCount(state: State, item: Item, storeId: string, variantId: string): SlotCount | undefined {
  let last: SlotCount | undefined
  for (const lines of appliedCountLines(state, storeId)) {
    const line = lines.find((row) => row.itemId === item.id && row.variantId === variantId)
    if (line?.at && (!last || parseInstant(line.at) > parseInstant(last.at))) {
      last = { item, variantId, quantity: line.quantity, at: line.at }
    }
  }
  return last
}

/**
 * Sizes that are added to an item share its stock until all of them are counted, in one count or in several; then each
 * has its own. Returns the earlier counts of the sizes that `counts` leaves out, or null if some were never counted
 * while there is stock.
 */
function findCountsOfOtherSizes(
  state: State,
  item: Item,
  storeId: string,
  counts: readonly SlotCount[],
): SlotCount[] | null {
  const missingSizes = (item.variants ?? []).filter(
    ({ id, active }) => active !== false && !counts.some((count) => count.item === item && count.variantId === id),
  )
  const earlierCounts = missingSizes.flatMap(({ id }) => findLatestCount(state, item, storeId, id) ?? [])
  return earlierCounts.length === missingSizes.length || stockOf(item, storeId) === 0 ? earlierCounts : null
}

/** Sets the shared stock to 0 and gives each size its own, at the shared cost. */
function separateSizes(
  state: State,
  command: Command,
  refs: object,
  { storeId, type, reason }: StockCount,
  { id }: Item,
): void {
  const cost = recordedCost(state, id, storeId, null)
  if (stockOf(findById(state.items, id) as Item, storeId) !== 0) {
    applyStockChanges(state, [{ itemId: id, storeId, type, reason, absolute: true, quantity: 0 }], command, refs)
  }
  splitByVariant(state, id, storeId)
  if (cost === null) return
  for (const variant of findById(state.items, id)?.variants ?? []) recordCost(state, id, storeId, variant.id, cost)
}

/**
 * Calculates the stock after a count. The stock of `incompleteItems` doesn't change yet: some of their sizes are still
 * to be counted.
 */
export function countResult(state: State, storeId: string, counts: readonly SlotCount[]) {
  const sizeCounts = counts.filter(({ item, variantId }) => variantId !== null && itemHasVariants(item))
  const pooledItems = new Set(sizeCounts.map(({ item }) => item).filter((item) => pooledAt(item, storeId)))
  const earlierCountsByItem = [...pooledItems].map(
    (item) => [item, findCountsOfOtherSizes(state, item, storeId, counts)] as const,
  )
  const incompleteItems = new Set(earlierCountsByItem.flatMap(([item, earlierCounts]) => (earlierCounts ? [] : item)))
  const allCounts = [...counts, ...earlierCountsByItem.flatMap(([, earlierCounts]) => earlierCounts ?? [])]
  return {
    slots: allCounts
      .filter(({ item }) => !incompleteItems.has(item))
      .map((count) => currentCount(state, storeId, count)),
    /** Items whose sizes now get stock of their own. */
    separatedItems: [...pooledItems].filter((item) => !incompleteItems.has(item)),
    incompleteItems,
  }
}

/**
 * Sets each slot to its counted stock, plus what moved since. If that is below zero, and the shop doesn't allow it, the
 * count is refused. With `atLeastZero`, the slot is set to 0 instead.
 */
export function applyCount(
  state: State,
  command: Command,
  refs: { refId: string; refType: string },
  count: StockCount,
  { atLeastZero = false } = {},
): void {
  const { storeId, type, reason, counts } = count
  const { slots, separatedItems } = countResult(state, storeId, counts)
  const changes = slots.map(({ item, variantId, at: countedAt, stock }): StockChange => {
    const quantity = atLeastZero && state.settings.allowNegativeStock !== true ? Math.max(0, stock) : stock
    return { itemId: item.id, variantId, storeId, type, reason, absolute: true, quantity, countedAt }
  })
  for (const item of separatedItems) separateSizes(state, command, refs, count, item)
  applyStockChanges(state, changes, command, refs)
}

/** Names of the sizes that must still be counted before the counted ones get stock of their own. */
export function sizesToCount(
  state: State,
  { storeId, lines }: { storeId: string; lines: ReadonlyArray<{ itemId: string; variantId?: string | null }> },
): string[] {
  const itemIds = new Set(lines.flatMap(({ itemId, variantId }) => (variantId ? itemId : [])))
  return state.items
    .filter((item) => itemIds.has(item.id) && pooledAt(item, storeId))
    .flatMap((item) =>
      (item.variants ?? [])
        .filter(({ id, active }) => active !== false && !findLatestCount(state, item, storeId, id))
        .map(({ name }) => `${item.name} · ${name}`),
    )
}
