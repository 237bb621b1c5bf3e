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
import { COUNT, countTime, isCount, movedAt, UNCOUNTED } from './last-count.ts'
import { applyStockChanges, itemHasVariants, keepByVariant, pooledAt, stockOf } from './ledger.ts'
import type { StockChange } from './rows.ts'

/** Stock counts: what lay on the shelf at the time of the count, whenever it arrives. */

/** What somebody counted of one slot, and when. */
export interface SlotCount {
  item: Item
  variantId: string | null
  quantity: number
  at: string
}

interface Counted {
  storeId: string
  type: string
  reason: string
  counts: readonly SlotCount[]
}

/** A count as it stands now. */
export interface SettledCount extends SlotCount {
  /** What moved since. */
  moved: number
  /** What the slot holds. */
  now: number
}

/** A draft may be applied hours after the shelf was counted: a line keeps its time for as long as its number stands. */
export function countTimes(lines: readonly CheckedLine[], stored: SimpleDocument | undefined, at: string) {
  const before = new Map(stored?.lines.map((line) => [lineKey(line), line.quantity]))
  const timeOf = ({ key, quantity, data }: CheckedLine) =>
    (data.countedAt == null && before.get(key) === quantity && (stored?.countedAt?.[key] ?? stored?.updatedAt)) ||
    countTime(data.countedAt, at)
  return Object.fromEntries(lines.map((line) => [line.key, timeOf(line)]))
}

/** What moved in a slot since somebody counted it. */
function movedSince(state: State, storeId: string, { item, variantId, at }: Omit<SlotCount, 'quantity'>) {
  const counted = parseInstant(at)
  const isPooled = pooledAt(item, storeId)
  // A movement is written down after it happened, and never before.
  const written = rowsWithSince(state.stockMovements, 'itemId', item.id, ['at', previousDayInUtc(counted)])
  return written.filter((row) => {
    if (row.storeId !== storeId || row.type === UNCOUNTED || movedAt(row) <= counted) return false
    const moved = row.variantId ?? row.pooledVariantId ?? null
    return variantId === null ? isPooled || moved === null : moved === variantId
  })
}

/** Tells an opening count from later ones in the ledger, whatever the language. */
export const OPENING = 'Opening physical inventory'

/** What lies there by an opening count: what sold since then is gone, and what somebody else counted isn't added to it. */
export function openingStock(state: State, storeId: string, count: SlotCount): number {
  const moved = movedSince(state, storeId, count).filter((row) => row.reason !== OPENING && !isCount(row))
  return Math.max(0, roundQuantity(count.quantity + sum(moved, (row) => row.quantity)))
}

/** What a slot holds now, by a count of some time ago: what moved since then stays moved, and a later count rules. */
function settled(state: State, storeId: string, count: SlotCount): SettledCount {
  const { item, variantId, quantity } = count
  const since = movedSince(state, storeId, count)
  const later = since.filter(isCount).sort((a, b) => movedAt(b) - movedAt(a))[0]
  if (later) {
    const now = stockOf(item, storeId, variantId)
    // What tells of the slot from here on is the later count, not this one.
    return { ...count, at: later.countedAt ?? later.at, now, moved: roundQuantity(now - quantity) }
  }
  const moved = roundQuantity(sum(since, (row) => row.quantity))
  return { ...count, moved, now: roundQuantity(quantity + moved) }
}

/** Every count that was applied, the newest first, whoever wrote it. */
function* appliedCounts({ documents, staffDocuments }: State, storeId: string) {
  for (const document of staffDocuments.toReversed()) {
    if (document.type !== COUNT || !document.stockApplied || document.storeId !== storeId) continue
    yield document.lines.map((line) => ({ ...line, at: line.countedAt }))
  }
  for (const document of documents.toReversed()) {
    if (document.type !== COUNT || !document.stockApplied || document.storeId !== storeId) continue
    const { countedAt, updatedAt } = document
    yield document.lines.map((line) => ({ ...line, at: countedAt?.[lineKey(line)] ?? updatedAt ?? '' }))
  }
}

/** What earlier counts said of one size, while the sizes of its item still shared their stock. */
function earlierCount(state: State, item: Item, storeId: string, variantId: string): SlotCount | undefined {
  let last: SlotCount | undefined
  for (const lines of appliedCounts(state, storeId)) {
    const line = lines.find((row) => row.itemId === item.id && row.variantId === variantId)
    if (line?.at && (!last || parseInstant(line.at) > parseInstant(last.at))) {
      last = { item, variantId, quantity: line.quantity, at: line.at }
    }
  }
  return last
}

/**
 * Sizes that were added to an item share the stock that it had, until all of them are counted, in one count or in several:
 * then each has its own. Gives what was counted of the others before, and nothing while some are still to count.
 */
function otherSizes(state: State, item: Item, storeId: string, counts: readonly SlotCount[]): SlotCount[] | null {
  const missing = (item.variants ?? []).filter(
    ({ id, active }) => active !== false && !counts.some((count) => count.item === item && count.variantId === id),
  )
  const others = missing.flatMap(({ id }) => earlierCount(state, item, storeId, id) ?? [])
  return others.length === missing.length || stockOf(item, storeId) === 0 ? others : null
}

/** Empties what was in common, and gives each size a stock of its own at the cost that it had. */
function separate(
  state: State,
  command: Command,
  refs: object,
  { storeId, type, reason }: Counted,
  { id }: Item,
): void {
  const cost = recordedCost(state, id, storeId, null)
  if (stockOf(findById(state.items, id) as Item, storeId) !== 0) {
    applyStockChanges(state, [{ itemId: id, storeId, type, reason, absolute: true, quantity: 0 }], command, refs)
  }
  keepByVariant(state, id, storeId)
  if (cost === null) return
  for (const variant of findById(state.items, id)?.variants ?? []) recordCost(state, id, storeId, variant.id, cost)
}

/** What a count makes of the stock: its slots as they stand now, and the items whose sizes are still to count. */
export function countResult(state: State, storeId: string, counts: readonly SlotCount[]) {
  const sized = counts.filter(({ item, variantId }) => variantId !== null && itemHasVariants(item))
  const shared = new Set(sized.map(({ item }) => item).filter((item) => pooledAt(item, storeId)))
  const others = [...shared].map((item) => [item, otherSizes(state, item, storeId, counts)] as const)
  const waiting = new Set(others.flatMap(([item, rows]) => (rows ? [] : item)))
  const all = [...counts, ...others.flatMap(([, rows]) => rows ?? [])]
  return {
    slots: all.filter(({ item }) => !waiting.has(item)).map((count) => settled(state, storeId, count)),
    /** Their sizes get stock of their own. */
    separated: [...shared].filter((item) => !waiting.has(item)),
    waiting,
  }
}

/** Sets each slot to what the shelf holds. One that would fall below zero is refused, unless the count gives in. */
export function applyCount(
  state: State,
  command: Command,
  refs: { refId: string; refType: string },
  counted: Counted,
  { atLeastZero = false } = {},
): void {
  const { storeId, type, reason, counts } = counted
  const { slots, separated } = countResult(state, storeId, counts)
  const changes = slots.map(({ item, variantId, at: countedAt, now }): StockChange => {
    const quantity = atLeastZero && state.settings.allowNegativeStock !== true ? Math.max(0, now) : now
    return { itemId: item.id, variantId, storeId, type, reason, absolute: true, quantity, countedAt }
  })
  for (const item of separated) separate(state, command, refs, counted, item)
  applyStockChanges(state, changes, command, refs)
}

/** The sizes that a count left out, of items whose sizes still share one stock: until then its numbers wait. */
export function sizesToCount(
  state: State,
  { storeId, lines }: { storeId: string; lines: ReadonlyArray<{ itemId: string; variantId?: string | null }> },
): string[] {
  const items = new Set(lines.flatMap(({ itemId, variantId }) => (variantId ? itemId : [])))
  return state.items
    .filter((item) => items.has(item.id) && pooledAt(item, storeId))
    .flatMap((item) =>
      (item.variants ?? [])
        .filter(({ id, active }) => active !== false && !earlierCount(state, item, storeId, id))
        .map(({ name }) => `${item.name} · ${name}`),
    )
}
