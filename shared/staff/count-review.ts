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
import { keptSlots } from '../stock/slots.ts'
import { inScope, staffLineKey } from './lines.ts'
import type { CountComparison, CountSession, StaffDocument, UncountedStock } from './rows.ts'

/** What a submitted count makes of the stock: shown to the manager who reads it, and done when they approve it. */

export type CountDocument = Extract<StaffDocument, { type: 'inventory_count' }>

/** The places of a shop are counted one after the other; what was found weeks ago is no part of this count. */
const ONE_COUNT = 3 * 24 * 3_600_000

/** Its words and numbers: "Rak 1" and "rak-1" are one place, "Rak 1-2" and "Rak 12" are two. */
const placeOf = ({ data }: CountDocument) =>
  data.area
    .toLowerCase()
    .match(/\d+|[^\d\s\p{P}]+/gu)
    ?.join(' ')
const isCounted = (document: StaffDocument): document is CountDocument => document.type === 'inventory_count'

/** Counts of the same session, in other places, that were approved. */
function elsewhere({ staffDocuments }: State, { id, storeId, data, submittedAt }: CountDocument): CountDocument[] {
  const { sessionId } = data
  if (!sessionId) return []
  const isNear = (row: CountDocument) => Math.abs(parseInstant(row.submittedAt) - parseInstant(submittedAt)) < ONE_COUNT
  return staffDocuments
    .filter(isCounted)
    .filter(
      (row) => row.id !== id && row.storeId === storeId && row.data.sessionId === sessionId && row.status === 'applied',
    )
    .filter(isNear)
}

/**
 * Who found how much of a line in this session, the last one last. What lay in several places adds up, and a place that was
 * counted again counts once. Whoever named no place may have been at any: they replace what was counted before, and are
 * replaced by what was counted since.
 */
export function countsOf(state: State, document: CountDocument, line: CountDocument['lines'][number]) {
  const found = [...elsewhere(state, document), document]
    .flatMap((by) => {
      const { quantity, countedAt } = by.lines.find((row) => staffLineKey(row) === staffLineKey(line)) ?? {}
      return countedAt === undefined ? [] : { by, place: placeOf(by), quantity: quantity ?? 0, countedAt }
    })
    .sort((a, b) => parseInstant(a.countedAt) - parseInstant(b.countedAt))
  return found.map((count, at) => {
    const later = found.slice(at + 1)
    return { ...count, counts: !later.some(({ place }) => !place || !count.place || place === count.place) }
  })
}

function slotCounts(state: State, document: CountDocument): SlotCount[] {
  return document.lines.flatMap((line): SlotCount | [] => {
    const item = findById(state.items, line.itemId)
    if (!item) return []
    const found = countsOf(state, document, line).filter(({ counts }) => counts)
    const quantity = roundQuantity(sum(found, (count) => count.quantity))
    return { item, variantId: line.variantId, quantity, at: found.at(-1)?.countedAt ?? line.countedAt }
  })
}

/** One row for each slot: sizes that still share their stock are compared together. */
export function countComparison(state: State, document: CountDocument): CountComparison[] {
  const { storeId } = document
  const counts = slotCounts(state, document)
  const { slots, waiting } = countResult(state, storeId, counts)
  const groups = new Map<string, CurrentCount[]>()
  const add = (count: CurrentCount) => {
    const variantId = pooledAt(count.item, storeId) ? null : count.variantId
    const key = staffLineKey({ itemId: count.item.id, variantId })
    groups.set(key, [...(groups.get(key) ?? []), count])
  }
  for (const count of counts) {
    if (!waiting.has(count.item)) continue
    add({ ...count, movedQuantity: 0, stock: 0 })
  }
  for (const count of slots) add(count)
  const rows = [...groups.values()].map((group): CountComparison => {
    const [{ item, variantId: named, at }] = group as [CurrentCount]
    const variantId = pooledAt(item, storeId) ? null : named
    const total = (read: (count: CurrentCount) => number) => roundQuantity(sum(group, read))
    const expectedAtReview = stockOf(item, storeId, variantId)
    const counted = total((count) => count.quantity)
    // Until all its sizes are counted, their stock in common stays as it is.
    const appliedQuantity = waiting.has(item) ? expectedAtReview : total((count) => count.stock)
    return {
      itemId: item.id,
      variantId,
      counted,
      countedAt: at,
      movementsAfterCount: waiting.has(item) ? 0 : total((count) => count.movedQuantity),
      appliedQuantity,
      expectedAtReview,
      difference: roundQuantity(appliedQuantity - expectedAtReview),
    }
  })
  // What left the catalogue since changes nothing.
  const gone = document.lines.filter(({ itemId }) => !findById(state.items, itemId))
  for (const { itemId, variantId, quantity: counted, countedAt } of gone) {
    const nothing = { movementsAfterCount: 0, appliedQuantity: 0, expectedAtReview: 0, difference: 0 }
    rows.push({ itemId, variantId, counted, countedAt, ...nothing })
  }
  const order = new Map(document.lines.map(({ itemId }, index) => [itemId, index]))
  return rows.sort((a, b) => (order.get(a.itemId) ?? 0) - (order.get(b.itemId) ?? 0))
}

/** What each difference is worth. */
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

/** Stock of a full count that nobody found. */
export function countUncounted(state: State, session: CountSession | null | undefined): UncountedStock[] {
  if (!session) return []
  const { storeId, scope } = session
  const counted = new Set<string>()
  for (const document of state.staffDocuments) {
    if (!isCounted(document) || document.data.sessionId !== session.id || document.status === 'rejected') continue
    for (const line of document.lines) counted.add(line.itemId).add(staffLineKey(line))
  }
  const isFound = (item: Item, variantId: string | null) =>
    counted.has(variantId === null ? item.id : staffLineKey({ itemId: item.id, variantId }))
  return keptSlots(state, { storeId })
    .filter(({ item, variantId, quantity }) => {
      if (quantity === 0 || item.active === false || !inScope(scope, item)) return false
      return findById(item.variants, variantId)?.active !== false && !isFound(item, variantId)
    })
    .map(({ item, variantId, quantity }) => {
      const { unitCost, source } = costOf(state, item, storeId, variantId)
      const value = stockValue(quantity, unitCost)
      return { itemId: item.id, variantId, expected: quantity, unitCost, value, costSource: source }
    })
}

/** Sets the stock to what was found, and where the manager says so, to nothing where nobody found any. */
export function applyStaffCount(
  state: State,
  command: Command,
  document: CountDocument,
  missing: readonly UncountedStock[],
): void {
  const { id, storeId, submittedAt } = document
  const refs = { refId: id, refType: 'staff_document' }
  const reason = `inventory_count ${id}`
  // Both are read before either is written.
  const counts = slotCounts(state, document)
  applyCount(state, command, refs, { storeId, type: STAFF_COUNT_TYPE, reason, counts })
  const none = missing.flatMap(({ itemId, variantId }): SlotCount | [] => {
    const item = findById(state.items, itemId)
    return item ? { item, variantId, quantity: 0, at: submittedAt } : []
  })
  const nothing = { storeId, type: ZERO_COUNT_TYPE, reason: `${reason} uncounted`, counts: none }
  if (none.length) applyCount(state, command, refs, nothing, { atLeastZero: true })
}
