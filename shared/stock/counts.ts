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

/** What somebody counted of one slot, and when. */
interface SlotCount extends Pick<CheckedLine, 'item' | 'variantId' | 'quantity'> {
  at: string
}

/** A draft may be applied hours after the shelf was counted: a line keeps its time for as long as its number stands. */
export function countTimes(lines: readonly CheckedLine[], stored: SimpleDocument | undefined, at: string) {
  const before = new Map(stored?.lines.map((line) => [lineKey(line), line.quantity]))
  const timeOf = ({ key, quantity }: CheckedLine) =>
    (before.get(key) === quantity && (stored?.countedAt?.[key] ?? stored?.updatedAt)) || at
  return Object.fromEntries(lines.map((line) => [line.key, timeOf(line)]))
}

/** What a slot holds now, by a count of some time ago: what moved since then stays moved, and a later count rules. */
function countedNow(state: State, { item, variantId, quantity, at }: SlotCount, storeId: string): number {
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

/** What an earlier count said of one size, while the sizes of its item still shared their stock. */
function earlierCount({ documents }: State, item: Item, storeId: string, variantId: string): SlotCount | undefined {
  for (let index = documents.length - 1; index >= 0; index--) {
    const count = documents[index]
    if (count?.type !== COUNT || !count.stockApplied || count.storeId !== storeId) continue
    const line = count.lines.find((row) => row.itemId === item.id && row.variantId === variantId)
    const at = line && (count.countedAt?.[lineKey(line)] ?? count.updatedAt)
    if (at) return { item, variantId, quantity: line.quantity, at }
  }
  return undefined
}

/**
 * Sizes that were added to an item share the stock that it had, until all of them are counted, in one count or in several:
 * then each has its own. Gives what was counted of the others before, and nothing while some are still to count.
 */
function otherSizes(state: State, item: Item, { storeId, lines }: Counted): SlotCount[] | null {
  const missing = (item.variants ?? []).filter(
    ({ id, active }) => active !== false && !lines.some((line) => line.item === item && line.variantId === id),
  )
  const others = missing.flatMap(({ id }) => earlierCount(state, item, storeId, id) ?? [])
  return others.length === missing.length || stockOf(item, storeId) === 0 ? others : null
}

/** Empties what was in common, and gives each size a stock of its own at the cost that it had. */
function separate(state: State, command: Command, refs: object, { storeId, reason }: Counted, { id }: Item): void {
  const cost = recordedCost(state, id, storeId, null)
  if (stockOf(findById(state.items, id) as Item, storeId) !== 0) {
    applyStockChanges(state, [{ itemId: id, storeId, type: COUNT, reason, absolute: true, quantity: 0 }], command, refs)
  }
  keepByVariant(state, id, storeId)
  if (cost === null) return
  for (const variant of findById(state.items, id)?.variants ?? []) recordCost(state, id, storeId, variant.id, cost)
}

export function applyCount(
  state: State,
  command: Command,
  refs: { refId: string; refType: string },
  counted: Counted,
): void {
  const { storeId, lines, reason, countedAt } = counted
  const sized = lines.filter(({ item, variantId }) => variantId !== null && pooledAt(item, storeId))
  const others = new Map(
    [...new Set(sized.map(({ item }) => item))].map((item) => [item, otherSizes(state, item, counted)]),
  )
  const counts = [
    ...lines.map((line): SlotCount => ({ ...line, at: countedAt[line.key] ?? command.at })),
    ...[...others.values()].flatMap((rows) => rows ?? []),
  ]
  const changes = counts
    .filter(({ item }) => others.get(item) !== null)
    .map((count): StockChange => {
      const { item, variantId, at } = count
      const quantity = countedNow(state, count, storeId)
      return { itemId: item.id, variantId, storeId, type: COUNT, reason, absolute: true, quantity, countedAt: at }
    })
  for (const [item, rows] of others) if (rows) separate(state, command, refs, counted, item)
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
