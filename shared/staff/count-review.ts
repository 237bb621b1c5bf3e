import { sum } from '../core/money.ts'
import { parseInstant } from '../core/time.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { averageCosting, costOf, stockValue } from '../stock/average-cost.ts'
import { applyCount, type CurrentCount, countResult, type SlotCount } from '../stock/counts.ts'
import { STAFF_COUNT_TYPE, ZERO_COUNT_TYPE } from '../stock/last-count.ts'
import { pooledAt, stockOf } from '../stock/ledger.ts'
import { trackedSlots } from '../stock/slots.ts'
import { isInScope, staffLineKey } from './lines.ts'
import type { CountComparison, CountSession, StaffDocument, UncountedStock } from './rows.ts'

/** The effect of a submitted count on the stock: shown to the manager, and applied when they approve it. */

export type CountDocument = Extract<StaffDocument, { type: 'inventory_count' }>

/** Counts of one session that lie further apart are separate counts: they don't add up. */
const MAX_COUNT_SPAN_MS = 3 * 24 * 3_600_000

/** Reduces an area to its words and numbers: "Rak 1" and "rak-1" are the same, "Rak 1-2" and "Rak 12" aren't. */
const areaKey = ({ data }: CountDocument) =>
  data.area
    .toLowerCase()
    .match(/\d+|[^\d\s\p{P}]+/gu)
    ?.join(' ')
const isCountDocument = (document: StaffDocument): document is CountDocument => document.type === 'inventory_count'

/** Other counts of the same session that a manager approved, if less than three days lie between them and this one. */
function otherAppliedCounts(
  { staffDocuments }: State,
  { id, storeId, data, submittedAt }: CountDocument,
): CountDocument[] {
  const { sessionId } = data
  if (!sessionId) return []
  const isNear = (row: CountDocument) =>
    Math.abs(parseInstant(row.submittedAt) - parseInstant(submittedAt)) < MAX_COUNT_SPAN_MS
  return staffDocuments
    .filter(isCountDocument)
    .filter(
      (row) => row.id !== id && row.storeId === storeId && row.data.sessionId === sessionId && row.status === 'applied',
    )
    .filter(isNear)
}

/**
 * All counts of a line in the session of this document, the latest last. `isIncluded` is false if a later one replaces
 * it: different areas add up, and a new count of an area replaces the earlier one. A count without an area may have
 * been anywhere: it replaces all earlier counts, and any later count replaces it.
 */
export function lineCounts(state: State, document: CountDocument, line: CountDocument['lines'][number]) {
  const counts = [...otherAppliedCounts(state, document), document]
    .flatMap((source) => {
      const { quantity, countedAt } = source.lines.find((row) => staffLineKey(row) === staffLineKey(line)) ?? {}
      return countedAt === undefined ? [] : { source, place: areaKey(source), quantity: quantity ?? 0, countedAt }
    })
    .sort((a, b) => parseInstant(a.countedAt) - parseInstant(b.countedAt))
  return counts.map((count, index) => {
    const laterCounts = counts.slice(index + 1)
    return { ...count, isIncluded: !laterCounts.some(({ place }) => !place || !count.place || place === count.place) }
  })
}

/** The quantity of each line, by all counts of the session that still apply. */
function slotCounts(state: State, document: CountDocument): SlotCount[] {
  return document.lines.flatMap((line): SlotCount | [] => {
    const item = findById(state.items, line.itemId)
    if (!item) return []
    const includedCounts = lineCounts(state, document, line).filter(({ isIncluded }) => isIncluded)
    const quantity = roundQuantity(sum(includedCounts, (count) => count.quantity))
    return { item, variantId: line.variantId, quantity, at: includedCounts.at(-1)?.countedAt ?? line.countedAt }
  })
}

/** Returns one row for each slot: sizes that still share their stock are compared together. */
export function countComparison(state: State, document: CountDocument): CountComparison[] {
  const { storeId } = document
  const counts = slotCounts(state, document)
  const { slots, incompleteItems } = countResult(state, storeId, counts)
  const groups = new Map<string, CurrentCount[]>()
  const addToGroup = (count: CurrentCount) => {
    const variantId = pooledAt(count.item, storeId) ? null : count.variantId
    const key = staffLineKey({ itemId: count.item.id, variantId })
    groups.set(key, [...(groups.get(key) ?? []), count])
  }
  for (const count of counts) {
    if (!incompleteItems.has(count.item)) continue
    addToGroup({ ...count, movedQuantity: 0, stock: 0 })
  }
  for (const count of slots) addToGroup(count)
  const rows = [...groups.values()].map((group): CountComparison => {
    const [{ item, variantId: namedVariantId, at }] = group as [CurrentCount]
    const variantId = pooledAt(item, storeId) ? null : namedVariantId
    const total = (getQuantity: (count: CurrentCount) => number) => roundQuantity(sum(group, getQuantity))
    const expectedAtReview = stockOf(item, storeId, variantId)
    const counted = total((count) => count.quantity)
    // Shared stock stays as it is until all sizes are counted.
    const appliedQuantity = incompleteItems.has(item) ? expectedAtReview : total((count) => count.stock)
    return {
      itemId: item.id,
      variantId,
      counted,
      countedAt: at,
      movementsAfterCount: incompleteItems.has(item) ? 0 : total((count) => count.movedQuantity),
      appliedQuantity,
      expectedAtReview,
      difference: roundQuantity(appliedQuantity - expectedAtReview),
    }
  })
  // Items that were deleted since change no stock.
  const deletedLines = document.lines.filter(({ itemId }) => !findById(state.items, itemId))
  for (const { itemId, variantId, quantity: counted, countedAt } of deletedLines) {
    const noChange = { movementsAfterCount: 0, appliedQuantity: 0, expectedAtReview: 0, difference: 0 }
    rows.push({ itemId, variantId, counted, countedAt, ...noChange })
  }
  const order = new Map(document.lines.map(({ itemId }, index) => [itemId, index]))
  return rows.sort((a, b) => (order.get(a.itemId) ?? 0) - (order.get(b.itemId) ?? 0))
}

/** Adds the value of each difference, if the shop uses average costs or the session has a mode. */
export function valuedComparison(state: State, document: CountDocument, session: CountSession | undefined) {
  const rows = countComparison(state, document)
  if (!averageCosting(state) && !session?.mode) return rows
  return rows.map((row): CountComparison => {
    const item = findById(state.items, row.itemId)
    if (!item) return row
    const { unitCost, source } = costOf(state, item, document.storeId, row.variantId)
    return { ...row, unitCost, value: stockValue(row.difference, unitCost), costSource: source }
  })
}

/** Lists the stock in the scope of a session that nobody has counted. */
export function countUncounted(state: State, session: CountSession | null | undefined): UncountedStock[] {
  if (!session) return []
  const { storeId, scope } = session
  const countedKeys = new Set<string>()
  for (const document of state.staffDocuments) {
    if (!isCountDocument(document) || document.data.sessionId !== session.id || document.status === 'rejected') continue
    for (const line of document.lines) countedKeys.add(line.itemId).add(staffLineKey(line))
  }
  const isCounted = (item: Item, variantId: string | null) =>
    countedKeys.has(variantId === null ? item.id : staffLineKey({ itemId: item.id, variantId }))
  return trackedSlots(state, { storeId })
    .filter(
      ({ item, variantId, quantity }) =>
        quantity !== 0 && item.active !== false && isInScope(scope, item) && !isCounted(item, variantId),
    )
    .map(({ item, variantId, quantity }) => {
      const { unitCost, source } = costOf(state, item, storeId, variantId)
      const value = stockValue(quantity, unitCost)
      return { itemId: item.id, variantId, expected: quantity, unitCost, value, costSource: source }
    })
}

/**
 * Sets the stock to the counted quantities, and that of `uncounted` goods to zero. What moved since is added to both.
 */
export function applyStaffCount(
  state: State,
  command: Command,
  document: CountDocument,
  uncounted: readonly UncountedStock[],
): void {
  const { id, storeId, submittedAt } = document
  const refs = { refId: id, refType: 'staff_document' }
  const reason = `inventory_count ${id}`
  // Read before the stock changes below.
  const counts = slotCounts(state, document)
  applyCount(state, command, refs, { storeId, type: STAFF_COUNT_TYPE, reason, counts })
  const zeroCounts = uncounted.flatMap(({ itemId, variantId }): SlotCount | [] => {
    const item = findById(state.items, itemId)
    return item ? { item, variantId, quantity: 0, at: submittedAt } : []
  })
  const zeroing = { storeId, type: ZERO_COUNT_TYPE, reason: `${reason} uncounted`, counts: zeroCounts }
  if (zeroCounts.length) applyCount(state, command, refs, zeroing, { atLeastZero: true })
}
