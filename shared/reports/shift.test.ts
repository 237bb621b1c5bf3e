/*
 * Checks the shift report by running real commands against a test shop and reading the figures
 * back. Two shifts are open at once, so the tests can take money in one and write the receipt in
 * the other. The main concern is that shares, sales, voids and refunds land in the right shift and
 * that the expected cash follows.
 */
import { expect, it } from 'vitest'
import { sum } from '../core/money.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { command, item, openShift, refusal, run, shop } from '../testing/shop.ts'
import { shiftReport } from './shift.ts'

/**
 * The bill comes to 50,000, which the tests split into a share of 20,000 and a rest of 30,000.
 */
const LINES = [{ id: 'a', itemId: 'coffee', quantity: 2 }]
/**
 * Both drawers start with 100,000, so expected cash is that plus the net cash payments.
 */
const shifts = [
  openShift('early', { startingCash: 100_000 }),
  openShift('late', { startingCash: 100_000, deviceId: 'till-2', staffId: 'owner', actor: 'owner' }),
]
/**
 * Builds a new state for each call, so no test sees the commands of another.
 */
const start = () => run(shop({ shifts }), command('ticket.save', { id: 't1', name: 'Table 1', lines: LINES }))

/**
 * The default id is what the test of a refunded share refers to. A second share in the same state
 * needs an id of its own.
 */
const payPart = (shiftId: string, amount: number, id = 'part') =>
  command('ticket.pay', { id, ticketId: 't1', methodId: 'cash', amount, shiftId })
const collect = (shiftId: string, payments: PaymentInput[]) =>
  command('sale.complete', { id: 'sale', ticketId: 't1', lines: LINES, payments, shiftId })
const figures = (state: State, id: string) => {
  const { salesTotal, cashPayments, expectedCash, ticketParts } = shiftReport(state, id)
  return { salesTotal, cashPayments, expectedCash, open: ticketParts.open }
}

// The early drawer expects 100,000 + 20,000 throughout. Only `open` changes, from 20,000 to 0,
// once the sale closes the ticket. The late shift shows the full 50,000 as sales but just 30,000
// as cash.
it('a share counts in the shift that took it, and its sale in the shift that wrote the receipt', () => {
  const parted = run(start(), payPart('early', 20_000))
  expect(figures(parted, 'early')).toEqual({ salesTotal: 0, cashPayments: 20_000, expectedCash: 120_000, open: 20_000 })
  const state = run(parted, collect('late', [{ methodId: 'cash', amount: 30_000 }]))
  expect(figures(state, 'early')).toEqual({ salesTotal: 0, cashPayments: 20_000, expectedCash: 120_000, open: 0 })
  expect(figures(state, 'late')).toEqual({ salesTotal: 50_000, cashPayments: 30_000, expectedCash: 130_000, open: 0 })
})

it('voiding a sale returns shares of an earlier shift from the current drawer', () => {
  const lines = [{ lineId: 1, quantity: 2 }]
  const state = run(
    start(),
    payPart('early', 20_000),
    collect('late', [{ methodId: 'cash', amount: 30_000 }]),
    command('sale.refund', { saleId: 'sale', lines, void: true, reason: 'Mistake', shiftId: 'late' }),
  )
  // The late drawer took 30,000 and gave back 50,000, so it is down 20,000 from its starting
  // 100,000.
  expect(figures(state, 'late')).toEqual({ salesTotal: 0, cashPayments: -20_000, expectedCash: 80_000, open: 0 })
  const { payments, voids, receipts } = shiftReport(state, 'late')
  // Netting the void leaves a single cash row, with the 20,000 as a refund and no sales. The void
  // itself still shows the whole 50,000.
  expect([receipts, voids, payments.map((row) => [row.sales, row.refunds])]).toEqual([0, 50_000, [[0, 20_000]]])
})

// The 50,000 taken and the 50,000 given back net to zero, which leaves no payment row at all.
it('a sale voided in its own shift counts as a void, but not in the payments', () => {
  const pay = [{ methodId: 'cash', amount: 50_000 }]
  const undo = { saleId: 'sale', lines: [{ lineId: 1, quantity: 2 }], void: true, reason: 'Mistake' }
  const state = run(start(), collect('late', pay), command('sale.refund', { ...undo, shiftId: 'late' }))
  expect(shiftReport(state, 'late')).toMatchObject({ payments: [], cashPayments: 0, voidCount: 1 })
})

it('the shift report doesn’t count a refunded share as open', () => {
  const back = command('ticket.refundPayment', { paymentId: 'part', reason: 'Pays later', shiftId: 'early' })
  const { ticketParts } = shiftReport(
    run(start(), payPart('early', 20_000), back, payPart('early', 5_000, 'two')),
    'early',
  )
  // `count` and `amount` keep the refunded share, 20,000 + 5,000. The refund has its own sums, and
  // only the second share is still open.
  expect(ticketParts).toEqual({ count: 2, amount: 25_000, refundCount: 1, refunds: 20_000, openCount: 1, open: 5_000 })
})

it('goods without an order tax that come back are taken off the taxes by class', () => {
  const taxes = [
    { id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1', active: true },
    { id: 'vat', name: 'PPN', rate: 11, included: true, active: true },
  ] as State['taxes']
  const items = [item('rice', 20_000, { taxIds: ['pb1'] }), item('shirt', 111_000, { taxIds: ['vat'] })]
  const lines = items.map(({ id }) => ({ id, itemId: id, quantity: 1 }))
  // The payment is 20,000 for the rice, 2,000 of PB1 on top of it, and 111,000 for the shirt,
  // whose VAT is included.
  const sale = { id: 'sale', lines, payments: [{ methodId: 'cash', amount: 133_000 }], shiftId: 'late' }
  const refund = { saleId: 'sale', lines: [{ lineId: 2, quantity: 1 }], reason: 'Too small', shiftId: 'late' }
  const state = run(shop({ shifts, taxes, items }), command('sale.complete', sale), command('sale.refund', refund))
  const { tax, taxClasses = [], taxes: collected = [] } = shiftReport(state, 'late')
  expect([tax, sum(taxClasses, (row) => row.tax)]).toEqual([2_000, 2_000])
  // The VAT row stays in the list with 0 after the shirt came back.
  expect(collected.map(({ taxId, amount }) => [taxId, amount])).toEqual([
    ['pb1', 2_000],
    ['vat', 0],
  ])
})

it('the report of a closed shift keeps the counted cash, and names the business day', () => {
  const counted = { id: 'early', actualCash: 90_000, differenceReason: 'Wrong change' }
  // Nothing was sold, so 90,000 counted against the expected 100,000 is 10,000 short.
  const closed = run(start(), command('shift.close', counted))
  expect(shiftReport(closed, 'early')).toMatchObject({
    closed: true,
    expectedCash: 100_000,
    actualCash: 90_000,
    difference: -10_000,
    differenceReason: 'Wrong change',
  })
  // The report names a business day only if the shop's day starts after midnight, so this state
  // sets a later start.
  const stores = [{ id: 'main', name: 'Bar', dayStartsAt: '13:00' }]
  expect(shiftReport({ ...closed, stores }, 'early')).toMatchObject({ dayStartsAt: '13:00', businessDay: '2026-03-01' })
  // A shift that is still open has no counted cash, so these fields are null or empty.
  expect(shiftReport(closed, 'late')).toMatchObject({
    closed: false,
    actualCash: null,
    difference: null,
    denominations: [],
  })
  expect(refusal(() => shiftReport(closed, 'gone'))).toBe('UNKNOWN_SHIFT: Unknown shift "gone"')
})
