/*
 * Checks how the money of refused commands is added up as payments, refunds and drawer movements.
 * A test typically builds a command, asks `saleFacts` what it took in a given shop state, spreads
 * the resulting `sale` or `part` over a row, and passes the rows to the pending totals. A row
 * belongs to a shift or store by these facts first and by the command's own data second. Amounts
 * are signed: money received is positive, and money given back is negative.
 */
import { expect, test } from 'vitest'
import { command, item, openShift, run, shop } from '../../../shared/testing/shop.ts'
import { PREPAID_METHOD_ID } from '../../../shared/value/payments.ts'
import { cashShare, saleFacts } from '../../../shared/wire/money-facts.ts'
import type { RejectedRow } from '../envelope.ts'
import { moneyTaken, pendingMoves, pendingRefunds, pendingRefusals, resolveMoney } from './refused-money.ts'

/**
 * The row has no recorded money unless `more` brings a `sale` or `part`. `more` is spread last, so
 * it can also replace the defaults.
 */
const row = (id: string, type: string, data: object, more: Partial<RejectedRow> = {}): RejectedRow => ({
  id,
  code: 'X',
  message: '',
  status: 409,
  at: '',
  command: command(type, { ...data }),
  ...more,
})
/**
 * Without `taken`, the amount falls back to `total`, so this counts as 50,000, of which 20,000 is
 * cash.
 */
const sale = { total: 50_000, cash: 20_000, storeId: 'annex', shiftId: 'morning' }

test('refused money counts for its shift and store until it is settled', () => {
  // Row c is a sale without recorded money, so it counts but needs a price. Row d is neither a
  // sale nor has money, so it must stay out of every total.
  const rows = [
    row('a', 'sale.complete', {}, { sale }),
    row('b', 'ticket.pay', { shiftId: 'morning' }, { part: { amount: 7_000, cash: 7_000 } as never }),
    row('c', 'sale.complete', {}),
    row('d', 'stock.adjust', {}),
  ]
  const price = () => ({ total: 1_000, cash: 500 })
  // Only row c is priced again: 50,000 + 7,000 + 1,000 is 58,000, and in cash 20,000 + 7,000 + 500
  // is 27,500.
  expect(pendingRefusals(rows, {}, price)).toEqual({ count: 3, amount: 58_000, cash: 27_500 })
  // Row a has its shift in the recorded sale, and row b only in its command. Row c names no shift,
  // so it drops out.
  expect(pendingRefusals(rows, { shiftId: 'morning' })).toEqual({ count: 2, amount: 57_000, cash: 27_000 })
  // Rows b and c name no store, so they fall to the main one. Row c still counts, but adds 0
  // because no price function is passed.
  expect(pendingRefusals(rows, { storeId: 'main' })).toEqual({ count: 2, amount: 7_000, cash: 7_000 })
  const settled = resolveMoney(rows, 'a', 'returned', 'ana', '')
  expect(pendingRefusals(settled, { storeId: 'annex' }).count).toBe(0)
  // An unknown resolution throws before any row is changed, so it can't take money out of the
  // totals.
  expect(() => resolveMoney(rows, 'a', 'kept' as never, null, '')).toThrow(RangeError)
})

test('the cash of a refused sale leaves out earlier shares of its ticket', () => {
  const cash = { methodId: 'cash', name: 'Cash', type: 'cash', amount: 10_000 } as const
  // The payment with a `ticketPaymentId` was already counted as a share, so only the second one
  // remains: 10,000 - 100 = 9,900.
  expect(
    cashShare({
      payments: [
        { ...cash, ticketPaymentId: 'p1' },
        { ...cash, rounding: -100 },
      ],
    }),
  ).toBe(9_900)
  const payments = [{ methodId: 'cash', amount: 50_000 }]
  const rest = command('sale.complete', {
    lines: [{ itemId: 'coffee', quantity: 1 }],
    expectedPaid: 10_000,
    payments,
  })
  // The coffee costs 25,000 and 10,000 was paid before, so 15,000 stays in the drawer. The rest of
  // the 50,000 is change.
  expect(saleFacts(shop(), rest)?.sale).toMatchObject({ cash: 15_000, taken: 15_000 })
})

test('money that a payment provider took isn’t counted as refused money', () => {
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  const TERMINAL = { id: 'terminal', name: 'Terminal', type: 'card', provider: 'fake', active: true } as const
  const state = shop({ paymentMethods: [...shop().paymentMethods, TERMINAL] })
  const card = { methodId: 'terminal', attemptId: 'attempt-1' }
  const of = (...payments: object[]) => {
    const record = command('sale.complete', { lines, payments, shiftId: 'mine' })
    return { ...row('a', record.type, record.data), ...saleFacts(state, record) }
  }
  // The terminal's 20,000 is left out, but the cash keeps the sale in the list.
  const mixed = of({ ...card, amount: 20_000 }, { methodId: 'cash', amount: 30_000 })
  expect(pendingRefusals([mixed])).toEqual({ count: 1, amount: 30_000, cash: 30_000 })
  const whole = of({ ...card, amount: 50_000 })
  // With nothing left to hand back, `moneyTaken` is null. The row must also be filtered out as the
  // provider's, or the sale would still add 1 to the count with an amount of 0.
  expect([moneyTaken(whole), pendingRefusals([whole])]).toEqual([null, { count: 0, amount: 0, cash: 0 }])
})

test('a refused cash refund of a share counts as missing in its drawer', () => {
  const lines = [{ id: 'a', itemId: 'coffee', quantity: 2 }]
  const share = { id: 'p1', ticketId: 't1', methodId: 'edc-bca', amount: 20_000 }
  const state = run(shop(), command('ticket.save', { id: 't1', name: 'T1', lines }), command('ticket.pay', share))
  // The share was paid by another method, but its refund is in cash. The refund's own method
  // decides what left the drawer.
  const back = { id: 'r1', paymentId: 'p1', methodId: 'cash', reason: 'Wrong table', shiftId: 'mine' }
  const refused = row('a', 'ticket.refundPayment', back)
  const facts = saleFacts(state, refused.command) ?? {}
  expect(pendingRefunds([{ ...refused, ...facts }], { shiftId: 'mine' })).toMatchObject({ count: 1, cash: -20_000 })
})

test('cash that a refused sale gave back counts as missing in its drawer', () => {
  const lines = ['coffee', 'tea'].map((itemId) => ({ id: itemId, itemId, quantity: 1 }))
  const share = { ticketId: 't1', methodId: 'edc-bca', amount: 40_000 }
  const start = shop({ shifts: [openShift('mine')] })
  const state = run(start, command('ticket.save', { id: 't1', lines }), command('ticket.pay', share))
  // The shares came to 40,000, but only the coffee for 25,000 is billed, so this sale gives 15,000
  // back without any payment of its own.
  const paid = { ticketId: 't1', lines: lines.slice(0, 1), expectedPaid: 40_000, payments: [] }
  const refused = row('a', 'sale.complete', { ...paid, givesBack: 'Cold', shiftId: 'mine' })
  // The facts are read once before and once after the till has applied the sale. Both must give
  // -15,000, which makes -30,000 for the two rows.
  const rows = [state, run(state, refused.command)].map((seen) => ({ ...refused, ...saleFacts(seen, refused.command) }))
  const missing = { count: 2, amount: -30_000, cash: -30_000 }
  expect(pendingRefunds(rows, { shiftId: 'mine' })).toEqual(missing)
})

test('the amount of a refused share includes its card fee and its rounding to coins', () => {
  const card = { id: 'card', name: 'Card', type: 'card', surchargePercent: 2, active: true } as const
  const { stores, paymentMethods } = shop()
  const state = shop({
    items: [item('tea', 10_300)],
    stores: stores.map((store) => ({ ...store, cashRounding: 1_000 })),
    paymentMethods: [...paymentMethods, card],
  })
  const lines = [{ id: 'a', itemId: 'tea', quantity: 1 }]
  const table = run(state, command('ticket.save', { id: 't1', name: 'T1', lines }))
  const taken = (methodId: string) => {
    const refused = row('p1', 'ticket.pay', { id: 'p1', ticketId: 't1', methodId, amount: 10_300 })
    // The share is already applied to the table when its facts are read, as on a till that took
    // the money before the refusal.
    return moneyTaken({ ...refused, ...saleFacts(run(table, refused.command), refused.command) })
  }
  // Cash rounds 10,300 to the nearest 1,000, and the card adds 2%: 10,300 + 206 = 10,506.
  expect(taken('cash')).toMatchObject({ amount: 10_000, cash: 10_000 })
  expect(taken('card')).toMatchObject({ amount: 10_506, cash: 0 })
})

test('saleFacts are the same for a share or its refund before and after a till has applied it', () => {
  const card = { id: 'card', name: 'Card', type: 'card', surchargePercent: 2, active: true } as const
  const [main] = shop().stores
  const stores = [{ ...main, cashRounding: 1_000 }] as never
  const state = shop({ items: [item('tea', 10_300)], stores, paymentMethods: [...shop().paymentMethods, card] })
  const table = run(state, command('ticket.save', { id: 't1', name: 'T1', lines: [{ itemId: 'tea', quantity: 1 }] }))
  // Paying and refunding are tried in each combination of cash and card, because rounding applies
  // to one and the fee to the other.
  for (const methodId of ['cash', 'card']) {
    const pay = command('ticket.pay', { id: 'p1', ticketId: 't1', methodId, amount: 10_300, clears: true })
    const paid = run(table, pay)
    expect(saleFacts(table, pay)).toEqual(saleFacts(paid, pay))
    for (const by of ['cash', 'card']) {
      const back = command('ticket.refundPayment', { id: 'r1', paymentId: 'p1', methodId: by, reason: 'Wrong table' })
      expect(saleFacts(paid, back)?.part?.amount).toBe(saleFacts(run(paid, back), back)?.part?.amount)
    }
  }
})

test('refused settlements and deposits count as money received, and refused refunds as money returned', () => {
  const state = shop({
    paymentMethods: [
      { id: 'cash', name: 'Cash', type: 'cash', active: true },
      { id: 'card', name: 'Card', type: 'card', active: true },
      { id: 'bank', name: 'Bank', type: 'transfer', surchargePercent: 2, active: true },
    ],
  })
  const refused = (id: string, type: string, data: object) => {
    const { command: record } = row(id, type, { shiftId: 'morning', ...data })
    return { ...row(id, type, record.data), ...saleFacts(state, record) }
  }
  const cash = (amount: number) => ({ methodId: 'cash', amount })
  // Row a counts 30,000 and not the 50,000 handed over. Row d changes a prepaid balance and must
  // appear in neither total.
  const rows = [
    refused('a', 'account.settle', { accountId: 'room', amount: 30_000, payments: [cash(50_000)] }),
    refused('b', 'engagement.save', {
      deposit: { shiftId: 'morning', amount: 9_000, payments: [{ methodId: 'card', amount: 9_000 }] },
    }),
    refused('c', 'deposit.refund', {
      amount: 7_000,
      payments: [cash(5_000), { methodId: PREPAID_METHOD_ID, amount: 2_000 }],
    }),
    refused('d', 'prepaid.adjust', { amount: 7_000 }),
    refused('e', 'account.unsettle', {
      saleId: 'paid',
      amount: 4_000,
      payments: [{ methodId: 'bank', amount: 4_000 }],
    }),
  ]
  const where = { shiftId: 'morning' }
  expect(pendingRefusals(rows, where)).toEqual({ count: 2, amount: 39_000, cash: 30_000 })
  // The 2,000 that went back to a prepaid balance isn't counted, so row c gives -5,000. Row e
  // gives -4,000 without the method's surcharge.
  expect(pendingRefunds(rows, where)).toEqual({ count: 2, amount: -9_000, cash: -5_000 })
  // The gift card was never charged, so there is nothing to hand back.
  const byCard = {
    lines: [{ itemId: 'coffee', quantity: 1 }],
    payments: [{ methodId: PREPAID_METHOD_ID, code: 'GONE12', amount: 25_000 }],
  }
  // `taken: 0` must win over the total of 25,000. A fallback that treated 0 as absent would report
  // money to return.
  expect(moneyTaken({ ...row('e', 'sale.complete', byCard), sale: { ...sale, total: 25_000, taken: 0 } })).toBeNull()
})

test('refused cash movements and payment corrections change the cash that a drawer should hold', () => {
  const bill = { id: 's1', shiftId: 'mine', lines: [{ itemId: 'coffee', quantity: 1 }] }
  const byCash = command('sale.complete', { ...bill, payments: [{ methodId: 'cash', amount: 50_000 }] })
  // This correction replaces the sale's cash with another method, so the drawer should hold 25,000
  // less than the sale said.
  const byCard = row('c', 'sale.repay', {
    id: 'r1',
    saleId: 's1',
    reason: 'Wrong button',
    payments: [{ methodId: 'qris', amount: 25_000, verified: true }],
  })
  const state = run(shop({ shifts: [openShift('mine')] }), byCash, byCard.command)
  const moved = (id: string, type: string, amount: number) => row(id, 'cash.move', { shiftId: 'mine', type, amount })
  const rows = [moved('a', 'in', 9_000), moved('b', 'out', 4_000), byCard].map((refused) => ({
    ...refused,
    ...saleFacts(state, refused.command),
  }))
  const where = { shiftId: 'mine' }
  expect(pendingMoves(rows, where)).toMatchObject({ count: 3, cash: 9_000 - 4_000 - 25_000 })
  // Drawer commands are left out of payments and refunds, or the same cash would count twice.
  expect([pendingRefusals(rows, where).count, pendingRefunds(rows, where).count]).toEqual([0, 0])
  // Even a correction whose amounts cancel out must be reported here, because its negative cash
  // gets past the null check.
  expect(rows.every(moneyTaken)).toBe(true)
})
