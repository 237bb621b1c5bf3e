/*
 * Checks how much of a received sum of 50 000 is still free after shares, receipts and cash paid
 * back have used it. Each case runs its commands in order on a fresh shop and then asks about the
 * same sum, whose id the commands may name.
 */
import { expect, test } from 'vitest'
import { command, openShift, run, shop } from '../testing/shop.ts'
import { leftOf } from './came.ts'

const LINES = [{ id: 'l1', itemId: 'coffee', quantity: 2 }]
const ID = 'money-1'
const share = command('ticket.pay', { id: ID, ticketId: 't1', methodId: 'qris', amount: 30_000 })
const sale = (...payments: object[]) => command('sale.complete', { id: 's1', ticketId: 't1', lines: LINES, payments })
/**
 * Money returned under another id doesn't reduce this sum: after 20 000 and 5 000 for 'other', 30
 * 000 is left.
 */
const back = (amount: number, moneyId = ID) =>
  command('cash.move', { shiftId: 'day', type: 'out', amount, reason: 'Paid twice', moneyId })

// A share that later stands on a receipt counts once: 50 000 - 30 000 leaves 20 000. A payment
// without `moneyId` uses up the sum in the 'qris' case, but not in the cash case.
test.each([
  ['nobody has used it', [], 50_000],
  ['it pays a share', [share], 20_000],
  ['that share stands on its receipt', [share, sale({ methodId: 'cash', amount: 20_000 })], 20_000],
  ['a receipt names it', [sale({ methodId: 'qris', amount: 50_000, moneyId: ID })], 0],
  [
    'it pays one of several payments',
    [sale({ methodId: 'qris', amount: 35_000, moneyId: ID }, { methodId: 'qris', amount: 15_000, moneyId: 'other' })],
    15_000,
  ],
  ['its sale was paid another way', [sale({ methodId: 'cash', amount: 50_000 })], 50_000],
  ['its receipt is from before payments named it', [sale({ methodId: 'qris', amount: 50_000, verified: true })], 0],
  ['some of it went back', [back(20_000), back(5_000, 'other')], 30_000],
  ['it went back in two parts', [back(20_000), back(30_000)], 0],
  ['the rest of a share went back', [share, back(20_000)], 0],
] as const)('what is left of a sum where %s', (_name, commands, left) => {
  const paymentMethods = shop().paymentMethods.concat({ id: 'qris', name: 'QRIS', type: 'qris', active: true })
  const tickets = [{ id: 't1', storeId: 'main', lines: LINES, revision: 1 }]
  const state = run(shop({ paymentMethods, tickets, shifts: [openShift('day')] }), ...commands)
  expect(leftOf(state, { id: ID, methodId: 'qris', amount: 50_000, saleId: 's1' })).toBe(left)
})
