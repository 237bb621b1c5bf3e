import { rehearseSale } from '../../shared/checkout/rehearse.ts'
import { clone } from '../../shared/core/json.ts'
import { applyCommand, applyInPlace } from '../../shared/engine/apply.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { calculateSale } from '../../shared/sale/basket.ts'
import { createState } from '../../shared/setup/new-shop.ts'
import { collectionNames } from '../../shared/state/collections.ts'
import type { Command } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item } from '../../shared/testing/shop.ts'
import { figure, median } from './figures.ts'

/**
 * What one command and one pricing cost: at the shop server, which holds the sales of years and adds to its lists, and at a
 * till, which holds those of a month and works on a copy. The measure of a command is one copy of the live state.
 */

const YEAR = 50_000
const MONTH = 6_000

const ROUNDS = 100
/** The first runs are compiled. */
const WARM_UP = 100

function timeOf(run: () => unknown): number {
  for (let round = 0; round < WARM_UP; round++) run()
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now()
    run()
    return performance.now() - start
  })
  return median(times)
}

const many = <T>(count: number, make: (index: number) => T) => Array.from({ length: count }, (_, index) => make(index))

function busyShop(sales: number): State {
  const state = createState()
  const options = [{ id: 'large', name: 'Large', price: 5_000 }]
  let shop: State = {
    ...state,
    settings: { ...state.settings, requireShift: false },
    staff: [{ id: 'owner', name: 'Owner', role: 'owner', active: true }],
    items: many(2_000, (index) =>
      item(`item${index}`, 10_000 + index * 10, { name: `Item ${index}`, modifierGroupIds: ['size'] }),
    ),
  }
  const entity = (name: string, data: object) => {
    shop = applyCommand(shop, command('entity.upsert', data as never, { entity: name }))
  }
  entity('modifierGroups', { id: 'size', name: 'Size', selection: 'single', min: 0, max: 1, options })
  entity('taxes', { id: 'pb1', name: 'PB1', rate: 10, kind: 'order', included: false })
  entity('promotions', { id: 'happy', name: 'Happy', type: 'percent', value: 10, itemIds: ['item1', 'item2'] })
  entity('priceLists', { id: 'weekday', name: 'Weekday', rule: { percent: -5 }, storeIds: [], active: true })
  shop = applyCommand(shop, command('sale.complete', { ...basket(3), payments: [{ methodId: 'cash', amount: 1e6 }] }))
  const sold = shop.sales[0] as ReceiptRow
  const customer = { visits: 1, spent: 0, points: 0 }
  return {
    ...shop,
    customers: many(1_000, (index) => ({ ...customer, id: `guest${index}`, name: `Guest ${index}` })) as never,
    sales: many(sales, (index) => ({ ...sold, id: `sale${index}`, number: `AB-${index}` })),
  }
}

function basket(lines: number) {
  return {
    lines: many(lines, (index) => ({
      id: `line${index}`,
      itemId: `item${index}`,
      quantity: 1 + (index % 3),
      modifierIds: index % 4 ? [] : ['large'],
    })),
    storeId: 'main',
    discount: { type: 'percent', value: 5, name: 'Friends' },
  }
}

/** Command after command on the same shop, as a till works. */
function working(shop: State, record: () => Command, apply: typeof applyCommand): number {
  let state = shop
  return timeOf(() => {
    state = apply(state, record())
  })
}

export function benchEngine(): void {
  const history = new Set(collectionNames('history'))
  const [year, month] = [busyShop(YEAR), busyShop(MONTH)]
  const live = Object.fromEntries(Object.entries(year).filter(([name]) => !history.has(name)))
  const copy = timeOf(() => clone(live))

  const payments = [{ methodId: 'cash', amount: 1e6 }]
  const lines = [{ lineId: 1, quantity: 1 }]
  let refunds = 0
  const commands: ReadonlyArray<[name: string, record: () => Command]> = [
    ['an edit', () => command('entity.upsert', { id: 'item7', name: 'Renamed' }, { entity: 'items' })],
    ['a sale', () => command('sale.complete', { ...basket(1), payments })],
    ['a refund', () => command('sale.refund', { saleId: `sale${refunds++}`, lines, reason: 'Cold' })],
  ]
  for (const [name, record] of commands) {
    for (const [place, shop, apply] of [
      [`at a server with ${YEAR} sales`, year, applyInPlace],
      [`at a till with ${MONTH} sales`, month, applyCommand],
    ] as const) {
      const time = (working(shop, record, apply) / copy).toFixed(2)
      figure(`${name} ${place}, in live copies`, time, 'at most 1.5')
    }
  }

  const price = (state: State) => timeOf(() => calculateSale(state, basket(20)))
  figure('pricing 20 lines', `${price(year).toFixed(2)} ms`, 'under 1 ms')
  figure(`the same with ${MONTH} sales`, `${price(month).toFixed(2)} ms`, 'the same')
  // The payment's sheet does it at each digit.
  const tried = () => rehearseSale(month, command('sale.complete', { ...basket(20), payments }))
  figure(`rehearsing their sale at a till with ${MONTH} sales`, `${timeOf(tried).toFixed(2)} ms`, 'under 2 ms')
}
