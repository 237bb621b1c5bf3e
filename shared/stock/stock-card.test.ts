/*
 * Checks stock cards and valuations against small ledgers whose figures can be worked out by hand.
 * The stock card tests share one state with ready-made movements and vary only the filter, so a
 * changed row there shifts the balances of several tests. The first valuation test builds its
 * ledger by running commands instead, since the average cost after each of them is what it
 * compares, day by day. The last one sets stock directly, with no movements or costs.
 */
import { expect, test } from 'vitest'
import { runToEnd } from '../core/incremental-sum.ts'
import type { State } from '../state/model.ts'
import { command, item, run, shop } from '../testing/shop.ts'
import type { StockMovement } from './rows.ts'
import { stockCard, stockCsvSteps } from './stock-card.ts'
import { stockValuation, valuationAt } from './valuation.ts'

const variants = ['red', 'blue'].map((id) => ({ id, name: id, price: 3000 }))

/**
 * `before` and `after` stay 0, so they don't agree with the quantities; a card takes its opening
 * and closing stock from the current stock and the quantities. The time doubles as id, so two
 * movements in one state need different times.
 */
const movement = (at: string, quantity: number, overrides: Partial<StockMovement> = {}): StockMovement => ({
  id: at,
  type: 'sale',
  itemId: 'tea',
  itemName: 'tea',
  variantId: null,
  storeId: 'main',
  quantity,
  before: 0,
  after: 0,
  reason: '',
  refType: 'x',
  refId: 'x',
  actor: 'ana',
  deviceId: 'd',
  at,
  ...overrides,
})

/**
 * The movement of 20 May is stored before that of 10 May, so that the order of a card's rows shows
 * that they were sorted by time.
 */
const start: State = {
  ...shop({
    items: [item('tea', 2000, { trackStock: true, stockByStore: { main: 20, annex: 1 } })],
    stockMovements: [
      movement('2024-04-30T17:00:00.000Z', 10, { type: 'reception', value: 5000 }),
      movement('2024-05-20T04:00:00.000Z', -3, { value: -1500, reason: 'Sale S-1' }),
      movement('2024-05-10T04:00:00.000Z', -2, { type: 'adjustment', reason: 'Broken cup', reasonId: 'broken' }),
      movement('2024-05-31T20:00:00.000Z', 5, { type: 'reception' }),
    ],
  }),
}
/**
 * The shop's zone decides what belongs to May: 17:00 UTC on 30 April must already be 1 May, and
 * 20:00 UTC on 31 May must be June.
 */
const may = { storeId: 'main', from: '2024-05-01', to: '2024-05-31' }

test('a stock card lists the movements of its days in the shop’s time zone, with opening and closing stock', () => {
  const card = stockCard(start, may)
  // Counted back from the 20 now in `main`: 10 - 2 - 3 + 5 = 10 moved since the start, so it
  // opened with 10; 5 came after the end, so it closed with 15. The adjustment has no value and
  // adds nothing to `outValue`.
  expect(card).toMatchObject({ total: 3, opening: 10, closing: 15, inValue: 5000, outValue: 1500 })
  expect(card.rows.map((row) => row.quantity)).toEqual([10, -2, -3])
  // Filters by type or reason reduce the rows but leave the balances alone.
  expect(stockCard(start, { ...may, types: 'sale, refund' })).toMatchObject({ total: 1, opening: 10, closing: 15 })
  expect(stockCard(start, { ...may, reason: 'cup' }).total).toBe(1)
  expect(stockCard(start, { ...may, reason: 'broken' }).total).toBe(1)
  // These goods have no variants, so neither movements nor stock match `red`.
  expect(stockCard(start, { itemId: 'tea', variantId: 'red' })).toMatchObject({ total: 0, opening: 0, closing: 0 })
  // Without a store, `annex` counts too: 21 now, less the 10 moved, gives 11.
  expect(stockCard(start)).toMatchObject({ opening: 11, closing: 21 })
})

test('goods taken by staff are found on the stock card by the reason given', () => {
  // The movement's own reason lacks the searched word; it is found only through `refId`, which
  // leads to the staff document.
  const taken = movement('2024-05-02T04:00:00.000Z', -1, { type: 'staff_stock_op', refId: 'd1', reason: 'stock_op d1' })
  const staffDocuments = [{ id: 'd1', type: 'stock_op', data: { reason: 'Smelled' } }] as never
  const state = { ...start, stockMovements: [taken], staffDocuments }
  expect(['smell', 'broken'].map((reason) => stockCard(state, { reason }).total)).toEqual([1, 0])
})

test('a page of the stock card has 100 rows by default and 500 at most, but an export has all', () => {
  const page = (limit: number, offset = 0) => stockCard(start, { limit, offset })
  // A limit of 0 counts as not given, and a negative offset as 0.
  expect([page(0).limit, page(1000).limit, page(2, -3).offset]).toEqual([100, 500, 0])
  expect(page(2, 2).rows).toHaveLength(2)
  const lines = runToEnd(stockCsvSteps(start, { limit: 1 }))
  expect(lines).toHaveLength(5)
  // Each row brings its own line break in front, so the parts can be joined as they are. The first
  // is the earliest movement.
  expect(lines[1]).toBe('\r\n"2024-04-30T17:00:00.000Z","reception","tea","","main","x","ana",10,"",0,"",5000,"","",""')
})

const receive = (day: string, quantity: number, cost: number) =>
  command(
    'document.save',
    { type: 'purchase_receipt', status: 'received', lines: [{ itemId: 'tea', quantity, cost }] },
    { at: `${day}T04:00:00.000Z` },
  )

test('a stock valuation of a past day ignores later goods, costs and corrections', () => {
  const empty = shop({ items: [item('tea', 2000, { trackStock: true, cost: 700, categoryId: 'drinks' })] })
  const correct = (day: string, unitCost: number) =>
    command('stock.cost.correct', { itemId: 'tea', unitCost, reason: 'typed wrong' }, { at: `${day}T05:00:00.000Z` })
  const state = run(
    empty,
    command('stock.adjust', { itemId: 'tea', quantity: 4, reason: 'found' }, { at: '2024-05-01T04:00:00.000Z' }),
    receive('2024-05-02', 6, 1700),
    correct('2024-05-03', 1000),
    receive('2024-05-04', 10, 1200),
  )
  const on = (asOf: string | null) =>
    valuationAt(state, { asOf }).rows.map((row) => [row.quantity, row.unitCost, row.source])
  // Averages: 4 at 700 and 6 at 1700 make 13,000 for 10, so 1300. The correction sets 1000, and 10
  // more at 1200 make 22,000 for 20, so 1100.
  expect(on('2024-04-30')).toEqual([])
  expect(on('2024-05-01')).toEqual([[4, 700, 'reference']])
  expect(on('2024-05-02')).toEqual([[10, 1300, 'average']])
  expect(on('2024-05-03')).toEqual([[10, 1000, 'average']])
  expect(on(null)).toEqual([[20, 1100, 'average']])
  expect(valuationAt(state)).toMatchObject({
    byCategory: [{ categoryId: 'drinks', value: 22_000, retailValue: 40_000, slots: 1 }],
    totals: { value: 22_000, slots: 1, withoutCost: 0, estimated: 0 },
  })
  const [now] = stockValuation(state).rows
  expect(valuationAt(state).rows[0]).toMatchObject({ ...now })
})

test('a stock valuation counts how many of its rows have no cost', () => {
  const state = shop({
    items: [
      item('shirt', 0, { trackStock: true, variants, stockByStore: { main: { red: 2, blue: 0 }, annex: 3 } }),
      item('set', 0, { trackStock: true, components: [{ itemId: 'shirt', quantity: 1 }], stockByStore: { main: 1 } }),
    ],
  })
  // The two slots are the 2 red shirts and the 3 pooled in `annex`. Blue has none left, and the
  // set is a recipe, whose own stock is ignored.
  expect(stockValuation(state).totals).toEqual({ value: 0, slots: 2, withoutCost: 2, estimated: 0 })
  expect(valuationAt(state, { storeId: 'main' }).rows).toMatchObject([{ variantId: 'red', retailValue: 6000 }])
})
