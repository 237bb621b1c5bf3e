/*
 * Checks which refunds, tips and settlements a manager bound to the beach store may make on what
 * the main store took in. The state `sold` is built once, with an open shift in each store, and
 * each table row is judged against it by decide. An allowed row is then run from that same state,
 * and the expected cash of both shifts is compared with the figures before it. Rows don't build on
 * one another.
 */
import { expect, test } from 'vitest'
import { decide } from '../access/decision.ts'
import { findById, type PlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { command, openShift, run } from '../testing/shop.ts'
import { giftCardLine, STUDIO, sell, studio } from '../testing/studio.ts'
import { shiftExpected } from './expected.ts'

const cash = (amount: number) => [{ methodId: 'cash', amount }]
const settings = { ...STUDIO.settings, orders: { enabled: true } } as State['settings']
const stores = ['main', 'beach'].map((id) => ({ id, name: id })) as State['stores']
/**
 * The shift, its store and its till share one word, so 'main' or 'beach' serves as any of these
 * ids.
 */
const shifts = ['main', 'beach'].map((storeId) => openShift(storeId, { storeId, deviceId: storeId }))
/**
 * The account method lets a sale leave a debt. Of its 50,000, 'paid' settles 20,000, and the last
 * table row settles the remaining 30,000.
 */
const paymentMethods = [...studio().paymentMethods, { id: 'tab', name: 'Tab', type: 'account' as const, active: true }]
const inMain = { storeId: 'main', shiftId: 'main' }

/** The main shop has received money in every way that can be refunded. */
const sold = run(
  studio({ settings, stores, shifts, paymentMethods }),
  sell(['class'], 50_000, { id: 'sale' }),
  sell([giftCardLine(40_000)], 40_000, { id: 'card' }),
  sell(['class'], [{ methodId: 'tab', amount: 50_000 }], { id: 'debt' }),
  command('account.settle', { id: 'paid', customerId: 'sari', amount: 20_000, payments: cash(20_000), ...inMain }),
  command('deposit.take', { id: 'deposit', customerId: 'sari', amount: 30_000, payments: cash(30_000), ...inMain }),
  command('ticket.save', { id: 'table', name: 'T', storeId: 'main', lines: [{ itemId: 'class', quantity: 1 }] }),
  command('ticket.pay', { id: 'share', ticketId: 'table', amount: 10_000, methodId: 'cash', ...inMain }),
  command('engagement.save', {
    id: 'order',
    kind: 'order',
    customerId: 'sari',
    storeId: 'main',
    dueAt: '2026-03-09T04:00:00.000Z',
    lines: [{ itemId: 'class', quantity: 1 }],
    deposit: { amount: 15_000, payments: cash(15_000), shiftId: 'main' },
  }),
)

const expected = (state: State) => shifts.map(({ id }) => shiftExpected(state, findById(state.shifts, id) as never))
const reason = 'Changed plans'
const whole = [{ lineId: 1, quantity: 1 }]
/**
 * Names the beach's own drawer for the cash. deposit.refund stands in the table both ways: refused
 * without this, allowed with it.
 */
const here = { storeId: 'beach', shiftId: 'beach' }

/** The last column is the cash that leaves the beach's drawer, or null if the customer must go to the main shop. */
test.each<[string, PlainObject, number | null]>([
  ['sale.refund', { saleId: 'sale', lines: whole, reason }, null],
  ['sale.refund', { saleId: 'sale', lines: whole, reason, void: true }, null],
  ['sale.refund', { saleId: 'card', lines: whole, reason }, null],
  ['sale.repay', { saleId: 'sale', payments: [{ methodId: 'qris', amount: 50_000 }], reason }, null],
  ['sale.tip', { saleId: 'sale', amount: 5_000, methodId: 'cash' }, null],
  ['account.unsettle', { saleId: 'paid', payments: cash(20_000), reason }, null],
  ['ticket.refundPayment', { paymentId: 'share', reason, ...here }, null],
  ['engagement.cancel', { id: 'order', outcome: 'refund', payments: cash(15_000), reason, ...here }, null],
  ['deposit.refund', { depositId: 'deposit', payments: cash(30_000), reason }, null],
  ['deposit.refund', { depositId: 'deposit', payments: cash(30_000), reason, ...here }, 30_000],
  ['account.settle', { customerId: 'sari', amount: 30_000, payments: cash(30_000), ...here }, -30_000],
])('at another store, %s is refused, or changes only the drawer there: %j', (type, data, out) => {
  const asked = { role: 'manager', actorId: 'mia', boundStoreId: 'beach' } as const
  const decision = decide({ ...asked, type, data, state: sold })
  // A refusal gives its reason and an allowed command gives true, so one comparison covers both.
  expect(decision.ok || decision.reason).toBe(out === null ? 'otherShop' : true)
  const [main = 0, beach = 0] = expected(sold)
  const record = command(type, data, { deviceId: 'beach' })
  // Main must keep its figure. A deposit refund of 30,000 lowers the beach by that much, while the
  // settlement's -30,000 raises it, since money comes in.
  if (out !== null) expect(expected(run(sold, record))).toEqual([main, beach - out])
})
