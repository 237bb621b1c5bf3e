/*
 * Builds documents from stored sales, baskets and approvals and checks their data, their sections
 * and their printed text. Most tests complete a sale with `run`, read it through `effectiveSale`
 * and pass it to `documentModel`; some then render the result with `documentText`. A plain
 * formatter stands in for translation, so expected texts show keys and raw amounts.
 */
import { expect, test } from 'vitest'
import { effectiveSale } from '../receipts/records.ts'
import type { SaleRow } from '../receipts/rows.ts'
import { type definePlugins, installPlugins } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { command, item, run, shop } from '../testing/shop.ts'
import { billSplits, documentModel } from './document.ts'
import { receiptPresentation } from './presentation.ts'
import { menuPartLabel } from './sale-body.ts'
import { pluginSectionText } from './sections.ts'
import { type DocumentFormat, documentText } from './text.ts'

const fmt: DocumentFormat = {
  // Prints the key followed by its parameter values, so a test sees which text was chosen and what
  // was filled in.
  t: (key: string, params: object = {}) => [key, ...Object.values(params)].join(' '),
  money: String,
  signedMoney: String,
  number: String,
  date: (instant) => instant ?? '—',
  staffName: (id) => id ?? '—',
}

/**
 * Two coffees at 25,000 make 50,000; paying 60,000 in cash leaves the 10,000 change that the
 * printed copy shows below.
 */
const sold = run(
  shop(),
  command('sale.complete', {
    id: 's1',
    number: 'A1-7',
    lines: [{ itemId: 'coffee', quantity: 2, note: 'hot' }],
    payments: [{ methodId: 'cash', amount: 60_000 }],
  }),
)
const saleOf = (state: State) => effectiveSale(state, state.sales[0] as SaleRow)
const kinds = (state: State) => documentModel('receipt', saleOf(state), { state }).sections.map((row) => row.kind)

test('the receipt of a simple sale has only the basic sections', () => {
  const model = documentModel('receipt', saleOf(sold), { state: sold })
  expect(model.sections).toEqual(
    ['header', 'status', 'lines', 'totals', 'payments', 'footer'].map((kind) => ({ kind })),
  )
  // Joining the keys checks their order too. Optional blocks such as `copy`, `bill` and `charges`
  // must be absent, not merely undefined.
  expect(Object.keys(model).join(' ')).toBe(
    'type renderVersion language params refs status header lines totals payments collected texts sections',
  )
  expect(model.totals).toEqual([
    { key: 'subtotal', amount: 50_000 },
    { key: 'total', amount: 50_000 },
  ])
})

// In the second case prices include everything, so the mug has no tax of its own and there is no
// order type with a fee.
test.each([
  ['taxes, service and a fee on top', {}, { orderTypeId: 'box' }],
  ['prices that include taxes and service', { pricesInclude: 'all' as const }, {}],
])('receipt lines add up to the subtotal, and subtotal and charges to the total: %s', (_, store, more) => {
  const state = shop({
    stores: [{ id: 'main', name: 'Warung', serviceChargeRate: 5, ...store }],
    categories: [{ id: 'food', name: 'Food', taxClass: 'food_beverage' }],
    taxes: [
      { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1', taxClass: 'food_beverage' },
      { id: 'vat', name: 'PPN', rate: 11 },
    ],
    orderTypes: [{ id: 'box', name: 'Boxed', kind: 'takeaway', fee: { name: 'Box', amount: 2_000, pb1: true } }],
    items: [
      item('rice', 33_500, { categoryId: 'food' }),
      item('mug', 45_000, 'pricesInclude' in store ? {} : { taxIds: ['vat'] }),
    ],
  })
  // A percentage on one line and a fixed amount on the whole sale are combined, so that both kinds
  // of discount must fit into the sums.
  const lines = [
    { itemId: 'rice', quantity: 3, discount: { type: 'percent', value: 10, name: 'Regular' } },
    { itemId: 'mug', quantity: 1 },
  ]
  const discount = { type: 'fixed', value: 7_500, name: 'Voucher' }
  const payments = [{ methodId: 'cash', amount: 300_000 }]
  const paid = run(state, command('sale.complete', { id: 's2', lines, discount, payments, ...more }))
  const refund = { saleId: 's2', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }
  const refunded = run(paid, command('sale.refund', refund))
  // Every row is checked after the refund, so the sums must still hold once part of the sale was
  // returned.
  for (const row of refunded.sales) {
    const { lines: printed, totals } = documentModel('receipt', effectiveSale(refunded, row), { state: refunded })
    // Included amounts are already inside the prices and would count twice, so they are dropped,
    // as are rows without an amount. What is left starts with the subtotal and ends with the
    // total; those between are discounts and charges.
    const amounts = totals.flatMap(({ amount, included }) => (amount === null || included ? [] : amount))
    expect(printed.reduce((sum, { amount }) => sum + amount, 0)).toBe(amounts[0])
    expect(amounts.slice(0, -1).reduce((sum, amount) => sum + amount, 0)).toBe(amounts.at(-1))
  }
})

test('a receipt ends with who opened the ticket, the tip and plugin lines, before its footer', () => {
  const stamp = { kind: 'l10n_id.meterai', title: 'Meterai', lines: ['Rp 10.000', ' '] }
  // Inserts the stamp before the last section, which keeps the footer at the end.
  const addStamp = (sections: object[]) => [...sections.slice(0, -1), stamp, ...sections.slice(-1)]
  // Installed plugins are shared by the whole module, so the previous ones are kept here and put
  // back at the end of the test.
  const previous = installPlugins([{ id: 'l10n_id', hooks: { 'receipt.sections': addStamp }, enabledByDefault: true }])
  const [sale] = sold.sales
  const tipped = { ...sold, sales: [{ ...(sale as SaleRow), openedBy: 'ana', tip: 15_000 }] }
  expect(kinds(tipped).slice(-4)).toEqual(['ticket.openedBy', 'tip.line', 'l10n_id.meterai', 'footer'])
  const { sections } = documentModel('receipt', saleOf(tipped), { state: tipped, language: 'fr' })
  // Sections with a layout of their own, such as the header and footer, give no text here, and the
  // blank second line of the stamp is dropped.
  expect(pluginSectionText(sections)).toEqual([
    'Ouvert par Ana',
    'Pourboire Rp 15.000 (hors total)',
    'Meterai',
    'Rp 10.000',
  ])
  installPlugins(previous as Parameters<typeof definePlugins>[0])
})

test('a copy of a receipt prints the original texts below its copy number', () => {
  // Index 0 is raised to 1, the lowest number a copy can have, so the title below reads 1.
  const copy = { index: 0, actor: 'ana', at: 'later' }
  const presentation = receiptPresentation({ businessName: 'Warung' })
  const settings = { ...sold.settings, receiptFooter: 'New footer' }
  // The presentation was made without a footer, and it wins over the current settings: the default
  // text is printed, not 'New footer'. Only `taxState` is passed, as copies do.
  const model = documentModel('receipt', saleOf(sold), { taxState: sold, settings, presentation, copy })
  expect(documentText(model, fmt).split('\n')).toEqual([
    'documents.copyTitle 1',
    'documents.copyMeta ana later',
    '-'.repeat(32),
    'Warung',
    'Main store',
    'receipt.number A1-7',
    saleOf(sold).at,
    '-'.repeat(32),
    '2 x coffee',
    '  @ 25000',
    '  hot',
    '50000',
    '-'.repeat(32),
    'common.subtotal: 50000',
    'receipt.totalCaps: 50000',
    'Cash: 50000',
    'receipt.change: 10000',
    'receipt.footerDefault',
    '',
  ])
})

test('a bill says that it is no receipt, and has amounts for 2 and 3 guests', () => {
  // An odd total shows the rounding: 100,001 / 2 = 50,000.5 becomes 50,001, and 100,001 / 3 =
  // 33,333.67 becomes 33,334. The shares may add up to slightly more than the total, never less.
  const basket = { lines: [], total: 100_001, ticketId: 't1' }
  const bill = documentModel('bill', basket, { state: sold, bill: { ticketId: 't1', revision: 3 } })
  // Version 1, copy 0 and not stale are defaults, as the options give only the ticket and its
  // revision.
  expect(bill.bill).toEqual({ ticketId: 't1', revision: 3, version: 1, copyIndex: 0, stale: false })
  expect(bill.split).toEqual([
    { n: 2, amount: 50_001 },
    { n: 3, amount: 33_334 },
  ])
  expect(documentText(bill, fmt)).toMatch(/^documents.billTitle 1\ndocuments.billNotReceipt\n-+\n/)
  expect(documentText(bill, fmt)).not.toContain('receipt.footerDefault')
  // Nothing is left to share at zero, so no amounts are offered.
  expect(billSplits(0)).toEqual([])
})

test('a receipt names the approver only if the store is set to show it', () => {
  // Only the person and the time reach the document; `actions` and `offline` are left out.
  const approval = { staffId: 'ana', actions: [], offline: false, at: 'then' }
  const approved = (receiptApprover: boolean) => {
    const state = { ...sold, stores: sold.stores.map((store) => ({ ...store, receiptApprover })) }
    return documentModel('receipt', { ...saleOf(sold), approval }, { state }).status.approved
  }
  expect(approved(true)).toEqual({ staffId: 'ana', at: 'then' })
  expect(approved(false)).toBeUndefined()
})

test('a dish of a set menu shows its quantity only if one menu contains several', () => {
  // The part's quantity counts all menus together: 4 over 4 menus is one each and shows no number,
  // 4 over 2 menus is 2×. A free modifier is still named.
  const part = { name: 'Sate', variantName: 'Ayam', quantity: 4, modifiers: [{ id: 'x', name: 'Pedas', price: 0 }] }
  const label = (quantity: number) => menuPartLabel(part as Parameters<typeof menuPartLabel>[0], { quantity })
  expect(label(4)).toBe('Sate Ayam (Pedas)')
  expect(label(2)).toBe('2× Sate Ayam (Pedas)')
})

test('documentModel throws for an unknown document type or a missing source', () => {
  // The casts get past the types, so that the checks at run time are reached. The type is checked
  // before the source.
  expect(() => documentModel('poster' as 'receipt', saleOf(sold))).toThrow('Unknown document type: poster')
  expect(() => documentModel('receipt', null as never)).toThrow('Document receipt needs its source')
})
