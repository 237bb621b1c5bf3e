/*
 * Checks that old receipts fetched on request join the device's state without changing a balance,
 * survive the next sync, and complete shifts and reports. `office` fills a test shop by pushing
 * commands and returns a small client whose envelope lives in a closure. Loading goes through
 * `client.request` and `client.persist`, while `refresh` plays a sync: it pulls the server's state
 * and merges the held one into it with `keepFetched`. Some tests also compare the result with
 * `books()`, the server's own state.
 */
import { expect, test } from 'vitest'
import { createTestShop } from '../../server/testing.ts'
import { hasAllReceipts } from '../../shared/cash/expected.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import { AS_PAID, planRefund } from '../../shared/checkout/way-back.ts'
import { findById } from '../../shared/core/validate.ts'
import { applyCommand } from '../../shared/engine/apply.ts'
import { effectiveSale } from '../../shared/receipts/records.ts'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import type { Command } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { command, openShift } from '../../shared/testing/shop.ts'
import { accountBalance, receivableBalance } from '../../shared/value/ledger.ts'
import { prepaidBalance } from '../../shared/value/lots.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import { keepFetched } from '../device/fetched-receipts.ts'
import { createServedReports } from '../reports/served-reports.ts'
import { createOlderReceipts } from './older-receipts.ts'

const DAY = 86_400_000
/**
 * This is noon in Asia/Makassar, the time zone of the report test, so a sale made whole days
 * earlier has the same date there as in UTC.
 */
const TODAY = Date.parse('2026-03-02T04:00:00.000Z')
/**
 * A negative number gives a time after TODAY, which one test uses to move the window past all
 * receipts.
 */
const agoDays = (days: number) => new Date(TODAY - days * DAY).toISOString()

/** An owner's browser on a shop that sold a coffee every ten days, one of them on a tab. */
async function office(more: readonly Command[] = []) {
  // The shift has been open since the oldest sale, day-50, so the shift tests need receipts that a
  // first pull doesn't bring.
  const { browser, key, shop } = createTestShop({
    customers: [{ id: 'budi', name: 'Budi' }],
    paymentMethods: [
      { id: 'cash', name: 'Cash', type: 'cash', active: true },
      { id: 'tab', name: 'Tab', type: 'account', active: true },
    ],
    shifts: [openShift('old', { openedAt: agoDays(50) })],
  })
  const ask = browser()
  await ask('POST /api/session', { token: key })
  // The id tells the age: `sell(40, 'tab')` makes the sale day-40, which charges 25,000 to Budi's
  // account.
  const sell = (days: number, methodId = 'cash'): Command => {
    const lines = [{ itemId: 'coffee', quantity: 1 }]
    const data = { id: `day-${days}`, lines, customerId: 'budi', payments: [{ methodId, amount: 25_000 }] }
    return command('sale.complete', data, { at: agoDays(days), deviceId: 'office' })
  }
  // The refund is made today but its sale is 40 days old, so a first pull brings the refund
  // without the sale.
  const refund = { saleId: 'day-40', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }
  const commands = [
    ...[sell(50), sell(40, 'tab'), sell(10), sell(0)],
    command('sale.refund', refund, { at: agoDays(0), deviceId: 'office' }),
    ...more,
  ]
  const push = async (commands: readonly Command[]) => {
    const [, { rejected }] = await ask('POST /api/commands', { commands, deviceId: 'office' })
    // A rejected command would leave the shop without the data that a test relies on, so it fails
    // here and not at a later balance.
    expect(rejected).toEqual([])
  }
  await push(commands)

  // Brings only the recent receipts: day-10 and day-0 are in it, day-40 and day-50 aren't.
  const pull = async () => (await ask('GET /api/bootstrap'))[1].state as State
  const asked: string[] = []
  // Kept because `ensureSale` doesn't wait when it refreshes a receipt that is already here, and
  // `report` starts its request without returning a promise. `waitForAnswers` lets a test wait for
  // both.
  const answers: Array<Promise<unknown>> = []
  let envelope: Envelope = {
    version: 1,
    state: await pull(),
    outbox: [],
    deviceId: 'office',
    principal: { kind: 'owner' },
  }
  const client = {
    // Getters, because `persist` and `refresh` replace the envelope. A plain property would go on
    // showing the first one to the code under test.
    get envelope() {
      return envelope
    },
    get state() {
      return envelope.state
    },
    page: createPageMemory(),
    networkDown: () => false,
    homeView: () => 'pos' as const,
    actor: () => 'owner',
    role: () => 'owner',
    can: () => true,
    errorText: String,
    render() {},
    // Gives only the body of the answer, as the code under test expects, and notes the path so
    // that a test can count requests.
    request(method: string, path: string) {
      asked.push(path)
      const answer = ask(`${method} ${path}`).then(([, body]) => body)
      answers.push(answer)
      return answer
    },
    // Handles only the form that `createOlderReceipts` uses, a function from the old envelope to
    // the new one.
    async persist(next: unknown) {
      envelope = (next as (envelope: Envelope) => Envelope)(envelope)
    },
  }
  const older = createOlderReceipts(client)
  const reports = createServedReports(client, older)
  const refresh = async () => {
    // The held state is the second argument: what was fetched into it has to be carried over to
    // the pulled state, which lacks it.
    envelope = { ...envelope, state: keepFetched(await pull(), envelope.state) }
  }
  const waitForAnswers = () => Promise.all(answers)
  return { client, older, reports, asked, push, refresh, waitForAnswers, books: () => shop().state }
}

/**
 * Leaves out refund rows, so the refund of day-40 isn't listed although it is here from the start.
 */
const ids = ({ sales }: State) => sales.filter((row) => row.type === 'SALE').map((row) => row.id)

test('older receipts are loaded on request, stay in order, and don’t change their customer’s debt', async () => {
  const { client, older, refresh } = await office()
  expect(ids(client.state)).toEqual(['day-10', 'day-0'])
  // The tab of the sale that isn't here, less the refund that is.
  expect(accountBalance(client.state, 'budi')).toBe(0)

  await older.ensureSale('day-40')
  expect(ids(client.state)).toEqual(['day-40', 'day-10', 'day-0'])
  expect(accountBalance(client.state, 'budi')).toBe(0)
  await refresh()
  expect(ids(client.state)).toEqual(['day-40', 'day-10', 'day-0'])
  expect(accountBalance(client.state, 'budi')).toBe(0)

  // Counts what the server sent, not what was new: day-40 is fetched again beside day-50, and must
  // not appear twice. The second call finds that the search has ended and returns 0 without a
  // request.
  expect(await older.loadOlder({ storeId: 'main', q: '' })).toEqual({ count: 2, done: true })
  expect(await older.loadOlder({ storeId: 'main', q: '' })).toEqual({ count: 0, done: true })
  expect(ids(client.state)).toEqual(['day-50', 'day-40', 'day-10', 'day-0'])
})

test('photos and customer changes that a third-party server sends with an old sale are kept', async () => {
  const { client, older, refresh, books } = await office()
  const change = { saleId: 'day-50', at: agoDays(49) }
  const changes = {
    paymentProofs: [{ id: 'photo', ...change }],
    saleCustomers: [{ id: 'guest', ...change, to: null, points: { earned: 0 } }],
  }
  // The lists stand beside the receipts here and not in `rows`. Only `client.request` is replaced,
  // so `refresh` still pulls from the test server, whose state has neither list, and `keepFetched`
  // must carry both over.
  client.request = async () => ({ sales: [findById(books().sales, 'day-50')], related: [], ...changes, next: null })
  await older.ensureSale('day-50')
  await refresh()
  expect(client.state).toMatchObject(changes)
})

const commandAt = (days: number, type: string, data: object) =>
  command(type, { ...data }, { at: agoDays(days), deviceId: 'office' })
/**
 * Each coffee is 25,000, so two of them charge 50,000.
 */
const sellOnTab = (days: number, id: string, quantity: number) => {
  const payments = [{ methodId: 'tab', amount: quantity * 25_000 }]
  return commandAt(days, 'sale.complete', { id, customerId: 'budi', lines: [{ itemId: 'coffee', quantity }], payments })
}
/**
 * Names no payments. One test leaves the way of the refund to the engine, the other adds what
 * `planRefund` proposes.
 */
const oneBack = { saleId: 'dinner', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold' }
/** Budi's dinner is on a firm's bill, which paid a little of it. He paid his lunch himself. */
const dinner = [
  sellOnTab(46, 'dinner', 2),
  commandAt(45, 'account.open', { id: 'firm', kind: 'company', label: 'Firm' }),
  commandAt(45, 'account.transfer', { fromAccountId: 'cust:budi', toAccountId: 'firm', reason: 'They pay' }),
  sellOnTab(44, 'lunch', 1),
  ...['cust:budi', 'firm'].map((accountId, at) => {
    // Budi pays his lunch in full, 25,000 of 25,000. The firm pays 10,000 of 50,000 and still owes
    // 40,000.
    const amount = at ? 10_000 : 25_000
    return commandAt(43, 'account.settle', { accountId, amount, payments: [{ methodId: 'cash', amount }] })
  }),
]
const debts = (state: State) => ['cust:budi', 'firm'].map((id) => receivableBalance(state, id))

test('loading old receipts doesn’t change debts, also after a refund of a bill that was transferred', async () => {
  const { client, older } = await office([...dinner, commandAt(0, 'sale.refund', oneBack)])
  // The firm's 40,000 less the returned dish of 25,000 leaves 15,000. This must already hold while
  // the dinner itself isn't on the device.
  expect(debts(client.state)).toEqual([0, 15_000])
  await older.loadOlder({ storeId: 'main', q: '' })
  expect(debts(client.state)).toEqual([0, 15_000])
})

/** Gives back a dish of the dinner as this copy proposes it. */
function refundDish(state: State) {
  const sale = effectiveSale(state, findById(state.sales, 'dinner') as SaleRow)
  // Plans from the given state alone, so a device that lacks a transfer or a payment would propose
  // another way than the server.
  const { payments = [] } = planRefund(state, sale, { ...oneBack, way: AS_PAID, at: agoDays(0) })
  const record = commandAt(0, 'sale.refund', { ...oneBack, payments })
  return {
    record,
    after: applyCommand(state, record),
    ways: payments.map(({ methodId, amount }) => [methodId, amount]),
  }
}

test('a refund of an old sale lowers the debt of the account that took it over, then returns money', async () => {
  const { client, older, refresh, push, waitForAnswers, books } = await office(dinner)
  await older.ensureSale('dinner')
  await refresh()
  // Both copies must agree. The firm owes 40,000, so the first dish takes all its 25,000 off the
  // debt. The second finds only 15,000 left to take off, and the other 10,000 goes back in cash.
  for (const state of [client.state, books()]) {
    const first = refundDish(state)
    const second = refundDish(first.after)
    expect([first.ways, second.ways]).toEqual([
      [['tab', 25_000]],
      [
        ['tab', 15_000],
        ['cash', 10_000],
      ],
    ])
    expect([first, second].map(({ after }) => debts(after))).toEqual([
      [0, 15_000],
      [0, 0],
    ])
  }
  // The firm pays the rest at another till before the second dish comes back.
  const payments = [{ methodId: 'cash', amount: 15_000 }]
  // After the first dish the firm owes 15,000 and pays just that, so nothing is left to lower and
  // the second dish is returned wholly in cash.
  await push([
    refundDish(client.state).record,
    commandAt(0, 'account.settle', { accountId: 'firm', amount: 15_000, payments }),
  ])
  await refresh()
  // The dinner is already here and old, so this returns at once and refreshes it in the
  // background. The next line waits for that answer.
  await older.ensureSale('dinner')
  await waitForAnswers()
  for (const state of [client.state, books()]) expect(refundDish(state).ways).toEqual([['cash', 25_000]])
})

test('a loaded old receipt keeps its refund once the refund is old as well', async () => {
  const { client, older } = await office()
  await older.ensureSale('day-40')
  const { state } = client
  // Looks like a pull a month on: the window starts tomorrow, so even today's refund is too old to
  // be sent. The pair of day-40 is kept because it was loaded on request, while day-10 and day-0,
  // which only came with a pull, go.
  const monthLater = { ...state, sales: [], history: { ...state.history, from: agoDays(-1), fetched: [] } }
  expect(keepFetched(monthLater, state).sales.map((row) => row.type)).toEqual(['SALE', 'REFUND'])
})

test('a loaded receipt keeps its original document after a copy was printed', async () => {
  const original = commandAt(40, 'receipt.issue', { saleId: 'day-40', presentation: {} })
  const { client, older, push, refresh } = await office([original])
  await older.ensureSale('day-40')
  const reprint = commandAt(0, 'print.reprint', { saleId: 'day-40', copyIndex: 1 })
  const kinds = ({ receiptDocuments }: State) => receiptDocuments?.map(({ kind }) => kind)
  // The queue adds the copy to the pulled state.
  const pulled = { ...client.state, receiptDocuments: [] }
  // Only the original is carried over. If the copy were as well, it would be there twice once the
  // queue adds it.
  expect(kinds(keepFetched(pulled, applyCommand(client.state, reprint)))).toEqual(['original'])
  await push([reprint])
  await refresh()
  expect(kinds(client.state)).toEqual(['original', 'copy'])
})

test('a sync keeps the old payment corrections of a loaded receipt, but copies no recent ones', async () => {
  const { client, older } = await office()
  await older.ensureSale('day-50')
  const { state } = client
  // One correction is older than the window and one is from today. The pulled state has neither,
  // but a recent one is the pull's to bring, so only day-45 may be copied.
  const paymentCorrections = [45, 0].map((days) => ({ id: `day-${days}`, saleId: 'day-50', at: agoDays(days) }))
  const kept = keepFetched(state, { ...state, paymentCorrections } as unknown as State).paymentCorrections
  expect(kept?.map(({ id }) => id)).toEqual(['day-45'])
})

test('loading old receipts doesn’t change the store credit of their customer', async () => {
  // Serves in both directions: the refund of day-50 pays 25,000 into the store credit, and the
  // sale day-35 spends it.
  const credit = { payments: [{ methodId: 'value:prepaid', amount: 25_000 }] }
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const refund = { id: 'credit', saleId: 'day-50', lines: [{ lineId: 1, quantity: 1 }], reason: 'Cold', ...credit }
  const { client, older } = await office([
    commandAt(46, 'settings.update', { prepaid: { enabled: true } }),
    commandAt(45, 'sale.refund', refund),
    commandAt(35, 'sale.complete', { id: 'day-35', lines, customerId: 'budi', ...credit }),
    commandAt(5, 'prepaid.adjust', { customerId: 'budi', lotId: 'credit:1', amount: 2_000, reason: 'Sorry' }),
  ])
  // The credit is 25,000 - 25,000 + 2,000 = 2,000. The spending is loaded before the refund that
  // it draws on, so the balance must also hold in between.
  for (const id of ['day-35', 'day-50']) {
    await older.ensureSale(id)
    expect(prepaidBalance(client.state, 'cust:budi', agoDays(0))).toBe(2_000)
  }
})

test('ensureShift loads all receipts of an old shift, and fails without a connection', async () => {
  const { client, older } = await office()
  // The client's methods are called anew each time, so replacing one takes effect at once.
  client.networkDown = () => true
  // Without them its report would show a day without sales.
  await expect(older.ensureShift('old')).rejects.toThrow('Offline')
  client.networkDown = () => false
  await older.ensureShift('old')
  expect(ids(client.state)).toEqual(['day-50', 'day-40', 'day-10', 'day-0'])
  client.networkDown = () => true
  // Succeeds offline, because the shift is complete by now and `ensureShift` returns before it
  // looks at the network.
  await older.ensureShift('old')
})

test('a till keeps all sales of a long open shift, unless it didn’t sync for too long', async () => {
  const { client, older } = await office()
  await older.ensureShift('old')
  const { state } = client
  const [shift] = state.shifts
  // Builds the state that a pull would bring some days later, with the window moved on and older
  // sales left out, and merges the held state into it.
  const pulledIn = (days: number, more: Partial<State> = {}) => {
    const from = new Date(Date.parse(String(state.history?.from)) + days * DAY).toISOString()
    const recent = { ...state, sales: state.sales.filter((row) => row.at >= from), ...more }
    return keepFetched({ ...recent, history: { days: state.history?.days, partial: true, from } }, state)
  }
  // The count shows that nothing was lost or doubled by the merge.
  const isWhole = (later: State) => [hasAllReceipts(later, shift as Shift), later.sales.length]
  expect(isWhole(pulledIn(25))).toEqual([true, state.sales.length])
  // A first pull lacks day-40, so its window starts less than 40 days ago. Moved by 50 days, it
  // starts more than ten days after TODAY, and sales made in between would be unknown here.
  expect(isWhole(pulledIn(50))[0]).toBe(false)
  // The receipts of a shift are kept beyond the window only while it is open. One that the pull
  // shows as closed loses its old ones.
  const closed = { ...(shift as Shift), status: 'closed' as const, closedAt: agoDays(20) }
  expect(isWhole(pulledIn(25, { shifts: [closed] }))[0]).toBe(false)
})

test('a report on days that this device lacks is requested from the server, once', async () => {
  const { reports, asked, waitForAnswers } = await office()
  // Starts on the very day of day-10, so the report holds that sale and day-0, and needs no
  // request.
  const recent = { storeId: 'main', from: '2026-02-20', to: '2026-03-02', timeZone: 'Asia/Makassar' }
  expect(reports.report('summary', recent)).toMatchObject({ value: { transactions: 2 } })
  expect(asked).toEqual([])

  const all = { ...recent, from: '2026-01-01' }
  const first = reports.report('breakdown', all)
  // Until the answer comes, the figures are those of the two sales on this device.
  expect([first.pending, first.value.totals.transactions]).toEqual([true, 2])
  // Asks again while the first request is still running, which must not start another.
  reports.report('breakdown', all)
  await waitForAnswers()
  const { value, notice } = reports.report('breakdown', all)
  expect([value.totals.transactions, notice, asked.length]).toEqual([4, undefined, 1])

  // The first row holds the column headers. The other five are the four sales and the refund.
  const [, ...rows] = await reports.salesRows({ from: '2026-01-01', to: '2026-03-02', storeId: '' })
  expect(rows).toHaveLength(5)
})
