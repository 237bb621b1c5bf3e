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
])('another shop’s server hears no word of %s that only ours knows, however deep it stands', (type, data, plain) => {
  const told = command(type, data)
  expect(toPlainCommand({ ...told, unheard: true })).toEqual({ ...told, data: plain })
})

test('of two guests who pay with notes, the change and the tips stand on the last payment there', () => {
  const cash = (amount: number, more: object) => ({ methodId: 'cash', amount, ...more })
  const payments = [cash(8_000, { tendered: 10_000, tip: 1_500 }), cash(20_000, { tip: 500 })]
  const { data } = toPlainCommand(command('sale.complete', { payments }))
  expect(data.payments).toEqual([cash(8_000, {}), cash(22_000, { tip: 2_000 })])
})

test('another shop’s server hears of a table that a provider’s payment is for, and of no order that is picked up', () => {
  const state = { engagements: [{ id: 'cake' }] } as unknown as State
  const payment = { id: 'pay-1', methodId: 'qris', amount: 20_000, saleId: 's' }
  const told = ['table', 'cake'].map((ticketId) => toPlainAttempt(state, { ...payment, ticketId }))
  expect(told).toEqual([{ ...payment, ticketId: 'table' }, payment])
})
