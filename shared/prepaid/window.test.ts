/*
 * Compares a device that holds recent receipts with the state of all rows: both must give the same
 * prepaid balances. `prepaidWindow` picks the value rows, short card rows, carries and marks of
 * used cards, and the test puts them into a device state itself before `prepaidLots` reads it.
 * Adding the older receipts afterwards must not change a balance.
 */
import { expect, test } from 'vitest'
import { mergeSales } from '../../web/device/fetched-receipts.ts'
import type { State } from '../state/model.ts'
import { prepaidMonths } from '../testing/prepaid-months.ts'
import { command, run } from '../testing/shop.ts'
import { balancePayment, refundLines, sell, studio } from '../testing/studio.ts'
import { accountCode, cardExists, cardRef } from '../value/cards.ts'
import { prepaidLots } from '../value/lots.ts'
import { prepaidWindow } from './window.ts'

/** Balance and expiry of each lot. */
const balances = (state: State) =>
  prepaidLots(state)
    .filter(({ remaining, remainingUnits = 0 }) => remaining !== 0 || remainingUnits > 0)
    .map(({ account, remaining, remainingUnits = null, expiresAt }) =>
      [account, remaining, remainingUnits, expiresAt].join(' '),
    )
    .sort()

test.each([
  [1, true],
  [2, true],
  [3, false],
])('a device with only recent receipts has the server’s prepaid balances (seed %i, till: %s)', (seed, compact) => {
  const months = prepaidMonths(seed).server
  // Credit that a refund left long ago has no row of its own.
  const code = cardRef('VOUCHER1')
  // The refund issues the card with 50,000 and `spent` takes 15,000 of it later, so 35,000 must be
  // left on the device too.
  const payments = [balancePayment(50_000, { code, issue: true })]
  const old = { at: '2026-01-01T01:00:00.000Z' }
  const refund = { ...refundLines('old', [[1, 1]], { id: 'credit', payments }), ...old }
  const spent = sell(['tea'], [balancePayment(15_000, { code })], { at: months.sales.at(-1)?.at ?? '' })
  // The order matters: the refund refers to the sale `old`, and the card needs its credit before
  // `spent` draws on it.
  const whole = run(months, sell(['class'], 50_000, { id: 'old', ...old }), refund, spent)
  const from = whole.sales[Math.floor(whole.sales.length / 2)]?.at ?? ''
  const sales = whole.sales.filter(({ at }) => at >= from)
  // No `prepaidCarry` is set here, so `prepaidWindow` sums up the receipts that are not in `sales`
  // itself.
  const windowed = { ...whole, sales, history: { from, partial: true } }
  const onDevice = prepaidWindow(whole, windowed, { from, compact })
  if (!onDevice) throw new Error('There is value')
  const { valueReceipts, cards, carry: prepaidCarry, usedCards } = onDevice
  const device: State = { ...windowed, valueReceipts, history: { ...windowed.history, cards, prepaidCarry, usedCards } }
  expect(balances(device)).toEqual(balances(whole))
  // A card that was used up isn't sold again.
  const codes = (state: State) =>
    (state.valueReceipts ?? []).flatMap((row) => ('account' in row && accountCode(row.account)) || [])
  expect(codes(whole).filter((used) => !cardExists(device, used))).toEqual([])
  // Without this check, a `cardExists` that accepts every code would pass the line above.
  expect(cardExists(device, cardRef('NEVERSOLD1'))).toBe(false)
  // Without `compact`, `prepaidRows` returns all value rows, so the counts are equal and the
  // comparison gives false.
  expect(valueReceipts.length < (whole.valueReceipts?.length ?? 0)).toBe(compact)
  // An old receipt that is asked for brings nothing twice.
  expect(
    balances(
      mergeSales(
        device,
        whole.sales.filter(({ at }) => at < from),
      ),
    ),
  ).toEqual(balances(whole))
})

test('prepaidWindow sends no sum for a lot if it sends all changes of the lot', () => {
  const [old, from, recent] = ['2026-01-01T01:00:00.000Z', '2026-02-01T01:00:00.000Z', '2026-03-01T01:00:00.000Z']
  const prolong = (expiresAt: string, at: string) =>
    command('prepaid.adjust', { customerId: 'sari', lotId: 'lot', expiresAt, reason: 'Ill' }, { at })
  const inCash = { customerId: 'sari', amount: 50_000, payments: [{ methodId: 'cash', amount: 50_000 }] }
  const whole = run(
    studio(),
    command('prepaid.issue', { id: 'lot', ...inCash }, { at: old }),
    // Deposits are no lots: their sums come with those of the receipts.
    command('deposit.take', { id: 'deposit', ...inCash }, { at: old }),
    sell(['class'], [{ methodId: 'value:deposit', amount: 50_000, depositId: 'deposit' }], { at: old }),
    prolong('2026-06-01T00:00:00.000Z', old),
    prolong('2026-07-01T00:00:00.000Z', recent),
  )
  // The device has no sales, so the payment of 50,000 from the deposit counts as an older receipt,
  // but `prepaidWindow` omits the ids of deposits from the sums that it makes itself. The lot ends
  // with the expiry in July on both sides, so `lotCarry` finds no difference and returns null.
  expect(prepaidWindow(whole, { ...whole, sales: [] }, { from, compact: true })?.carry).toEqual({})
})
