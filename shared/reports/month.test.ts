/*
 * Checks that independently built reports agree on the same generated shops. `sumReceipts` works
 * out the expected figures from the receipts alone, and the tests compare the summary, breakdown,
 * shift reports, export and daily digests with it or with one another. The states are built once
 * per seed and shared by the tests, so a report that changed its state would disturb the tests
 * after it.
 */
import { expect, it } from 'vitest'
import { shiftExpected, shiftMethodExpected } from '../cash/expected.ts'
import { shiftDay } from '../core/business-day.ts'
import { sum } from '../core/money.ts'
import type { ReportFilters } from '../receipts/filters.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { State } from '../state/model.ts'
import { busyMonth, FIRST_DAY } from '../testing/month.ts'
import { salesBreakdown } from './breakdown.ts'
import { computeDigest } from './digest.ts'
import { salesExportRows } from './sales-export.ts'
import { shiftReport } from './shift.ts'
import { report } from './summary.ts'

/** Whatever a report is asked for, it says what the receipts say, to the last rupiah, and agrees with the others. */

const DAYS = 14
const SEEDS = [1, 3, 4]
const months = new Map(SEEDS.map((seed) => [seed, busyMonth(seed, DAYS)]))

/** What the receipts of some shops say, without any report: a void and its sale cancel out. */
function sumReceipts(state: State, storeId?: string) {
  // Collects the ids of voided sales from the whole state before the store filter runs, so that a
  // sale and its void are dropped together.
  const voided = new Set(state.sales.flatMap((row) => (row.type === 'REFUND' && row.void ? row.originalSaleId : [])))
  const rows = state.sales.filter(
    (row) => (!storeId || row.storeId === storeId) && !voided.has(row.id) && !(row.type === 'REFUND' && row.void),
  )
  // Receipts store refund amounts as positive numbers, so a refund is subtracted here: a sale of
  // 50,000 with a refund of 20,000 gives 30,000.
  const signed = (key: 'total' | 'tax' | 'serviceCharge' | 'costTotal' | 'discount') =>
    sum(rows, (row) => (row.type === 'SALE' ? row[key] : -row[key]))
  return {
    total: signed('total'),
    tax: signed('tax'),
    serviceCharge: signed('serviceCharge'),
    cost: signed('costTotal'),
    discounts: signed('discount'),
    sales: rows.filter((row) => row.type === 'SALE').length,
    refunds: rows.filter((row) => row.type === 'REFUND').length,
  }
}

/**
 * Renames the summary's figures to the keys of `sumReceipts`, so that a single `toEqual` compares
 * them together.
 */
function headline(state: State, filters: ReportFilters) {
  const { totalSales, tax, serviceCharge, cost, discounts, transactions, refundTransactions } = report(state, filters)
  return { total: totalSales, tax, serviceCharge, cost, discounts, sales: transactions, refunds: refundTransactions }
}

/**
 * The columns come from the first row alone: a key that only later rows have is not added up, and
 * an empty list gives an empty object.
 */
const sumColumns = (rows: ReadonlyArray<Record<string, number>>) =>
  Object.fromEntries(Object.keys(rows[0] ?? {}).map((key) => [key, sum(rows, (row) => row[key])]))

it.each(SEEDS)('the summary report adds up to the receipts, by day and by store (seed %i)', (seed) => {
  const state = months.get(seed) as State
  const whole = sumReceipts(state)
  expect(headline(state, {})).toEqual(whole)
  const stores = ['main', 'annex']
  expect(stores.map((storeId) => headline(state, { storeId }))).toEqual(stores.map((id) => sumReceipts(state, id)))
  // With 14 days this makes 15 dates, from the day before `FIRST_DAY` to 13 days after it.
  // Receipts outside these dates would be missing from the daily sum below.
  const days = Array.from({ length: DAYS + 1 }, (_, day) => shiftDay(FIRST_DAY, day - 1))
  expect(sumColumns(days.map((day) => headline(state, { from: day, to: day })))).toEqual(whole)

  const { payments, topItems, salesByDay, taxes, totalSales, netSales, tax } = report(state)
  for (const rows of [topItems, salesByDay]) {
    const { total, net } = sumColumns(rows.map((row) => ({ total: row.total, net: row.netSales })))
    expect([total, net]).toEqual([totalSales, netSales])
  }
  // Refunds have to count as negative in these lists too, since both totals are net of refunds.
  expect(sum(payments, (row) => row.amount)).toBe(totalSales)
  expect(sum(taxes, (row) => row.amount)).toBe(tax)
  // All prices of the annex hold their charges, so that each of its receipts is split by fiscal class.
  const annex = report(state, { storeId: 'annex' })
  // The class name is taken out first because `sumColumns` can add up only numbers.
  const {
    base,
    service,
    tax: declared,
  } = sumColumns((annex.taxClasses ?? []).map(({ taxClass: _class, ...row }) => row))
  expect([base, service, declared]).toEqual([annex.netSales, annex.serviceCharge, annex.tax])
})

it.each(SEEDS)('the sales breakdown has the same totals as the summary report (seed %i)', (seed) => {
  const state = months.get(seed) as State
  // Once without limits, and once with a store and a range of dates together.
  for (const filters of [{}, { storeId: 'annex', from: '2026-03-03', to: '2026-03-08' }]) {
    const { totalSales, netSales, discounts: granted } = report(state, filters)
    const { totals, employees, hours, categories, orderTypes = [], ...lists } = salesBreakdown(state, filters)
    expect([totals.net, totals.netSales]).toEqual([totalSales, netSales])
    for (const rows of [employees, hours, categories])
      expect(sumColumns(rows.map(({ net }) => ({ net })))).toEqual({ net: totalSales })
    expect(sum(orderTypes, (row) => row.total)).toBe(totalSales)
    expect(sum(lists.refunds, (row) => row.total)).toBe(totals.refunds)
    expect(sum(lists.discounts, (row) => row.amount)).toBe(totals.discounts + totals.comps)
    // `lists.discounts` holds what was granted, while the summary's figure is net of refunds. The
    // discount on the refund receipts is therefore subtracted: 10,000 granted and 4,000 on refunds
    // leave 6,000.
    const taken = sum(lists.refunds, ({ id }) => state.sales.find((row) => row.id === id)?.discount)
    expect(totals.discounts + totals.comps - taken).toBe(granted)
    expect(lists.voids.totals.compAmount).toBe(totals.comps)
  }
})

it.each(SEEDS)('shift reports add up to the receipts, and to the expected cash of each drawer (seed %i)', (seed) => {
  const state = months.get(seed) as State
  const shifts = state.shifts.map((shift) => ({ shift, z: shiftReport(state, shift.id) }))
  const whole = sumReceipts(state)
  expect(sum(shifts, ({ z }) => z.netSales)).toBe(whole.total)
  expect(sum(shifts, ({ z }) => z.tax)).toBe(whole.tax)

  for (const { shift, z } of shifts) {
    const tips = z.tips?.cash ?? 0
    // Cash that should be in the drawer: a float of 100,000 with payments of 50,000 and 20,000
    // taken out gives 130,000.
    const drawer = z.startingCash + z.cashPayments + z.rounding + z.cashSettlements + z.cashIn - z.cashOut + tips
    // Comparing three values crosswise proves that they are equal, and the shift's id shows in the
    // message which drawer failed.
    expect([shift.id, drawer, z.expectedCash]).toEqual([shift.id, shiftExpected(state, shift), drawer])
    for (const { methodId, type, net, surcharge, rounding = 0 } of z.payments) {
      // Cash was compared above, with the float and the cash movements that other methods don't
      // have.
      if (type === 'cash') continue
      const tip = z.tips?.byMethod.find((row) => row.methodId === methodId)?.amount ?? 0
      expect([methodId, net + surcharge + rounding + tip]).toEqual([
        methodId,
        shiftMethodExpected(state, shift, methodId),
      ])
    }
  }
  // What was paid on the tables that are still open is in a drawer and on no receipt.
  const open = sum(shifts, ({ z }) => z.ticketParts.open)
  // Voids aren't filtered out here: like other refunds, they are subtracted with their own
  // payments.
  const paid = sum(state.sales, (row) => {
    const amount = sum(effectivePayments(state, row), (payment) => payment.amount)
    return row.type === 'SALE' ? amount : -amount
  })
  expect(sum(shifts, ({ z }) => sum(z.payments, (row) => row.net))).toBe(paid + open)
})

it.each(SEEDS)('the sales export and the daily summaries add up to the receipts (seed %i)', (seed) => {
  const state = months.get(seed) as State
  const { total } = sumReceipts(state)
  // The column is found by its name in the header row, so the check doesn't depend on its
  // position.
  const [header = [], ...rows] = salesExportRows(state.sales, { state, corrections: state.paymentCorrections ?? [] })
  // A void stands in the file as a refund beside the sale that it takes back.
  expect(sum(rows, (row) => Number(row[header.indexOf('Total')]))).toBe(total)
  const days = Array.from({ length: DAYS + 1 }, (_, day) => shiftDay(FIRST_DAY, day - 1))
  expect(sum(days, (day) => computeDigest(state, { storeId: 'all', day }).sales.net)).toBe(total)
})
