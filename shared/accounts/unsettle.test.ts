/*
 * Covers reversing an account settlement with `account.unsettle`, in full, in parts, after its
 * shift was closed, and for a company group. Most tests start from `settled`, which posts two
 * charges to a villa and pays both in shift `day` under the id `paid`; `back` then reverses that
 * payment. The checks compare debts, due dates, expected drawer amounts and refund rows. The last
 * one asks for the approval verdict without running the reversal.
 */
import { expect, test } from 'vitest'
import { approvalVerdict } from '../access/approvals.ts'
import { shiftExpected, shiftMethodExpected } from '../cash/expected.ts'
import { findById } from '../core/validate.ts'
import { shiftSettlements } from '../reports/shift-money.ts'
import type { State } from '../state/model.ts'
import { command, NOON, openShift, refusal, run, shop } from '../testing/shop.ts'
import { findAccount } from '../value/account.ts'
import { accountDuesOf } from '../value/dues.ts'
import { receivableBalance, settlementRefunds } from '../value/ledger.ts'
import { accountStatement, statementSinceSettled } from './statement.ts'

/**
 * Charges are posted at a fixed time, ahead of the two due dates that `settled` gives them.
 */
const post = (accountId: string, amount: number, dueAt: string) =>
  command(
    'account.post',
    { accountId, amount, reference: `${accountId} ${amount}`, dueAt },
    { at: '2026-01-30T04:00:00.000Z' },
  )
/**
 * Without an `amount` this reverses whatever is left of the settlement. `data` is spread last, so
 * a test can name another row, such as `paid:2`.
 */
const back = (data: object) => command('account.unsettle', { saleId: 'paid', reason: 'Typed too high', ...data })

/** A villa with two charges that were paid together. */
function settled(methodId: string, ...records: unknown[]): State {
  // The settlement and `drawer` both name shift `day`, so it has to be open before the commands
  // run.
  const start = shop({ shifts: [openShift('day')] })
  // The 3 percent surcharge gives the card payment a fee that partial reversals have to divide.
  // Any card method already in the fixture is filtered out below, so the id stays unique.
  const card = { id: 'card', name: 'Card', type: 'card' as const, active: true, surchargePercent: 3 }
  const payments = [{ methodId, amount: 100_001 }]
  return run(
    { ...start, paymentMethods: [...start.paymentMethods.filter(({ id }) => id !== 'card'), card] } as State,
    command('account.open', { id: 'villa', kind: 'folio', label: 'Villa' }),
    post('villa', 40_000, '2026-01-31T04:00:00.000Z'),
    post('villa', 60_001, '2026-02-28T04:00:00.000Z'),
    command('account.settle', { id: 'paid', accountId: 'villa', amount: 100_001, payments, shiftId: 'day' }),
    ...records,
  )
}

/**
 * Expected cash and the expected amount of another method come from different functions, so the
 * method decides which one is asked.
 */
const drawer = (state: State, methodId: string) => {
  const shift = findById(state.shifts, 'day') as State['shifts'][number]
  return methodId === 'cash' ? shiftExpected(state, shift) : shiftMethodExpected(state, shift, methodId)
}

test('reversing a settlement restores debts with their due dates, and reduces the drawer', () => {
  const state = settled('cash')
  // 100,001 less 70,001 leaves 30,000 paid. That goes to the charge due first: 40,000 - 30,000 =
  // 10,000 is open again, and so is the whole 60,001.
  const less = run(state, back({ amount: 70_001 }))
  const open = accountDuesOf(less, 'villa', NOON).rows.filter(({ remaining }) => remaining > 0)
  expect(open.map(({ remaining, dueAt }) => [remaining, dueAt.slice(0, 10)])).toEqual([
    [10_000, '2026-01-31'],
    [60_001, '2026-02-28'],
  ])
  expect(drawer(less, 'cash')).toBe(drawer(state, 'cash') - 70_001)
  const { settlementsTotal, settlementsBack, settlements } = shiftSettlements(less, 'day')
  // The total received stays at 100,001 and the reversal is reported beside it, while the
  // settlement's own line shows the 30,000 that still counts.
  expect([settlementsTotal, settlementsBack?.amount, settlements[0]?.amount]).toEqual([100_001, 70_001, 30_000])
  // Another till that doesn't know of the first reversal.
  expect(refusal(() => run(less, back({ amount: 70_001 })))).toContain('exceeds the 30000 left')
  // No amount is given, so the last 30,000 goes back as well and the villa owes both charges in
  // full again.
  expect(receivableBalance(run(less, back({})), 'villa')).toBe(100_001)
})

test('a statement lists paid charges again after their settlement was reversed', () => {
  const later = settled('cash', back({ amount: 5 }), back({ amount: 60_001 }))
  // The payment had brought the balance to zero, yet the statement has to reach back to the
  // charges before it, because 60,006 of them is owed again.
  expect(statementSinceSettled(accountStatement(later, 'villa')).lines.map(({ amount }) => amount)).toEqual([
    40_000, 60_001, -100_001, 5, 60_001,
  ])
})

test('reversing a card settlement in parts returns its whole surcharge', () => {
  // Slices are cut from the top of the payment: 66,668 to 100,001, then 33,335 to 66,668, then the
  // rest. Each fee is the difference of two prorated amounts, so rounding loses nothing of the
  // 3,000.
  const state = settled('card', back({ amount: 33_333 }), back({ amount: 33_333 }), back({}))
  expect(drawer(state, 'card')).toBe(0)
  expect(settlementRefunds(state).map(({ payments }) => payments[0]?.surcharge)).toEqual([1_000, 1_000, 1_000])
})

test('reversing a settlement keeps a closed shift as it is, and reopens a closed account', () => {
  const count = command('shift.close', { id: 'day', actualCash: 0 })
  // The account can be closed because its balance is zero. Shift `day` is closed before `next`
  // opens, so the shift that received the money is no longer open.
  const later = settled('cash', command('account.close', { id: 'villa' }), count, command('shift.open', { id: 'next' }))
  const shifts = (data: object) => settlementRefunds(run(later, back(data))).map(({ shiftId }) => shiftId)
  // With no payments nothing is handed out, and the closed shift isn't touched, so the refund
  // belongs to no shift.
  expect(shifts({})).toEqual([null])
  // Here cash is really handed out, so it leaves the drawer that is open now.
  expect(shifts({ payments: [{ methodId: 'cash', amount: 100_001 }] })).toEqual(['next'])
  expect(findAccount(run(later, back({})), 'villa')?.status).toBe('open')
})

test('reversing the settlement of a group restores the debt of each account', () => {
  const open = (id: string, data = {}) => command('account.open', { id, kind: 'company', label: id, ...data })
  const payments = [{ methodId: 'cash', amount: 150 }]
  const state = run(
    shop(),
    ...[open('firm'), open('shop', { parentId: 'firm' }), post('firm', 100, NOON), post('shop', 50, NOON)],
    command('account.settle', { id: 'paid', accountId: 'firm', amount: 150, payments }),
  )
  const owes = (data: object) => ['firm', 'shop'].map((id) => receivableBalance(run(state, back(data)), id))
  // The named row is used up first: `paid` belongs to the firm and gives 100, and the other 20
  // comes from the shop.
  expect(owes({ amount: 120 })).toEqual([100, 20])
  // Naming the shop's row turns the order round: 50 from the shop, then 10 from the firm.
  expect(owes({ saleId: 'paid:2', amount: 60 })).toEqual([10, 50])
})

test('a cashier needs approval to reverse a settlement', () => {
  const state = settled('cash')
  const asked = { role: 'cashier', type: 'account.unsettle', data: back({}).data, at: NOON, state, actorId: 'ana' }
  expect(approvalVerdict(asked)).toMatchObject({ ok: false, reason: 'approvalRequired', needs: [{ action: 'refund' }] })
})
