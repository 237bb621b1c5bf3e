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
import { figure } from './figures.ts'

/** What restocking costs a shop of many items, after half a year of sales. */

const ITEMS = 2_000
const MOVEMENTS = 100_000
const DAYS = 180
const DAY = 86_400_000
const NOW = Date.parse('2026-06-01T04:00:00.000Z')

function busyStock(): State {
  const draw = dice(11)
  const stores = [
    { id: 'main', name: 'Main', replenishFrom: 'depot' },
    { id: 'depot', name: 'Depot' },
  ]
  const stock = new Map<string, number>()
  const stockMovements = Array.from({ length: MOVEMENTS }, (_, index): StockMovement => {
    const at = new Date(NOW - DAYS * DAY * (1 - index / MOVEMENTS)).toISOString()
    const itemId = `item-${draw.below(ITEMS)}`
    const storeId = draw.chance(0.8) ? 'main' : 'depot'
    const before = stock.get(itemId + storeId) ?? 0
    const quantity = before > 0 ? -1 : 20
    stock.set(itemId + storeId, before + quantity)
    return {
      id: `m${index}`,
      type: quantity < 0 ? 'sale' : 'purchase_receipt',
      itemId,
      itemName: itemId,
      variantId: null,
      storeId,
      quantity,
      before,
      after: before + quantity,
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
  const items = Array.from({ length: ITEMS }, (_, index) => {
    const id = `item-${index}`
    const stockByStore = Object.fromEntries(stores.map((store) => [store.id, stock.get(id + store.id) ?? 0]))
    return item(id, 1500, { trackStock: true, stockByStore })
  })
  // As they are read from a shop's file: rows made here by spreading would each have a hidden class of its own.
  return { ...shop({ stores, items }), stockMovements: JSON.parse(JSON.stringify(stockMovements)) }
}

export function benchStock(): void {
  const at = new Date(NOW).toISOString()
  const options = { storeId: 'main', at }
  let state = busyStock()
  const reads: ReadonlyArray<[name: string, read: () => unknown, limit: number]> = [
    ['an item’s card', () => stockCard(state, { itemId: 'item-7' }), 100],
    ['the refill of a shop', () => replenishProposal(state, options), 300],
    ['what to order', () => orderSuggestions(state, options), 300],
    ['dormant stock', () => dormant(state, options), 300],
    ['the demand of every item', () => demandReport(state, options), 300],
    ['the valuation of a past day', () => valuationAt(state, { asOf: '2026-05-01' }), 300],
  ]
  for (const [name, read, limit] of reads) {
    // Each on a state of its own, as after a sale.
    state = run(state, command('stock.adjust', { itemId: 'item-1', quantity: 1, reason: 'found' }))
    const start = performance.now()
    read()
    figure(
      `${name}, ${ITEMS} items, ${MOVEMENTS} movements`,
      `${Math.round(performance.now() - start)} ms`,
      `at most ${limit} ms`,
    )
  }
}
