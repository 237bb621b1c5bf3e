/*
 * Builds the detailed sales report by walking once through the receipts of a window and adding
 * every one that counts to several running sums at the same time. The walk is a generator that
 * pauses at each document, so a caller can spread a long report over several turns or run it to
 * its end at once. Receipts with a tip, void, comp or loss are set aside on the way, because the
 * sections built after the loop read them again. When the filters ask for a comparison, the same
 * walk runs a second time for the week before.
 */
import { getOrCreate } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { rowById } from '../core/row-index.ts'
import { roundQuantity } from '../core/validate.ts'
import { laborReport } from '../plugins/team/labor.ts'
import { type Sums, safeAdd, storedAmount, zeroSums } from '../receipts/amounts.ts'
import { addCharges, CHARGES, isValueOnly, type ReceiptFigures, receiptFigures } from '../receipts/figures.ts'
import type { ReportFilters } from '../receipts/filters.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { EffectiveSale, ReceiptRow, RefundRow } from '../receipts/rows.ts'
import { reportScope } from '../receipts/scope.ts'
import { writtenAt } from '../receipts/written.ts'
import { runHookSteps } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { approvalSummary } from './approvals.ts'
import { cashOutSummary } from './cash-outs.ts'
import { buildWithComparison } from './compare.ts'
import { controlRows, controlSummary, hasVoidOrComp } from './control.ts'
import { addGrant, type DiscountRow, grantsOf } from './grants.ts'
import { newestFirst, type Selection } from './groups.ts'
import { createLineLists } from './line-lists.ts'
import { hasLosses, lossSummary } from './losses.ts'
import { addOrderType, averageOf, compareLabels, type OrderTypeRow, orderTypeRows } from './order-types.ts'
import { doerOf, staffNameOf } from './people.ts'
import { createServiceSums, hasServices } from './services.ts'
import { reportHead } from './summary.ts'
import { addTaxClasses, classRows, type TaxClassRow } from './tax-classes.ts'
import { windowTips } from './tips.ts'
import { addTurnover, byNet, COUNTED_TURNOVER, type CountedTurnover } from './turnover.ts'

const WINDOW_SUMS = [
  ...COUNTED_TURNOVER,
  'refundTransactions',
  /** Excludes comps, which have their own sum. */
  'discounts',
  'comps',
  ...CHARGES,
  'surcharges',
  'rounding',
] as const
/**
 * The average ticket is listed to give it a zero and a type, but nothing is added to it during the
 * walk. It is worked out from the finished sums.
 */
const EMPLOYEE_SUMS = [
  ...COUNTED_TURNOVER,
  'refundTransactions',
  'discounts',
  'serviceCharge',
  'averageTicket',
] as const

/**
 * Figures of one employee. The id is 'unknown' for receipts that name neither a staff member nor
 * an actor.
 */
export interface EmployeeRow extends Sums<typeof EMPLOYEE_SUMS> {
  staffId: string
  name: string | null
}

/**
 * Turnover of one hour of the day, from 0 to 23, added up over all days of the window.
 */
export interface HourRow extends CountedTurnover {
  hour: number
}

type Receipt = EffectiveSale | RefundRow

function refundRow(state: State, refund: RefundRow) {
  const staffId = doerOf(refund)
  // The original sale may not be found, in which case the row has null as its time.
  const original = rowById(state.sales, refund.originalSaleId)
  // Refunds without a stored item count get the sum of their line quantities: lines of 1 and 2
  // give 3.
  const count = (refund.itemCount as number | undefined) ?? refund.lines.reduce((sum, line) => sum + line.quantity, 0)
  return {
    id: refund.id,
    at: writtenAt(refund),
    storeId: refund.storeId ?? null,
    originalSaleId: refund.originalSaleId ?? null,
    originalAt: (original && writtenAt(original)) || null,
    staffId,
    staffName: staffNameOf(state, staffId),
    reasonId: refund.reasonId ?? null,
    reason: refund.reason ?? '',
    itemCount: roundQuantity(count),
    total: storedAmount(refund.total, 'sale.total'),
  }
}

export type RefundReportRow = ReturnType<typeof refundRow>

/** Sales by employee, hour, category and order type, with refunds, discounts, voids, losses and cash outs. */
function* buildBreakdown(state: State, filters: ReportFilters) {
  const scope = reportScope(state, filters)
  const totals = zeroSums(WINDOW_SUMS)
  const employees = new Map<string, EmployeeRow>()
  // All 24 rows exist from the start, so the position in the array is the hour and quiet hours
  // show zeros.
  const hours = Array.from({ length: 24 }, (_, hour): HourRow => ({ hour, ...zeroSums(COUNTED_TURNOVER) }))
  const classes = new Map<string, TaxClassRow>()
  const types = new Map<string, OrderTypeRow>()
  const discounts = new Map<string, DiscountRow>()
  const refunds: RefundReportRow[] = []
  const lines = createLineLists(state)
  const services = createServiceSums(state, scope)
  /** Receipts that other sections of the report read too. */
  const listedReceipts: ReceiptRow[] = []
  // Handed to the scope, which calls it during the walk. The list is complete once the loop has
  // ended, so the sections that use it have to be built after that.
  const listReceipt = (row: ReceiptRow) => {
    if (row.tip || hasVoidOrComp(row) || hasLosses(row)) listedReceipts.push(row)
  }

  function getEmployeeRow(staffId: string): EmployeeRow {
    return getOrCreate(employees, staffId, () => ({
      staffId,
      name: staffNameOf(state, staffId),
      ...zeroSums(EMPLOYEE_SUMS),
    }))
  }

  /** Adds the discounts and comps of a sale. */
  function addGrants(sale: EffectiveSale, employee: EmployeeRow): void {
    for (const grant of grantsOf(sale)) {
      addGrant(state, discounts, employee.staffId, grant)
      // A comp goes to the comps of the shop alone, while other grants go to both the shop and the
      // employee. A free tea of 15,000 thus leaves an employee's discounts unchanged.
      if (grant.kind === 'comp') totals.comps = safeAdd(totals.comps, grant.amount)
      else for (const row of [totals, employee]) row.discounts = safeAdd(row.discounts, grant.amount)
    }
  }

  /** Adds a receipt to the totals, its employee and its hour, and lists its discounts or the refund. */
  function addReceipt(sale: Receipt, figures: ReceiptFigures, hour: HourRow): void {
    const { sign, total, serviceCharge } = figures
    const employee = getEmployeeRow(sale.staffId ?? sale.actor ?? 'unknown')
    // The sign tells addTurnover whether to add or take back, so sales and refunds share these
    // lines.
    for (const row of [totals, employee, hour]) addTurnover(row, total, sign)
    employee.serviceCharge = safeAdd(employee.serviceCharge, sign * serviceCharge)
    // A refund raises its own counter and not that of the sales. The average ticket is therefore
    // the net divided by sales alone: two sales and a refund with a net of 40,000 average 20,000.
    // Hours have no counter for refunds.
    if (sale.type === 'REFUND') {
      for (const row of [totals, employee]) row.refundTransactions += 1
      refunds.push(refundRow(state, sale))
    } else {
      for (const row of [totals, employee, hour]) row.transactions += 1
      addGrants(sale, employee)
    }
  }

  for (const document of scope.documents(listReceipt)) {
    // Comes before the check, so the walk also pauses at documents that it then skips.
    yield
    if (!document) continue
    const { sale: storedSale, at, stamp } = document
    // Services get the document as stored and do their own sums, independent of the steps below.
    services.addReceipt(document)
    const sale = effectiveSale(state, storedSale)
    const figures = receiptFigures(sale)
    const { sign } = figures
    // Surcharges and rounding are added before value-only receipts are left out, so those receipts
    // still count in these two sums and in nothing below.
    totals.surcharges = safeAdd(totals.surcharges, sign * figures.surcharge)
    totals.rounding = safeAdd(totals.rounding, sign * figures.rounding)
    if (isValueOnly(sale)) continue
    addCharges(totals, figures)
    addTaxClasses(state, sale, figures, classes)
    addOrderType(types, sale, figures)
    // Minutes since local midnight become an index: 01:30 is minute 90, and 90 / 60 rounds down to
    // hour 1.
    addReceipt(sale, figures, hours[Math.floor(scope.minuteOf(stamp) / 60)] as HourRow)
    lines.addReceipt(sale, at, sign)
  }

  // Needs the final net and number of sales, so it can't be done inside the loop.
  for (const row of employees.values()) row.averageTicket = averageOf(row.net, row.transactions)
  const orderTypes = orderTypeRows(state, types)
  const menus = lines.menus()
  const takers = lines.takers()
  const tips = windowTips(
    state,
    scope,
    listedReceipts.filter((row) => row.tip),
  )
  // The window and its checks come from the scope, but the receipts are those set aside during the
  // walk. A section that needs another kind of receipt has to extend listReceipt too.
  const selection: Selection = { ...scope, receipts: listedReceipts }
  const { storeId = null, from = null, to = null } = filters
  // Labor is set against the net sales, which are final at this point.
  const labor = laborReport(state, { storeId, from, to, revenue: totals.netSales })
  const staffLabel = ({ staffName, staffId }: DiscountRow) => staffName ?? staffId
  // Optional sections are spread in, so that a section with nothing to show has no key at all.
  // Spreading 0 or undefined adds nothing.
  return {
    ...reportHead(state, scope, filters),
    totals,
    ...(classes.size && { taxClasses: classRows(classes) }),
    ...(orderTypes && { orderTypes }),
    ...(menus && { menus }),
    employees: [...employees.values()].sort(byNet),
    ...(takers && { takers }),
    hours,
    ...(hasServices(state) && { services: services.rows() }),
    categories: lines.categories(),
    refunds: newestFirst(refunds),
    discounts: [...discounts.values()].sort(
      (a, b) => b.amount - a.amount || compareLabels(staffLabel(a), staffLabel(b)),
    ),
    options: lines.options(),
    voids: controlSummary(state, controlRows(state, selection, scope.voided), scope.dayOf),
    cashOut: cashOutSummary(state, selection),
    approvals: approvalSummary(state, selection),
    losses: lossSummary(state, selection),
    ...(tips && { tips }),
    // Only if the owner entered the cost of an hour of work.
    ...(labor && { labor }),
  }
}

/** The owner's detailed figures over the same window as the summary report. */
export const salesBreakdown = (state: State, filters: ReportFilters = {}) => runToEnd(breakdownSteps(state, filters))

/** Yields after each receipt that it reads. */
export function breakdownSteps(state: State, filters: ReportFilters) {
  return buildWithComparison(filters, function* (reportFilters) {
    const breakdown = yield* buildBreakdown(state, reportFilters)
    // Hooks get the finished breakdown, and what they return takes its place. With a comparison
    // they run for both weeks, before the figures are compared.
    return yield* runHookSteps('report.section', state, breakdown, {
      storeId: breakdown.storeId,
      kind: 'breakdown',
      filters: reportFilters,
    })
  })
}

export type SalesBreakdown = ReturnType<typeof salesBreakdown>
