import { businessDay, shiftDay, zonedTime } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { getOrCreate } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import { eachSince, newestWith } from '../core/row-index.ts'
import { parseInstant, previousDayInUtc } from '../core/time.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import { voidedSaleIds } from '../receipts/figures.ts'
import type { Item } from '../schemas/items.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { stockValue } from './average-cost.ts'
import { incomingAt } from './incoming.ts'
import { pooledAt, stockOf } from './ledger.ts'
import { compedOn } from './past-stock.ts'
import { reorderRule } from './reorder-rules.ts'
import {
  assertDays,
  assertInstant,
  EXIT_TYPES,
  isWarehouse,
  REPLENISH_DEFAULTS,
  requireStore,
  SALE_TYPES,
  storeSlots,
} from './replenish.ts'
import type { StockMovement } from './rows.ts'
import { slotPrice } from './slots.ts'

/** Demand: how fast the goods of a slot sell. Days without stock are left out, since nothing could be sold. */

/** With fewer days in stock, the sales of a slot are too few to suggest an order. */
export const MIN_USABLE_DAYS = 7

/** Start times of the last `days` business days and of today, oldest first. */
export function dayStarts(state: State, store: Store, days: number, at: number): number[] {
  const timeZone = shopTimeZone(state)
  const { dayStartsAt = '00:00' } = store
  const today = businessDay(at, dayStartsAt, timeZone)
  return Array.from({ length: days + 1 }, (_, index) => zonedTime(shiftDay(today, index - days), dayStartsAt, timeZone))
}

/** A movement with its parsed time, which is read many times. */
interface TimedMovement {
  at: number
  row: StockMovement
}

type Slot = Pick<StockMovement, 'itemId' | 'storeId' | 'variantId'>

/** A size also has the movements from when its item kept one stock for all sizes. */
const isInSlot = (row: StockMovement, { storeId, variantId }: Slot): boolean =>
  row.storeId === storeId &&
  ((row.variantId ?? null) === variantId || (variantId !== null && row.pooledVariantId === variantId))

export function hasMoved(state: State, slot: Slot): boolean {
  for (const row of newestWith(state.stockMovements, 'itemId', slot.itemId)) if (isInSlot(row, slot)) return true
  return false
}

/** Movements of a store since `start`, by item; may include some from the day before. Yields after each one. */
function* movementsByItem(state: State, storeId: string, start: number): Generator<void, Map<string, TimedMovement[]>> {
  const items = new Map<string, TimedMovement[]>()
  // Older rows came with single receipts that somebody looked up: the movements around them are missing.
  const stockFrom = state.history?.stockFrom ?? ''
  for (const row of eachSince(state.stockMovements, 'at', previousDayInUtc(start))) {
    yield
    if (row.storeId !== storeId || !(row.at >= stockFrom)) continue
    getOrCreate(items, row.itemId, () => []).push({ at: parseInstant(row.at), row })
  }
  return items
}

/** Returns a lookup of movements by slot. Create it once per report, since it reads all movements of the store. */
export function movementReader(state: State, storeId: string, start: number) {
  let items: Map<string, TimedMovement[]> | undefined
  return function* movementsIn(itemId: string, variantId: string | null): Generator<void, TimedMovement[]> {
    items ??= yield* movementsByItem(state, storeId, start)
    const slot = { itemId, storeId, variantId }
    return (items.get(itemId) ?? []).filter(({ row }) => isInSlot(row, slot))
  }
}

/** Stock of a slot at an instant. Passing `cursor` on speeds up reading a later instant. */
export function stockAt(
  movements: readonly TimedMovement[],
  instant: number,
  currentStock: number,
  cursor = 0,
): { stock: number; cursor: number } {
  let next = cursor
  while (next < movements.length && (movements[next] as TimedMovement).at < instant) next++
  const stock = next > cursor ? movements[next - 1]?.row.after : movements[next]?.row.before
  return { stock: stock ?? movements.at(-1)?.row.after ?? currentStock, cursor: next }
}

/** Matches what a shop sold, or what other shops took from a warehouse. Includes `from`, but not `to`. */
function matchDemand(store: Store, from: number, to: number) {
  const types = isWarehouse(store) ? EXIT_TYPES : SALE_TYPES
  return ({ at, row }: TimedMovement) => at >= from && at < to && row.quantity < 0 && types.includes(row.type)
}

/**
 * True if a shop sold the goods, or a warehouse sent them to another shop. Then they were in stock that day, even if
 * they arrived and sold out on it.
 */
export const hasSalesBetween = (store: Store, movements: readonly TimedMovement[], from: number, to: number): boolean =>
  movements.some(matchDemand(store, from, to))

/**
 * Returns a function that sums the demand in a slot's movements: what a shop sold, without voided and free goods, or
 * what other shops took from a warehouse, without cancelled transfers. Create it once per report. Yields after each
 * receipt that it reads.
 */
export function demandReader(state: State, store: Store) {
  const cancelledIds = new Set([
    ...voidedSaleIds(state),
    ...(state.history?.voided ?? []),
    ...state.staffTransfers.flatMap(({ status, shipDocId }) => (status === 'cancelled' && shipDocId) || []),
    ...state.documents.flatMap(({ id, status }) => (status === 'cancelled' ? id : [])),
  ])
  /** Includes `from`, but not `to`. */
  return function* demandBetween(
    movements: readonly TimedMovement[],
    from: number,
    to: number,
  ): Generator<void, number> {
    const exits = movements.filter(matchDemand(store, from, to)).filter(({ row }) => !cancelledIds.has(row.refId))
    if (isWarehouse(store)) return roundQuantity(-sum(exits, ({ row }) => row.quantity))
    const bySale = new Map<string, number>()
    for (const { row } of exits) bySale.set(row.refId, (bySale.get(row.refId) ?? 0) - row.quantity)
    const [first] = exits
    if (!first) return 0
    let demand = 0
    for (const [saleId, units] of bySale) {
      demand += Math.max(0, units - compedOn(state, saleId, first.row))
      yield
    }
    return roundQuantity(demand)
  }
}

/** Returns a function that calculates the demand of a slot over the last `days` business days, without that of `at`. */
export function demandWindow(state: State, store: Store, at: number, days: number = REPLENISH_DEFAULTS.days) {
  const { minDays, maxDays } = REPLENISH_DEFAULTS
  assertDays(days, 'days', minDays, maxDays)
  const starts = dayStarts(state, store, days, at)
  const [from = 0, to = 0] = [starts[0], starts[days]]
  const demandBetween = demandReader(state, store)
  const movementsIn = movementReader(state, store.id, from)

  return function* slotDemand(item: Item, variantId: string | null) {
    const stock = stockOf(item, store.id, variantId)
    const movements = yield* movementsIn(item.id, variantId)
    const createdAt = item.createdAt ? Date.parse(item.createdAt) : -Infinity
    let stockoutDays = 0
    let absentDays = 0
    let cursor = 0
    for (let day = 0; day < days; day++) {
      if (createdAt >= (starts[day + 1] ?? 0)) {
        absentDays += 1
        continue
      }
      const [start = 0, end = 0] = starts.slice(day, day + 2)
      const morning = stockAt(movements, start, stock, cursor)
      cursor = morning.cursor
      if (morning.stock <= 0 && !hasSalesBetween(store, movements, start, end)) stockoutDays += 1
    }
    const sold = yield* demandBetween(movements, from, to)
    const usableDays = days - stockoutDays - absentDays
    const velocity = usableDays > 0 ? sold / usableDays : 0
    const missed = roundQuantity(velocity * stockoutDays)
    return {
      storeId: store.id,
      itemId: item.id,
      variantId,
      sold,
      days,
      stockoutDays,
      usableDays,
      // Units per day in stock.
      velocity,
      missed,
      missedValue: stockValue(missed, slotPrice(item, variantId)),
      // Days that the stock lasts; null if nothing sells.
      coverage: velocity > 0 ? Math.max(0, stock) / velocity : null,
      stock,
      insufficient: usableDays < MIN_USABLE_DAYS,
      from: new Date(from).toISOString(),
      to: new Date(to).toISOString(),
    }
  }
}

interface DemandOptions {
  storeId: string
  days?: number
  at: string | number
}

/** Demand for an item, or one of its variants, over the last `days` business days. @public */
export function demandOf(
  state: State,
  { storeId, itemId, variantId = null, days, at }: DemandOptions & { itemId: string; variantId?: string | null },
) {
  const store = requireStore(state, storeId)
  const item = findById(state.items, itemId) ?? fail('UNKNOWN_ITEM', `unknown item "${itemId}"`)
  const slotDemand = demandWindow(state, store, assertInstant(at), days)
  return runToEnd(slotDemand(item, pooledAt(item, storeId) ? null : variantId))
}

/** Demand, incoming goods and reorder rule of every slot of a store. Yields after each row that it reads. */
export function* demandSteps(state: State, { storeId, days = REPLENISH_DEFAULTS.days, at }: DemandOptions) {
  const store = requireStore(state, storeId)
  const instant = assertInstant(at)
  const slotDemand = demandWindow(state, store, instant, days)
  const incoming = incomingAt(state, storeId)
  const rows = []
  for (const { item, variantId, names } of storeSlots(state, storeId)) {
    yield
    rows.push({
      ...(yield* slotDemand(item, variantId)),
      ...names,
      incoming: incoming(item.id, variantId),
      rule: reorderRule(item, storeId, variantId),
    })
  }
  return { storeId, days, at: new Date(instant).toISOString(), warehouse: isWarehouse(store), rows }
}

export const demandReport = (...demand: Parameters<typeof demandSteps>) => runToEnd(demandSteps(...demand))
