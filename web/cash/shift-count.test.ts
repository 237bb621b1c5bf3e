/*
 * Checks which payment methods a count asks for, and how the typed fields become the data that is
 * sent or an error. The tests share one state, built by running commands on a test shop, and a
 * test that needs more runs further commands on it.
 */
import { expect, test } from 'vitest'
import type { Shift } from '../../shared/cash/rows.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { setLanguage, signedMoney } from '../i18n.ts'
import {
  type CountSheet,
  type CountValues,
  openTickets,
  readCount,
  shopDenominations,
  slipMethods,
} from './shift-count.ts'

// The tests compare whole messages, so the language has to be fixed.
setLanguage('en')

/**
 * Leaves 50000 taken by `qris` and one ticket still open.
 */
const opened = run(
  shop(),
  command('shift.open', { id: 's1', staffId: 'ana', startingCash: 100_000 }),
  command('sale.complete', {
    lines: [{ itemId: 'coffee', quantity: 2 }],
    payments: [{ methodId: 'qris', amount: 50_000, verified: true }],
    shiftId: 's1',
  }),
  command('ticket.save', { id: 't1', name: 'T1', lines: [{ id: 'l', itemId: 'tea', quantity: 1 }] }),
)
const shift = opened.shifts[0] as Shift
const money = (amount: number) => `Rp ${amount}`
/**
 * Has no tickets, so that only the test about them needs the confirmation.
 */
const sheet: CountSheet = {
  shift,
  grid: shopDenominations(opened),
  slips: slipMethods(opened, shift),
  tickets: [],
  money,
}

/**
 * Returns the message of an error instead of throwing, so that both outcomes can be compared as
 * values.
 */
function read(values: CountValues, overrides: Partial<CountSheet> = {}): unknown {
  try {
    return readCount({ ...sheet, ...overrides }, { note: '', ...values })
  } catch (error) {
    return (error as Error).message
  }
}

test('closing a shift asks for the slips of card terminals and of other methods that took money', () => {
  // `qris` is listed because it took 50000, the three terminals because active card methods are
  // listed even at 0.
  expect(sheet.slips.map(({ id }) => id)).toEqual(['qris', 'edc-bca', 'edc-bri', 'edc-mandiri'])
})

test('closing a shift doesn’t ask for the slip of a terminal that only refunded money', () => {
  const [sale] = opened.sales
  // One of the two coffees goes back through a terminal that took nothing, which puts it at -25000
  // and off the list.
  const back = { lines: [{ lineId: 1, quantity: 1 }], payments: [{ methodId: 'edc-bca', amount: 25_000 }] }
  const later = run(opened, command('sale.refund', { saleId: sale?.id, ...back, reason: 'Cold', shiftId: 's1' }))
  expect(slipMethods(later, shift).map(({ id }) => id)).toEqual(['qris', 'edc-bri', 'edc-mandiri'])
})

test('readCount leaves out empty fields, and keeps a counted 0', () => {
  const plain = { id: 's1', actualCash: 90_000, note: '' }
  expect(read({ actualCash: '90000', 'denomination-50000': '', 'slip-qris': '' })).toEqual(plain)
  // '0' isn't empty, so it is kept as a count, and the reason loses its outer spaces.
  expect(read({ actualCash: '90000', 'slip-qris': '0', differenceReason: ' ice ' })).toEqual({
    ...plain,
    counts: [{ methodId: 'qris', actual: 0 }],
    differenceReason: 'ice',
  })
  // 2 × 50000 equals the typed cash, so the grid is accepted and sent along.
  expect(read({ actualCash: '100000', 'denomination-50000': '2' })).toEqual({
    ...plain,
    actualCash: 100_000,
    denominations: [{ value: 50_000, count: 2 }],
  })
})

test('a count is refused if its notes don’t add up, or if open tickets weren’t confirmed', () => {
  const grid = { actualCash: '90000', 'denomination-50000': '2' }
  expect(read(grid)).toBe('The notes and coins make Rp 100000, not Rp 90000: fix the count or clear the grid.')
  const tickets = openTickets(opened, 'main')
  expect(read({ actualCash: '1', ticketsChecked: false }, { tickets })).toBe('Confirm the open tickets first.')
  expect(read({ actualCash: '1', ticketsChecked: true }, { tickets })).toMatchObject({ actualCash: 1 })
})

test('signedMoney writes a plus or a minus before a difference', () => {
  // The minus is the typographic sign, not a hyphen, and 0 gets no sign.
  expect([5, -5, 0].map((difference) => signedMoney(difference, money))).toEqual(['+Rp 5', '−Rp 5', 'Rp 0'])
})
