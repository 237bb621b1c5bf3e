import { rowById } from '../core/row-index.ts'
import { roundQuantity } from '../core/validate.ts'
import { laborReport } from '../plugins/team/labor.ts'
import { getOrCreate, type Sums, safeAdd, storedAmount, zeroSums } from '../receipts/amounts.ts'
import { addCharges, CHARGES, isValueOnly, type ReceiptFigures, receiptFigures } from '../receipts/figures.ts'
import type { ReportFilters } from '../receipts/filters.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { EffectiveSale, RefundRow } from '../receipts/rows.ts'
import { reportScope } from '../receipts/scope.ts'
import { writtenAt } from '../receipts/written.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { approvalSummary } from './approvals.ts'
import { cashOutSummary } from './cash-outs.ts'
import { compared } from './compare.ts'
import { controlRows, controlSummary } from './control.ts'
import { addGrant, type DiscountRow, grantsOf } from './granted.ts'
import { newestFirst } from './groups.ts'
import { createLineLists } from './line-lists.ts'
import { lossSummary } from './losses.ts'
import { addOrderType, averageOf, labelOrder, type OrderTypeRow, orderTypeRows } from './order-types.ts'
import { hasServices, serviceRows } from './services.ts'
import { reportHead } from './summary.ts'
import { addTaxClasses, classRows, type TaxClassRow } from './tax-classes.ts'
import { windowTips } from './tips.ts'
import { addTurnover, byNet, COUNTED, type CountedTurnover } from './turnover.ts'
import { doerOf, staffNameOf } from './who.ts'

const OF_WINDOW = [
  ...COUNTED,
  'refundTransactions',
  /** Without comps, which stand apart. */
  'discounts',
  'comps',
  ...CHARGES,
  'surcharges',
  'rounding',
] as const
const OF_EMPLOYEE = [...COUNTED, 'refundTransactions', 'discounts', 'serviceCharge', 'averageTicket'] as const

export interface EmployeeRow extends Sums<typeof OF_EMPLOYEE> {
  staffId: string
  name: string | null
}

export interface HourRow extends CountedTurnover {
  hour: number
}

type Receipt = EffectiveSale | RefundRow

function refundRow(state: State, refund: RefundRow) {
  const staffId = doerOf(refund)
  const original = rowById(state.sales, refund.originalSaleId)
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

/** Who sold what, when and how, and what left the till without being sold. */
function breakdownOf(state: State, filters: ReportFilters) {
  const scope = reportScope(state, filters)
  const totals = zeroSums(OF_WINDOW)
  const employees = new Map<string, EmployeeRow>()
  const hours = Array.from({ length: 24 }, (_, hour): HourRow => ({ hour, ...zeroSums(COUNTED) }))
  const classes = new Map<string, TaxClassRow>()
  const types = new Map<string, OrderTypeRow>()
  const discounts = new Map<string, DiscountRow>()
  const refunds: RefundReportRow[] = []
  const lines = createLineLists(state)

  function employeeOf(staffId: string): EmployeeRow {
    return getOrCreate(employees, staffId, () => ({
      staffId,
      name: staffNameOf(state, staffId),
      ...zeroSums(OF_EMPLOYEE),
    }))
  }

  function grant(sale: EffectiveSale, employee: EmployeeRow): void {
    for (const own of grantsOf(sale)) {
      addGrant(state, discounts, employee.staffId, own)
      if (own.kind === 'comp') totals.comps = safeAdd(totals.comps, own.amount)
      else for (const row of [totals, employee]) row.discounts = safeAdd(row.discounts, own.amount)
    }
  }

  function count(sale: Receipt, figures: ReceiptFigures, hour: HourRow): void {
    const { sign, total, serviceCharge } = figures
    const employee = employeeOf(sale.staffId ?? sale.actor ?? 'unknown')
    for (const row of [totals, employee, hour]) addTurnover(row, total, sign)
    employee.serviceCharge = safeAdd(employee.serviceCharge, sign * serviceCharge)
    if (sale.type === 'REFUND') {
      for (const row of [totals, employee]) row.refundTransactions += 1
      refunds.push(refundRow(state, sale))
    } else {
      for (const row of [totals, employee, hour]) row.transactions += 1
      grant(sale, employee)
    }
  }

  for (const { sale: stored, at, stamp } of scope.documents()) {
    const sale = effectiveSale(state, stored)
    const figures = receiptFigures(sale)
    const { sign } = figures
    totals.surcharges = safeAdd(totals.surcharges, sign * figures.surcharge)
    totals.rounding = safeAdd(totals.rounding, sign * figures.rounding)
    if (isValueOnly(sale)) continue
    addCharges(totals, figures)
    addTaxClasses(state, sale, figures, classes)
    addOrderType(types, sale, figures)
    count(sale, figures, hours[Math.floor(scope.minuteOf(stamp) / 60)] as HourRow)
    lines.add(sale, at, sign)
  }

  for (const row of employees.values()) row.averageTicket = averageOf(row.net, row.transactions)
  const orderTypes = orderTypeRows(state, types)
  const menus = lines.menus()
  const takers = lines.takers()
  const tips = windowTips(state, scope)
  const { selection } = scope
  const { storeId = null, from = null, to = null } = filters
  const labor = laborReport(state, { storeId, from, to, revenue: totals.netSales })
  const staffLabel = ({ staffName, staffId }: DiscountRow) => staffName ?? staffId
  return {
    ...reportHead(state, scope, filters),
    totals,
    ...(classes.size && { taxClasses: classRows(classes) }),
    ...(orderTypes && { orderTypes }),
    ...(menus && { menus }),
    employees: [...employees.values()].sort(byNet),
    ...(takers && { takers }),
    hours,
    ...(hasServices(state) && { services: serviceRows(state, scope) }),
    categories: lines.categories(),
    refunds: newestFirst(refunds),
    discounts: [...discounts.values()].sort(
      (one, other) => other.amount - one.amount || labelOrder(staffLabel(one), staffLabel(other)),
    ),
    options: lines.options(),
    voids: controlSummary(state, controlRows(state, selection, scope.voided), scope.dayOf),
    cashOut: cashOutSummary(state, selection),
    approvals: approvalSummary(state, selection),
    losses: lossSummary(state, selection),
    ...(tips && { tips }),
    // Only where the owner entered what an hour of work costs.
    ...(labor && { labor }),
  }
}

/** The owner's detailed figures over the same window as the summary report. */
export function salesBreakdown(state: State, filters: ReportFilters = {}) {
  return compared(filters, (own) => {
    const built = breakdownOf(state, own)
    return runHooks('report.section', state, built, { storeId: built.storeId, kind: 'breakdown', filters: own })
  })
}

export type SalesBreakdown = ReturnType<typeof salesBreakdown>
