/*
 * Checks where a refund lands once a guest's charge has moved to other accounts. The shared
 * starting state puts a 50,000 charge on villa. The tests add transfers, settlements or a closure,
 * refund coffees at 25,000 each, and compare what villa, agency and firm owe. What no open debt
 * absorbs has to show up as money to pay out.
 */
import { expect, test } from 'vitest'
import { accountStatement } from '../accounts/statement.ts'
import type { State } from '../state/model.ts'
import { command, run, shop } from '../testing/shop.ts'
import { receivableBalance } from './ledger.ts'
import { amountToPayOut } from './paid-charges.ts'

const tab = { id: 'tab', name: 'Tab', type: 'account' as const, active: true }
const coffees = (id: string, quantity: number) => {
  const payments = [{ methodId: 'tab', amount: quantity * 25_000, accountId: 'villa' }]
  return command('sale.complete', { id, lines: [{ itemId: 'coffee', quantity }], payments })
}
/**
 * Without an amount in `more` the whole open debt moves, as the expected balances below show.
 */
const moves = (fromAccountId: string, toAccountId: string, more = {}) =>
  command('account.transfer', { fromAccountId, toAccountId, reason: 'They pay', ...more })
const pays = (accountId: string, amount: number) =>
  command('account.settle', { accountId, amount, payments: [{ methodId: 'cash', amount }] })
const leaves = (accountId: string) =>
  command('account.close', { id: 'villa', carryTo: { accountId }, reason: 'On their bill' })

const start = shop()
const villa = run(
  { ...start, paymentMethods: [...start.paymentMethods, tab] } as State,
  ...['villa', 'agency', 'firm'].map((id) => command('account.open', { id, kind: 'folio', label: id })),
  coffees('dinner', 2),
)
/**
 * Same order as the `owed` triples. A negative balance means that the account is in credit.
 */
const owes = (state: State) => ['villa', 'agency', 'firm'].map((id) => receivableBalance(state, id))
/**
 * One of the two coffees, so 25,000 of the 50,000 charged.
 */
const refund = { saleId: 'dinner', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }

test.each<[who: string, records: object[], owed: number[], inMoney: number]>([
  ['the guest who was charged', [], [25_000, 0, 0], 0],
  ['the agency that took over the account', [leaves('agency')], [0, 25_000, 0], 0],
  ['the firm that took over the debt from the agency', [leaves('agency'), moves('agency', 'firm')], [0, 0, 25_000], 0],
  // A refund reduces the guest's own half first.
  [
    'the guest first if the agency took over only half',
    [moves('villa', 'agency', { amount: 25_000 })],
    [0, 25_000, 0],
    0,
  ],
  [
    'the agency that took it over, not later charges of the guest',
    [moves('villa', 'agency'), coffees('bar', 1)],
    [25_000, 25_000, 0],
    0,
  ],
  ['the agency up to its unpaid part', [leaves('agency'), pays('agency', 40_000)], [-15_000, 0, 0], 15_000],
  ['nobody if the agency has paid', [leaves('agency'), pays('agency', 50_000)], [-25_000, 0, 0], 25_000],
  ['the guest if the debt was moved back', [moves('villa', 'agency'), moves('agency', 'villa')], [25_000, 0, 0], 0],
])('refunding a dish reduces the debt of %s', (_who, records, owed, inMoney) => {
  const state = run(villa, ...records)
  // Asked before the refund runs, since the refund itself reduces the debt that the answer depends
  // on. If the agency paid 40,000 of 50,000, its open 10,000 absorbs part of the refund and 15,000
  // is left.
  expect(amountToPayOut(state, 'villa', 'dinner', 25_000)).toBe(inMoney)
  expect(owes(run(state, command('sale.refund', refund)))).toEqual(owed)
})

test('a refund is paid out only as far as it exceeds the debt that was passed on', () => {
  const state = run(
    villa,
    leaves('agency'),
    pays('agency', 10_000),
    moves('agency', 'firm'),
    command('sale.refund', refund),
  )
  // The agency passed on 50,000 - 10,000 = 40,000, and the refund took 25,000 off that at the
  // firm.
  expect(owes(state)).toEqual([0, 0, 15_000])
  // For the second coffee the firm's 15,000 absorbs part of 25,000, which leaves the 10,000 that
  // the agency had paid.
  expect(amountToPayOut(state, 'villa', 'dinner', 25_000)).toBe(10_000)
})

test('a second refund reduces the same debt, and the statement shows its reason', () => {
  const again = () => command('sale.refund', refund)
  const state = run(villa, leaves('agency'), moves('agency', 'firm'), again(), again())
  expect(owes(state)).toEqual([0, 0, 0])
  const lines = accountStatement(state, 'firm').lines.map(({ kind, amount, about }) => [kind, amount, about?.what])
  expect(lines.slice(1)).toEqual([
    ['refund', -25_000, 'Cold'],
    ['refund', -25_000, 'Cold'],
  ])
})
