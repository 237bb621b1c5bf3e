/*
 * Sells items in a test shop, changes names afterwards and compares what the reports print. Top
 * items and payments follow the current name, and a deleted item falls back to that of its last
 * sale. Voids and losses keep the name on the receipt.
 */
import { expect, test } from 'vitest'
import { salesBreakdown } from '../reports/breakdown.ts'
import { report } from '../reports/summary.ts'
import { command, item, run, shop } from '../testing/shop.ts'

test('reports show current names of items and payment methods, and deleted items as they were last sold', () => {
  const sell = (name: string) => [
    command('entity.upsert', item('es', 10_000, { name }), { entity: 'items' }),
    command('sale.complete', {
      lines: [{ itemId: 'es', quantity: 1 }],
      payments: [{ methodId: 'cash', amount: 10_000 }],
    }),
  ]
  // The last `sell` is cut to its upsert, so "Es lemon" is the current name but was never sold.
  // With the item deleted, "Es teh manis" from the second sale remains.
  const renamed = run(shop(), ...sell('Es teh'), ...sell('Es teh manis'), ...sell('Es lemon').slice(0, 1))
  const methods = renamed.paymentMethods.map((row) => (row.id === 'cash' ? { ...row, name: 'Kas' } : row))
  const named = (state: typeof renamed) => [
    report(state).topItems.map(({ name }) => name),
    report(state).payments.map(({ name }) => name),
  ]
  expect(named({ ...renamed, paymentMethods: methods })).toEqual([['Es lemon'], ['Kas']])
  expect(report({ ...renamed, items: [] }).topItems.map(({ name }) => name)).toEqual(['Es teh manis'])
})

test('reports show voided items with the name under which they were sold', () => {
  const sale = {
    id: 's1',
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: 'cash', amount: 25_000 }],
  }
  const back = { saleId: 's1', void: true, reason: 'Twice', lines: [{ lineId: 1, quantity: 1, restock: false }] }
  const state = run(shop(), command('sale.complete', sale), command('sale.refund', back))
  // Renames every item after the void: a lookup of the current name would give "Rawon".
  const renamed = { ...state, items: state.items.map((row) => ({ ...row, name: 'Rawon' })) }
  const { voids, losses } = salesBreakdown(renamed)
  expect([...voids.rows, ...losses.rows].map(({ name }) => name)).toEqual(['coffee', 'coffee'])
})
