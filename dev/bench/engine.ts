/*
 * Times commands and pricing on shops held in memory and prints each figure beside its limit. Two
 * shops are built that differ only in their number of sales. The median time to copy the larger
 * one, without its history collections, becomes the unit by which each command's time is divided.
 * A command run carries its state from round to round, while pricing and rehearsal get the same
 * shop each time.
 */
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
import { median, printFigure } from './figures.ts'

/**
 * Measures a command and a pricing: at the shop server, which holds the sales of years and adds to its lists, and at a
 * till, which holds those of a month and works on a copy. The unit for commands is the time to copy the live state.
 */

const YEAR_SALES = 50_000
const MONTH_SALES = 6_000

const ROUNDS = 100
/** Rounds that don't count, since they compile the code. */
const WARM_UP_ROUNDS = 100

/**
 * `run` is called 200 times, 100 of them untimed, so it must bear repetition: whatever a command
 * may do only once has to vary from call to call.
 */
function medianTime(run: () => unknown): number {
  for (let round = 0; round < WARM_UP_ROUNDS; round++) run()
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now()
    run()
    return performance.now() - start
  })
  return median(times)
}

const createMany = <T>(count: number, make: (index: number) => T) =>
  Array.from({ length: count }, (_, index) => make(index))

/**
 * Builds the setup through the engine, then fills the long lists directly, since running 50,000
 * sales as commands would take far longer than measuring.
 */
function createBusyShop(sales: number): State {
  const state = createState()
  const options = [{ id: 'large', name: 'Large', price: 5_000 }]
  let shop: State = {
    ...state,
    settings: { ...state.settings, requireShift: false },
    staff: [{ id: 'owner', name: 'Owner', role: 'owner', active: true }],
    items: createMany(2_000, (index) =>
      item(`item${index}`, 10_000 + index * 10, { name: `Item ${index}`, modifierGroupIds: ['size'] }),
    ),
  }
  // Each call replaces `shop`, so a later command sees what the earlier ones stored.
  const upsert = (name: string, data: object) => {
    shop = applyCommand(shop, command('entity.upsert', data as never, { entity: name }))
  }
  upsert('modifierGroups', { id: 'size', name: 'Size', selection: 'single', min: 0, max: 1, options })
  upsert('taxes', { id: 'pb1', name: 'PB1', rate: 10, kind: 'order', included: false })
  upsert('promotions', { id: 'happy', name: 'Happy', type: 'percent', value: 10, itemIds: ['item1', 'item2'] })
  upsert('priceLists', { id: 'weekday', name: 'Weekday', rule: { percent: -5 }, storeIds: [], active: true })
  // Comes after the upserts, so the receipt that is multiplied below was priced in a shop with
  // tax, promotion and price list. At list price its lines come to about 65,000, well within the
  // payment.
  shop = applyCommand(
    shop,
    command('sale.complete', { ...createBasket(3), payments: [{ methodId: 'cash', amount: 1e6 }] }),
  )
  const receipt = shop.sales[0] as ReceiptRow
  const customer = { visits: 1, spent: 0, points: 0 }
  // The copies replace the one real sale and share its nested objects. Their ids run from `sale0`,
  // which the refunds count on.
  return {
    ...shop,
    customers: createMany(1_000, (index) => ({ ...customer, id: `guest${index}`, name: `Guest ${index}` })) as never,
    sales: createMany(sales, (index) => ({ ...receipt, id: `sale${index}`, number: `AB-${index}` })),
  }
}

function createBasket(lines: number) {
  return {
    lines: createMany(lines, (index) => ({
      id: `line${index}`,
      itemId: `item${index}`,
      quantity: 1 + (index % 3),
      modifierIds: index % 4 ? [] : ['large'],
    })),
    storeId: 'main',
    discount: { type: 'percent', value: 5, name: 'Friends' },
  }
}

/** Applies each command to the result of the previous one, as at a till. */
function medianCommandTime(shop: State, createCommand: () => Command, apply: typeof applyCommand): number {
  let state = shop
  return medianTime(() => {
    // Making the command is part of the measured time.
    state = apply(state, createCommand())
  })
}

export function benchEngine(): void {
  const history = new Set(collectionNames('history'))
  const [year, month] = [createBusyShop(YEAR_SALES), createBusyShop(MONTH_SALES)]
  const liveState = Object.fromEntries(Object.entries(year).filter(([name]) => !history.has(name)))
  const copyTime = medianTime(() => clone(liveState))

  const payments = [{ methodId: 'cash', amount: 1e6 }]
  const lines = [{ lineId: 1, quantity: 1 }]
  // Counts on across both places: the server refunds `sale0` to `sale199`, the till `sale200` to
  // `sale399`. So no sale is refunded twice, and all exist among the 6,000.
  let refunds = 0
  const commands: ReadonlyArray<[name: string, record: () => Command]> = [
    ['an edit', () => command('entity.upsert', { id: 'item7', name: 'Renamed' }, { entity: 'items' })],
    ['a sale', () => command('sale.complete', { ...createBasket(1), payments })],
    ['a refund', () => command('sale.refund', { saleId: `sale${refunds++}`, lines, reason: 'Cold' })],
  ]
  for (const [name, createCommand] of commands) {
    for (const [place, shop, apply] of [
      [`at a server with ${YEAR_SALES} sales`, year, applyInPlace],
      [`at a till with ${MONTH_SALES} sales`, month, applyCommand],
    ] as const) {
      // If a copy takes 2 ms and a command 3 ms, this prints 1.50.
      const time = (medianCommandTime(shop, createCommand, apply) / copyTime).toFixed(2)
      printFigure(`${name} ${place}, in live copies`, time, 'at most 1.5')
    }
  }

  const pricingTime = (state: State) => medianTime(() => calculateSale(state, createBasket(20)))
  printFigure('pricing 20 lines', `${pricingTime(year).toFixed(2)} ms`, 'under 1 ms')
  printFigure(`the same with ${MONTH_SALES} sales`, `${pricingTime(month).toFixed(2)} ms`, 'the same')
  // The payment sheet rehearses the sale at each digit.
  const rehearse = () => rehearseSale(month, command('sale.complete', { ...createBasket(20), payments }))
  printFigure(
    `rehearsing their sale at a till with ${MONTH_SALES} sales`,
    `${medianTime(rehearse).toFixed(2)} ms`,
    'under 2 ms',
  )
}
