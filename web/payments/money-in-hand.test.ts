/*
 * Tests what happens to money that was received before its sale exists: it is shown on the payment
 * page, booked as a share of a ticket, or listed as refused. Each test builds its own till from an
 * attempt store in memory, a shop state and a stub client that runs commands on that state. A
 * payment is recorded with recordSeen or put straight into the store, the state is moved on with
 * `does`, and emptying the page's basket stands for an order that has left the page. Results are
 * read from the ticket's shares, the refused commands and the payments still open.
 */
import { expect, test } from 'vitest'
import type { ClientCommand } from '../../shared/state/command.ts'
import { command, item, NOON, run, shop } from '../../shared/testing/shop.ts'
import { toPlainCommand } from '../../shared/wire/own-words.ts'
import { addRow, isReceived, type PayExtra, type PayRow, type PaySession, savedSheet } from '../checkout/pay-session.ts'
import type { Client, CommandOptions } from '../client/client.ts'
import { STUB_DEPS } from '../client/fake-deps.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import { createAttemptStore } from '../device/store/attempt-store.ts'
import { createMoneyInHand } from './money-in-hand.ts'

/**
 * The three differ in what the tests need: only `terminal` has a provider, and only `edc` adds a
 * surcharge, so that 10,000 costs the guest 10,200.
 */
const methods = [
  { id: 'qris', name: 'QRIS', type: 'qris' as const },
  { id: 'terminal', name: 'Terminal', type: 'card' as const, provider: 'acme' },
  { id: 'edc', name: 'EDC', type: 'card' as const, surchargePercent: 2 },
]
/**
 * Two coffees at 25,000 make an order of 50,000, so one payment of 25,000 covers half of it.
 */
const LINES = [{ id: 'l1', itemId: 'coffee', quantity: 2, modifierIds: [] }]
/**
 * One minute after the time at which the stub client records its payments.
 */
const LATER_ON = new Date(Date.parse(NOON) + 60_000).toISOString()
/**
 * Saves the same lines that the page has in its basket.
 */
const SAVED = command('ticket.save', { id: 't1', name: 'Table 1', lines: LINES })

/** A till at which one of two guests has paid 25,000 for their coffee. */
function till(others: string[] = []) {
  const stores = [{ id: 'main', name: 'Main', tipsEnabled: true }]
  let state = shop({ stores, paymentMethods: methods, items: [item('coffee', 25_000)] })
  // Takes the place of the browser's storage. It belongs to the till and not to one MoneyInHand,
  // so `anew` finds the payments that the first one stored.
  const rows = new Map<string, string>()
  const store = createAttemptStore({
    getItem: (key) => rows.get(key) ?? null,
    setItem: (key, text) => rows.set(key, text),
  })
  const page = Object.assign(createPageMemory(), { basket: LINES })
  const envelope = { state, outbox: [], rejected: [] } as unknown as Envelope & { outbox: ClientCommand[] }
  // Counted ids make the first recorded payment `money-1` and the second `money-2`, which the
  // tests expect by name.
  let ids = 0
  // An object, so that a test can still switch it after the till was created.
  const typing = { now: false }
  // Hands out the very array the test passed in. Removing an entry there closes that window for
  // the till.
  const windows = { own: 'w1', others: async () => others }
  const listed = () => envelope.rejected?.map(({ code, command: { data } }) => [code, data.id, data.amount])
  const client = {
    // A getter, because `state` is replaced with each command. A plain property would keep showing
    // the first one.
    get state() {
      return state
    },
    envelope,
    page,
    uid: () => `money-${++ids}`,
    currentShift: () => undefined,
    actor: () => 'ana',
    now: () => NOON,
    money: String,
    toast: () => undefined,
    // Merges the change into the same envelope object, so that the tests' references to it stay
    // valid.
    persist: async (change: (latest: Envelope) => Envelope) => Object.assign(envelope, change(envelope)),
    // Treats a command in one of three ways. A rehearsal runs it and leaves the till's state
    // alone, a refused one is only listed among the rejected, and any other changes the state and
    // joins the outbox.
    async command(type: string, data: object, { refused, rehearse }: CommandOptions = {}) {
      const sent = command(type, data as ClientCommand['data'])
      if (rehearse) return run(state, sent)
      if (refused) return envelope.rejected?.push({ id: sent.id, command: sent, ...refused } as never)
      state = run(state, sent)
      envelope.outbox.push(sent)
      return sent
    },
  } as unknown as Client
  const money = createMoneyInHand(client, store, { ...STUB_DEPS.inHand, isTyping: () => typing.now, windows })
  /** The same till, whose page was loaded anew, or another window of it. */
  const anew = () =>
    createMoneyInHand(client, store, { ...STUB_DEPS.inHand, windows: { own: 'w2', others: async () => others } })
  const session = {
    saleId: 'sale-1',
    pricedAt: NOON,
    basket: LINES,
    rows: [],
    extras: [],
    total: 50_000,
    held: 0,
    methods,
  } as unknown
  const open = session as PaySession
  return {
    money,
    anew,
    typing,
    listed,
    store,
    page,
    envelope,
    open,
    pays: (methodId: string) => addRow(open, methodId, 25_000),
    // Moves the state on without touching the outbox, unlike the client's own `command`.
    does: (...commands: ClientCommand[]) => {
      state = run(state, ...commands)
    },
    state: () => state,
    shares: () => state.ticketPayments?.map((row) => [row.id, row.methodId, row.amount]) ?? [],
  }
}

test('saving an order books its received payments as shares of the ticket, once', async () => {
  const { money, store, page, open, pays, does, shares } = till()
  money.recordSeen(pays('qris'), open)
  // Its provider has answered, but the till never went on with it.
  const row = pays('terminal')
  const asked = { id: 'attempt-1', methodId: 'terminal', amount: 25_000 }
  const attempt = { ...asked, state: 'succeeded' as const, local: true as const }
  store.put('attempt-1', { body: asked, attempt, sheet: savedSheet(open, row) })
  does(SAVED)
  // While the basket still holds the order, its payments wait. Without this line nothing would be
  // booked.
  page.basket = []
  // The second round must not book the same money again.
  for (const _again of [1, 2]) await money.bookPayments()
  // The share of a payment seen by the cashier gets the counted id, while that of the provider's
  // payment keeps the id of its attempt.
  expect(shares()).toEqual([
    ['money-1', 'qris', 25_000],
    ['attempt-1', 'terminal', 25_000],
  ])
  expect(money.openPayments()).toEqual([])
})

// In the second case 25,000, its 2 percent fee of 500 and the tip of 5,000 make 30,500. This is
// split anew into 29,902 and a surcharge of 598, which is 2 percent of 29,902 after rounding.
test.each([
  ['the tip and its staff member', {}, [{ amount: 25_000, tip: 5_000, tipStaff: [{ staffId: 'ana' }] }]],
  ['all of the money as a share with a third-party server', { thirdParty: true }, [{ amount: 29_902, surcharge: 598 }]],
])('saving an order that was paid with a tip books %s', async (_name, server, shares) => {
  const { money, page, open, pays, does, state, envelope } = till()
  // At this point the till's state is still this very object. It has to be changed before the
  // first `does`, which replaces the state but not the envelope's reference to it.
  Object.assign(envelope.state, server)
  const tip: PayExtra = { name: 'tip', tip: () => 5_000, saleData: () => ({ tipStaff: [{ staffId: 'ana' }] }) }
  const row = Object.assign(pays('edc'), { edcReference: '4711' })
  // The tip is given only to this copy of the session. `open` itself keeps its empty extras.
  money.recordSeen(row, { ...open, extras: [tip] })
  does(SAVED)
  page.basket = []
  await money.bookPayments()
  expect(state().ticketPayments).toMatchObject(shares)
})

test('the payment page shows all received payments, whatever rows it had before', () => {
  const { money, open, pays } = till()
  const [first, second] = [pays('qris'), pays('qris')]
  money.recordSeen(first, open)
  // Copied between the two payments, so these rows can't know of the second one. It has to come
  // from what was stored.
  const early = structuredClone(open.rows)
  money.recordSeen(second, open)
  const paid = (rows = early) => money.currentRows({ saleId: 'sale-1', rows }).map(({ id, came }) => [id, came?.id])
  expect(paid()).toEqual([
    [1, 'money-1'],
    [2, 'money-2'],
  ])
  money.clearPayment(first)
  expect(paid()).toEqual([[2, 'money-2']])
  // Even without any rows, the remaining payment returns under its old row id 2 and isn't
  // renumbered.
  expect(paid([])).toEqual([[2, 'money-2']])
})

test('money that was returned no longer pays for its order, whether in cash or by the provider', () => {
  const { money, store, open, pays, does } = till()
  money.recordSeen(pays('qris'), open)
  // Asks once with the page's own rows and once with none, as both ways must lead to the same
  // amounts.
  const amounts = () => [open.rows, []].map((rows) => money.currentRows({ ...open, rows }).map(({ amount }) => amount))
  // The moneyId ties this movement of the drawer to the received payment. Of its 25,000, 15,000
  // are left.
  const back = { shiftId: 'day', type: 'out', amount: 10_000, reason: 'Smaller bill', moneyId: 'money-1' }
  does(command('shift.open', { id: 'day', staffId: 'ana', startingCash: 50_000 }), command('cash.move', back))
  expect(amounts()).toEqual([[15_000], [15_000]])
  // As a server hears it that somebody else wrote.
  does(toPlainCommand(command('cash.move', { ...back, amount: 15_000 })))
  // 10,000 and 15,000 have now gone back, together the whole payment, so no row remains for it.
  expect(amounts()).toEqual([[], []])

  const { id: rowId } = pays('terminal')
  const body = { id: 'attempt-1', methodId: 'terminal', amount: 25_000 }
  const attempt = { ...body, state: 'succeeded' as const, local: true as const }
  store.put('attempt-1', { body, attempt, sheet: { ...open, rowId } })
  const sendsBack = (state: 'processing' | 'succeeded') =>
    store.put('back-1', { body: { ...body, id: 'back-1', refundOf: 'attempt-1' }, attempt: { ...attempt, state } })
  // A refund that is still running may fail, so the payment stays open until the refund has
  // succeeded.
  sendsBack('processing')
  expect(money.openPayments()).toHaveLength(1)
  sendsBack('succeeded')
  expect(money.openPayments()).toEqual([])
})

test('a card payment whose answer was lost keeps its method, though another one was chosen since', () => {
  const { money, store, open, pays } = till()
  const row = pays('terminal')
  const body = { id: 'attempt-1', methodId: 'terminal', amount: 25_000 }
  const attempt = { ...body, state: 'outcome_unknown' as const, local: true as const }
  store.put('attempt-1', { body, attempt, sheet: savedSheet(open, row) })
  // Changed only after the sheet was saved. The terminal may have charged the card, so the row
  // must go on showing the method that was asked.
  row.methodId = 'qris'
  expect(money.currentRows(open).map(({ id, methodId }) => [id, methodId])).toEqual([[row.id, 'terminal']])
})

test('received payments that the previous version stored still count after an update', () => {
  const { money, store } = till()
  const body = { id: 'money-0', methodId: 'qris', amount: 25_000, saleId: 'sale-1' }
  const row = {
    methodId: 'qris',
    amount: 25_000,
    reference: '',
    edcReference: '',
    notes: {},
    share: 25_000,
    part: null,
  }
  // These rows mark received money by `attempt.seen`, and must be read as rows with `came`. The
  // second row has no attempt and mustn't count as received.
  const rows = [
    { id: 1, ...row, attempt: { id: 'money-0', amount: 25_000, seen: true } },
    { id: 2, ...row, attempt: null },
  ]
  const sheet = { saleId: 'sale-1', pricedAt: NOON, basket: LINES, rows, rowId: 1, due: 50_000 }
  store.put('money-0', { body, attempt: { ...body, state: 'succeeded', local: true, seen: true }, sheet })
  expect(money.openPayments()[0]?.sheet.rows.map(isReceived)).toEqual([true, false])
  // toMatchObject also compares the length of an array, so the unpaid second row may not turn up
  // here.
  expect(money.currentRows({ saleId: 'sale-1', rows: [] })).toMatchObject([
    { id: 1, came: { id: 'money-0', seen: true } },
  ])
})

test('a payment of a refused sale isn’t also listed as received money, even while it is resent', async () => {
  const { money, store, open, pays, does, envelope, page, shares } = till()
  money.recordSeen(pays('qris'), open)
  does(SAVED)
  page.basket = []
  // Has the id of the open session's sale, which connects it with the recorded payment.
  const sale = command('sale.complete', { id: 'sale-1', payments: [{ methodId: 'qris', amount: 25_000 }] })
  // First the sale lies among the rejected, then it waits in the outbox to be sent again. In both
  // places it already accounts for the money.
  for (const lists of [{ rejected: [{ id: 'c1', command: sale }] }, { rejected: [], outbox: [sale] }]) {
    Object.assign(envelope, lists)
    await money.bookPayments()
    expect([money.openPayments(), shares()]).toEqual([[], []])
  }
  // After the sync the stored payment is dropped as well, since the sale carries it.
  money.afterSync()
  expect(store.all()).toEqual([])
})

test('a ticket takes what it owes of a received payment, and the rest is listed as refused', async () => {
  // The ticket owes 50,000 and a friend pays 40,000, which leaves 10,000. Of the 25,000 received,
  // 10,000 become a share and 15,000 are refused.
  const { money, page, open, pays, does, shares, listed } = till()
  money.recordSeen(pays('qris'), open)
  does(
    SAVED,
    command('ticket.pay', {
      id: 'friend',
      ticketId: 't1',
      methodId: 'terminal',
      attemptId: 'attempt-0',
      amount: 40_000,
    }),
  )
  page.basket = []
  // While nothing can be taken, nothing goes back either.
  does(command('settings.update', { requireShift: true }))
  // A shift is required and the till has none, so no share can be taken. This passes, so the money
  // must wait and not be listed as refused.
  await money.bookPayments()
  expect(listed()).toEqual([])
  does(command('settings.update', { requireShift: false }))
  for (const _again of [1, 2]) await money.bookPayments()
  // The friend's share comes first, so the booked one is at index 1.
  expect(shares()[1]).toEqual(['money-1', 'qris', 10_000])
  // The rest gets an id of its own, derived from the payment's, so that the second round doesn't
  // list it twice.
  expect(listed()).toEqual([['TICKET_OVERPAID', 'money-1:over', 15_000]])
  money.afterSync()
  expect(money.openPayments()).toEqual([])
})

test('returning a part of a card payment includes the part’s fee', async () => {
  const { money, open, pays, does } = till()
  money.recordSeen(pays('edc'), open)
  does(
    command('shift.open', { id: 'shift-1', staffId: 'ana', startingCash: 50_000 }),
    command('cash.move', { shiftId: 'shift-1', type: 'out', amount: 10_200, reason: 'Too much', moneyId: 'money-1' }),
  )
  // The 10,200 paid out are 10,000 and the 2 percent fee on them. Only the 10,000 reduce the
  // payment, so 15,000 remain and not 14,800.
  expect(money.openPayments().map(({ attempt }) => attempt.amount)).toEqual([15_000])
})

test('a slip that counts at another till no longer counts on the payment page of this one', () => {
  const { money, page, open, pays, does } = till()
  // Records which ticket the money was received for.
  Object.assign(page, { currentTicket: 't1' })
  money.recordSeen(Object.assign(pays('edc'), { edcReference: '590183599' }), open)
  const slip = { ticketId: 't1', methodId: 'edc', amount: 25_000, reference: '590183599' }
  does(SAVED)
  // Makes sure that the payment counts at first, so that the empty lists below are due to the
  // other till's slip.
  expect(money.openPayments()).toHaveLength(1)
  does(command('ticket.pay', slip, { deviceId: 'till-2' }))
  expect([money.openPayments(), money.currentRows(open)]).toEqual([[], []])
})

test('money received for a closed ticket isn’t used for the next ticket of its table', async () => {
  const { money, page, open, pays, does, shares, listed } = till()
  Object.assign(page, { currentTicket: 't1' })
  money.recordSeen(pays('qris'), open)
  // Same name and same lines, but another id. The payment was recorded for `t1` and mustn't follow
  // the name to this ticket.
  does(command('ticket.save', { id: 't1-2', name: 'Table 1', lines: LINES }))
  page.basket = []
  await money.bookPayments()
  expect([shares(), listed()]).toEqual([[], [['TICKET_CLOSED', 'money-1', 25_000]]])
})

test('money received for an order that another till handed over is listed as refused', async () => {
  const { money, page, open, pays, listed } = till()
  Object.assign(page, { basket: LINES.map((line) => ({ ...line, pickupEngagementId: 'o' })) })
  money.recordSeen(pays('qris'), open)
  // The order is still in the basket, so `true` is needed to handle its money now.
  await money.bookPayments(true)
  expect(listed()).toEqual([['TICKET_CLOSED', 'money-1', 25_000]])
})

test('received payments of an open order are booked before another member signs in, but not earlier', async () => {
  const { money, open, pays, does, shares, typing } = till()
  money.recordSeen(pays('qris'), open)
  does(SAVED)
  // The basket isn't emptied in this test, so a plain call has to leave the money alone.
  await money.bookPayments()
  expect(shares()).toEqual([])
  typing.now = true
  await money.bookPayments()
  // Two calls follow the change of the typing flag, yet the share may exist only once.
  await money.bookPayments(true)
  expect(shares()).toEqual([['money-1', 'qris', 25_000]])
})

test('a window takes over the received payments of another one only after that one was closed', async () => {
  const others = ['w1']
  const { money, anew, page, open, pays, does, shares } = till(others)
  money.recordSeen(pays('qris'), open)
  does(SAVED)
  page.basket = []
  const second = anew()
  // Window `w1` is still open and keeps its payments, although the order was saved and the basket
  // is empty.
  await second.takeOverPayments()
  expect(shares()).toEqual([])
  // Empties the array that the till reads its other windows from, as if `w1` had been closed.
  others.pop()
  await second.takeOverPayments()
  expect(shares()).toEqual([['money-1', 'qris', 25_000]])
})

test('money received for a new gift card is listed as refused if the page lost the card’s code', async () => {
  const { money, anew, open, pays, listed } = till()
  const row = pays('qris')
  money.recordSeen(row, { ...open, basket: [{ id: 'l2', itemId: 'gift', quantity: 1, code: 'ref' }] })
  const back = anew()
  await back.takeOverPayments()
  // No table had this order, so that no other till has closed it.
  expect(listed()).toEqual([['UNKNOWN_TICKET', 'money-1', 25_000]])
  // Once listed as refused, the money no longer counts as open, so staff find it in one place
  // only.
  expect(back.openPayments()).toEqual([])
})

// The last column holds the payments still open after the takeover and the refused ones after the
// ticket was closed. Only a number that is identical, isn't all zeros and comes from another till
// proves the same slip, which gives 0 and 0. In the other cases both are 1.
test.each([
  ['same long number', '481516', '481516', 'till-2', [0, 0]],
  ['same word', 'BCA', 'BCA', 'till-2', [1, 1]],
  ['only zeros', '000000', '000000', 'till-2', [1, 1]],
  ['same number with zeros before it', '000481516', '481516', 'till-2', [1, 1]],
  ['same number, typed at this till before', '481516', '481516', 'till-1', [1, 1]],
])(
  'a slip is recognized as one that another till booked only if its number proves it: %s',
  async (_name, here, there, by, left) => {
    const { money, anew, page, open, pays, does, shares, listed, envelope } = till()
    // Makes `till-1` this till's own device, which the last case depends on.
    envelope.deviceId = 'till-1'
    money.recordSeen(Object.assign(pays('qris'), { reference: here }), open)
    const share = { id: 'there', ticketId: 't1', methodId: 'qris', amount: 25_000, reference: there, verified: true }
    does(SAVED, { ...command('ticket.pay', share), at: LATER_ON, deviceId: by })
    page.basket = []
    const back = anew()
    await back.takeOverPayments()
    // Its table isn't paid twice with it: people compare the slips, on its payment page and once it is closed.
    expect([shares().length, back.openPayments().length]).toEqual([1, left[0]])
    // A similar slip is pointed out only where the payment stayed open. Where the number proved
    // it, there is nothing left to compare.
    expect(back.similarSlipOf(open.rows[0] as PayRow)?.there).toBe(left[0] ? there : undefined)
    does({
      ...command('sale.complete', {
        id: 's',
        ticketId: 't1',
        lines: LINES,
        payments: [{ methodId: 'qris', amount: 25_000 }],
      }),
      at: LATER_ON,
    })
    // The other till's share and the sale's payment cover the 50,000, so the ticket is closed. A
    // payment left open can't be booked on it any more and is listed.
    await back.bookPayments()
    expect(listed()?.length).toBe(left[1])
  },
)

test('a refused sale is settled if its payment was returned, but not if it also took cash', () => {
  const slip = { methodId: 'qris', amount: 25_000 }
  // The returned 25,000 make up the first sale's whole payment. In the second, 25,000 in cash are
  // still unaccounted for, so it has to stay unresolved.
  for (const [payments, how] of [
    [[slip], 'returned'],
    [[slip, { methodId: 'cash', amount: 25_000 }], undefined],
  ] as const) {
    const { money, open, pays, does, envelope } = till()
    money.recordSeen(pays('qris'), open)
    const back = { shiftId: 'day', type: 'out', amount: 25_000, reason: 'Paid twice', moneyId: 'money-1' }
    does(command('shift.open', { id: 'day', staffId: 'ana', startingCash: 50_000 }), command('cash.move', back))
    const sale = command('sale.complete', { id: 'sale-1', payments })
    Object.assign(envelope, { rejected: [{ id: 'c1', command: sale, sale: { total: 25_000, cash: 0 } }] })
    money.afterSync()
    expect(envelope.rejected?.[0]?.resolution?.how).toBe(how)
  }
})
