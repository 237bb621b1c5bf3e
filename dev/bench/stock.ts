/*
 * Builds one in-memory state with a long stock history for two stores, then times six stock
 * reports on it and prints each time beside its limit. The random draws start from a fixed number
 * and the dates from a fixed moment, so the data does not depend on the day of the run. The
 * reports share one `state` variable, which the loop replaces before each of them, so no report is
 * timed on a state that an earlier one has read.
 */
import type { State } from '../../shared/state/model.ts'
import { demandReport } from '../../shared/stock/demand.ts'
import { dormant } from '../../shared/stock/dormant.ts'
import { orderSuggestions } from '../../shared/stock/order-suggestions.ts'
import { replenishProposal } from '../../shared/stock/refill.ts'
import type { StockMovement } from '../../shared/stock/rows.ts'
import { stockCard } from '../../shared/stock/stock-card.ts'
import { valuationAt } from '../../shared/stock/valuation.ts'
import { dice } from '../../shared/testing/random-day.ts'
import { command, item, run, shop } from '../../shared/testing/shop.ts'
import { printFigure } from './figures.ts'

/** Measures stock reports in a shop of many items, after half a year of sales. */

const ITEM_COUNT = 2_000
const MOVEMENT_COUNT = 100_000
const DAYS = 180
const DAY_MS = 86_400_000
/**
 * The first movement falls 180 days before this moment, on 3 December 2025, so the valuation of 1
 * May 2026 has movements on both sides of its day.
 */
const NOW = Date.parse('2026-06-01T04:00:00.000Z')

function createBusyStock(): State {
  const draw = dice(11)
  const stores = [
    { id: 'main', name: 'Main', replenishFrom: 'depot' },
    { id: 'depot', name: 'Depot' },
  ]
  const stock = new Map<string, number>()
  const stockMovements = Array.from({ length: MOVEMENT_COUNT }, (_, index): StockMovement => {
    // Rows are evenly spaced and in order of time: 180 days over 100,000 movements puts one about
    // every 155.5 seconds, the last of them just before `NOW`.
    const at = new Date(NOW - DAYS * DAY_MS * (1 - index / MOVEMENT_COUNT)).toISOString()
    const itemId = `item-${draw.below(ITEM_COUNT)}`
    const storeId = draw.chance(0.8) ? 'main' : 'depot'
    const previousStock = stock.get(itemId + storeId) ?? 0
    // A sale takes one piece and an empty shelf receives 20, so stock never falls below zero: 0
    // becomes 20, and 20 sales bring it back to 0. The new total is stored at once, because the
    // next row of the same item and store takes it as its `before`.
    const quantity = previousStock > 0 ? -1 : 20
    stock.set(itemId + storeId, previousStock + quantity)
    return {
      id: `m${index}`,
      type: quantity < 0 ? 'sale' : 'purchase_receipt',
      itemId,
      itemName: itemId,
      variantId: null,
      storeId,
      quantity,
      before: previousStock,
      after: previousStock + quantity,
      reason: '',
      refType: 'sale',
      refId: `s${index}`,
      actor: 'ana',
      deviceId: 'till',
      at,
      unitCost: 1000,
      costAfter: 1000,
      value: quantity * 1000,
    }
  })
  // Built after the movements, because it reads their final totals: an item's stock in a store
  // equals the `after` of its last movement there, or 0 if it had none.
  const items = Array.from({ length: ITEM_COUNT }, (_, index) => {
    const id = `item-${index}`
    const stockByStore = Object.fromEntries(stores.map((store) => [store.id, stock.get(id + store.id) ?? 0]))
    return item(id, 1500, { trackStock: true, stockByStore })
  })
  // Parsed, as from a shop's file: rows made by spreading would each have a hidden class of their own.
  return { ...shop({ stores, items }), stockMovements: JSON.parse(JSON.stringify(stockMovements)) }
}

export function benchStock(): void {
  const now = new Date(NOW).toISOString()
  const options = { storeId: 'main', at: now }
  let state = createBusyStock()
  // These functions read `state` when they are called, not when the list is made, so each sees
  // what the loop has just assigned.
  const reports: ReadonlyArray<[name: string, read: () => unknown, limit: number]> = [
    ['an item’s card', () => stockCard(state, { itemId: 'item-7' }), 100],
    ['the refill of a shop', () => replenishProposal(state, options), 300],
    ['what to order', () => orderSuggestions(state, options), 300],
    ['dormant stock', () => dormant(state, options), 300],
    ['the demand of every item', () => demandReport(state, options), 300],
    ['the valuation of a past day', () => valuationAt(state, { asOf: '2026-05-01' }), 300],
  ]
  for (const [name, createReport, limit] of reports) {
    // Each report reads a new state, as after a sale.
    state = run(state, command('stock.adjust', { itemId: 'item-1', quantity: 1, reason: 'found' }))
    // The clock starts after the adjustment, whose cost is therefore left out. Each report runs
    // once, without a warm-up.
    const start = performance.now()
    createReport()
    printFigure(
      `${name}, ${ITEM_COUNT} items, ${MOVEMENT_COUNT} movements`,
      `${Math.round(performance.now() - start)} ms`,
      `at most ${limit} ms`,
    )
  }
}
