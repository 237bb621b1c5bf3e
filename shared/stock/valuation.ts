/*
 * Prices each tracked slot at its unit cost and adds up the rows. The current valuation uses
 * quantities and costs as they stand; the past one starts from today's quantities and takes off
 * what moved since. It searches old movements for a cost only if a later one recorded a new cost.
 * The past valuation is a generator that yields between rows, so a caller can spread the work,
 * while valuationAt runs it in one go.
 */
import { getOrCreate, groupBy } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import { eachSince, newestWith } from '../core/row-index.ts'
import { parseInstant, previousDayInUtc } from '../core/time.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { costOf, referenceCost, stockValue } from './average-cost.ts'
import { parsePeriod } from './period.ts'
import type { CostSource, StockMovement } from './rows.ts'
import { slotPrice, type TrackedSlot, trackedSlots } from './slots.ts'
import { variantLabel } from './thresholds.ts'

/** Value of the stock at cost, now or at a past date. */

interface UnitValue {
  unitCost: number
  source: CostSource
}

function valuedSlot({ item, variantId, storeId }: TrackedSlot, quantity: number, cost: UnitValue) {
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

const countBySource = (rows: readonly ValuedSlot[], test: (source: CostSource) => boolean) =>
  rows.filter((row) => test(row.source)).length

/**
 * Empty slots are left out, but negative ones stay. Here `estimated` counts reference costs only,
 * so it doesn't overlap with `withoutCost`.
 */
export function stockValuation(state: State, storeId: string | null = null) {
  const rows = trackedSlots(state, { storeId })
    .filter((slot) => slot.quantity !== 0)
    .map((slot) => valuedSlot(slot, slot.quantity, costOf(state, slot.item, slot.storeId, slot.variantId)))
  return {
    rows,
    totals: {
      value: sum(rows, (row) => row.value),
      slots: rows.length,
      withoutCost: countBySource(rows, (source) => source === 'none'),
      estimated: countBySource(rows, (source) => source === 'reference'),
    },
  }
}

export interface PastValuationRow extends ValuedSlot {
  categoryId: string | null
  /**
   * True for any source but 'average', so also for a row without a cost.
   */
  estimated: boolean
  /**
   * Uses the item's price in the given state, not the price at the past date.
   */
  retailValue: number
}

interface ValuationFilter {
  storeId?: string | null
  /** An instant, or a day, which counts to its end; now if omitted. */
  asOf?: string | null
  timeZone?: string | null
}

/**
 * Movements and slots must build the key in the same way, or changes aren't found. A missing
 * variant leaves just the store id.
 */
const slotKey = (storeId: string, variantId: string | null) => (variantId ? `${storeId}|${variantId}` : storeId)

/** Changes of a slot since the date of a valuation. */
interface SlotChanges {
  quantity: number
  /** A movement recorded a cost. */
  hasCost: boolean
}

/** Changes by item id, then by slot key. */
function* changesSince(state: State, instant: number): Generator<void, Map<string, Map<string, SlotChanges>>> {
  const items = new Map<string, Map<string, SlotChanges>>()
  // Nothing has moved since now.
  if (instant === Infinity) return items
  // Starting a day early is a coarse bound; the comparison of instants below decides exactly.
  for (const row of eachSince(state.stockMovements, 'at', previousDayInUtc(instant))) {
    yield
    // A movement at the instant itself belongs to the past stock, so it isn't taken off.
    if (!(parseInstant(row.at) > instant)) continue
    const slots = getOrCreate(items, row.itemId, () => new Map<string, SlotChanges>())
    const changes = getOrCreate(slots, slotKey(row.storeId, row.variantId), () => ({ quantity: 0, hasCost: false }))
    changes.quantity += row.quantity
    // One recorded cost is enough: the current cost may then differ from the past one.
    changes.hasCost ||= row.costAfter !== undefined
  }
  return items
}

/** The last movement until `to` that recorded a cost. */
function* lastCostMovement(
  state: State,
  { item, variantId, storeId }: TrackedSlot,
  to: number,
): Generator<void, StockMovement | undefined> {
  const key = slotKey(storeId, variantId)
  // Newest first, so the first match is the cost that applied at `to`. Movements of the item's
  // other slots are passed over.
  for (const row of newestWith(state.stockMovements, 'itemId', item.id)) {
    yield
    if (row.costAfter !== undefined && slotKey(row.storeId, row.variantId) === key && parseInstant(row.at) <= to)
      return row
  }
  return undefined
}

/** Unit cost at a past time. Costs that were recorded later don't count. */
function* costAt(
  state: State,
  slot: TrackedSlot,
  changes: SlotChanges | undefined,
  to: number,
): Generator<void, UnitValue> {
  const { item, storeId, variantId } = slot
  // No cost was recorded since, so the current one still applies and the search is spared.
  if (!changes?.hasCost) return costOf(state, item, storeId, variantId)
  const last = yield* lastCostMovement(state, slot, to)
  // The slot got its first recorded cost after `to`, so the item's reference cost stands in. If
  // that is 0, the slot counts as having no cost.
  if (last?.costAfter === undefined) {
    const unitCost = referenceCost(item, variantId)
    return { unitCost, source: unitCost > 0 ? 'reference' : 'none' }
  }
  // The source on a correction is that of the cost that it replaced.
  const source = last.type === 'cost_correction' ? 'average' : (last.costSource ?? 'average')
  return { unitCost: last.costAfter, source }
}

/**
 * Items without a category are grouped under '', which becomes null again in the result.
 */
const totalsByCategory = (state: State, rows: readonly PastValuationRow[]) =>
  [...groupBy(rows, ({ categoryId }) => categoryId ?? '')].map(([id, group]) => ({
    categoryId: id || null,
    name: findById(state.categories, id)?.name ?? '',
    value: sum(group, (row) => row.value),
    retailValue: sum(group, (row) => row.retailValue),
    slots: group.length,
  }))

/** Yields after each movement that it reads. */
export function* valuationSteps(state: State, filter: ValuationFilter = {}) {
  const { to } = parsePeriod(null, filter.asOf, filter.timeZone || shopTimeZone(state))
  const storeId = filter.storeId || null
  // Gathers the changes in one pass before the slots are read, so that each slot needs just a
  // lookup.
  const changesByItem = yield* changesSince(state, to)
  const rows: PastValuationRow[] = []
  for (const slot of trackedSlots(state, { storeId })) {
    yield
    const { item, variantId } = slot
    const changes = changesByItem.get(item.id)?.get(slotKey(slot.storeId, variantId))
    // With 10 now, and 5 delivered and 3 sold since, the change is 2 and the past quantity 8.
    // Rounding removes floating-point residue that would otherwise keep an empty slot in the rows.
    const quantity = roundQuantity(slot.quantity - (changes?.quantity ?? 0))
    if (quantity === 0) continue
    // Comes after the check for 0, as finding a past cost may mean reading many movements.
    const row = valuedSlot(slot, quantity, yield* costAt(state, slot, changes, to))
    const retailValue = stockValue(quantity, slotPrice(item, variantId))
    rows.push({ ...row, categoryId: item.categoryId || null, estimated: row.source !== 'average', retailValue })
  }
  const withoutCost = rows.filter((row) => row.source === 'none')
  return {
    asOf: filter.asOf || null,
    storeId,
    rows,
    byCategory: totalsByCategory(state, rows),
    withoutCost,
    totals: {
      value: sum(rows, (row) => row.value),
      retailValue: sum(rows, (row) => row.retailValue),
      slots: rows.length,
      withoutCost: withoutCost.length,
      estimated: countBySource(rows, (source) => source !== 'average'),
    },
  }
}

export const valuationAt = (...valuation: Parameters<typeof valuationSteps>) => runToEnd(valuationSteps(...valuation))

export type PastValuation = ReturnType<typeof valuationAt>
