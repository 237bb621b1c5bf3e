/*
 * Checks how stock is valued: average costs after entries, costs of sold, refunded and received
 * goods, spreading of landed costs, and cost corrections. The ledger tests build a shop, apply
 * stock changes to it directly and read the cost fields of the resulting movements. Applying
 * changes also updates `stockCosts` in that same state, so the order of the changes matters.
 * Corrections go through `run` as whole commands, and their results are read from the state that
 * it returns.
 */
import { expect, test } from 'vitest'
import type { FrozenComponent } from '../sale/rows.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { assertUnitCost, recordedCost } from './average-cost.ts'
import { costRefundChanges, liveUnitCost, receptionLineCost } from './costing.ts'
import { allocateLandedCosts } from './landed-costs.ts'
import { applyStockChanges } from './ledger.ts'
import type { StockChange } from './rows.ts'

function stockedShop(overrides: Partial<Item> = {}, costing: 'standard' | 'average' = 'standard'): State {
  const state = shop({ items: [item('A', 5000, { trackStock: true, soldByWeight: true, ...overrides })] })
  // Costing is standard unless a test asks for average.
  return { ...state, settings: { ...state.settings, costing, allowNegativeStock: true } }
}

const move = (delta: number, overrides: Partial<StockChange> = {}) =>
  ({ itemId: 'A', storeId: 'main', type: 'x', delta, ...overrides }) as StockChange
/**
 * An entry with `valued` brings its own cost, which feeds the average even under standard costing.
 */
const pricedEntry = (delta: number, unitCost: number) => move(delta, { unitCost, valued: true })

/**
 * Picked fields that a movement lacks become undefined, which `toEqual` ignores. That is why the
 * expected rows can leave out `costBefore` or `costSource`.
 */
function valuations(state: State, ...changes: StockChange[]) {
  return applyStockChanges(state, changes, command('x')).map(
    ({ unitCost, value, costBefore, costAfter, costSource }) => ({
      unitCost,
      value,
      costBefore,
      costAfter,
      costSource,
    }),
  )
}

test('goods received at a cost change the average cost, at which other movements are valued', () => {
  const state = stockedShop()
  // Two equal entries average to (10 × 1000 + 10 × 1500) / 20 = 1250. The last entry has a cost of
  // 0, which counts as no cost: it is valued at 1250 and leaves the average alone.
  expect(valuations(state, pricedEntry(10, 1000), pricedEntry(10, 1500), move(-3), pricedEntry(5, 0))).toEqual([
    { unitCost: 1000, value: 10_000, costBefore: null, costAfter: 1000 },
    { unitCost: 1500, value: 15_000, costBefore: 1000, costAfter: 1250 },
    { unitCost: 1250, value: -3750, costAfter: 1250 },
    { unitCost: 1250, value: 6250, costAfter: 1250 },
  ])
  // The key `_` holds the cost of a slot without a variant.
  expect(state.stockCosts).toEqual({ A: { main: { _: 1250 } } })
})

test('the average cost starts again with goods received while the stock is negative', () => {
  const state = stockedShop({ stockByStore: { main: -2 } })
  state.stockCosts = { A: { main: { _: 900 } } }
  // Averaging over the debt would give (-2 × 900 + 5 × 1001) / 3, about 1068, so the entry's own
  // cost replaces the average instead. Then -0.5 × 1001 = -500.5 is rounded to -500.
  expect(valuations(state, pricedEntry(5, 1001), move(-0.5)).map((row) => [row.costAfter, row.value])).toEqual([
    [1001, 5005],
    [1001, -500],
  ])
})

test('stock without an average cost is valued at its item’s cost, under average costing only', () => {
  const standard = stockedShop({ cost: 700 })
  // The keys of the raw row are read here, since `valuations` would add `unitCost` as undefined.
  expect(Object.keys(applyStockChanges(standard, [move(2)], command('x'))[0] ?? {})).not.toContain('unitCost')
  expect(standard).not.toHaveProperty('stockCosts')
  expect(valuations(stockedShop({ cost: 700 }, 'average'), move(2))).toEqual([
    { unitCost: 700, value: 1400, costAfter: 700, costSource: 'reference' },
  ])
  expect(valuations(stockedShop({}, 'average'), move(2))).toEqual([
    { unitCost: 0, value: 0, costAfter: 0, costSource: 'none' },
  ])
})

test('the cost of a sold item is its average cost in that store, if there is one', () => {
  const variant = { id: 'red', name: 'Red', price: 1 }
  // The main store keeps stock by variant, while the depot has one number for all variants. The
  // depot's cost is therefore looked up under `_`, even for the red variant.
  const state = stockedShop({ variants: [variant], stockByStore: { main: { red: 1 }, depot: 1 } }, 'average')
  state.stockCosts = { A: { main: { red: 800.5 }, depot: { _: 900 } } }
  const [goods] = state.items as [Item]
  // The kiosk has no recorded cost and null names no store, so both fall back to the reference of
  // 5.
  expect(['main', 'depot', 'kiosk', null].map((store) => liveUnitCost(state, goods, variant, store, 5))).toEqual([
    800.5, 900, 5, 5,
  ])
  expect(receptionLineCost(state, 'reception', { cost: 12.34567 })).toEqual({ unitCost: 12.3457, valued: true })
  expect(receptionLineCost(state, 'inventory_count', { cost: 12 })).toEqual({})
  // Changes the shared state, so the checks under average costing must come before this.
  state.settings.costing = 'standard'
  expect(liveUnitCost(state, goods, variant, 'main', 5)).toBe(5)
  expect(receptionLineCost(state, 'reception', { cost: 12 })).toEqual({})
})

test('refunded goods return to the stock at the cost that they were sold at', () => {
  const syrup = { itemId: 'syrup', variantId: null, unitCost: 200, quantity: 2 } as FrozenComponent
  const changes = [move(3, { type: 'refund' }), move(6, { type: 'refund_component', itemId: 'syrup' })]
  // A unit was sold at 4200 / 3 = 1400, including options of 2 × 200. Without them the goods
  // themselves cost 1000, and the syrup returns separately at 200.
  const line = { costTotal: 4200, quantity: 3, optionComponents: [syrup] }
  const costs = (state: State, sold: typeof line) =>
    costRefundChanges(state, changes, sold).map((change) => change.valued && change.unitCost)
  expect(costs(stockedShop({}, 'average'), line)).toEqual([1000, 200])
  // A line sold without a cost leaves its goods unvalued, but the ingredient still has its own
  // cost.
  expect(costs(stockedShop({}, 'average'), { ...line, costTotal: 0 })).toEqual([undefined, 200])
  expect(costs(stockedShop(), line)).toEqual([undefined, undefined])
})

// The shares must add up to the total: three times 33 would lose 1, so the first line gets 34. A
// total of 0 is accepted even if no line has a value.
test.each([
  [[1, 1, 1], 100, [34, 33, 33]],
  [[1, 2], 100, [33, 67]],
  [[0, 0], 0, [0, 0]],
])('landed costs are spread over lines worth %j', (values, total, shares) => {
  expect(
    allocateLandedCosts(
      values.map((value) => ({ value, quantity: 1 })),
      total,
    ),
  ).toEqual(shares)
})

test('landed costs are refused if no line has a value or quantity to carry them', () => {
  const lines = [{ value: 0, quantity: 0 }]
  expect(refusal(() => allocateLandedCosts(lines, 100))).toContain('LANDED_COST_NO_BASIS: Landed costs spread by value')
  expect(refusal(() => allocateLandedCosts(lines, 100, 'quantity'))).toContain('need at least one received line')
})

/**
 * A valid correction by default, so that each refusal below comes from the one thing its case
 * changes.
 */
const correctCost = (data: Record<string, unknown>) =>
  command('stock.cost.correct', { itemId: 'A', unitCost: 1200, reason: 'Invoice', ...data })

test('a cost correction revalues the stock without changing its quantity', () => {
  const state = stockedShop({ stockByStore: { main: 4 } })
  state.stockCosts = { A: { main: { _: 1250 } } }
  const after = run(state, correctCost({}))
  // The value is the difference for the stock on hand: 4 × (1200 - 1250) = -200. With no document
  // named, the movement refers to the command itself.
  expect(after.stockMovements.at(-1)).toMatchObject({
    type: 'cost_correction',
    quantity: 0,
    before: 4,
    after: 4,
    refType: 'stock.cost.correct',
    unitCost: 1200,
    value: -200,
    costBefore: 1250,
    costAfter: 1200,
    costSource: 'average',
  })
  expect(recordedCost(after, 'A', 'main', null)).toBe(1200)
  // With neither an average nor an item cost, `costBefore` is null rather than 0.
  expect(run(stockedShop(), correctCost({})).stockMovements[0]).toMatchObject({ costBefore: null, costSource: 'none' })
})

// In the last case the shop has no average cost yet, so the new cost is compared with the item's
// own cost of 1200.
test.each<[Partial<Item>, Record<string, unknown>, string]>([
  [{}, { itemId: 'B' }, 'UNKNOWN_ITEM: Unknown item'],
  [{ trackStock: false }, {}, 'STOCK_NOT_TRACKED'],
  [{ components: [{ itemId: 'B', quantity: 1 }] }, {}, 'STOCK_NOT_TRACKED'],
  [{}, { storeId: 'x' }, 'UNKNOWN_STORE: unknown store "x"'],
  [{}, { variantId: 'red' }, 'UNKNOWN_VARIANT'],
  [{ variants: [{ id: 'red', name: 'Red', price: 1 }] }, {}, 'VARIANT_REQUIRED'],
  [{}, { unitCost: 0 }, 'INVALID_UNIT_COST: data.unitCost must be above 0'],
  [{}, { reason: '' }, 'INVALID_STRING'],
  [{}, { documentId: 'd1' }, 'UNKNOWN_DOCUMENT: unknown document "d1"'],
  [{ cost: 1200 }, {}, 'COST_UNCHANGED: The new cost is the current cost'],
])('correcting the cost of an item with %j is refused for %j', (more, data, message) => {
  expect(refusal(() => run(stockedShop(more), correctCost(data)))).toContain(message)
})

test('a unit cost has four decimals at most', () => {
  expect(assertUnitCost(12_500.0625, 'c')).toBe(12_500.0625)
  expect(refusal(() => assertUnitCost(0.00001, 'c'))).toBe('INVALID_UNIT_COST: c allows at most 4 decimals')
  // Zero is within this range, which is why a cost correction has to refuse it separately.
  expect(refusal(() => assertUnitCost(-1, 'c'))).toContain('c must be a cost between 0 and the maximum amount')
})
