/*
 * Checks that a stock count applies as of the time when the shelf was counted, whatever the order
 * in which records arrive. The helpers build counts and sales at a given minute, and `run` applies
 * them in the order of its arguments. The minute is therefore when something happened, and the
 * position is when it arrived. The last test covers items that get variants while they have stock.
 */
import { expect, test } from 'vitest'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import { command, item, run, shop } from '../testing/shop.ts'
import { sizesToCount } from './counts.ts'
import type { SimpleDocument } from './document-rows.ts'
import { stockOf } from './ledger.ts'

const atMinute = (minute: number) => ({ at: `2026-03-02T04:${String(minute).padStart(2, '0')}:00.000Z` })
const sizes = ['s', 'm'].map((id) => ({ id, name: id.toUpperCase(), price: 1000 }))

const stockedShop = (overrides: Partial<Item> = {}): State =>
  shop({ items: [item('shirt', 1000, { trackStock: true, cost: 500, stockByStore: { main: 12 }, ...overrides })] })

const count = (minute: number, ...lines: Array<[quantity: number, variantId?: string]>) => {
  // The key is left out for goods without a variant, instead of being set to undefined.
  const rows = lines.map(([quantity, variantId]) => ({ itemId: 'shirt', quantity, ...(variantId && { variantId }) }))
  return command('document.save', { type: 'inventory_count', status: 'applied', lines: rows }, atMinute(minute))
}
const sell = (minute: number, quantity: number, variantId?: string) => {
  const line = { itemId: 'shirt', quantity, ...(variantId && { variantId }) }
  return command(
    'sale.complete',
    { lines: [line], payments: [{ methodId: 'cash', amount: 1000 * quantity }] },
    atMinute(minute),
  )
}
const stockLeft = (state: State, variantId?: string) => stockOf(state.items[0] as Item, 'main', variantId)

// The shop starts with 12. In the first case the sale leaves 9, then the older count of 10 arrives
// and becomes 10 - 3 = 7. In the fifth, the newer count and a sale leave 8 - 1 = 7, which the
// older count must not replace.
test.each<[string, object[], number]>([
  ['later sales are subtracted', [sell(5, 3), count(0, [10])], 7],
  ['earlier sales are included', [sell(5, 3), count(9, [10])], 10],
  ['an earlier sale that arrives after it changes nothing', [count(9, [10]), sell(5, 3)], 10],
  ['earlier sales that arrive after a count of 0 change nothing', [count(9, [0]), sell(5, 3), sell(6, 1)], 0],
  ['an older count that arrives after a newer one changes nothing', [count(9, [8]), sell(10, 1), count(0, [10])], 7],
  ['later sales don’t make the stock negative', [sell(5, 3), count(0, [2])], 0],
])('a stock count applies as of its own time: %s', (_rule, records, expected) => {
  expect(stockLeft(run(stockedShop(), ...records))).toBe(expected)
})

test('applying a draft of a stock count subtracts the sales since its quantities were saved', () => {
  const line = (quantity: number) => ({ lines: [{ itemId: 'shirt', quantity }] })
  const draft = command('document.save', { id: 'd', type: 'inventory_count', ...line(10) }, atMinute(0))
  const change = (minute: number, data: object) => command('document.update', { id: 'd', ...data }, atMinute(minute))
  // The note at minute 5 updates the draft but not its quantity, so the line keeps its time of
  // minute 0.
  const applied = (more: object) =>
    stockLeft(run(stockedShop(), draft, sell(1, 3), change(5, { note: 'x' }), change(9, more)))
  expect(applied({ status: 'applied' })).toBe(7)
  // A new quantity counts as a new count at minute 9, so the earlier sale isn't subtracted from 8.
  expect(applied({ status: 'applied', ...line(8) })).toBe(8)
})

test('a stock count subtracts sales since the counting time of each line', () => {
  // The line was counted at minute 0 although its document is saved at minute 9, so the sale at
  // minute 5 still comes off: 10 - 3 = 7.
  const lines = [{ itemId: 'shirt', quantity: 10, countedAt: atMinute(0).at }]
  const applied = (type: 'inventory_count' | 'stock_op') =>
    run(stockedShop(), sell(5, 3), command('document.save', { type, status: 'applied', lines }, atMinute(9)))
  const counted = applied('inventory_count')
  expect([stockLeft(counted), counted.documents]).toMatchObject([7, [{ lines: [{ itemId: 'shirt', quantity: 10 }] }]])
  expect(() => applied('stock_op')).toThrow('countedAt')
})

test('new variants share the stock of their item until all of them are counted, and keep its average cost', () => {
  const sized = run(stockedShop(), command('entity.upsert', { id: 'shirt', variants: sizes }, { entity: 'items' }))
  const sold = run(sized, sell(1, 1, 's'), sell(2, 1, 'm'))
  // Both sizes read the same shared number: 12 - 1 - 1 = 10.
  expect([stockLeft(sold, 's'), stockLeft(sold, 'm')]).toEqual([10, 10])

  // One size after the other, and a sale of the first in between.
  const half = run(sold, count(3, [4, 's']))
  // The count of S is stored but has no effect on the stock until M is counted too.
  expect([stockLeft(half, 's'), stockLeft(half, 'm')]).toEqual([10, 10])
  expect(sizesToCount(half, half.documents[0] as SimpleDocument)).toEqual(['shirt · M'])
  const whole = run({ ...half, stockCosts: { shirt: { main: { _: 700 } } } }, sell(4, 1, 's'), count(5, [6, 'm']))
  // The count of M completes the item. S takes its earlier count less the sale since, 4 - 1 = 3.
  expect([stockLeft(whole, 's'), stockLeft(whole, 'm')]).toEqual([3, 6])
  // The shared cost of 700 is copied to each size when the stock is split.
  expect(whole.stockCosts).toMatchObject({ shirt: { main: { s: 700, m: 700 } } })
  expect(sizesToCount(whole, whole.documents[0] as SimpleDocument)).toEqual([])

  // The second shirt was sold after the count, which arrives late.
  const counted = run(sold, count(1, [4, 's'], [7, 'm']))
  // S was sold in the very minute of the count, which counts as included, so it stays at 4. M was
  // sold a minute later: 7 - 1 = 6.
  expect([stockLeft(counted, 's'), stockLeft(counted, 'm')]).toEqual([4, 6])
  expect(stockLeft(run(counted, sell(5, 3, 's')), 'm')).toBe(6)

  // With no shared stock left to divide, one counted size is enough, and the uncounted one starts
  // at 0.
  const empty = run(
    stockedShop({ stockByStore: { main: 0 } }),
    command('entity.upsert', { id: 'shirt', variants: sizes }, { entity: 'items' }),
    count(1, [4, 's']),
  )
  expect([stockLeft(empty, 's'), stockLeft(empty, 'm')]).toEqual([4, 0])
})
