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
const owes = (state: State) => ['villa', 'agency', 'firm'].map((id) => receivableBalance(state, id))
const refund = { saleId: 'dinner', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }

test.each<[who: string, records: object[], owed: number[], inMoney: number]>([
  ['the guest, who stays', [], [25_000, 0, 0], 0],
  ['an agency that took over the room', [leaves('agency')], [0, 25_000, 0], 0],
  ['a firm that pays for the agency', [leaves('agency'), moves('agency', 'firm')], [0, 0, 25_000], 0],
  // A refund reduces the guest's own half first.
  ['both halves of a bill', [moves('villa', 'agency', { amount: 25_000 })], [0, 25_000, 0], 0],
  ['an agency, while the guest had more', [moves('villa', 'agency'), coffees('bar', 1)], [25_000, 25_000, 0], 0],
  ['an agency that paid a part', [leaves('agency'), pays('agency', 40_000)], [-15_000, 0, 0], 15_000],
  ['nobody, once it was paid', [leaves('agency'), pays('agency', 50_000)], [-25_000, 0, 0], 25_000],
  ['the guest, who has the bill again', [moves('villa', 'agency'), moves('agency', 'villa')], [25_000, 0, 0], 0],
])('a dish that is given back comes off the bill of %s', (_who, records, owed, inMoney) => {
  const state = run(villa, ...records)
  expect(amountToPayOut(state, 'villa', 'dinner', 25_000)).toBe(inMoney)
  expect(owes(run(state, command('sale.refund', refund)))).toEqual(owed)
})

test('what an agency had paid before it passed the bill on goes back once the firm owes nothing', () => {
  const state = run(
    villa,
    leaves('agency'),
    pays('agency', 10_000),
    moves('agency', 'firm'),
    command('sale.refund', refund),
  )
  expect(owes(state)).toEqual([0, 0, 15_000])
  expect(amountToPayOut(state, 'villa', 'dinner', 25_000)).toBe(10_000)
})

test('the rest of a dinner comes off the same bill, and its statement says what for', () => {
  const again = () => command('sale.refund', refund)
  const state = run(villa, leaves('agency'), moves('agency', 'firm'), again(), again())
  expect(owes(state)).toEqual([0, 0, 0])
  const lines = accountStatement(state, 'firm').lines.map(({ kind, amount, about }) => [kind, amount, about?.what])
  expect(lines.slice(1)).toEqual([
    ['refund', -25_000, 'Cold'],
    ['refund', -25_000, 'Cold'],
  ])
})
