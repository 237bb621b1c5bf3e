import { sum } from '../core/money.ts'
import { rowsWith, rowsWithSince } from '../core/row-index.ts'
import { DAY_MS, parseInstant, previousDayInUtc } from '../core/time.ts'
import { roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { costOf, stockValue } from './average-cost.ts'
import { isReceipt, isSale, latest, pastSlots } from './past-stock.ts'
import { instantOf, knownStore, REPLENISH_DEFAULTS, storeSlots, wholeDays } from './replenish.ts'
import type { StockMovement } from './rows.ts'
import { slotPrice } from './slots.ts'

/** Stock that ties up money without selling, and the store where it would sell best. */

const MAX_DAYS = 730

/** The store that sold most of an item; of two that sold as much, the first by id. */
function bestOf(sales: readonly StockMovement[]) {
  const stores = new Map<string, number>()
  for (const { storeId, quantity } of sales) {
    stores.set(storeId, roundQuantity((stores.get(storeId) ?? 0) - quantity))
  }
  const [best] = [...stores].sort(([one, sold], [other, more]) => more - sold || (one < other ? -1 : 1))
  return best ? { storeId: best[0], sold: best[1] } : null
}

export function dormant(
  state: State,
  { storeId, days = REPLENISH_DEFAULTS.dormantDays, at: when }: { storeId: string; days?: number; at: string | number },
) {
  const store = knownStore(state, storeId)
  wholeDays(days, 'days', 1, MAX_DAYS)
  const at = instantOf(when)
  const limit = at - days * DAY_MS
  const rows = storeSlots(state, store.id).flatMap(({ item, variantId, stock, names }) => {
    if (stock <= 0) return []
    const isOwn = (row: StockMovement) => row.storeId === store.id && (row.variantId ?? null) === variantId
    const recent = rowsWithSince(state.stockMovements, 'itemId', item.id, ['at', previousDayInUtc(limit)])
    // Most goods sell: nobody needs to look at their years before.
    const isRecent = ({ at: moved }: StockMovement) => parseInstant(moved) > limit && parseInstant(moved) <= at
    if (recent.some((row) => isOwn(row) && isSale(row) && isRecent(row))) return []
    const known = rowsWith(state.stockMovements, 'itemId', item.id).filter((row) => parseInstant(row.at) <= at)
    const own = known.filter(isOwn)
    const past = pastSlots(state, item.id).find((slot) => slot.storeId === store.id && slot.variantId === variantId)
    const lastOf = (rows: StockMovement[], before: string | undefined) =>
      rows.reduce((last, row) => latest(last, row.at), before) ?? null
    const lastSale = lastOf(own.filter(isSale), past?.lastSale)
    const reference = lastSale ?? item.createdAt
    if (reference && Date.parse(reference) > limit) return []
    const { unitCost } = costOf(state, item, store.id, variantId)
    const elsewhere = known.filter((row) => row.storeId !== store.id && isSale(row) && parseInstant(row.at) > limit)
    return [
      {
        ...names,
        quantity: stock,
        unitCost,
        value: stockValue(stock, unitCost),
        priceValue: stockValue(stock, slotPrice(item, variantId)),
        lastSale,
        lastReceipt: lastOf(own.filter(isReceipt), past?.lastReceipt),
        bestStore: bestOf(elsewhere),
      },
    ]
  })
  rows.sort((a, b) => b.value - a.value || a.name.localeCompare(b.name))
  return { storeId, days, at: new Date(at).toISOString(), rows, total: sum(rows, (row) => row.value) }
}

export type DormantStock = ReturnType<typeof dormant>
export type DormantRow = DormantStock['rows'][number]
