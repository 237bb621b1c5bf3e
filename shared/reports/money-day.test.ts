/*
 * Runs simulated shop days and checks that independent ways of counting the same money agree.
 * `runMoneyDay` produces a state from a seed, while `createMoneyBooks` keeps separate books
 * through the `recordCommand` that the run is given. Four checks then read the finished state:
 * drawers against those books, reports against the receipts and each other, money received against
 * sales and debts, and customer figures against their receipts. Amounts are compared exactly,
 * without tolerance.
 */
import { expect, test } from 'vitest'
import { shiftExpected, shiftMethodExpected } from '../cash/expected.ts'
import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { zonedDay } from '../core/time.ts'
import { saleCustomerOf } from '../customers/sale-customer.ts'
import { KEPT_SYSTEM } from '../orders/kept-deposit.ts'
import { fiscalRecap } from '../plugins/l10n_id/recap.ts'
import { heldPart } from '../receipts/held-parts.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { createMoneyBooks } from '../testing/money-books.ts'
import { FLOAT, runMoneyDay } from '../testing/money-day.ts'
import { NOON } from '../testing/shop.ts'
import { customerAccountId } from '../value/account.ts'
import { deposits } from '../value/deposits.ts'
import { accountDuesOf } from '../value/dues.ts'
import { receivableBalance, receivableBalances } from '../value/ledger.ts'
import { prepaidLots } from '../value/lots.ts'
import { salesBreakdown } from './breakdown.ts'
import { computeDigest, type Digest } from './digest.ts'
import { salesExportRows } from './sales-export.ts'
import { shiftReport } from './shift.ts'
import { report } from './summary.ts'

/**
 * Days on which a shop takes and gives money in every way that there is. The drawers hold what went over the counter, each
 * report says the same, and what came in is what was sold and what the shop still owes.
 */

const DAYS = 24
const STEPS = 110
const TODAY = zonedDay(NOON, 'Asia/Makassar')
/**
 * Payment types that bring in money. `checkBalance` counts any other type as 0, because it only
 * uses up value or creates a debt.
 */
const MONEY = ['cash', 'card', 'transfer']

/** The receipts that count: a void and its sale cancel out. */
function standingReceipts({ sales }: State): ReceiptRow[] {
  // Rows that aren't voids put false or undefined in the set, which matches no receipt id.
  // Ordinary refunds stay in the result and are subtracted later by `signed`.
  const voided = new Set(sales.map((row) => row.type === 'REFUND' && row.void && row.originalSaleId))
  return sales.filter((row) => !voided.has(row.id) && !(row.type === 'REFUND' && row.void))
}

/**
 * Sales add and refunds subtract, a missing figure being 0: a sale of 100 and a refund of 30 give
 * 70.
 */
const signed = (rows: readonly ReceiptRow[], figure: (row: ReceiptRow) => number | undefined) =>
  sum(rows, (row) => (row.type === 'SALE' ? 1 : -1) * (figure(row) ?? 0))

function checkDrawers(state: State, books: ReturnType<typeof createMoneyBooks>): void {
  for (const shift of state.shifts) {
    const z = shiftReport(state, shift.id)
    const settled = z.cashSettlements + (z.outsideRevenue?.cash ?? 0) + (z.tips?.cash ?? 0)
    // Rebuilds the drawer from the single figures of the shift report, so that a movement missing
    // from the report shows up even if its expected cash is right.
    const reportedCash = z.startingCash + z.cashPayments + z.rounding + settled + z.cashIn - z.cashOut
    const drawer = FLOAT + books.expectedAmount(shift.id, 'cash')
    // The shift id is in both arrays only so that a failure names the shift.
    expect([shift.id, shiftExpected(state, shift), z.expectedCash, reportedCash]).toEqual([
      shift.id,
      drawer,
      drawer,
      drawer,
    ])
    // Net sales, value that was sold, and shares whose bill is another shift's: the paper adds up.
    const { payments, netSales, prepaid, ticketParts } = z
    // Held parts among the payments of this shift's receipts. They are subtracted below, since
    // `ticketParts` already counts parts in the shift that took them.
    const shares = signed(rowsWith(state.sales, 'shiftId', shift.id), (row) =>
      sum(row.payments.filter(heldPart), ({ amount }) => amount),
    )
    const value = prepaid ? prepaid.sold.amount - prepaid.refunded : 0
    // With net sales of 1000, value sold of 200, parts of 300 less 50 refunded, and shares of 100,
    // the payments must net 1350.
    const paidFor = netSales + value + ticketParts.amount - ticketParts.refunds - shares
    expect([shift.id, sum(payments, ({ net }) => net)]).toEqual([shift.id, paidFor])
    for (const methodId of ['card', 'bank']) {
      expect([methodId, shiftMethodExpected(state, shift, methodId)]).toEqual([
        methodId,
        books.expectedAmount(shift.id, methodId),
      ])
    }
  }
}

function checkReports(state: State): void {
  // The receipts without voids are the yardstick; each report has to reach the same sums by its
  // own route.
  const rows = standingReceipts(state)
  const filters = { storeId: 'main', from: TODAY, to: TODAY }
  const [day, breakdown] = [report(state, filters), salesBreakdown(state, filters)]
  const digest = computeDigest(state, { storeId: 'main', day: TODAY }) as Digest
  // The month can equal the day only because the run leaves no receipts on other days of that
  // month.
  const month = fiscalRecap(state, { storeId: 'main', month: TODAY.slice(0, 7) }).totals
  // The first row of the export holds the column names. If 'Total' were missing there, the sum
  // below would be NaN and the comparison would fail.
  const [header = [], ...file] = salesExportRows(state.sales, { state, corrections: state.paymentCorrections ?? [] })
  const zs = state.shifts.map((shift) => shiftReport(state, shift.id))

  const total = signed(rows, (row) => row.total)
  const totals = [
    ...[day.totalSales, sum(day.payments, (row) => row.amount), breakdown.totals.net, digest.sales.net, month.total],
    ...[sum(zs, (z) => z.netSales), sum(file, (row) => Number(row[header.indexOf('Total')]))],
  ]
  // Repeats the one total for each report, so the position of a difference tells which report is
  // off.
  expect(totals).toEqual(totals.map(() => total))
  const tax = signed(rows, (row) => row.tax)
  expect([day.tax, sum(zs, (z) => z.tax), month.pbjt + month.otherTax]).toEqual([tax, tax, tax])
  const service = signed(rows, (row) => row.serviceCharge)
  expect([day.serviceCharge, sum(zs, (z) => z.serviceCharge), month.service]).toEqual([service, service, service])

  const value = signed(rows, (row) => row.valueTotal)
  const ofDay = (day.prepaid?.sold ?? 0) - (day.prepaid?.refunded ?? 0)
  const ofShifts = sum(zs, ({ prepaid }) => (prepaid ? prepaid.sold.amount - prepaid.refunded : 0))
  expect([ofDay, ofShifts, digest.prepaid?.sold ?? 0]).toEqual([value, value, value])
  // Tips are summed over all receipts, voids included, unlike the figures above: the sale adds its
  // tip and the void takes off the one it carries.
  const tips = signed(state.sales, (row) => row.tip) + sum(state.tips ?? [], (row) => row.amount)
  expect([day.tips?.total ?? 0, digest.tips?.total ?? 0]).toEqual([tips, tips])
}

/** Whatever came in was for goods, or the shop still holds it for somebody; what it didn't get yet, somebody owes. */
function checkBalance(state: State): void {
  const inMoney = (rows: ReadonlyArray<Partial<PaymentRow>>) =>
    sum(rows, ({ type = '', amount }) => (MONEY.includes(type) ? amount : 0))
  // Deposits add what was paid in money, and the two kinds of refund take it off. Other value
  // receipts count as 0 here.
  const heldMoney = sum(state.valueReceipts ?? [], (row) => {
    if (row.type === 'DEPOSIT') return inMoney(row.payments)
    return row.type === 'DEPOSIT_REFUND' || row.type === 'SETTLEMENT_REFUND' ? -inMoney(row.payments) : 0
  })
  const settled = sum(state.accountPayments ?? [], (row) => row.amount)
  const paid = signed(state.sales, (row) => inMoney(effectivePayments(state, row)))

  const sold = signed(standingReceipts(state), (row) => row.total)
  const paidAhead = [...deposits(state), ...prepaidLots(state)]
  const owed = sum([...receivableBalances(state).values()])
  // Say 1000 was sold, 700 of it paid in money and 300 put on account, and 100 of that was settled
  // later. Then 700 + 100 on the left equals 1000 - 200 still owed on the right. Unused deposits
  // and prepaid value raise both sides.
  expect(paid + heldMoney + settled).toBe(sold + sum(paidAhead, (row) => row.remaining) - owed)
  // Checked separately, because an overdrawn lot could be offset by another one in the sum above.
  expect(paidAhead.filter((row) => row.remaining < 0)).toEqual([])
}

function checkCustomers(state: State): void {
  // Sales by `KEPT_SYSTEM` don't count as spending. Their refunds carry no such mark and are
  // dropped below, through the sale they belong to.
  const bought = standingReceipts(state).filter((row) => !(row.type === 'SALE' && row.system === KEPT_SYSTEM))
  for (const { id, totalSpent = 0 } of state.customers) {
    const account = customerAccountId(id)
    const customerReceipts = bought.filter((row) => {
      // A refund is credited to the customer of its original sale, so the sale is looked up among
      // all receipts.
      const sale = row.type === 'SALE' ? row : state.sales.find(({ id: saleId }) => saleId === row.originalSaleId)
      return sale?.type === 'SALE' && sale.system !== KEPT_SYSTEM && saleCustomerOf(state, sale).customerId === id
    })
    expect([id, totalSpent]).toEqual([id, signed(customerReceipts, (row) => row.total)])
    const open = sum(accountDuesOf(state, account, '2026-03-03T00:00:00.000Z').rows, (row) => row.remaining)
    // Open dues must add up to what the customer owes: a balance of 500 needs 500 in dues, while a
    // balance of -200, in the customer's favour, needs none.
    expect([id, open]).toEqual([id, Math.max(0, receivableBalance(state, account))])
  }
}

test('drawers, reports and customer balances agree after days with every kind of payment', () => {
  const seen = new Set<string>()
  for (let seed = 1; seed <= DAYS; seed++) {
    // Each day gets new books, so a difference belongs to one seed and can be replayed with it.
    const books = createMoneyBooks()
    const { state, passed } = runMoneyDay(seed, STEPS, books.recordCommand)
    checkDrawers(state, books)
    checkReports(state)
    checkBalance(state)
    checkCustomers(state)
    for (const type of passed) seen.add(type)
  }
  // Guards the test itself: across all days together, 20 different types must have passed, or the
  // checks above might agree without having met some kinds of payment. Changes to the simulated
  // day may need another number here.
  expect(seen.size).toBe(20)
})
