/*
 * Checks the cells of both CSV exports and the choice of receipts by range. Most cases run
 * commands on a small shop, export the resulting sales and look cells up by column name, so that
 * they don't depend on column order. The range cases use bare rows instead, since only time and
 * store matter there.
 */
import { describe, expect, it, test } from 'vitest'
import { runToEnd } from '../core/incremental-sum.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { findSales } from '../sale/find-sales.ts'
import { command, item, run, shop } from '../testing/shop.ts'
import {
  SALES_EXPORT_HEADER,
  salesExportRows,
  salesInRange,
  salesLineExportRows,
  shopExportSteps,
} from './sales-export.ts'

const pay = (amount: number) => [{ methodId: 'cash', amount }]
/**
 * Two coffees cost 50,000, paid in cash. Overrides are spread last, so a case that changes the
 * price must also replace the payments.
 */
const sale = (id: string, overrides: object = {}) =>
  command('sale.complete', { id, lines: [{ itemId: 'coffee', quantity: 2 }], payments: pay(50_000), ...overrides })
const refund = (saleId: string, quantity: number) =>
  command('sale.refund', { saleId, lines: [{ lineId: 1, quantity }], reason: 'Cold' })

/** The cells of one receipt by their column. */
function cellsOf(rows: ReturnType<typeof salesExportRows>, index: number) {
  // The header is split off first, so index 0 is the first receipt. A column that the file doesn't
  // have is `undefined`, not an empty cell.
  const [header = [], ...receipts] = rows
  return Object.fromEntries(header.map((name, column) => [name, receipts[index]?.[column]]))
}

describe('the sales export by receipt', () => {
  it('has negative amounts for a refund, and the refunded amount on its sale', () => {
    const discount = { type: 'fixed', value: 10_000, name: 'Dented' }
    // The discount brings 50,000 down to 40,000, which is what both the payment and the full
    // refund come to.
    const state = run(shop(), sale('one', { discount, payments: pay(40_000) }), refund('one', 2))
    const rows = salesExportRows(state.sales, { state, store: (id) => `Shop ${id}` })
    expect(rows[0]).toEqual([...SALES_EXPORT_HEADER])
    expect(cellsOf(rows, 0)).toMatchObject({ Type: 'SALE', Store: 'Shop main', Total: 40_000, Refunded: 40_000 })
    expect(cellsOf(rows, 1)).toMatchObject({
      Type: 'REFUND',
      'Original receipt': 'one',
      Subtotal: -50_000,
      Discount: 10_000,
      Total: -40_000,
      Refunded: 0,
      Payments: 'Cash -40000',
    })
  })

  it('has the corrected payment method of a sale', () => {
    const repay = { saleId: 'one', payments: [{ methodId: 'qris', amount: 50_000 }], reason: 'Wrong button' }
    const state = run(shop(), sale('one'), command('sale.repay', repay))
    const rows = salesExportRows(state.sales, { corrections: state.paymentCorrections ?? [] })
    // The change is dated by the repay command, whose audit row is the last one.
    expect(cellsOf(rows, 0)).toMatchObject({ Payments: 'QRIS 50000', 'Method changed': state.audit.at(-1)?.at })
  })

  it('names the room that a sale was charged to, and the sales search finds that name', () => {
    const room = { id: 'room', name: 'Room', type: 'account', active: true }
    const state = run(
      shop({ paymentMethods: [...shop().paymentMethods, room] as never }),
      command('account.open', { id: 'villa', kind: 'folio', label: 'Villa 3' }),
      sale('one'),
      sale('two', { payments: [{ methodId: 'room', amount: 50_000, accountId: 'villa' }] }),
    )
    const rows = salesExportRows(state.sales, { state })
    expect([cellsOf(rows, 0).account, cellsOf(rows, 1).account]).toEqual(['', 'Villa 3'])
    const found = findSales(state, { storeId: 'main', role: 'owner', actorId: 'owner', text: 'villa' })
    expect(found.map(({ id }) => id)).toEqual(['two'])
  })

  it('names a customer who was deleted since', () => {
    const sold = run(shop({ customers: [{ id: 'rina', name: 'Bu Rina' }] }), sale('one', { customerId: 'rina' }))
    // The customer is removed only after the sale, so the name can come from nowhere but the
    // receipt. `shopExportSteps` is used because it sets up that fallback.
    const rows = runToEnd(shopExportSteps({ ...sold, customers: [] }, {}))
    expect(cellsOf(rows, 0).Customer).toBe('Bu Rina')
  })

  it('has the amount and staff of a tip, and empty cells for sales without one', () => {
    const stores = [{ id: 'main', name: 'Main', tipsEnabled: true }]
    const tip = command('sale.tip', { saleId: 'one', methodId: 'qris', amount: 5_000 })
    // The tip comes in a later command than its sale. One tipped sale is enough to add the
    // columns, which leaves empty cells on the other.
    const state = run(shop({ stores }), sale('one'), tip, sale('two'))
    const rows = salesExportRows(state.sales, { state })
    expect([cellsOf(rows, 0), cellsOf(rows, 1)]).toMatchObject([
      { tip: 5_000, tip_staff: 'owner 5000' },
      { tip: '', tip_staff: '' },
    ])
  })
})

it('the sales export by line splits a set menu into dishes that add up to its price', () => {
  const choices = (itemId: string) => [{ itemId, supplement: 0, isDefault: true as const }]
  const steps = ['rice', 'juice', 'water'].map((id) => ({ id, name: id, min: 1, max: 1, choices: choices(id) }))
  // 31,000 can't be divided in the ratio 20,000 to 10,000 to 0 without a fraction, so the case
  // also covers rounding.
  const items = [
    ...[item('rice', 20_000), item('juice', 10_000), item('water', 0)],
    item('lunch', 31_000, { menu: { allocation: 'list', steps } }),
  ]
  const lines = [{ itemId: 'lunch', quantity: 2 }]
  const state = run(shop({ items }), sale('one', { lines, payments: pay(62_000) }), refund('one', 1))
  const [header = [], ...rows] = salesLineExportRows(state.sales)
  const column = (name: string) => rows.map((row) => row[header.indexOf(name)])
  // Two menus sold for 62,000 less one refunded for 31,000 leave 31,000.
  expect(column('Total').reduce((sum: number, cell) => sum + Number(cell), 0)).toBe(31_000)
  // Three dishes from the sale, then the same three from the refund with negative quantities.
  expect(column('Quantity')).toEqual([2, 2, 2, -1, -1, -1])
  expect(new Set(column('menuItemId'))).toEqual(new Set(['lunch']))
})

// In Bali, at UTC+8, 15:30 UTC is 23:30 on 1 May and 16:30 UTC is already 00:30 on 2 May. A
// receipt without a store belongs to any store, and one without a time is left out as soon as
// `from` is given.
test.each<[range: object, ids: string[]]>([
  [{ from: '2026-05-01', to: '2026-05-01' }, ['late', 'everywhere']],
  [{ from: '2026-05-02' }, ['after']],
  [{ to: '2026-05-01' }, ['late', 'everywhere', 'undated']],
  [{ storeId: 'annex' }, ['everywhere', 'undated']],
])('the sales export for %j contains the receipts %j', (range, ids) => {
  // Only the fields that the range check reads are filled in, hence the cast.
  const row = (id: string, at: string | undefined, storeId?: string) => ({ id, at, storeId }) as unknown as ReceiptRow
  const sales = [
    row('late', '2026-05-01T15:30:00.000Z', 'main'),
    row('after', '2026-05-01T16:30:00.000Z', 'main'),
    row('everywhere', '2026-05-01T04:00:00.000Z'),
    row('undated', undefined),
  ]
  expect(salesInRange(sales, range).map(({ id }) => id)).toEqual(ids)
})
