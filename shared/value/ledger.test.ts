/*
 * Tests how debts follow from stored records: balances and moves from the ledger, open charges and
 * their age from the dues, then statements and the accounts that a till receives. Small builders
 * make rows with just a few fields, and books puts them into a shop state, cast because the rows
 * are incomplete. Unless a row says otherwise, it belongs to the customer sari and the store main.
 */
import { describe, expect, it, test } from 'vitest'
import { accountPockets, deviceAccounts, pocketsSettled } from '../accounts/pockets.ts'
import { accountStatement } from '../accounts/statement.ts'
import type { State } from '../state/model.ts'
import { shop } from '../testing/shop.ts'
import { accountDuesOf, ageBucket, agedOf } from './dues.ts'
import { receivableBalance, receivableBalances, receivableMoves } from './ledger.ts'

/**
 * The padding matters because times are compared as strings: without it, day 10 would sort before
 * day 9.
 */
const day = (number: number) => `2026-03-${String(number).padStart(2, '0')}T04:00:00.000Z`
/**
 * Without an accountId the payment charges the customer's own account.
 */
const tab = (amount: number, more: object = {}) => ({ methodId: 'tab', name: 'Tab', type: 'account', amount, ...more })
const receipt = (id: string, at: string, payments: object[], more: object = {}) => ({
  id,
  type: 'SALE',
  number: `A-${id}`,
  storeId: 'main',
  customerId: 'sari',
  lines: [],
  at,
  payments,
  ...more,
})
/**
 * The undefined number replaces the one that receipt sets, since the extra fields are spread last.
 */
const refund = (id: string, originalSaleId: string, at: string, payments: object[]) =>
  receipt(id, at, payments, { type: 'REFUND', originalSaleId, number: undefined })
/**
 * The amount is positive as on a receipt. The ledger turns it into a negative move.
 */
const settled = (id: string, amount: number, at: string, more: object = {}) => ({
  id,
  type: 'SETTLEMENT',
  accountId: 'cust:sari',
  customerId: 'sari',
  storeId: 'main',
  amount,
  at,
  ...more,
})
/**
 * The amount is signed: a positive one adds to the debt, a negative one pays it off like a
 * settlement.
 */
const entry = (id: string, accountId: string, amount: number, more: object = {}) => ({
  id,
  accountId,
  amount,
  bucket: 'receivable',
  kind: 'transfer',
  storeId: 'main',
  at: day(9),
  ...more,
})
/**
 * Extra fields replace whole collections of the shop and are not merged into them.
 */
const books = (more: object) =>
  ({ ...shop({ customers: [{ id: 'sari', name: 'Sari' }] }), ...more }) as unknown as State
const SARI = 'cust:sari'
const remaining = (state: State, account = SARI) =>
  accountDuesOf(state, account).rows.map((row) => [row.saleId, row.remaining])

describe('the debt of an account', () => {
  it('is the sum of receipts, corrections, settlements, transfers, write-offs and carried balances', () => {
    // Splits one receipt over two accounts: 60 goes to room and 40 to sari, who also owes the 20
    // that the deposit didn't cover.
    const half = [tab(60, { accountId: 'room' }), tab(40), { type: 'deposit', amount: 30, overdraft: 20 }]
    const state = books({
      sales: [
        receipt('s1', day(1), half),
        receipt('s2', day(2), [tab(500)]),
        receipt('s3', day(3), [{ type: 'cash', amount: 70 }]),
        receipt('s4', day(3), [tab(11)], { customerId: 'ana' }),
        refund('r1', 's1', day(4), [tab(25, { accountId: 'room' })]),
      ],
      paymentCorrections: [
        { saleId: 's2', to: [{ type: 'cash', amount: 500 }] },
        { saleId: 's3', to: [tab(70)] },
      ],
      saleCustomers: [{ saleId: 's4', to: 'sari', points: { earned: 0 } }],
      accountPayments: [{ id: 'old', customerId: 'sari', storeId: 'main', amount: 5, at: day(5) }],
      valueReceipts: [
        settled('old', 5, day(5), { migrated: true }),
        settled('new', 6, day(5)),
        { id: 'p', type: 'ACCOUNT_POST', accountId: 'room', amount: 100, storeId: 'main', at: day(6), dueAt: null },
      ],
      valueEntries: [entry('t:1', 'room', -30), entry('t:2', 'agency', 30), entry('w', SARI, -1, { kind: 'writeoff' })],
      history: { from: day(1), accountCarry: { sari: 1000 }, valueCarry: { agency: { receivable: 7, deposit: 3 } } },
    })
    // For sari, s1 gives 40 + 20, the correction of s3 to a tab 70, and s4, reassigned from ana,
    // 11. s2 adds nothing, as its tab was corrected to cash. The payment "old" is stored twice
    // under one id but counts once. With the payment of 6, the write-off of 1 and the carried
    // 1000, that makes 1129.
    const owed = { [SARI]: 40 + 20 + 70 + 11 - 5 - 6 - 1 + 1000, room: 60 - 25 + 100 - 30, agency: 37 }
    const balances = receivableBalances(state)
    // toEqual treats an undefined key like a missing one, so ana must have no balance left.
    expect(Object.fromEntries(balances)).toEqual({ ...owed, 'cust:ana': undefined })
    for (const [account, balance] of Object.entries(owed)) {
      expect([account, receivableBalance(state, account)]).toEqual([account, balance])
      // One account is read through indexes, all accounts by scanning the rows. Both ways must
      // find the same moves; sets are compared because their order may differ.
      const own = receivableMoves(state).filter((move) => move.accountId === account)
      expect(new Set(receivableMoves(state, account))).toEqual(new Set(own))
    }
    expect(accountPockets(state, 'agency')).toMatchObject({ receivable: 37, deposit: 3, stored: 0 })
  })

  const two = [receipt('a', day(1), [tab(100)]), receipt('b', day(2), [tab(100)])]
  const named = [{ saleId: 'b', amount: 100 }]
  // Rows are listed as id and open amount, in the order in which they are settled. A payment of
  // 150 that names b for 100 pays b in full and leaves 50 for a. If b was refunded, nothing is
  // open there and the named 100 goes to a. A carried balance of 150 takes the whole payment
  // before a, although a is from the first day.
  test.each<[what: string, more: object, rows: unknown[], credit: number]>([
    [
      'is settled from the oldest receipt on',
      { valueReceipts: [settled('p', 150, day(3))] },
      [
        ['a', 0],
        ['b', 50],
      ],
      0,
    ],
    [
      'is settled first for the receipts that a payment names',
      { valueReceipts: [settled('p', 150, day(3), { allocations: named })] },
      [
        ['a', 50],
        ['b', 0],
      ],
      0,
    ],
    [
      'becomes a credit if more is paid',
      { valueReceipts: [settled('p', 230, day(3))] },
      [
        ['a', 0],
        ['b', 0],
      ],
      30,
    ],
    [
      'is reduced by a payment whose own receipt was refunded',
      {
        sales: [...two, refund('r', 'b', day(4), [tab(100)])],
        valueReceipts: [settled('p', 100, day(3), { allocations: named })],
      },
      [
        ['a', 0],
        ['b', 0],
      ],
      0,
    ],
    [
      'is settled first for older receipts that the till lacks',
      {
        valueReceipts: [settled('p', 150, day(3))],
        history: { from: day(2), accountCarry: { sari: 150 } },
        valueEntries: [entry('t:2', SARI, 30, { at: day(1) })],
      },
      [
        ['carry:sari', 0],
        ['a', 100],
        ['t:2', 30],
        ['b', 100],
      ],
      0,
    ],
    [
      'is reduced on the receipt whose amount was transferred',
      { valueEntries: [entry('t:1', SARI, -100, { saleId: 'b' })] },
      [
        ['a', 100],
        ['b', 0],
      ],
      0,
    ],
  ])('%s', (_what, more, rows, credit) => {
    const state = books({ sales: two, ...more })
    expect(remaining(state)).toEqual(rows)
    expect(accountDuesOf(state, SARI).credit).toBe(credit)
  })

  it('is overdue from the earliest due date of each receipt', () => {
    // The earlier date, day 10, counts for the whole receipt, so on day 12 it is 2 days late.
    // Receipt b has no due date and counts from its own day 9, which gives 3.
    const due = [tab(60, { dueAt: day(20) }), tab(40, { dueAt: day(10) })]
    const state = books({ sales: [receipt('a', day(1), due), receipt('b', day(9), [tab(5)])] })
    expect(accountDuesOf(state, SARI, day(12)).rows.map((row) => row.overdueDays)).toEqual([2, 3])
    // At the very instant it falls due, a charge is still current. Only b, one day late, moves to
    // d30.
    expect(agedOf(state, SARI, day(10))).toMatchObject({ current: 100, d30: 5, total: 105 })
    // Checks both sides of each limit: day 30 still belongs to d30, day 31 to d60.
    const ages = [0, 1, 30, 31, 60, 61, 90, 91].map((days) => ageBucket(days, false))
    expect(ages).toEqual(['current', 'd30', 'd30', 'd60', 'd60', 'd90', 'd90', 'over90'])
  })
})

test('a statement lists the carried balance before payments of older receipts', () => {
  const state = books({
    sales: [receipt('new', day(9), [tab(100)])],
    valueReceipts: [settled('p', 50, day(3))],
    history: { from: day(8), accountCarry: { sari: 80 } },
  })
  // The carried balance gets the time of the earliest known move, here the payment on day 3, so
  // time alone can't put it first. From 80, the payment of 50 leaves 30 and the receipt of 100
  // makes 130.
  expect(accountStatement(state, SARI).lines.map(({ balance }) => balance)).toEqual([80, 30, 130])
})

test('a till receives the accounts of its store, and closed ones only if they still owe', () => {
  const account = (id: string, more: object = {}) => ({
    id,
    kind: 'folio',
    label: id,
    status: 'open',
    storeIds: [],
    ...more,
  })
  const state = books({
    accounts: [
      account('here', { storeIds: ['main'] }),
      account('there', { storeIds: ['annex'] }),
      account('left', { status: 'closed' }),
      account('owing', { status: 'closed' }),
      account('tax', { kind: 'authority' }),
      account('laundry', { kind: 'provider', storeIds: ['main'] }),
    ],
    valueEntries: [entry('x', 'owing', 5)],
  })
  // "left" and "owing" are both closed and differ only in the entry of 5, which keeps "owing" on
  // the till.
  expect(deviceAccounts(state, 'main').map((row) => row.id)).toEqual(['here', 'owing', 'laundry'])
  // A receivable of -5 is a credit. Owing nothing is therefore not enough to count as settled.
  expect(pocketsSettled({ receivable: -5, deposit: 0, guarantee: 0, stored: 9, units: 0, payable: 0 })).toBe(false)
})
