/*
 * Lists what lies unsold in one store. Each slot with stock is first checked for a recent sale,
 * and the slots that pass are then matched against older totals and all their movements, to find
 * the last sale, the last receipt and sales elsewhere. The rows left are valued at cost and
 * sorted. The work is a generator, so a caller can pause it between movements, while `dormant`
 * runs the same steps to the end.
 */
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import { eachWithSince } from '../core/row-index.ts'
import { DAY_MS, parseInstant, previousDayInUtc } from '../core/time.ts'
import { roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { costOf, stockValue } from './average-cost.ts'
import { isGoodsReceipt, isSale, laterTime, pastSlots } from './past-stock.ts'
import { assertDays, assertInstant, REPLENISH_DEFAULTS, requireStore, storeSlots } from './replenish.ts'
import type { StockMovement } from './rows.ts'
import { slotPrice } from './slots.ts'

/** Stock that ties up money without selling, and the store where it would sell best. */

const MAX_DORMANT_DAYS = 730

/** The store that sold the most; if several did, the first by id. */
function findBestStore(sales: readonly StockMovement[]) {
  const stores = new Map<string, number>()
  for (const { storeId, quantity } of sales) {
    // A sale has a negative quantity, so subtracting it adds: 0 - (-2) gives 2 sold.
    stores.set(storeId, roundQuantity((stores.get(storeId) ?? 0) - quantity))
  }
  // Without sales there is no first entry, and the result is null.
  const [best] = [...stores].sort(([storeA, soldA], [storeB, soldB]) => soldB - soldA || (storeA < storeB ? -1 : 1))
  return best ? { storeId: best[0], sold: best[1] } : null
}

interface DormantOptions {
  storeId: string
  days?: number
  at: string | number
}

/**
 * Goods in stock that haven't sold in this store for `days` days, the most valuable first. Yields after each movement
 * that it reads.
 */
export function* dormantSteps(
  state: State,
  { storeId, days = REPLENISH_DEFAULTS.dormantDays, at: time }: DormantOptions,
) {
  // As this is a generator, bad options are refused at its first step, and not when it is called.
  const store = requireStore(state, storeId)
  assertDays(days, 'days', 1, MAX_DORMANT_DAYS)
  const at = assertInstant(time)
  const cutoff = at - days * DAY_MS
  // A sale exactly at the cutoff is too old, while one exactly at `at` still counts.
  const isRecent = (row: StockMovement) => parseInstant(row.at) > cutoff && parseInstant(row.at) <= at

  function* hasSoldLately(itemId: string, isInSlot: (row: StockMovement) => boolean) {
    // The day before the cutoff is only a rough start for reading. `isRecent` decides by the exact
    // instant.
    for (const row of eachWithSince(state.stockMovements, 'itemId', itemId, ['at', previousDayInUtc(cutoff)])) {
      yield
      if (isInSlot(row) && isSale(row) && isRecent(row)) return true
    }
    return false
  }

  const rows = []
  for (const { item, variantId, stock, names } of storeSlots(state, store.id)) {
    yield
    if (stock <= 0) continue
    // Rows without a variant match the slot whose variant is null.
    const isInSlot = (row: StockMovement) => row.storeId === store.id && (row.variantId ?? null) === variantId
    // Most goods sell, so their older movements needn't be read.
    if (yield* hasSoldLately(item.id, isInSlot)) continue
    const pastSlot = pastSlots(state, item.id).find((slot) => slot.storeId === store.id && slot.variantId === variantId)
    let { lastSale, lastReceipt } = pastSlot ?? {}
    const otherStoreSales: StockMovement[] = []
    for (const row of eachWithSince(state.stockMovements, 'itemId', item.id, ['at', ''])) {
      yield
      // A report for an earlier moment must not see later sales or receipts.
      if (parseInstant(row.at) > at) continue
      if (isInSlot(row) && isSale(row)) lastSale = laterTime(lastSale, row.at)
      if (isInSlot(row) && isGoodsReceipt(row)) lastReceipt = laterTime(lastReceipt, row.at)
      if (row.storeId !== store.id && isSale(row) && isRecent(row)) otherStoreSales.push(row)
    }
    // Goods that never sold count from their creation: with 30 days, an item created 10 days ago
    // is left out. Without either date, the row stays in.
    const unsoldSince = lastSale ?? item.createdAt
    if (unsoldSince && Date.parse(unsoldSince) > cutoff) continue
    const { unitCost } = costOf(state, item, store.id, variantId)
    rows.push({
      ...names,
      quantity: stock,
      unitCost,
      value: stockValue(stock, unitCost),
      priceValue: stockValue(stock, slotPrice(item, variantId)),
      lastSale: lastSale ?? null,
      lastReceipt: lastReceipt ?? null,
      bestStore: findBestStore(otherStoreSales),
    })
  }
  rows.sort((a, b) => b.value - a.value || a.name.localeCompare(b.name))
  return { storeId, days, at: new Date(at).toISOString(), rows, total: sum(rows, (row) => row.value) }
}

export const dormant = (...options: Parameters<typeof dormantSteps>) => runToEnd(dormantSteps(...options))

export type DormantStock = ReturnType<typeof dormant>
export type DormantRow = DormantStock['rows'][number]
