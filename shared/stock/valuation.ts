import { groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { newestWith, rowsBetween } from '../core/row-index.ts'
import { parseInstant, previousDayInUtc } from '../core/time.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import { getOrCreate } from '../receipts/amounts.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { costOf, referenceCost, stockValue } from './average-cost.ts'
import { periodOf } from './period.ts'
import type { CostSource, StockMovement } from './rows.ts'
import { type KeptSlot, keptSlots, slotPrice } from './slots.ts'
import { variantLabel } from './thresholds.ts'

/** What the stock is worth at cost: now, and as it stood at a past date. */

interface UnitValue {
  unitCost: number
  source: CostSource
}

function valuedSlot({ item, variantId, storeId }: KeptSlot, quantity: number, cost: UnitValue) {
  return {
    itemId: item.id,
    name: item.name,
    variantId,
    variantName: variantLabel(item, variantId),
    storeId,
    quantity,
    ...cost,
    value: stockValue(quantity, cost.unitCost),
  }
}

export type ValuedSlot = ReturnType<typeof valuedSlot>

const countOf = (rows: readonly ValuedSlot[], test: (source: CostSource) => boolean) =>
  rows.filter((row) => test(row.source)).length

export function stockValuation(state: State, storeId: string | null = null) {
  const rows = keptSlots(state, { storeId })
    .filter((slot) => slot.quantity !== 0)
    .map((slot) => valuedSlot(slot, slot.quantity, costOf(state, slot.item, slot.storeId, slot.variantId)))
  return {
    rows,
    totals: {
      value: sum(rows, (row) => row.value),
      slots: rows.length,
      withoutCost: countOf(rows, (source) => source === 'none'),
      estimated: countOf(rows, (source) => source === 'reference'),
    },
  }
}

export interface PastValuationRow extends ValuedSlot {
  categoryId: string | null
  estimated: boolean
  retailValue: number
}

interface ValuationFilter {
  storeId?: string | null
  /** A day, counted to its end, or an instant; now when absent. */
  asOf?: string | null
  timeZone?: string | null
}

const slotKey = (storeId: string, variantId: string | null) => (variantId ? `${storeId}|${variantId}` : storeId)

/** What the ledger says of a slot since a moment. */
interface SlotPast {
  moved: number
  /** Whether a cost was written. */
  costed: boolean
}

/** By item, then by slot. */
function pastOf(state: State, to: number): Map<string, Map<string, SlotPast>> {
  const items = new Map<string, Map<string, SlotPast>>()
  // Nothing has moved since now.
  if (to === Infinity) return items
  for (const row of rowsBetween(state.stockMovements, 'at', previousDayInUtc(to))) {
    if (!(parseInstant(row.at) > to)) continue
    const slots = getOrCreate(items, row.itemId, () => new Map<string, SlotPast>())
    const past = getOrCreate(slots, slotKey(row.storeId, row.variantId), () => ({ moved: 0, costed: false }))
    past.moved += row.quantity
    past.costed ||= row.costAfter !== undefined
  }
  return items
}

/** The last row by then that wrote a cost. */
function lastCosted(state: State, { item, variantId, storeId }: KeptSlot, to: number): StockMovement | undefined {
  const key = slotKey(storeId, variantId)
  for (const row of newestWith(state.stockMovements, 'itemId', item.id)) {
    if (row.costAfter !== undefined && slotKey(row.storeId, row.variantId) === key && parseInstant(row.at) <= to)
      return row
  }
  return undefined
}

/** What a unit cost at that time: history is never valued at a cost that came later. */
function costThen(state: State, slot: KeptSlot, past: SlotPast | undefined, to: number): UnitValue {
  const { item, storeId, variantId } = slot
  if (!past?.costed) return costOf(state, item, storeId, variantId)
  const last = lastCosted(state, slot, to)
  if (last?.costAfter === undefined) {
    const unitCost = referenceCost(item, variantId)
    return { unitCost, source: unitCost > 0 ? 'reference' : 'none' }
  }
  // A correction names the source of the cost that it took the place of.
  const source = last.type === 'cost_correction' ? 'average' : (last.costSource ?? 'average')
  return { unitCost: last.costAfter, source }
}

const byCategory = (state: State, rows: readonly PastValuationRow[]) =>
  [...groupBy(rows, ({ categoryId }) => categoryId ?? '')].map(([id, group]) => ({
    categoryId: id || null,
    name: findById(state.categories, id)?.name ?? '',
    value: sum(group, (row) => row.value),
    retailValue: sum(group, (row) => row.retailValue),
    slots: group.length,
  }))

export function valuationAt(state: State, filter: ValuationFilter = {}) {
  const { to } = periodOf(null, filter.asOf, filter.timeZone || shopTimeZone(state))
  const storeId = filter.storeId || null
  const items = pastOf(state, to)
  const rows = keptSlots(state, { storeId }).flatMap((slot): PastValuationRow[] => {
    const { item, variantId } = slot
    const past = items.get(item.id)?.get(slotKey(slot.storeId, variantId))
    const quantity = roundQuantity(slot.quantity - (past?.moved ?? 0))
    if (quantity === 0) return []
    const row = valuedSlot(slot, quantity, costThen(state, slot, past, to))
    const retailValue = stockValue(quantity, slotPrice(item, variantId))
    return [{ ...row, categoryId: item.categoryId || null, estimated: row.source !== 'average', retailValue }]
  })
  const withoutCost = rows.filter((row) => row.source === 'none')
  return {
    asOf: filter.asOf || null,
    storeId,
    rows,
    byCategory: byCategory(state, rows),
    withoutCost,
    totals: {
      value: sum(rows, (row) => row.value),
      retailValue: sum(rows, (row) => row.retailValue),
      slots: rows.length,
      withoutCost: withoutCost.length,
      estimated: countOf(rows, (source) => source !== 'average'),
    },
  }
}

export type PastValuation = ReturnType<typeof valuationAt>
