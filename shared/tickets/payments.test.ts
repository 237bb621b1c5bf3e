/*
 * These tests cover payments of part of a ticket, from the row stored in `ticketPayments` to the
 * sale that closes the ticket. Most start from one ticket of three coffees, run commands on it,
 * and compare the new rows, the amount due, the money expected in a shift, or the code of the
 * refusal. States are passed on from one `run` to the next, so several outcomes can be tried from
 * the same paid ticket. Amounts follow from the coffee price: `table(10_000)` totals 30,000 and
 * `table(4_120)` totals 12,360.
 */
import { describe, expect, it } from 'vitest'
import { shiftExpected, shiftMethodExpected } from '../cash/expected.ts'
import type { SaleRow } from '../receipts/rows.ts'
import { tipRows, tipSummary } from '../sale/tip-movements.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import type { State } from '../state/model.ts'
import { command, item, openShift, refusal, run, shop } from '../testing/shop.ts'
import { ticketDue } from './payments.ts'
import { paidSoFar } from './ticket-shares.ts'

const method = (id: string, type: PaymentMethod['type'], more = {}): PaymentMethod => ({
  id,
  name: id,
  type,
  active: true,
  ...more,
})
/**
 * The ticket and the sales that close it share this line, so that a sale matches what is on the
 * ticket. Shares refer to it as `l1`.
 */
const lines = [{ id: 'l1', itemId: 'coffee', quantity: 3 }]

/** One open ticket of three coffees, at a store that rounds cash to 100. */
const table = (price: number) =>
  shop({
    items: [item('coffee', price)],
    stores: [{ id: 'main', name: 'Main', cashRounding: 100 }],
    paymentMethods: [
      method('cash', 'cash'),
      method('card', 'other', { surchargePercent: 2 }),
      method('qris', 'qris'),
      method('account', 'account'),
      method('old', 'card', { active: false }),
    ],
    tickets: [{ id: 't1', storeId: 'main', lines, revision: 1 }],
  })
/**
 * Pays in cash on ticket `t1` unless `data` says otherwise. `more` sets fields of the command
 * itself, beside its data.
 */
const pay = (amount: number, data = {}, more = {}) =>
  command('ticket.pay', { ticketId: 't1', methodId: 'cash', amount, ...data }, more)
/**
 * Without a `methodId` in `data`, the money goes back by the method of the original payment.
 */
const giveBack = (paymentId: string, data = {}) =>
  command('ticket.refundPayment', { paymentId, reason: 'Changed their mind', ...data })
const last = (state: State) => state.ticketPayments?.at(-1)

describe('paying a share of a ticket', () => {
  it('stores the share, and adds it to the payments of the sale', () => {
    const share = pay(20_000, {
      id: 'p1',
      methodId: 'card',
      reference: '',
      payer: ' Ben ',
      lineShares: [{ lineId: 'l1', quantity: 1 }],
    })
    // The card adds 2% on top of the share: 20,000 × 2% = 400. The surcharge is stored beside the
    // amount and doesn't reduce what is due.
    const paid = run(table(10_000), share)
    // Comparing the text also fixes the order of the keys and shows that nothing else is stored,
    // such as a rounding. The payer's name is trimmed, and the empty reference is kept.
    expect(JSON.stringify(last(paid))).toBe(
      '{"id":"p1","kind":"payment","ticketId":"t1","storeId":"main","methodId":"card","name":"card","type":"other",' +
        '"amount":20000,"surchargeRate":2,"surcharge":400,"reference":"","payer":"Ben",' +
        '"lineShares":[{"lineId":"l1","quantity":1}],"shiftId":null,"staffId":"owner","actor":"owner",' +
        '"deviceId":"till-1","at":"2026-03-02T04:00:00.000Z"}',
    )
    expect(ticketDue(paid, 't1')).toMatchObject({ total: 30_000, paid: 20_000, due: 10_000, parts: [{ id: 'p1' }] })

    // The sale sends only the 10,000 that is still due. The earlier share is added from the
    // ticket.
    const payments = [{ methodId: 'cash', amount: 10_000 }]
    const collected = run(paid, command('sale.complete', { ticketId: 't1', lines, payments }))
    // The share comes first and keeps its id. The payment made with the sale itself has no
    // `ticketPaymentId`.
    expect((collected.sales[0] as SaleRow).payments.map((row) => row.ticketPaymentId)).toEqual(['p1', undefined])
    expect(refusal(() => run(collected, giveBack('p1')))).toBe(
      'TICKET_CLOSED: Ticket "t1" is closed: refund its receipt instead',
    )
  })

  it('copies the photo of the payment to the receipt', () => {
    const photos = [`data:image/png;base64,${'A'.repeat(80)}`]
    const paid = run(table(10_000), pay(20_000, { methodId: 'qris', proof: { photos } }))
    const payments = [{ methodId: 'cash', amount: 10_000 }]
    const { sales } = run(paid, command('sale.complete', { ticketId: 't1', lines, payments }))
    expect((sales[0] as SaleRow).payments[0]?.proof).toMatchObject({ photos })
  })

  it.each([
    ['pays the rest of the ticket', 12_340, {}, { rounding: -40 }],
    [
      'pays the rest with the exact rounded amount',
      12_340,
      { tendered: 12_300 },
      { rounding: -40, tendered: 12_300, change: 0 },
    ],
  ])('rounds cash that %s', (_name, due, data, row) => {
    // The ticket costs 3 × 6,170 = 18,510. QRIS pays 6,170 of it, which leaves 12,340, and cash
    // rounds that to 12,300: a rounding of -40.
    const state = run(table(due / 2), pay(due / 2, { methodId: 'qris' }))
    expect(last(run(state, pay(due, data)))).toMatchObject(row)
  })

  it('rounds cash that paid the rest at its till, even if others have ordered since', () => {
    // With 30,000 on the ticket, 12,340 isn't the rest, but `clears` says that it was at the till
    // that took it. The guest owes 12,300 in cash and gets 2,700 back from 15,000.
    const state = run(table(10_000), pay(12_340, { clears: true, tendered: 15_000 }))
    expect(last(state)).toMatchObject({ rounding: -40, change: 2_700 })
    const payments = [{ methodId: 'cash', amount: 20_000 }]
    const paid = run(state, command('sale.complete', { ticketId: 't1', lines, payments }))
    // The receipt takes only the remaining 17,660 of the 20,000 offered, and rounds it to 17,700.
    // The two roundings cancel out: 12,300 + 17,700 = 30,000.
    expect((paid.sales[0] as SaleRow).payments).toMatchObject([
      { amount: 12_340, rounding: -40 },
      { amount: 17_660, rounding: 40 },
    ])
  })

  it('doesn’t round cash that leaves an amount due, or that would become 0', () => {
    // Of 12,360, this leaves 20 due, so the next payment can still settle the exact amount.
    expect(last(run(table(4_120), pay(12_340)))).not.toHaveProperty('rounding')
    // This pays the whole ticket, but 30 rounded to the nearest 100 would collect nothing.
    expect(last(run(table(10), pay(30)))).not.toHaveProperty('rounding')
  })

  // Each row changes one thing about a cash payment of 12,360 that would otherwise settle the
  // ticket exactly. Cash rounds it up to 12,400, which is why 12,000 tendered is too little. A
  // share carries its tip as `heldTip`, so `tip` is an unknown field here.
  it.each<[object, string]>([
    [{ amount: 12_361 }, 'TICKET_OVERPAID: 12361 exceeds the 12360 still due on ticket "t1"'],
    [{ tendered: 12_000 }, 'INSUFFICIENT_PAYMENT: tendered 12000 is below the 12400 to collect'],
    [{ methodId: 'card', tendered: 20_000 }, 'OVERPAYMENT'],
    [{ methodId: 'account' }, 'TICKET_PAY_ACCOUNT'],
    [{ methodId: 'old' }, 'PAYMENT_METHOD_INACTIVE'],
    [{ methodId: 'x' }, 'UNKNOWN_PAYMENT_METHOD'],
    [{ storeId: 'annex' }, 'TICKET_MISMATCH: Ticket "t1" belongs to store "main"'],
    [{ ticketId: 't9' }, 'UNKNOWN_TICKET: Ticket "t9" is not open'],
    [{ attemptId: 'attempt-1' }, 'PAYMENT_ATTEMPT_UNEXPECTED'],
    [{ tip: 1_000 }, 'UNKNOWN_FIELD'],
    [{ lineShares: [{ lineId: 'l9', quantity: 1 }] }, 'SPLIT_PART_INVALID: data.lineShares[0].lineId is not a line'],
  ])('refuses %j', (data, message) => {
    expect(refusal(() => run(table(4_120), pay(12_360, data)))).toContain(message)
  })
})

describe('a share of a ticket', () => {
  it('can be refunded once, and its lines can then be paid again', () => {
    const two = { lineShares: [{ lineId: 'l1', quantity: 2 }] }
    const first = run(table(10_000), pay(5_000, { id: 'p1', ...two }))
    // Two of the three coffees are paid, so two more would make four.
    expect(refusal(() => run(first, pay(5_000, two)))).toBe(
      'SPLIT_PART_INVALID: data.lineShares[0]: the parts take 4 of line l1, which holds 3',
    )
    const returned = run(first, giveBack('p1', { id: 'r1' }))
    // The refund frees the coffees but deletes nothing: the list holds the payment, its refund and
    // the new payment.
    expect(run(returned, pay(5_000, two)).ticketPayments).toHaveLength(3)
    expect(refusal(() => run(returned, giveBack('p1')))).toContain('PAYMENT_ALREADY_REFUNDED')
    // A refund is a row of the same list, but can't be refunded itself.
    expect(refusal(() => run(returned, giveBack('r1')))).toContain('UNKNOWN_PAYMENT')
    // The id stays taken after the refund, so a new payment can't reuse it.
    expect(refusal(() => run(returned, pay(5_000, { id: 'p1' })))).toContain('PAYMENT_EXISTS')
  })

  it.each([
    ['by QRIS can be removed if the money never came', { methodId: 'qris', verified: true }, ''],
    [
      'in cash can’t be removed as money that wasn’t received',
      { verified: true, reference: '0815' },
      'REFUND_METHOD_NOT_REFUNDABLE',
    ],
  ])('that was paid %s', (_what, data, refused) => {
    const paid = run(table(10_000), pay(5_000, { id: 'p1', ...data }))
    const unsee = () => run(paid, command('ticket.unseePayment', { paymentId: 'p1', reason: 'It never came' }))
    if (refused) expect(refusal(unsee)).toContain(refused)
    else expect(ticketDue(unsee(), 't1')?.paid).toBe(0)
  })

  it('is expected in no shift after a colleague removed it because the money never came', () => {
    const shifts = ['ana', 'budi'].map((staffId) => openShift(staffId, { staffId }))
    const share = pay(5_000, { id: 'p1', methodId: 'qris', verified: true, shiftId: 'ana' })
    const struckOut = command('ticket.unseePayment', { paymentId: 'p1', reason: 'It never came', shiftId: 'budi' })
    const state = run({ ...table(10_000), shifts }, share, struckOut)
    // The removal counts against Ana's shift, which had the payment, and not against Budi's, which
    // removed it. Otherwise Ana's would still expect 5,000 and Budi's -5,000.
    expect(shifts.map((shift) => shiftMethodExpected(state, shift, 'qris'))).toEqual([0, 0])
  })

  it('can be removed from the expected money if a receipt has the same payment', () => {
    const day = openShift('day')
    const came = { methodId: 'qris', verified: true }
    const share = pay(15_000, { id: 'p1', shiftId: 'day', ...came })
    // With `expectedPaid: 0`, the sale doesn't count on the share and pays the whole 30,000
    // itself. The same money may then be recorded twice.
    const sale = {
      id: 's1',
      ticketId: 't1',
      lines,
      shiftId: 'day',
      expectedPaid: 0,
      payments: [{ amount: 30_000, ...came }],
    }
    const closed = run({ ...table(10_000), shifts: [day] }, share, command('sale.complete', sale))
    const struckOut = command('ticket.unseePayment', { paymentId: 'p1', reason: 'The same slip' })
    const expected = [closed, run(closed, struckOut)].map((state) => shiftMethodExpected(state, day, 'qris'))
    // The shift first expects 15,000 + 30,000. Striking out the share leaves the 30,000 of the
    // receipt, even though the ticket is closed.
    expect(expected).toEqual([45_000, 30_000])
    // This sale expects the 15,000 and pays only the other half, so its receipt depends on the
    // share, which can no longer be struck out.
    const counted = command('sale.complete', { ...sale, expectedPaid: 15_000, payments: [{ amount: 15_000, ...came }] })
    expect(refusal(() => run({ ...table(10_000), shifts: [day] }, share, counted, struckOut))).toContain(
      'TICKET_CLOSED',
    )
  })

  it('covers only dishes that no other share has paid', () => {
    // With `asSeen`, a share that claims too many dishes is reduced instead of refused. The first
    // takes two coffees, the second the one that is left, and the third is stored without
    // `lineShares`.
    const two = { lineShares: [{ lineId: 'l1', quantity: 2 }], asSeen: true }
    const both = run(table(10_000), pay(15_000, two), pay(10_000, two), pay(5_000, two))
    expect(both.ticketPayments?.map((row) => 'lineShares' in row && row.lineShares)).toEqual([
      [{ lineId: 'l1', quantity: 2 }],
      [{ lineId: 'l1', quantity: 1 }],
      false,
    ])
  })

  it('still covers its dishes after other tickets were merged into its own', () => {
    // The joining ticket comes first in `ids`, so its lines go before those of `t1`, and the
    // positions on `t1` shift with each merge.
    const join = (id: string) => [
      command('ticket.save', { id, lines: [{ id: `of-${id}`, itemId: 'coffee', quantity: 1 }] }),
      command('ticket.merge', { ids: [id, 't1'], targetId: 't1' }),
    ]
    const paid = pay(20_000, { lineShares: [{ lineId: 't1:line2', quantity: 2 }] })
    const state = run(table(10_000), ...join('t2'), paid, ...join('t3'))
    const [ticket] = state.tickets
    const { lines = [] } = ticket ?? {}
    // The sold lines get new ids by position, so the paid part has to be translated from the
    // ticket's line to the sale's.
    const sold = lines.map((line, index) => ({ ...line, id: index + 1 }))
    // The line of three coffees is now the third, after one line from each merged ticket, and two
    // of its coffees are paid.
    expect(paidSoFar(state, 't1', lines, sold)).toEqual({ held: 20_000, paidParts: [{ lineId: 3, quantity: 2 }] })
  })

  it('is refunded with its rounding in cash, and with its surcharge by the same method only', () => {
    // The guest handed over 12,400 for 12,360. A cash refund returns the 40 as well, while one by
    // card leaves the rounding out.
    const cash = run(table(4_120), pay(12_360, { id: 'p1' }))
    expect(last(run(cash, giveBack('p1')))).toMatchObject({ kind: 'refund', amount: 12_360, rounding: 40 })
    expect(last(run(cash, giveBack('p1', { methodId: 'card' })))).not.toHaveProperty('rounding')
    // The surcharge is 2% of 10,000, so 200. Returning the money in cash leaves it out.
    const card = run(table(4_120), pay(10_000, { id: 'p1', methodId: 'card' }))
    expect(last(run(card, giveBack('p1')))).toMatchObject({ surchargeRate: 2, surcharge: 200 })
    expect(last(run(card, giveBack('p1', { methodId: 'cash' })))).not.toHaveProperty('surcharge')
  })

  it.each([
    [{}, 'REFUND_METHOD_NOT_REFUNDABLE: data.methodId "qris" is a QRIS method, which cannot return money'],
    [{ methodId: 'account' }, 'TICKET_PAY_ACCOUNT: A part is not given back to an account'],
    [{ methodId: 'cash', reason: '  ' }, 'INVALID_STRING: data.reason is required'],
  ])('by QRIS can’t be refunded with %j', (data, message) => {
    expect(
      refusal(() => run(run(table(10_000), pay(5_000, { id: 'p1', methodId: 'qris' })), giveBack('p1', data))),
    ).toBe(message)
  })
})

it('a ticket with payments can’t be deleted, change its order type or cost less than was paid', () => {
  const paid = run(table(10_000), pay(15_000))
  const save = (data: object) => command('ticket.save', { id: 't1', lines, ...data })
  // One coffee costs 10,000, less than the 15,000 already paid.
  expect(refusal(() => run(paid, save({ lines: [{ itemId: 'coffee', quantity: 1 }] })))).toBe(
    'TICKET_TOTAL_BELOW_PAID: Ticket "t1" would total 10000, below the 15000 already paid on it',
  )
  expect(refusal(() => run(paid, save({ orderTypeId: 'takeaway' })))).toContain('ORDER_TYPE_PAID')
  expect(refusal(() => run(paid, command('ticket.delete', { id: 't1', voidReason: { reason: 'x' } })))).toContain(
    'TICKET_HAS_PAYMENTS',
  )
})

it('a tip paid with a share is added to the sale, and expected in the shift that received it', () => {
  const open = table(10_000)
  const stores = open.stores.map((store) => ({ ...store, tipsEnabled: true }))
  const shifts = ['day', 'night'].map((id) => openShift(id))
  // `heldTip` is paid on top of the share's amount, so the day shift expects 20,000 + 5,000 by
  // QRIS.
  const tip = { heldTip: 5_000, tipStaff: [{ staffId: 'ana' }] }
  const share = pay(20_000, { id: 'p1', methodId: 'qris', shiftId: 'day', ...tip })
  const paid = run({ ...open, stores, shifts }, share)
  const slips = (state: State) => shifts.map((shift) => shiftMethodExpected(state, shift, 'qris'))
  expect(slips(paid)).toEqual([25_000, 0])

  // The cash covers the 10,000 still due and a tip of 2,000, which leaves no change.
  const payments = [{ methodId: 'cash', amount: 12_000, tip: 2_000 }]
  const closed = run(paid, command('sale.complete', { ticketId: 't1', lines, payments, shiftId: 'night' }))
  // The tips add up to 5,000 + 2,000. The sale names no staff of its own, so Ana, named on the
  // share, gets all of it.
  expect(closed.sales[0]).toMatchObject({ tip: 7_000, tipStaff: [{ staffId: 'ana', amount: 7_000 }], change: 0 })
  // Closing the ticket in the night shift doesn't move the QRIS money there or count it again.
  expect([slips(closed), tipSummary(closed, tipRows(closed)).total]).toEqual([[25_000, 0], 7_000])

  // The refund includes the tip, so 25,000 leaves the night shift's cash. The day shift's cash
  // stays at 0, since the share was paid by QRIS.
  const back = run(paid, giveBack('p1', { methodId: 'cash', shiftId: 'night' }))
  expect(shifts.map((shift) => shiftExpected(back, shift))).toEqual([0, -25_000])
  expect(refusal(() => run(paid, pay(5_000, { shiftId: 'day', ...tip })))).toContain('TIP_INVALID')
})
