import { businessDay, shiftDay, zonedTime } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { newestWith, rowsBetween } from '../core/row-index.ts'
import { parseInstant, previousDayInUtc } from '../core/time.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import { getOrCreate } from '../receipts/amounts.ts'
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
  EXIT_TYPES,
  instantOf,
  isWarehouse,
  knownStore,
  REPLENISH_DEFAULTS,
  SALE_TYPES,
  storeSlots,
  wholeDays,
} from './replenish.ts'
import type { StockMovement } from './rows.ts'
import { slotPrice } from './slots.ts'

/** How fast goods leave a slot, days without stock left out: a shop that had none to sell says nothing of its demand. */

/** Below this many days with stock, nothing is suggested from the sales of a slot. */
export const MIN_USABLE_DAYS = 7

/** The first instants of so many whole business days before today, and of today. */
export function dayStarts(state: State, store: Store, days: number, at: number): number[] {
  const timeZone = shopTimeZone(state)
  const { dayStartsAt = '00:00' } = store
  const today = businessDay(at, dayStartsAt, timeZone)
  return Array.from({ length: days + 1 }, (_, index) => zonedTime(shiftDay(today, index - days), dayStartsAt, timeZone))
}

/** A movement with its instant, which is read many times. */
interface Moved {
  at: number
  row: StockMovement
}

type Slot = Pick<StockMovement, 'itemId' | 'storeId' | 'variantId'>

/** Those of a size go back to when its item kept one stock for all: it could be sold out of that. */
const isOf = (row: StockMovement, { storeId, variantId }: Slot): boolean =>
  row.storeId === storeId &&
  ((row.variantId ?? null) === variantId || (variantId !== null && row.pooledVariantId === variantId))

/** Whether a shop ever had any of it. */
export function hasMoved(state: State, slot: Slot): boolean {
  for (const row of newestWith(state.stockMovements, 'itemId', slot.itemId)) if (isOf(row, slot)) return true
  return false
}

/** What moved in a store since an instant, and perhaps a little before, by item. */
function movementsOf(state: State, storeId: string, since: number): Map<string, Moved[]> {
  const items = new Map<string, Moved[]>()
  // Those of an older receipt that was asked for stand alone: what came between them and the others isn't here.
  const from = state.history?.stockFrom ?? ''
  for (const row of rowsBetween(state.stockMovements, 'at', previousDayInUtc(since))) {
    if (row.storeId !== storeId || !(row.at >= from)) continue
    getOrCreate(items, row.itemId, () => []).push({ at: parseInstant(row.at), row })
  }
  return items
}

/** Reads the movements of any slot of a store; made once for a whole report, which goes through them once. */
export function movementReader(state: State, storeId: string, since: number) {
  let items: Map<string, Moved[]> | undefined
  return (itemId: string, variantId: string | null): Moved[] => {
    items ??= movementsOf(state, storeId, since)
    const slot = { itemId, storeId, variantId }
    return (items.get(itemId) ?? []).filter(({ row }) => isOf(row, slot))
  }
}

/** What a slot held at an instant, and where to read on for a later one. */
export function stockAt(
  movements: readonly Moved[],
  instant: number,
  now: number,
  cursor = 0,
): { stock: number; cursor: number } {
  let next = cursor
  while (next < movements.length && (movements[next] as Moved).at < instant) next++
  const stock = next > cursor ? movements[next - 1]?.row.after : movements[next]?.row.before
  return { stock: stock ?? movements.at(-1)?.row.after ?? now, cursor: next }
}

const exitTypes = (store: Store) => (isWarehouse(store) ? EXIT_TYPES : SALE_TYPES)

/** Whether anything was sold between two instants: goods that come and sell on one day were there. */
export function soldOn(store: Store, movements: readonly Moved[], from: number, to: number): boolean {
  const types = exitTypes(store)
  return movements.some(({ at, row }) => at >= from && at < to && row.quantity < 0 && types.includes(row.type))
}

/** Reads the demand of any slot of one store; made once for a whole report. */
export function demandReader(state: State, store: Store) {
  const types = exitTypes(store)
  const voided = new Set([...voidedSaleIds(state), ...(state.history?.voided ?? [])])
  /** From the first instant on, up to and without the last. */
  return (movements: readonly Moved[], from: number, to: number): number => {
    const left = movements.filter(
      ({ at, row }) => at >= from && at < to && row.quantity < 0 && types.includes(row.type),
    )
    if (isWarehouse(store)) return roundQuantity(-sum(left, ({ row }) => row.quantity))
    const bySale = new Map<string, number>()
    for (const { row } of left) {
      if (!voided.has(row.refId)) bySale.set(row.refId, (bySale.get(row.refId) ?? 0) - row.quantity)
    }
    const [first] = left
    if (!first) return 0
    return roundQuantity(sum([...bySale], ([saleId, units]) => Math.max(0, units - compedOn(state, saleId, first.row))))
  }
}

/** Reads the demand of any slot of a store over the business days before an instant. */
export function demandWindow(state: State, store: Store, at: number, days: number = REPLENISH_DEFAULTS.days) {
  const { minDays, maxDays } = REPLENISH_DEFAULTS
  wholeDays(days, 'days', minDays, maxDays)
  const starts = dayStarts(state, store, days, at)
  const [from = 0, to = 0] = [starts[0], starts[days]]
  const demandBetween = demandReader(state, store)
  const movementsIn = movementReader(state, store.id, from)

  return (item: Item, variantId: string | null) => {
    const stock = stockOf(item, store.id, variantId)
    const movements = movementsIn(item.id, variantId)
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
      if (morning.stock <= 0 && !soldOn(store, movements, start, end)) stockoutDays += 1
    }
    const sold = demandBetween(movements, from, to)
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
      // Units a day with stock.
      velocity,
      missed,
      missedValue: stockValue(missed, slotPrice(item, variantId)),
      // Days that the stock lasts; null for what doesn't sell.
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

export function demandOf(
  state: State,
  { storeId, itemId, variantId = null, days, at }: DemandOptions & { itemId: string; variantId?: string | null },
) {
  const store = knownStore(state, storeId)
  const item = findById(state.items, itemId) ?? fail('UNKNOWN_ITEM', `unknown item "${itemId}"`)
  return demandWindow(state, store, instantOf(at), days)(item, pooledAt(item, storeId) ? null : variantId)
}

/** The demand of every slot of a store, with what is on its way and the rule that the shop set. */
export function demandReport(state: State, { storeId, days = REPLENISH_DEFAULTS.days, at }: DemandOptions) {
  const store = knownStore(state, storeId)
  const instant = instantOf(at)
  const demand = demandWindow(state, store, instant, days)
  const incoming = incomingAt(state, storeId)
  const rows = storeSlots(state, storeId).map(({ item, variantId, names }) => ({
    ...demand(item, variantId),
    ...names,
    incoming: incoming(item.id, variantId),
    rule: reorderRule(item, storeId, variantId),
  }))
  return { storeId, days, at: new Date(instant).toISOString(), warehouse: isWarehouse(store), rows }
}
