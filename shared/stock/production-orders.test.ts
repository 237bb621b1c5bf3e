/*
 * Runs commands on a small shop to check production orders: how the cost of the ingredients passes
 * to the goods, and which orders are refused. The first test saves a draft and then applies it,
 * while the other cases each begin again from `start`, so they don't affect one another.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import type { ProductionOrder } from './document-rows.ts'

const tracked = { trackStock: true, stockByStore: { main: 100 } }
/**
 * The ingredients differ in where a cost can be found: flour has an average cost in `stockCosts`,
 * eggs have only the cost on the item, and salt has neither.
 */
const start: State = {
  ...shop({
    items: [
      item('flour', 0, { ...tracked, soldByWeight: true }),
      item('eggs', 0, { ...tracked, cost: 2000 }),
      item('salt', 0, { ...tracked, soldByWeight: true }),
      item('bread', 0, { trackStock: true }),
      item('cake', 0, { trackStock: true }),
      item('menu', 0, { components: [{ itemId: 'eggs', quantity: 1 }] }),
      item('gift', 0),
    ],
  }),
  stockCosts: { flour: { main: { _: 12_000 } } },
}

const productionOrder = (data: object) => command('document.save', { id: 'p', type: 'production_order', ...data })
const lineOf = (itemId: string, quantity: number) => ({ itemId, quantity })
const storedOrder = (state: State) => state.documents[0] as ProductionOrder

test('produced goods cost as much as the ingredients used for them', () => {
  const draft = run(
    start,
    productionOrder({
      inputs: [lineOf('flour', 2), lineOf('eggs', 10)],
      lines: [lineOf('bread', 12), lineOf('cake', 8)],
    }),
  )
  // A draft moves no stock yet.
  expect(draft.stockMovements).toEqual([])
  // The draft has all the data, so changing its status is enough.
  const made = run(draft, command('document.update', { id: 'p', status: 'applied' }))
  // 2 × 12,000 for flour and 10 × 2,000 for eggs make 44,000, which spread over 12 + 8 units is
  // 2,200 each.
  expect(storedOrder(made)).toMatchObject({ consumedValue: 44_000, outputUnitCost: 2200, costComplete: true })
  // The outputs share out the consumed value in full: 26,400 + 17,600 = 44,000. The eggs' movement
  // has no value, although their 20,000 is counted in the order.
  expect(made.stockMovements.map((row) => [row.type, row.itemId, row.quantity, row.value])).toEqual([
    ['production_consumed', 'flour', -2, -24_000],
    ['production_consumed', 'eggs', -10, undefined],
    ['production_output', 'bread', 12, 26_400],
    ['production_output', 'cake', 8, 17_600],
  ])
  expect(made.stockCosts).toMatchObject({ bread: { main: { _: 2200 } }, cake: { main: { _: 2200 } } })

  const salted = run(
    start,
    productionOrder({ status: 'applied', inputs: [lineOf('salt', 1)], lines: [lineOf('bread', 3)] }),
  )
  // An ingredient without a known cost doesn't block the order. It counts as 0, and the order is
  // marked as incomplete in cost.
  expect(storedOrder(salted)).toMatchObject({ costComplete: false, inputs: [{ costSource: 'none', value: 0 }] })
})

// The bread of 2.5 is refused even though 2.5 × 2 gives a whole 5. The 101 eggs are one more than
// the stock of 100, in an order that is applied at once.
test.each<[string, object]>([
  ['INVALID_TYPE', { lines: [lineOf('bread', 1)] }],
  ['DUPLICATE', { inputs: [lineOf('eggs', 1), lineOf('eggs', 2)], lines: [lineOf('bread', 1)] }],
  ['PRODUCTION_INPUT_IS_RECIPE', { inputs: [lineOf('menu', 1)], lines: [lineOf('bread', 1)] }],
  ['PRODUCTION_OUTPUT_IS_RECIPE', { inputs: [lineOf('eggs', 1)], lines: [lineOf('menu', 1)] }],
  ['STOCK_NOT_TRACKED', { inputs: [lineOf('eggs', 1)], lines: [lineOf('gift', 1)] }],
  ['PRODUCTION_CYCLE', { inputs: [lineOf('eggs', 1)], lines: [lineOf('eggs', 1)] }],
  ['UNIT_PRECISION', { inputs: [lineOf('eggs', 1)], lines: [{ ...lineOf('bread', 2.5), unitFactor: 2 }] }],
  ['INSUFFICIENT_STOCK', { status: 'applied', inputs: [lineOf('eggs', 101)], lines: [lineOf('bread', 1)] }],
  ['INVALID_ENUM', { status: 'received', inputs: [lineOf('eggs', 1)], lines: [lineOf('bread', 1)] }],
])('a wrong production order is refused with %s', (code, data) => {
  // The code is the part of the refusal before the first colon, so the wording of messages can
  // change freely.
  expect(refusal(() => run(start, productionOrder(data))).split(':')[0]).toBe(code)
})
