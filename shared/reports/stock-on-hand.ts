import { fail } from '../core/errors.ts'
import { mulMoney } from '../core/money.ts'
import { findById, isPlainObject, MAX_MONEY, roundQuantity } from '../core/validate.ts'
import { safeAdd, storedAmount } from '../receipts/amounts.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { itemHasVariants, stockOf } from '../stock/ledger.ts'
import { alerting, isKeptIn, lowStockThreshold, statusOf } from '../stock/thresholds.ts'

interface LowStockRow {
  itemId: string
  /** Null if all variants share one quantity. */
  variantId: string | null
  name: string
  storeId: string
  quantity: number
}

/** Variants that are counted apart, or `[null]` if the item has a single quantity. */
function stockVariantIds(item: Item, storeId: string): Array<string | null> {
  if (!itemHasVariants(item) || !isPlainObject(item.stockByStore?.[storeId])) return [null]
  return (item.variants ?? []).map((variant) => variant.id)
}

/** Leaves out a value above the limit: one price with ten digits too many must not make every report fail. */
function addStockValue(total: number, unitPrice: number, quantity: number): number {
  const value = mulMoney(unitPrice, quantity)
  return Math.abs(value) > MAX_MONEY ? total : safeAdd(total, value)
}

/** Current stock, whatever period the report covers. */
export function stockOnHand(state: State, storeId: string | null) {
  const lowStock: LowStockRow[] = []
  const stock = { stockValue: 0, stockRetailValue: 0, stockQuantity: 0, lowStock, inventoryAsOf: 'current' as const }
  const stores = storeId === null ? state.stores.map((store) => store.id) : [storeId]
  for (const item of state.items) {
    // A recipe has no stock of its own: its ingredients do.
    if (item.trackStock === false || item.components?.length) continue
    const threshold = lowStockThreshold(state, item)
    for (const store of stores) {
      for (const variantId of stockVariantIds(item, store)) {
        const quantity = stockOf(item, store, variantId)
        if (!Number.isFinite(quantity)) fail('INVALID_REPORT_QUANTITY', 'Invalid stock quantity')
        const variant = findById(item.variants, variantId)
        const cost = storedAmount(variant?.cost ?? item.cost, 'item.cost')
        const price = storedAmount(variant?.price ?? item.price, 'item.price')
        stock.stockValue = addStockValue(stock.stockValue, cost, quantity)
        stock.stockRetailValue = addStockValue(stock.stockRetailValue, price, quantity)
        stock.stockQuantity = roundQuantity(stock.stockQuantity + quantity)
        if (!alerting(statusOf(quantity, threshold)) || !isKeptIn(state, item, store)) continue
        lowStock.push({ itemId: item.id, variantId, name: item.name, storeId: store, quantity })
      }
    }
  }
  return stock
}
