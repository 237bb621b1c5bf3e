import { dayWindow } from '../core/business-day.ts'
import { sum } from '../core/money.ts'
import { DAY_MS } from '../core/time.ts'
import { findById, hasOwn, roundQuantity } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { stockValue } from './average-cost.ts'
import { demandWindow, hasMoved, movementReader, soldOn, stockAt } from './demand.ts'
import { leadTimeOf } from './order-suggestions.ts'
import { awaitsGoods } from './purchase-orders.ts'
import { reorderRule } from './reorder-rules.ts'
import { instantOf, knownStore, storeSlots } from './replenish.ts'
import { slotPrice } from './slots.ts'

/** What a day without stock cost a shop, and which suppliers keep it waiting. */

export function latePurchases(state: State, { storeId, at: when }: { storeId: string; at: string | number }) {
  const at = instantOf(when)
  return state.documents
    .flatMap((order) => {
      if (order.type !== 'purchase_order' || !awaitsGoods(order) || !order.orderedAt) return []
      if ((order.storeId ?? MAIN_STORE) !== storeId) return []
      const supplierId = order.supplierId ?? null
      const due = Date.parse(order.orderedAt) + leadTimeOf(state, supplierId) * DAY_MS
      if (due >= at) return []
      return [
        {
          id: order.id,
          supplierId,
          supplierName: findById(state.suppliers, supplierId)?.name ?? '',
          orderedAt: order.orderedAt,
          dueAt: new Date(due).toISOString(),
          daysLate: Math.floor((at - due) / DAY_MS),
        },
      ]
    })
    .sort((a, b) => (a.dueAt < b.dueAt ? -1 : Number(a.dueAt > b.dueAt)))
}

/** Whether a shop uses restocking at all: without, its owner hears nothing of it. */
export function replenishActive(state: State, storeId: string): boolean {
  const store = findById(state.stores, storeId)
  if (!store) return false
  return (
    Boolean(store.kind || store.replenishFrom) ||
    state.items.some((item) => item.reorder && hasOwn(item.reorder, storeId)) ||
    state.suppliers.some((supplier) => typeof supplier.leadTimeDays === 'number')
  )
}

/** What a shop had none of to sell on one business day, and which orders were late when it ended. */
export function replenishDigest(state: State, { storeId, day }: { storeId: string; day: string }) {
  const store = knownStore(state, storeId)
  const { start, end } = dayWindow(day, store.dayStartsAt ?? '00:00', shopTimeZone(state))
  const demandOf = demandWindow(state, store, start)
  const movementsIn = movementReader(state, storeId, start)
  const missing = storeSlots(state, storeId).flatMap(({ item, variantId, stock, names }) => {
    if (item.createdAt && Date.parse(item.createdAt) >= end) return []
    const slot = { itemId: item.id, storeId, variantId }
    const movements = movementsIn(item.id, variantId)
    if (stockAt(movements, start, stock).stock > 0 || soldOn(store, movements, start, end)) return []
    // A line of the catalogue that this shop never carried is no stockout.
    const isCarried = movements.length || reorderRule(item, storeId, variantId) || hasMoved(state, slot)
    if (!isCarried) return []
    const { insufficient, velocity } = demandOf(item, variantId)
    const missed = insufficient ? 0 : roundQuantity(velocity)
    const name = names.variantName ? `${item.name} · ${names.variantName}` : item.name
    const row = { itemId: item.id, variantId, name, missed }
    return [{ row, value: stockValue(missed, slotPrice(item, variantId)) }]
  })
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
