import { dayWindow } from '../core/business-day.ts'
import { sum } from '../core/money.ts'
import { DAY_MS } from '../core/time.ts'
import { findById, hasOwn, roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { stockValue } from './average-cost.ts'
import { demandWindow, hasMoved, hasSalesBetween, movementReader, stockAt } from './demand.ts'
import { supplierLeadDays } from './order-suggestions.ts'
import { awaitsGoods } from './purchase-orders.ts'
import { reorderRule } from './reorder-rules.ts'
import { assertInstant, requireStore, storeSlots } from './replenish.ts'
import { slotPrice } from './slots.ts'

/** Restocking figures for the daily digest: sales missed without stock, and late suppliers. */

export function latePurchases(state: State, { storeId, at: time }: { storeId: string; at: string | number }) {
  const at = assertInstant(time)
  return state.documents
    .flatMap((order) => {
      if (order.type !== 'purchase_order' || !awaitsGoods(order) || !order.orderedAt) return []
      if ((order.storeId ?? MAIN_STORE) !== storeId) return []
      const supplierId = order.supplierId ?? null
      const dueInstant = Date.parse(order.orderedAt) + supplierLeadDays(state, supplierId) * DAY_MS
      if (dueInstant >= at) return []
      return [
        {
          id: order.id,
          supplierId,
          supplierName: findById(state.suppliers, supplierId)?.name ?? '',
          orderedAt: order.orderedAt,
          dueAt: new Date(dueInstant).toISOString(),
          daysLate: Math.floor((at - dueInstant) / DAY_MS),
        },
      ]
    })
    .sort((a, b) => (a.dueAt < b.dueAt ? -1 : Number(a.dueAt > b.dueAt)))
}

/**
 * True if the shop uses restocking: its kind or source is set, it has a reorder rule, or a supplier has a lead time.
 * Only then do owners get restocking figures.
 */
export function replenishActive(state: State, storeId: string): boolean {
  const store = findById(state.stores, storeId)
  if (!store) return false
  return (
    Boolean(store.kind || store.replenishFrom) ||
    state.items.some((item) => item.reorder && hasOwn(item.reorder, storeId)) ||
    state.suppliers.some((supplier) => typeof supplier.leadTimeDays === 'number')
  )
}

/**
 * Goods that were out of stock on a business day, and the orders that were late at its end. Yields after each row that it
 * reads.
 */
export function* replenishDigestSteps(state: State, { storeId, day }: { storeId: string; day: string }) {
  const store = requireStore(state, storeId)
  const { start, end } = dayWindow(day, store.dayStartsAt ?? '00:00', shopTimeZone(state))
  const slotDemand = demandWindow(state, store, start)
  const movementsIn = movementReader(state, storeId, start)
  const missing = []
  for (const { item, variantId, stock, names } of storeSlots(state, storeId)) {
    yield
    if (item.createdAt && Date.parse(item.createdAt) >= end) continue
    const slot = { itemId: item.id, storeId, variantId }
    const movements = yield* movementsIn(item.id, variantId)
    if (stockAt(movements, start, stock).stock > 0 || hasSalesBetween(store, movements, start, end)) continue
    // Goods that this shop never carried aren't out of stock.
    const isCarried = movements.length || reorderRule(item, storeId, variantId) || hasMoved(state, slot)
    if (!isCarried) continue
    const { insufficient, velocity } = yield* slotDemand(item, variantId)
    const missed = insufficient ? 0 : roundQuantity(velocity)
    const name = names.variantName ? `${item.name} · ${names.variantName}` : item.name
    const row = { itemId: item.id, variantId, name, missed }
    missing.push({ row, value: stockValue(missed, slotPrice(item, variantId)) })
  }
  const items = missing.map(({ row }) => row).sort((a, b) => b.missed - a.missed || a.name.localeCompare(b.name))
  const late = latePurchases(state, { storeId, at: end })
  return {
    stockouts: items.length,
    missedUnits: roundQuantity(sum(items, (row) => row.missed)),
    missedValue: sum(missing, ({ value }) => value),
    latePurchases: late.length,
    items,
    late,
  }
}
