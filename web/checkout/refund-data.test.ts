/*
 * Checks that what the refund and correction sheets suggest agrees with what the engine then does.
 * Most tests sell something through `run`, ask the sheet's functions for methods, lines or
 * payments, and feed the answer back as a `sale.refund` or `sale.repay` command. A command takes a
 * state and gives a new one, so several outcomes can be tried from the same sale. The expected
 * names are English, which is why the language is set before any test runs.
 */
import { expect, test } from 'vitest'
import { AS_PAID, canRefundBy, planRefund, STORE_CREDIT } from '../../shared/checkout/way-back.ts'
import { correctedSale } from '../../shared/receipts/records.ts'
import type { RefundRow, SaleRow } from '../../shared/receipts/rows.ts'
import type { PaymentInput, SaleLine } from '../../shared/sale/rows.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, NOON, run, shop } from '../../shared/testing/shop.ts'
import { setLanguage, t } from '../i18n.ts'
import { allRefundEntries, isLeftOutOfStock, refundEntries, refundMethods, repayments } from './refund-data.ts'

setLanguage('en')

/**
 * Each id equals its type, and the name is the id in capitals, so results show at once whether an
 * id or a name was returned.
 */
const METHODS = (['cash', 'card', 'qris', 'account'] as const).map(
  (type): PaymentMethod => ({ id: type, name: type.toUpperCase(), type, active: true }),
)

/**
 * Sells two coffees and a tea, 2 × 25,000 + 15,000 = 65,000, so the payments passed in have to add
 * up to that. Returns the state after the sale together with the sale, as the functions under test
 * need both.
 */
function sold(payments: PaymentInput[]): { state: State; sale: SaleRow } {
  const open = shop({ paymentMethods: METHODS, items: [item('coffee', 25_000), item('tea', 15_000)] })
  const lines = [
    { itemId: 'coffee', quantity: 2 },
    { itemId: 'tea', quantity: 1 },
  ]
  const state = run(open, command('sale.complete', { id: 's1', lines, payments }))
  return { state, sale: state.sales.at(-1) as SaleRow }
}

test('a refund suggests the payment methods of the sale, but never QRIS', () => {
  // Reduces the answer to three things: whether another method is needed, which one is
  // preselected, and the names on offer.
  const choice = (...payments: PaymentInput[]) => {
    const { state, sale } = sold(payments)
    const { needsOtherMethod, selected, options } = refundMethods(state, sale, t, NOON)
    return [needsOtherMethod, selected, options.map((option) => option.name)]
  }
  // With a single method there is nothing to split, so it is preselected itself and no "as paid"
  // choice is added.
  expect(choice({ methodId: 'card', amount: 65_000 })).toEqual([false, 'card', ['CASH', 'CARD']])
  expect(choice({ methodId: 'card', amount: 60_000 }, { methodId: 'cash', amount: 5_000 })).toEqual([
    false,
    'as-paid',
    ['As paid (CARD + CASH)', 'CASH', 'CARD'],
  ])
  // A QRIS share of only 5,000 is enough to take away "as paid". Cash is then preselected,
  // although the card paid most of the sale.
  expect(choice({ methodId: 'card', amount: 60_000 }, { methodId: 'qris', amount: 5_000 })).toEqual([
    true,
    'cash',
    ['CASH', 'CARD'],
  ])
})

test('a refund says beforehand that goods without a known variant stay out of stock', () => {
  const { sale, state } = sold([{ methodId: 'cash', amount: 65_000 }])
  // The coffee was sold before it had variants, so this line names none.
  const line = sale.lines[0] as SaleLine
  const variants = [{ id: 'large', name: 'Large', price: 30_000 }]
  const refund = { saleId: 's1', lines: [{ lineId: line.id, quantity: 1 }], reason: 'Cold' }
  // The same refund is run against two kinds of stock. A plain 5 can take the cup back without
  // knowing its variant, which gives one movement. With `{ large: 5 }` the stock is kept per
  // variant, so nothing is booked, and the sheet's warning has to be true in exactly that case.
  const stocks = [5, { large: 5 }].map((stock) => {
    const items = [item('coffee', 25_000, { trackStock: true, variants, stockByStore: { main: stock } })]
    const { stockMovements } = run({ ...state, items }, command('sale.refund', refund))
    return [isLeftOutOfStock({ ...state, items }, line, 'main'), stockMovements.length]
  })
  expect(stocks).toEqual([
    [false, 1],
    [true, 0],
  ])
})

test('the engine accepts refunds and voids with the data of their sheets', () => {
  const paid = sold([
    { methodId: 'card', amount: 40_000 },
    { methodId: 'cash', amount: 25_000 },
  ])
  // Form values are numbered by the position of the sale's line. The empty quantity for the tea
  // drops that line, even though its restock box is ticked.
  const values = { 'refund-0': '1', 'restock-0': false, 'refund-1': '', 'restock-1': true }
  const lines = refundEntries(paid.sale, values)
  expect(lines).toEqual([{ lineId: paid.sale.lines[0]?.id, itemId: 'coffee', quantity: 1, restock: false }])
  // One coffee is 25,000 of 65,000. The card's share, 40,000 / 65,000 of it, would be about
  // 15,385, and the rest is cash. Once the cash is rounded to 9,600, the card takes 15,400, so
  // that both still add up to 25,000.
  const payments = planRefund(paid.state, paid.sale, { lines, way: AS_PAID, at: NOON }).payments
  const refund = run(paid.state, command('sale.refund', { saleId: 's1', lines, payments, reason: 'Cold' }))
  const given = (refund.sales.at(-1) as RefundRow).payments.map((row) => [row.methodId, row.amount])
  // The proportional amount is 9,615, which can't be paid in coins.
  expect(given).toEqual([
    ['card', 15_400],
    ['cash', 9_600],
  ])

  const qris = sold([{ methodId: 'qris', amount: 65_000, verified: true }])
  const whole = allRefundEntries(qris.sale)
  // The QRIS payment is returned in cash, and the void has to accept that for the full total.
  const { payments: back } = planRefund(qris.state, qris.sale, { lines: whole, way: 'cash', at: NOON })
  const data = { saleId: 's1', void: true, lines: whole, payments: back, reason: 'Twice' }
  expect(run(qris.state, command('sale.refund', data)).sales.at(-1)).toMatchObject({ void: true, total: 65_000 })
})

test('a refund suggests cash for a sale that was corrected to QRIS', () => {
  const { state, sale } = sold([{ methodId: 'cash', amount: 65_000 }])
  const payments = [{ methodId: 'qris', amount: 65_000, verified: true }]
  const repaid = run(state, command('sale.repay', { id: 'r1', saleId: 's1', payments, reason: 'Wrong button' }))
  // The suggestion has to follow the corrected payments. The original sale was paid in cash and
  // would not need another method.
  expect(refundMethods(repaid, correctedSale(repaid, sale), t, NOON)).toMatchObject({
    needsOtherMethod: true,
    selected: 'cash',
  })
})

test('correcting a card sale to cash rounds the payment', () => {
  const [store] = shop().stores
  // Cash is rounded to steps of 1,000 here, so that 21,650, which a card can pay exactly, becomes
  // 22,000 with a rounding of 350. That difference must not turn up as change.
  const stores = [{ ...store, cashRounding: 1000 }] as State['stores']
  const open = shop({ paymentMethods: METHODS, items: [item('soap', 21_650)], stores })
  const payments = [{ methodId: 'card', amount: 21_650 }]
  const state = run(open, command('sale.complete', { id: 's1', lines: [{ itemId: 'soap', quantity: 1 }], payments }))
  const corrected = repayments(state, state.sales.at(-1) as SaleRow, { id: 'cash', type: 'cash' })
  const repaid = run(state, command('sale.repay', { saleId: 's1', payments: corrected, reason: 'Wrong button' }))
  expect(repaid.paymentCorrections?.[0]).toMatchObject({ tendered: 22_000, rounding: 350, change: 0 })
})

test('correcting one of several payments keeps the others, and who paid for what', () => {
  const { state, sale } = sold([
    { methodId: 'cash', amount: 25_000, part: { label: 'Rina' } },
    { methodId: 'card', amount: 40_000, part: { label: 'Budi' } },
  ])
  // The last argument is the position of the payment to replace, here Budi's card. Rina's cash has
  // to come through untouched, and the new QRIS payment keeps Budi's label.
  const payments = repayments(state, sale, { id: 'qris', type: 'qris' }, 1)
  const repaid = run(state, command('sale.repay', { saleId: 's1', payments, reason: 'Wrong button' }))
  expect(repaid.paymentCorrections?.[0]?.to.map((row) => [row.methodId, row.amount, row.part?.label])).toEqual([
    ['cash', 25_000, 'Rina'],
    ['qris', 40_000, 'Budi'],
  ])
})

// Each case gives its title, the payment, the customers, whether gift cards are available, and the
// ids expected on offer. The first has both a customer and gift cards, so the tip alone rules out
// store credit.
test.each<[string, PaymentInput, State['customers'], boolean, string[]]>([
  [
    'no store credit for a sale with a tip',
    { methodId: 'qris', amount: 65_000, verified: true, tip: 5_000 },
    [{ id: 'budi', name: 'Budi' }],
    true,
    ['cash', 'card'],
  ],
  [
    'no store credit without a customer or gift cards',
    { methodId: 'qris', amount: 65_000, verified: true },
    [],
    false,
    ['cash', 'card'],
  ],
  [
    'store credit on a new gift card',
    { methodId: 'qris', amount: 65_000, verified: true },
    [],
    true,
    ['cash', 'card', STORE_CREDIT],
  ],
])('a void offers %s', (_name, paid, customers, hasCards, expected) => {
  const stores = [{ id: 'main', name: 'Main', tipsEnabled: true }]
  // Prepaid and tips are switched on in every case, so the results differ only through the
  // payment, the customer and the gift cards.
  const settings = { ...shop().settings, prepaid: { enabled: true } }
  const open = shop({ paymentMethods: METHODS, items: [item('feast', 65_000)], stores, settings, customers })
  const lines = [{ itemId: 'feast', quantity: 1 }]
  const sale = { id: 's1', lines, payments: [paid], ...(customers[0] && { customerId: customers[0].id }) }
  const state = run(open, command('sale.complete', sale))
  const row = state.sales.at(-1) as SaleRow
  // Passed to `refundMethods` as its filter, this asks the shared rule about each way for a void
  // of the whole sale.
  const isOpen = (way: string) =>
    canRefundBy(state, row, { lines: allRefundEntries(row), way, at: NOON, voided: true }, hasCards)
  expect(refundMethods(state, row, t, NOON, isOpen).options.map(({ id }) => id)).toEqual(expected)
})
