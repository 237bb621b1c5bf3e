/*
 * Runs purchase, invoice, payment and production commands on a small shop, then checks the rows
 * and totals that stockReport derives from the resulting state. The helpers fill in ordinary
 * documents, and a test overrides just the fields it is about.
 */
import { expect, test } from 'vitest'
import { command, item, run, shop } from '../testing/shop.ts'
import { stockReport } from './stock-report.ts'

const start = shop({
  stores: ['main', 'annex'].map((id) => ({ id, name: id })),
  suppliers: [{ id: 'agung', name: 'Toko Agung' }],
  items: [item('rice', 15_000, { name: 'Beras', trackStock: true })],
})

const save = (id: string, type: string, data: object) =>
  command('document.save', { id, type, supplierId: 'agung', ...data })
/**
 * The overrides are spread last, so they can replace the status or add a store.
 */
const order = (id: string, overrides: object = {}) =>
  save(id, 'purchase_order', {
    status: 'ordered',
    lines: [{ itemId: 'rice', quantity: 10, cost: 10_000, unitName: 'karung' }],
    ...overrides,
  })
const bill = (id: string, amount: number, overrides: object = {}) =>
  save(id, 'supplier_invoice', { status: 'approved', invoiceNumber: id, amount, ...overrides })

test('the stock report lists open purchase orders and unpaid invoices of one store or of all', () => {
  const state = run(
    start,
    order('late'),
    order('elsewhere', { storeId: 'annex' }),
    order('given-up', { status: 'cancelled' }),
    save('r', 'purchase_receipt', {
      status: 'received',
      purchaseId: 'late',
      lines: [{ itemId: 'rice', quantity: 6, damaged: 1 }],
    }),
    bill('any-day', 40_000),
    bill('soon', 60_000, { dueDate: '2026-04-01' }),
    save('p', 'supplier_payment', { status: 'applied', invoiceId: 'soon', amount: 50_000, method: 'bank' }),
  )
  const { orders, payables, totals } = stockReport(state, 'main')
  // Damaged goods use up the order too: 10 ordered less 6 received and 1 damaged leaves 3.
  expect(orders).toMatchObject([
    { id: 'late', supplier: 'Toko Agung', name: 'Beras', unitName: 'karung', received: 6, damaged: 1, remaining: 3 },
  ])
  // The dated invoice comes first although it was saved later; its balance is 60,000 less the
  // 50,000 paid.
  expect(payables.map(({ id, balance }) => [id, balance])).toEqual([
    ['soon', 10_000],
    ['any-day', 40_000],
  ])
  expect(totals).toMatchObject({ payable: 50_000, openOrders: 1, slots: 1 })
  // Without a store, the annex order counts too, but the cancelled one does not.
  expect(stockReport(state).totals.openOrders).toBe(2)
})

test('the stock report writes produced quantities in the reader’s number format', () => {
  const items = [...start.items, item('paste', 0, { name: 'Sambal', trackStock: true, soldByWeight: true })]
  const settings = { ...start.settings, allowNegativeStock: true }
  const made = {
    status: 'applied',
    inputs: [{ itemId: 'rice', quantity: 1 }],
    lines: [{ itemId: 'paste', quantity: 1.25 }],
  }
  const state = run(
    { ...start, items, settings },
    command('document.save', { id: 'm', type: 'production_order', ...made }),
  )
  // Indonesian uses a decimal comma, so 1.25 must come out as 1,25; the default, String, would
  // keep the point.
  const { production } = stockReport(state, null, (value) => value.toLocaleString('id'))
  expect(production).toMatchObject([{ id: 'm', output: '1,25 × Sambal' }])
})
