/*
 * Checks the trade figures against a small hardware shop whose rows are written out by hand, so
 * that each expected sum can be worked out from `ROWS`. Most tests ask for one day, Friday or
 * Saturday, to show on which local day money counts. Those about settlements, deposits and tickets
 * run real commands on that shop first, and some compare the result with the general reports,
 * which must agree.
 */
import { expect, it, test } from 'vitest'
import { receivablesReport } from '../../accounts/statement.ts'
import type { PaymentCorrection, ReceiptRow } from '../../receipts/rows.ts'
import { salesBreakdown } from '../../reports/breakdown.ts'
import { report } from '../../reports/summary.ts'
import type { State } from '../../state/model.ts'
import { command, item, run, shop } from '../../testing/shop.ts'
import { daysOf, tradeSummary } from './figures.ts'

/**
 * LATE is still Friday in UTC but already Saturday in the default time zone, so a figure grouped
 * by UTC day would fail these tests.
 */
const [FRIDAY, LATE] = ['2026-05-01', '2026-05-01T23:30:00.000Z']
const SATURDAY = '2026-05-02'

const paid = (type: string, amount: number) => ({ methodId: type, name: type, type, amount })
/**
 * The cost is half of the total, so the expected margin is half of the revenue.
 */
const cement = (quantity: number, total: number, overrides: object = {}) => ({
  itemId: 'cement',
  name: 'Semen',
  unit: 'sak',
  quantity,
  total,
  costTotal: total / 2,
  variantId: null,
  ...overrides,
})
const sale = (id: string, total: number, payments: object[], overrides: object = {}) => ({
  id,
  type: 'SALE',
  storeId: 'main',
  at: `${FRIDAY}T03:00:00.000Z`,
  total,
  customerId: null,
  payments,
  lines: [cement(1, total)],
  ...overrides,
})

/**
 * On Friday the main store sells 60_000 + 500_000 + 100_000 and takes back 20_000, which makes
 * 640_000. The rows `night` and `ubud` must stay out of that: one falls on Saturday, the other in
 * another store.
 */
const ROWS = [
  sale('cash', 60_000, [paid('cash', 60_000)]),
  sale('credit', 500_000, [paid('account', 500_000)], { customerId: 'dewi', customerName: 'Dewi' }),
  sale('packs', 100_000, [paid('transfer', 100_000)], {
    lines: [cement(2, 100_000, { baseQuantity: 10, variantId: 'grey', variantName: 'Abu' })],
  }),
  sale('back', 20_000, [paid('cash', 20_000)], { type: 'REFUND', originalSaleId: 'cash', lines: [cement(1, 20_000)] }),
  sale('night', 5_000, [paid('qris', 5_000)], { at: LATE }),
  sale('ubud', 7_000, [paid('cash', 7_000)], { storeId: 'ubud' }),
]

/**
 * Overrides replace a whole key of the state: `{ sales: [] }` drops all of `ROWS`.
 */
function hardwareShop(overrides: Partial<State> = {}): State {
  return shop({
    items: [item('cement', 60_000, { unit: 'sak', trackStock: true, stockByStore: { main: 12 } })],
    customers: [
      { id: 'dewi', name: 'Toko Dewi' },
      { id: 'ayu', name: 'Ayu' },
    ] as State['customers'],
    sales: ROWS as unknown as ReceiptRow[],
    ...overrides,
  })
}
const friday = { from: FRIDAY, to: FRIDAY }

it('the trade summary separates received money from unpaid sales', () => {
  // Cash is 60_000 - 20_000 for the refund. The 500_000 charged to the account is revenue and
  // debt, but not received money. The refund isn't a fourth transaction.
  const figures = tradeSummary(hardwareShop(), friday)
  expect(figures).toMatchObject({
    revenue: 640_000,
    cost: 320_000,
    margin: 320_000,
    transactions: 3,
    due: 500_000,
    received: { cash: 40_000, transfer: 100_000, other: 0 },
    totalReceived: 140_000,
    missingCount: 1,
    missingAmount: 100_000,
    customers: [{ id: 'dewi', name: 'Toko Dewi', due: 500_000 }],
    byDay: [{ date: FRIDAY, sales: 640_000, collected: 140_000, notas: 3 }],
    stock: [{ id: 'cement', quantity: 12, threshold: 5 }],
  })
  // Two packs of five count ten of the unit that the item is kept in; a refund takes its goods back.
  expect(figures.products).toMatchObject([
    { name: 'cement', quantity: 1, amount: 540_000, notas: 2 },
    { name: 'cement · Abu', quantity: 10, amount: 100_000, notas: 1 },
  ])
  // The cash sale, the transfer and the refund name no customer, so they share the row with a null
  // id: 60_000 + 100_000 - 20_000, with two notas.
  expect(figures.buyers).toMatchObject([
    { id: 'dewi', name: 'Toko Dewi', notas: 1, due: 500_000 },
    { id: null, notas: 2, amount: 140_000, due: 0 },
  ])
  // Half past seven in the morning of the next day, in Bali.
  expect(tradeSummary(hardwareShop(), { from: SATURDAY, to: SATURDAY }).received.other).toBe(5_000)
  // Null asks for all stores, which adds the 7_000 of `ubud`.
  expect(tradeSummary(hardwareShop(), { ...friday, storeId: null }).revenue).toBe(647_000)
  // The correction turns the QRIS payment into a transfer without proof. It adds 5_000 to Friday's
  // figure although the sale is Saturday's, since missing proofs aren't limited to the period.
  const correction = { saleId: 'night', to: [paid('transfer', 5_000)] } as unknown as PaymentCorrection
  expect(tradeSummary(hardwareShop({ paymentCorrections: [correction] }), friday).missingAmount).toBe(105_000)
})

it('the trade summary computes the margin without tax, as other reports do', () => {
  // Tax comes on top of the price: 10 × 60_000 is 600_000, and 11% makes it 666_000. The margin is
  // 600_000 - 10 × 40_000 = 200_000, so the 66_000 of tax must not count as profit.
  const taxes = [{ id: 'ppn', name: 'PPN', rate: 11, included: false }] as unknown as State['taxes']
  const items = [item('cement', 60_000, { cost: 40_000, taxIds: ['ppn'] })]
  const sold = run(
    shop({ taxes, items }),
    command('sale.complete', {
      lines: [{ itemId: 'cement', quantity: 10 }],
      payments: [{ methodId: 'cash', amount: 666_000 }],
    }),
  )
  expect(tradeSummary(sold)).toMatchObject({ revenue: 666_000, margin: 200_000, netEstimate: 200_000 })
  expect(report(sold, {}).margin).toBe(200_000)
})

// A settlement may name the customer or the customer's account; both must lead to the same debt.
test.each([{ customerId: 'dewi' }, { accountId: 'cust:dewi' }])(
  'the trade summary counts a settlement by %o as received money',
  (who) => {
    const payments = [{ methodId: 'cash', amount: 200_000 }]
    const settled = run(
      hardwareShop(),
      command('account.settle', { id: 'paid', ...who, amount: 200_000, storeId: 'main', payments }, { at: LATE }),
    )
    const figures = tradeSummary(settled, { from: SATURDAY, to: SATURDAY })
    // The revenue is the `night` sale alone, as a settlement is no new sale. The debt falls from
    // 500_000 to 300_000.
    expect(figures).toMatchObject({ received: { cash: 200_000 }, revenue: 5_000, due: 300_000 })
  },
)

it('the trade summary counts a deposit as received money when it is paid', () => {
  const payments = (amount: number) => [{ methodId: 'cash', amount }]
  const deposit = (id: string, amount: number) =>
    command('deposit.take', { id, customerId: 'dewi', amount, payments: payments(amount) }, { at: LATE })
  const refund = { depositId: 'cancelled', reason: 'No stock', payments: payments(20_000) }
  const state = run(
    hardwareShop(),
    deposit('kept', 90_000),
    deposit('cancelled', 20_000),
    command('deposit.refund', refund, { at: LATE }),
  )
  // Both deposits come in and one goes out again: 90_000 + 20_000 - 20_000.
  expect(tradeSummary(state, { from: SATURDAY, to: SATURDAY }).received.cash).toBe(90_000)
})

it('the trade summary counts what was paid ahead for an open ticket on the day it came', () => {
  const cash = (amount: number) => ({ methodId: 'cash', amount })
  const lines = [{ id: 'l', itemId: 'cement', quantity: 1 }]
  // The item costs 60_000: 20_000 is paid on Friday while the ticket is open, and the rest when
  // the sale is completed on Saturday. Counting the first part again with the sale would give
  // 60_000 on Saturday.
  const state = run(
    hardwareShop({ sales: [] }),
    command('ticket.save', { id: 'job', name: 'Job', lines }),
    command('ticket.pay', { id: 'ahead', ticketId: 'job', ...cash(20_000) }, { at: `${FRIDAY}T03:00:00.000Z` }),
    command('sale.complete', { ticketId: 'job', lines, payments: [cash(40_000)] }, { at: LATE }),
  )
  const received = [FRIDAY, SATURDAY].map((day) => tradeSummary(state, { from: day, to: day }).received.cash)
  expect(received).toEqual([20_000, 40_000])
})

it('the trade summary lists all debtors, with the same total as the receivables report', () => {
  // This account belongs to no customer and owes more than Dewi's 500_000, so it must come first.
  const state = run(
    hardwareShop(),
    command('account.open', { id: 'maju', kind: 'company', label: 'CV Maju' }),
    command('account.post', { accountId: 'maju', amount: 620_000, reference: 'x' }),
  )
  const { customers, due } = tradeSummary(state, friday)
  expect(customers.map(({ name }) => name)).toEqual(['CV Maju', 'Toko Dewi'])
  expect(due).toBe(receivablesReport(state).totals.total)
})

it('reports include the trade summary only for stores that have the plugin on', () => {
  // The plugin is on by default and off for `ubud` alone.
  const stores = ['main', 'ubud'].map((id) => ({ id, name: id }))
  const plugins = { trade: { enabled: true, stores: { ubud: { enabled: false } } } }
  const state = hardwareShop({ stores, settings: { plugins } as unknown as State['settings'] })
  expect(report(state, { ...friday, storeId: 'main' })).toMatchObject({ trade: { revenue: 640_000 } })
  expect(report(state, { ...friday, storeId: 'ubud' })).not.toHaveProperty('trade')
  // No store is given, so the breakdown covers both: 540_000 + 7_000 for plain cement.
  expect(salesBreakdown(state, friday)).toMatchObject({ trade: { products: [{ amount: 547_000 }, {}] } })
})

// In order: 91 days cut to the last 62, a leap year's 29 February, a period that ends before it
// starts, a day that doesn't exist, and no start.
test.each([
  ['2024-01-01', '2024-03-31', 62, '2024-01-30'],
  ['2024-02-28', '2024-03-01', 3, '2024-02-28'],
  ['2024-03-02', '2024-03-01', 0, undefined],
  ['2024-02-30', '2024-03-01', 0, undefined],
  ['', '2024-03-01', 0, undefined],
])('daysOf from %s to %s lists %i days', (from, to, count, first) => {
  const days = daysOf(from, to)
  expect([days.length, days[0]]).toEqual([count, first])
})
