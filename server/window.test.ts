/*
 * Checks that the shortened view a till gets leads to the same figures as the whole shop.
 * `createWindow` cuts generated histories of 80 days, and `tillFigures` reads the view and the
 * full state with the same shared functions, so a difference points to the rows or sums in the
 * view. Further tests cover renewing sums in steps, a clock that is off, backdated log entries and
 * old deliveries.
 */
import { expect, test, vi } from 'vitest'
import { hasAllReceipts, shiftExpected } from '../shared/cash/expected.ts'
import { expectedDeliveries } from '../shared/staff/open-work.ts'
import type { State } from '../shared/state/model.ts'
import { demandReport } from '../shared/stock/demand.ts'
import { dormant } from '../shared/stock/dormant.ts'
import { orderSuggestions } from '../shared/stock/order-suggestions.ts'
import { serialSummary, serialTracked } from '../shared/stock/serials.ts'
import { busyMonth, FIRST_DAY } from '../shared/testing/month.ts'
import { command, item, run } from '../shared/testing/shop.ts'
import { staffCommand, stockRoom } from '../shared/testing/stock-room.ts'
import { sentQuantities } from '../shared/tickets/station-picture.ts'
import { deposits } from '../shared/value/deposits.ts'
import { accountDuesOf } from '../shared/value/dues.ts'
import { receivableBalances } from '../shared/value/ledger.ts'
import { createStats } from '../web/customers/customers-page.ts'
import { mergeSales } from '../web/device/fetched-receipts.ts'
import { createDuesReader } from './subjects/receivables.ts'
import { createWindow } from './window.ts'

const DAY = 86_400_000
const DAYS = 80
const NOW = Date.parse(`${FIRST_DAY}T12:00:00.000Z`) + DAYS * DAY
/** Created once, since this takes longer than the tests. */
const MONTHS = [1, 2].map((seed) => busyMonth(seed, DAYS)) as [State, State]

/** Figures that a till computes from its view. Shifts are included if `holder` has all of their receipts. */
function tillFigures(state: State, now: number, holder: State) {
  const at = new Date(now).toISOString()
  const ofStores = <T>(read: (storeId: string) => T) => state.stores.map(({ id }) => read(id))
  // Both sides of a comparison must pass the same `holder`. Otherwise the full state would list
  // shifts that the till can't compute, and the results would differ in length.
  const shifts = state.shifts.filter((shift) => shift.status === 'open' && hasAllReceipts(holder, shift))
  // Sorted because the order of these accounts decides the order of the `due` array, which may
  // differ between a view and the full state.
  const owed = new Map([...receivableBalances(state)].sort())
  const dues = [...owed.keys()].map((id) => accountDuesOf(state, id).rows.filter(({ remaining }) => remaining > 0))
  return {
    owed,
    due: dues.flat().map(({ saleId, number, remaining, dueAt }) => [saleId, number, remaining, dueAt]),
    bought: state.customers.map(({ id }) => createStats({ state })(id)),
    held: deposits(state).map(({ id, remaining }) => [id, remaining]),
    demand: ofStores((storeId) => demandReport(state, { storeId, at })),
    dormant: ofStores((storeId) => dormant(state, { storeId, at, days: 40 })),
    orders: ofStores((storeId) => orderSuggestions(state, { storeId, at })),
    sent: state.tickets.map(({ id }) => [id, sentQuantities(state, id)]),
    serials: [serialSummary(state), serialTracked(state, 'phone'), serialTracked(state, 'rice')],
    drawers: shifts.map((shift) => [shift.id, shiftExpected(state, shift)]),
  }
}

test.each([0, 1])('a till with one week of receipts computes the same figures as the server (month %i)', (drawn) => {
  const shop = { historyDays: 7, clock: NOW, now: () => shop.clock, state: MONTHS[drawn] as State }
  const send = (days: number, type: string, data: object, entity?: string) => {
    // Days count back from the current `shop.clock`, so the same number means a later date once
    // the clock has moved.
    const at = new Date(shop.clock - days * DAY).toISOString()
    shop.state = run(shop.state, command(type, data as never, { at, ...(entity && { entity }) }))
  }
  // Both readers are kept for the whole test. Later checks thus test how existing sums are
  // updated, not just how they are first added up.
  const [windowOf, readDues] = [createWindow(shop), createDuesReader(shop)]
  // Debts carried over from older receipts come from a reader of their own, and are joined to the
  // view's history before any figures are read.
  const windowNow = (...asked: Parameters<typeof windowOf>) => {
    const view = windowOf(...asked)
    return { ...view, history: { ...view.history, carryDues: readDues(view).carryDues } }
  }
  const check = () => {
    const till = windowNow()
    // Loading an old receipt must not count its money twice.
    const fetched = mergeSales(
      till,
      shop.state.sales.filter(({ id }) => id === 'kept'),
    )
    // Only these two are compared, since the fetched receipt was paid from a deposit and counts as
    // a purchase of its customer.
    const { held, bought } = tillFigures(till, shop.clock, till)
    expect(tillFigures(fetched, shop.clock, till)).toMatchObject({ held, bought })
    // Without this, a view that simply held every receipt would pass the comparison below.
    expect(till.sales.length).toBeLessThan(shop.state.sales.length / 5)
    expect(tillFigures(till, shop.clock, till)).toEqual(tillFigures(shop.state, shop.clock, till))
    // During the first short download, only figures on the sales of goods may be missing.
    const first = windowNow(1)
    // The three figures are taken out of the expected side, and `toMatchObject` then ignores them
    // in the short view.
    const { demand, dormant, orders, ...known } = tillFigures(shop.state, shop.clock, first)
    expect(tillFigures(first, shop.clock, first)).toMatchObject(known)
  }

  const phones = { lines: [{ itemId: 'phone', quantity: 2, cost: 900, serials: ['a1', 'a2'] }] }
  // The sale of the phone names no serial. This document adds it later, and ties `a2` to that
  // sale.
  const links = {
    type: 'serial_link',
    saleId: 'phones',
    lines: [{ itemId: 'phone', variantId: null, serials: ['a2'] }],
  }
  // Ids may equal names of built-in members.
  const odd = 'valueOf'
  const till = { storeId: 'annex', shiftId: 'shift-annex', customerId: odd }
  const phone = item('phone', 1_000_000, { trackStock: true, stockByStore: {}, reorder: { annex: { max: 4 } } })
  shop.state = { ...shop.state, items: [...shop.state.items, phone, item('class', 1_000_000)] }
  // Work is sent oldest first, from 61 to 44 days back. All of it is older than the till's week,
  // so the till must know these receipts through sums.
  send(61, 'entity.upsert', { id: odd, name: 'Odd' }, 'customers')
  send(60, 'document.save', { type: 'purchase_receipt', status: 'received', storeId: 'annex', ...phones })
  const payments = [{ methodId: 'cash', amount: 2_000_000 }]
  send(50, 'sale.complete', { ...till, id: 'phones', lines: [{ itemId: 'phone', quantity: 1 }], payments })
  send(50, 'document.save', links)
  send(49, 'deposit.take', { ...till, id: odd, amount: 2_000_000, payments })
  // Uses half of the deposit of 2,000,000, so 1,000,000 must still be held.
  const fromDeposit = [{ methodId: 'value:deposit', amount: 1_000_000, depositId: odd }]
  const lesson = { ...till, lines: [{ itemId: 'class', quantity: 1 }] }
  send(48, 'sale.complete', { ...lesson, id: 'kept', payments: fromDeposit })
  // Odd pays for Budi's lesson, and still owes his own.
  const debt = { payments: [{ methodId: 'tab', amount: 1_000_000 }] }
  send(47, 'sale.complete', { ...lesson, ...debt, customerId: 'budi' })
  const transfer = { fromAccountId: 'cust:budi', toAccountId: `cust:${odd}`, amount: 1_000_000, reason: 'A gift' }
  send(46, 'account.transfer', transfer)
  send(45, 'sale.complete', { ...lesson, ...debt })
  // Odd owes 2,000,000 by now, Budi's lesson and his own. This pays half, and one receipt of
  // 1,000,000 stays due.
  send(44, 'account.settle', { ...till, amount: 1_000_000, payments: [{ methodId: 'cash', amount: 1_000_000 }] })
  check()

  // Weeks later, a till sends a late sale, whose payment is then corrected.
  shop.clock += 20 * DAY
  // Thirty days before the moved clock is ten days before `NOW`. The sums have already passed that
  // date, so the sale has to be found by its place in the list.
  send(30, 'sale.complete', { ...till, id: 'late', lines: [{ itemId: 'phone', quantity: 1 }], payments })
  check()
  // The late sale is the last row despite its old date, since receipts are listed as they arrive.
  const onTab = [{ methodId: 'tab', amount: shop.state.sales.at(-1)?.total }]
  // The previous check already added this receipt as paid in cash, so its old amounts must be
  // subtracted before the new ones are added.
  send(30, 'sale.repay', { saleId: 'late', reason: 'On his tab', payments: onTab })
  send(0, 'stock.adjust', { itemId: 'water', quantity: 3, reason: 'found' })
  check()

  // A late sale that is corrected before the next view.
  send(30, 'sale.complete', { ...till, id: 'both', lines: [{ itemId: 'class', quantity: 1 }], payments })
  // This receipt isn't in the sums yet and will be read with its correction. Correcting the sums
  // for it as well would count it twice.
  send(30, 'sale.repay', { saleId: 'both', reason: 'On his tab', payments: onTab })
  check()
})

test('sums of old receipts are computed again in small steps after an update', async () => {
  const [month] = MONTHS
  // The lists are copied because their `slice` is spied on below, and other tests use the same
  // month.
  const state = { ...month, sales: [...month.sales], stockMovements: [...month.stockMovements] }
  const shop = { state, historyDays: 7, now: () => NOW }
  const before = createWindow(shop)
  const expected = before().history
  // The saved sums are right but declared outdated, which makes `renewFigures` start again from
  // empty ones.
  const kept = { past: before.figures().past, isOutdated: () => true }
  const windowOf = createWindow(shop, kept)
  const slices = [state.sales, state.stockMovements].map((rows) => vi.spyOn(rows, 'slice'))
  await windowOf.renewFigures()
  // A step covers two of the 80 days, so its rows are far fewer than a quarter. Reading a whole
  // list at once would fail here.
  for (const { mock } of slices) {
    for (const { value } of mock.results) expect(value.length).toBeLessThan(state.sales.length / 4)
  }
  expect(windowOf().history).toEqual(expected)
})

test.each([-1_000, -2, 1, 30, 365])(
  'tills get the same days of receipts if the server’s clock is %i days off',
  (off) => {
    const [state] = MONTHS
    const clock = { now: Date.parse(state.sales.at(-1)?.at ?? '') }
    const shop = { state, historyDays: 7, now: () => clock.now }
    // The same window must serve both calls. When the clock is two days behind, the end reached by
    // the first call is what keeps the second from going back.
    const windowOf = createWindow(shop)
    const { sales, history } = windowOf()
    clock.now += off * DAY
    const wrong = windowOf()
    expect(wrong.sales).toEqual(sales)
    expect(wrong.history).toEqual(history)
  },
)

test('a backdated log entry stays on tills as long as the entries that arrived with it', () => {
  const [month] = MONTHS
  const now = Date.parse(month.sales.at(-1)?.at ?? '')
  const row = (id: string, daysAgo: number) => {
    const at = new Date(now - daysAgo * DAY).toISOString()
    return { id, type: 'sale.complete', entity: null, actor: 'ana', deviceId: 'till', at, refId: null }
  }
  const sales = Array.from({ length: 4_000 }, (_, place) => row(`sale-${place}`, 0))
  // Rows stand in order of arrival. `dated-back` is older than the seven days held, but follows a
  // row of yesterday, so a cut by date alone would drop it.
  const audit = [row('yesterday', 1), row('dated-back', 9), ...sales]
  const held = createWindow({ state: { ...month, audit }, historyDays: 7, now: () => now })().audit
  expect(held.slice(0, 2).map(({ id }) => id)).toEqual(['yesterday', 'dated-back'])
})

test('a delivery that never came doesn’t return to tills after years, when they no longer hold its task', () => {
  const announced = { id: 'in', storeId: 'main', lines: [{ itemId: 'beer' }] }
  // The delivery's task has the same id and is completed though no goods were received. A view
  // with the delivery but without this task would show it as still expected.
  const isDone = staffCommand('mia', 'task.complete', { id: 'in' })
  const state = run(stockRoom(), staffCommand('mia', 'staff.delivery.expect', announced), isDone)
  const now = NOW + 1_000 * DAY
  const view = createWindow({ state, historyDays: 7, now: () => now })()
  expect(expectedDeliveries(view, 'main', new Date(now).toISOString())).toEqual([])
})
