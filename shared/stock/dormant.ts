import { sum } from '../core/money.ts'
import { rowsWith, rowsWithSince } from '../core/row-index.ts'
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
    stores.set(storeId, roundQuantity((stores.get(storeId) ?? 0) - quantity))
  }
  const [best] = [...stores].sort(([storeA, soldA], [storeB, soldB]) => soldB - soldA || (storeA < storeB ? -1 : 1))
  return best ? { storeId: best[0], sold: best[1] } : null
}

/** Goods in stock that haven't sold in this store for `days` days, the most valuable first. */
export function dormant(
  state: State,
  { storeId, days = REPLENISH_DEFAULTS.dormantDays, at: time }: { storeId: string; days?: number; at: string | number },
) {
  const store = requireStore(state, storeId)
  assertDays(days, 'days', 1, MAX_DORMANT_DAYS)
  const at = assertInstant(time)
  const cutoff = at - days * DAY_MS
  const rows = storeSlots(state, store.id).flatMap(({ item, variantId, stock, names }) => {
    if (stock <= 0) return []
    const isInSlot = (row: StockMovement) => row.storeId === store.id && (row.variantId ?? null) === variantId
    const recentMovements = rowsWithSince(state.stockMovements, 'itemId', item.id, ['at', previousDayInUtc(cutoff)])
    // Most goods sell, so their older movements needn't be read.
    const isRecent = ({ at: movedAt }: StockMovement) => parseInstant(movedAt) > cutoff && parseInstant(movedAt) <= at
    if (recentMovements.some((row) => isInSlot(row) && isSale(row) && isRecent(row))) return []
    const movements = rowsWith(state.stockMovements, 'itemId', item.id).filter((row) => parseInstant(row.at) <= at)
    const slotMovements = movements.filter(isInSlot)
    const pastSlot = pastSlots(state, item.id).find((slot) => slot.storeId === store.id && slot.variantId === variantId)
    const lastTime = (rows: StockMovement[], earlier: string | undefined) =>
      rows.reduce((last, row) => laterTime(last, row.at), earlier) ?? null
    const lastSale = lastTime(slotMovements.filter(isSale), pastSlot?.lastSale)
    const unsoldSince = lastSale ?? item.createdAt
    if (unsoldSince && Date.parse(unsoldSince) > cutoff) return []
    const { unitCost } = costOf(state, item, store.id, variantId)
    const otherStoreSales = movements.filter(
      (row) => row.storeId !== store.id && isSale(row) && parseInstant(row.at) > cutoff,
    )
    return [
      {
        ...names,
        quantity: stock,
        unitCost,
        value: stockValue(stock, unitCost),
        priceValue: stockValue(stock, slotPrice(item, variantId)),
        lastSale,
        lastReceipt: lastTime(slotMovements.filter(isGoodsReceipt), pastSlot?.lastReceipt),
        bestStore: findBestStore(otherStoreSales),
      },
    ]
  })
  rows.sort((a, b) => b.value - a.value || a.name.localeCompare(b.name))
  return { storeId, days, at: new Date(at).toISOString(), rows, total: sum(rows, (row) => row.value) }
}

export type DormantStock = ReturnType<typeof dormant>
export type DormantRow = DormantStock['rows'][number]
