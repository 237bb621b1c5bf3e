/*
 * Runs account commands on a shop state and checks debts, refusals and reports. Small helpers
 * build the command records, `house` opens the two accounts that most cases use, and `run` applies
 * records in the order given, so later records may rely on earlier ones. Balances are read back
 * through the ledger and the dues, so a case can check both the total owed and which charge is
 * still open. The later tests follow the same debts through group settlements, sales, refunds,
 * statements and CSV.
 */
import { describe, expect, it, test } from 'vitest'
import { receiptRecord } from '../documents/record.ts'
import { paperWords } from '../documents/words.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { command, NOON, refusal, run, shop } from '../testing/shop.ts'
import { findAccount } from '../value/account.ts'
import { accountDuesOf } from '../value/dues.ts'
import { receivableBalance, settlementPieces } from '../value/ledger.ts'
import type { AccountPost } from './rows.ts'
import { joinPayments, migrateAccountPayments } from './settle.ts'
import { accountStatement, entriesCsv, receivablesCsv, receivablesReport } from './statement.ts'

/**
 * Paying with this method charges an account instead of taking money, which is why a settlement
 * can't use it.
 */
const tab = { id: 'tab', name: 'Tab', type: 'account' as const, active: true }
/**
 * The 2 percent surcharge shows how a fee is divided when one payment settles several accounts.
 */
const card = { id: 'card', name: 'Card', type: 'card' as const, active: true, surchargePercent: 2 }

const open = (id: string, data: object = {}) => command('account.open', { id, kind: 'folio', label: id, ...data })
/**
 * The reference contains the account, amount and time, because a repeated reference counts as the
 * same charge. Two equal posts to one account at the same time would therefore be recorded once;
 * cases that need both must differ in one of these.
 */
const post = (accountId: string, amount: number, data: object = {}, at = NOON) =>
  command('account.post', { accountId, amount, reference: `${accountId} ${amount} ${at}`, ...data }, { at })
/**
 * Cash covers the amount exactly unless `data` replaces `payments`, since it is spread last.
 */
const settle = (accountId: string, amount: number, data: object = {}) =>
  command('account.settle', { accountId, amount, payments: [{ methodId: 'cash', amount }], ...data })
const transfer = (fromAccountId: string, toAccountId: string, data: object = {}) =>
  command('account.transfer', { fromAccountId, toAccountId, reason: 'Pays for them', ...data })
const close = (id: string, data: object = {}) => command('account.close', { id, ...data })

/**
 * The records of a case run after `room` and `agency` are opened, so they can refer to both.
 * `room` belongs to the customer `budi`, whose own account is the separate `cust:budi`.
 */
function house(...records: unknown[]): State {
  const start = shop({
    customers: [{ id: 'budi', name: 'Budi' }],
    categories: [
      { id: 'rooms', name: 'Rooms' },
      { id: 'drinks', name: 'Drinks' },
    ],
  })
  const state = { ...start, paymentMethods: [...start.paymentMethods, tab, card] } as State
  return run(state, open('room', { customerId: 'budi' }), open('agency', { kind: 'agent' }), ...records)
}

const owes = (state: State, ...ids: string[]) => ids.map((id) => receivableBalance(state, id))
/**
 * One settlement may write several pieces, one for each account it pays, so callers say how many
 * they expect.
 */
const lastSettlements = (state: State, count: number) => settlementPieces(state).slice(-count)

describe('accounts', () => {
  it('can be closed only if they owe nothing, and reopened later', () => {
    const state = house(command('account.update', { id: 'room', termsDays: 7, members: ['budi'] }))
    // `overdraftToReceivable` was never sent: a folio gets it by default.
    expect(findAccount(state, 'room')).toMatchObject({ kind: 'folio', overdraftToReceivable: true, termsDays: 7 })
    const owing = run(state, post('room', 100))
    expect(refusal(() => run(owing, close('room')))).toContain('"room" still holds receivable 100')
    // The payment has to come before the closing: with 100 still owed, the same `close` is refused
    // above.
    const closed = run(owing, settle('room', 100), close('room'))
    expect(refusal(() => run(closed, post('room', 1)))).toContain('ACCOUNT_CLOSED')
    // The account comes back with nothing owed, so the new charge of 5 is the whole balance.
    const again = run(closed, command('account.reopen', { id: 'room', reason: 'Came back' }), post('room', 5))
    expect([findAccount(again, 'room')?.status, owes(again, 'room')]).toEqual(['open', [5]])
  })

  it('of customers store credit limit and terms in the customer’s row', () => {
    // This account was never opened. Its id is derived from the customer, and its label is the
    // customer's name.
    const set = command('account.update', { id: 'cust:budi', creditLimit: 500, termsDays: 3, note: 'Pays on Friday' })
    const state = house(set)
    expect(state.customers[0]).toMatchObject({ creditLimit: 500, termsDays: 3 })
    expect(findAccount(state, 'cust:budi')).toMatchObject({ label: 'Budi', creditLimit: 500, note: 'Pays on Friday' })
    // Sending null removes the limit from the row; a stored null would still leave the key there.
    const without = run(state, command('account.update', { id: 'cust:budi', creditLimit: null }))
    expect('creditLimit' in (without.customers[0] ?? {})).toBe(false)
  })

  // The last column is a part of the message, either the code or the words that tell one refusal
  // from another.
  test.each<[what: string, record: object, refused: string]>([
    ['an id with a colon', open('cust:x'), 'INVALID_ID'],
    ['an id that is taken', open('room'), 'DUPLICATE'],
    ['a bearer account with credit', open('b', { kind: 'bearer', overdraftToReceivable: true }), 'INVALID_FIELD'],
    ['the account of a customer as parent', open('c', { parentId: 'cust:budi' }), 'ACCOUNT_PARENT_INVALID'],
    [
      'an account as its own parent',
      command('account.update', { id: 'room', parentId: 'room' }),
      'ACCOUNT_PARENT_CYCLE',
    ],
    [
      'a new name for the account of a customer',
      command('account.update', { id: 'cust:budi', label: 'B' }),
      'INVALID_FIELD',
    ],
    [
      'a write-off if nothing is owed',
      command('account.writeoff', { accountId: 'room', reason: 'x' }),
      'exceeds the 0 due',
    ],
    ['a transfer to the same account', transfer('room', 'room'), 'ACCOUNT_TRANSFER_SAME'],
    ['a settlement above the debt', settle('room', 1), 'SETTLEMENT_EXCEEDS_BALANCE'],
  ])('refuse %s', (_what, record, refused) => {
    // Each case starts from a fresh `house()`, so `room` owes nothing and a settlement of 1 is
    // already too much.
    expect(refusal(() => run(house(), record))).toContain(refused)
  })
})

describe('the debt of an account', () => {
  it('moves to another account by a transfer or when the account is closed', () => {
    // The two charges make 150. Moving 30 leaves 120 on `room`, which is also the most that
    // another transfer may move.
    const state = house(post('room', 100), post('room', 50), transfer('room', 'agency', { amount: 30 }))
    expect(owes(state, 'room', 'agency')).toEqual([120, 30])
    expect(refusal(() => run(state, transfer('room', 'agency', { amount: 121 })))).toContain('exceeds the 120 due')
    // Closing with `carryTo` moves the remaining 120, so `agency` ends with 30 + 120 = 150.
    const carried = run(state, close('room', { carryTo: { accountId: 'agency' }, reason: 'On their bill' }))
    expect(owes(carried, 'room', 'agency')).toEqual([0, 150])
    expect(findAccount(carried, 'room')).toMatchObject({ status: 'closed', carriedTo: 'agency' })
    // The transfer and the closing stay two separate charges on the receiving account, each with
    // its own due date.
    const due = accountDuesOf(carried, 'agency').rows.map((row) => [row.remaining, row.dueAt.slice(0, 10)])
    expect(due).toEqual([
      [30, '2026-04-01'],
      [120, '2026-04-01'],
    ])
    // The original charges stay listed on `room` with nothing remaining.
    expect(accountDuesOf(carried, 'room').rows.map((row) => row.remaining)).toEqual([0, 0])
  })

  it('includes an external charge once per reference, on the account that pays for its category', () => {
    const routes = [{ categoryId: 'rooms', accountId: 'agency' }]
    const trip = (amount: number) => post('room', amount, { reference: 'trip-7', categoryId: 'rooms' })
    // The second trip has the same reference and amount, so it is accepted without adding a
    // charge. The route sends the 100 to `agency`, and the limit of 10 on `room` doesn't stop it.
    const state = house(command('account.update', { id: 'room', routes, creditLimit: 10 }), trip(100), trip(100))
    expect(owes(state, 'room', 'agency')).toEqual([0, 100])
    expect(state.valueReceipts?.[0]).toMatchObject({ postedTo: 'room', routedFrom: 'room', accountId: 'agency' })
    // The same reference with another amount is a conflict, not a repeat, and is refused.
    expect(refusal(() => run(state, trip(99)))).toContain('ACCOUNT_POST_EXISTS')
    // Without a category the charge stays on `room`. It passes the limit by 1, yet it is recorded
    // with a note of the limit and the balance it led to.
    const over = run(state, post('room', 11)).valueReceipts?.at(-1) as AccountPost
    expect(over.overLimit).toEqual({ limit: 10, balance: 11, policy: 'warn', external: true })
  })

  it('is settled for the charges that a payment names, and once per reference', () => {
    // The charges get fixed ids so that allocations can name them as `saleId`.
    const owing = house(post('room', 100, { id: 'one' }), post('room', 60, { id: 'two' }))
    const named = (...allocations: object[]) => settle('room', 70, { allocations })
    // The payment names 60 for `two`. The other 10 of the 70 go to the charge still open, which
    // leaves 90 on `one`.
    const state = run(owing, named({ saleId: 'two', amount: 60 }))
    expect(accountDuesOf(state, 'room').rows.map((row) => row.remaining)).toEqual([90, 0])
    const refusals: Array<[string, object[]]> = [
      ['exceeds the 60 due on receipt "two"', [{ saleId: 'two', amount: 61 }]],
      ['is listed twice', [1, 1].map((amount) => ({ saleId: 'one', amount }))],
      ['exceed the 70 settled', [{ saleId: 'one', amount: 71 }]],
    ]
    // Allocations are checked before the shift.
    const closed = { ...owing, settings: { ...owing.settings, requireShift: true } }
    // The state requires a shift and none is open, so a shift check that ran first would hide
    // these messages.
    for (const [message, list] of refusals) expect(refusal(() => run(closed, named(...list)))).toContain(message)
    // Without allocations the same payment gets as far as the shift check.
    expect(refusal(() => run(closed, settle('room', 70)))).toContain('SHIFT_REQUIRED')

    const notice = (amount: number) => settle('room', amount, { reference: 'bank-1' })
    // A repeated bank notice counts once: 90 owed less 20 leaves 70. With 21 under the same
    // reference it is refused.
    const twice = run(state, notice(20), notice(20))
    expect(owes(twice, 'room')).toEqual([70])
    expect(refusal(() => run(twice, notice(21)))).toContain('SETTLEMENT_EXISTS')
    expect(refusal(() => run(state, settle('room', 20, { payments: [{ methodId: 'tab', amount: 20 }] })))).toContain(
      'ACCOUNT_SETTLEMENT_METHOD',
    )
  })

  it('stays the same after older customer payments are migrated', () => {
    const lines = [{ itemId: 'coffee', quantity: 1 }]
    const sale = { lines, customerId: 'budi', payments: [{ methodId: 'tab', amount: 25_000 }] }
    // This form names a customer instead of an account and is stored in `accountPayments`; the
    // settlement of 5,000 below goes to `valueReceipts`.
    const pay = { customerId: 'budi', amount: 10_000, payments: [{ methodId: 'cash', amount: 50_000 }] }
    const state = house(command('sale.complete', sale), command('account.settle', pay), settle('cust:budi', 5_000))
    // Of the 25,000 charged, 10,000 is paid, leaving 15,000. The 50,000 handed over gives 40,000
    // change.
    expect(state.accountPayments?.[0]).toMatchObject({ tendered: 50_000, change: 40_000, balanceAfter: 15_000 })
    const copied = migrateAccountPayments(state)
    // One migrated payment joins the settlement already there, which makes two. Migrating again
    // must change nothing.
    expect([copied.valueReceipts?.length, migrateAccountPayments(copied)]).toEqual([2, copied])
    // 25,000 less 10,000 and 5,000 is 10,000 before and after, so the migrated payment is neither
    // lost nor counted twice.
    for (const one of [state, copied]) expect(owes(one, 'cust:budi')).toEqual([10_000])
  })
})

test('settling a group of accounts pays the oldest charges first, and records a part for each account', () => {
  const at = (day: number) => `2026-03-0${day}T01:00:00.000Z`
  const member = (id: string) => open(id, { parentId: 'agency' })
  // The newer charge is posted first, so the result shows that the date decides and not the order
  // of posting.
  const owing = house(member('a'), member('b'), post('b', 100_000, {}, at(2)), post('a', 100_000, {}, at(1)))
  const state = run(owing, settle('agency', 150_000, { id: 'S', payments: [{ methodId: 'cash', amount: 200_000 }] }))
  const [first, second] = lastSettlements(state, 2)
  // The first part takes exactly its 100,000 from the cash. The last part gets the other 100,000
  // and gives the 50,000 change.
  expect(first).toMatchObject({ id: 'S', accountId: 'a', groupId: 'S', amount: 100_000, tendered: 100_000, change: 0 })
  expect(second).toMatchObject({ id: 'S:2', accountId: 'b', amount: 50_000, tendered: 100_000, change: 50_000 })
  // The receipt shows the money as it was handed over.
  const paid = joinPayments(lastSettlements(state, 2).flatMap(({ payments }) => payments))
  expect(paid).toMatchObject([{ methodId: 'cash', amount: 150_000, tendered: 200_000 }])
  const byCard = run(owing, settle('agency', 150_000, { payments: [{ methodId: 'card', amount: 150_000 }] }))
  const parts = lastSettlements(byCard, 2)
  // 2 percent of 150,000 is 3,000, divided in proportion to the parts of 100,000 and 50,000.
  expect(parts.map((row) => row.surcharge)).toEqual([2_000, 1_000])
  // Looking up one part is enough for the receipt to show the surcharge of the whole group.
  expect(receiptRecord(byCard, parts[0]?.id ?? '', paperWords('en', 'IDR', String))?.surcharge).toBe(3_000)
  expect(refusal(() => run(owing, settle('agency', 200_001)))).toContain('due by the group "agency"')
})

test('a sale charges the accounts that pay for its categories, and a refund credits the same ones', () => {
  const routes = [{ categoryId: 'rooms', accountId: 'agency' }]
  const start = house(command('account.update', { id: 'room', routes, termsDays: 1 }))
  // The categories must be set before the sale, because the route picks the lines it pays for by
  // category.
  const priced = start.items.map((item) => ({ ...item, categoryId: item.id === 'coffee' ? 'rooms' : 'drinks' }))
  const lines = ['coffee', 'tea'].map((itemId) => ({ itemId, quantity: 1 }))
  const payments = [{ methodId: 'tab', amount: 40_000, accountId: 'room', balanceSeen: 0 }]
  const state = run({ ...start, items: priced }, command('sale.complete', { id: 's', lines, payments }))
  // The 40,000 charged to `room` is split: tea for 15,000 stays there, and coffee for 25,000 goes
  // to `agency`. Terms of one day set the due date on the part for `room`.
  expect((state.sales[0] as SaleRow).payments).toMatchObject([
    { accountId: 'room', amount: 15_000, balanceSeen: 0, routes, dueAt: '2026-03-03T04:00:00.000Z' },
    { accountId: 'agency', amount: 25_000, routedFrom: 'room', routeCategoryIds: ['rooms'], accountName: 'agency' },
  ])
  expect(owes(state, 'room', 'agency')).toEqual([15_000, 25_000])
  const back = command('sale.refund', { saleId: 's', lines: [{ lineId: 1, quantity: 1 }], reason: 'Spilled' })
  expect(owes(run(state, back), 'room', 'agency')).toEqual([15_000, 0])
})

test('partial refunds reduce both accounts to which a sale was charged', () => {
  const lines = [{ itemId: 'coffee', quantity: 4 }]
  // The second payment names no account, so it goes to the customer's own account, `cust:budi`.
  const payments = [
    { methodId: 'tab', amount: 40_000, accountId: 'room' },
    { methodId: 'tab', amount: 60_000 },
  ]
  const back = (quantity: number) =>
    command('sale.refund', { saleId: 's', lines: [{ lineId: 1, quantity }], reason: 'Cold' })
  const state = house(command('sale.complete', { id: 's', customerId: 'budi', lines, payments }), back(2))
  // Two of four coffees are worth 50,000, credited 40 to 60 like the payments: 20,000 and 30,000.
  expect(owes(state, 'room', 'cust:budi')).toEqual([20_000, 30_000])
  // Refunding the last two one at a time must still bring both accounts to exactly zero.
  expect(owes(run(state, back(1), back(1)), 'room', 'cust:budi')).toEqual([0, 0])
})

test('statements and the receivables report cover the chosen dates, and their CSV escapes formulas', () => {
  const on = (day: string) => `2026-${day}T01:00:00.000Z`
  // `settle` takes no time, so the date is replaced on the finished record.
  const paid = { ...settle('room', 40), at: on('03-05') }
  const state = house(
    open('=1+1', { id: 'evil', label: '=1+1' }),
    post('room', 100, {}, on('02-20')),
    paid,
    post('room', 30, {}, on('04-02')),
    post('evil', 2500, {}, on('03-01')),
  )
  // The February charge becomes the opening balance and the April charge is left out, so March has
  // one line: 100 less 40.
  const march = accountStatement(state, 'room', { from: on('03-01'), to: on('03-31') })
  expect(march).toMatchObject({ opening: 100, closing: 60, lines: [{ amount: -40, balance: 60 }] })
  // The dues aren't limited to the chosen dates: the 30 from April is listed too.
  expect(march.dues.map((row) => row.remaining)).toEqual([60, 30])
  const report = receivablesReport(state, { at: on('03-31') })
  // On 31 March the charge of 1 March is 30 days old and falls under `d30`. The one of 20 February
  // is 39 days old and falls under `d60`, less the 40 paid.
  expect(report.rows.map((row) => [row.accountId, row.d30, row.d60, row.current])).toEqual([
    ['evil', 2500, 0, 0],
    ['room', 0, 60, 30],
  ])
  expect(receivablesReport(state, { at: on('02-20'), overdue: '1' }).rows).toEqual([])
  // The label starts with an equals sign, so the export puts an apostrophe before it to make
  // spreadsheets read it as text.
  expect(receivablesCsv(report).split('\n')[1]).toBe(`evil,folio,"'=1+1",2500,0,2500,0,0,0,0`)
  // The negative amount is quoted but gets no apostrophe. Index 2 is the settlement, after the
  // header and the first charge.
  expect(entriesCsv(state, 'room').split('\n')[2]).toContain('room,receivable,"-40",settlement')
})
