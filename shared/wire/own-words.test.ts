/*
 * Checks what is left of a command or payment attempt once it is converted for a server that isn't
 * ours. The table covers members that are dropped, and the other tests cover money that moves
 * between payments and tickets that turn out to be orders.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command } from '../testing/shop.ts'
import { toPlainAttempt, toPlainCommand } from './own-words.ts'

const money = { methodId: 'qris', amount: 20_000 }
const counted = { lines: [{ itemId: 'tea', quantity: 3, countedAt: '2026-03-02T03:00:00.000Z' }] }

test.each([
  ['sale.complete', { id: 's', givesBack: 0, payments: [{ ...money, tendered: 1 }] }, { id: 's', payments: [money] }],
  ['engagement.save', { deposit: { payments: [{ ...money, tendered: 1 }] } }, { deposit: { payments: [money] } }],
  ['entity.import', { rows: [{ id: 'tea', known: {} }] }, { rows: [{ id: 'tea' }] }],
  ['document.save', counted, { lines: [{ itemId: 'tea', quantity: 3 }] }],
  // All servers accept it in counts by staff.
  ['staff.count.submit', counted, counted],
])('a third-party server gets %s without fields that only our server knows', (type, data, plain) => {
  // `unheard` is added to every row, so each one also proves that this mark is gone while the rest
  // of the command stays as it was.
  const told = command(type, data)
  expect(toPlainCommand({ ...told, unheard: true })).toEqual({ ...told, data: plain })
})

test('change and tips of several cash payments are sent to a third-party server on the last one', () => {
  const cash = (amount: number, more: object) => ({ methodId: 'cash', amount, ...more })
  const payments = [cash(8_000, { tendered: 10_000, tip: 1_500 }), cash(20_000, { tip: 500 })]
  // The first payment has 10,000 − 8,000 = 2,000 in change, so the last becomes 20,000 + 2,000 =
  // 22,000, and the tips add up to 1,500 + 500 = 2,000.
  const { data } = toPlainCommand(command('sale.complete', { payments }))
  expect(data.payments).toEqual([cash(8_000, {}), cash(22_000, { tip: 2_000 })])
})

test('a payment attempt sent to a third-party server names its ticket, but no order', () => {
  const state = { engagements: [{ id: 'cake' }] } as unknown as State
  const payment = { id: 'pay-1', methodId: 'qris', amount: 20_000, saleId: 's' }
  // Only `cake` is the id of an engagement, so only that attempt loses its `ticketId`.
  const told = ['table', 'cake'].map((ticketId) => toPlainAttempt(state, { ...payment, ticketId }))
  expect(told).toEqual([{ ...payment, ticketId: 'table' }, payment])
})
