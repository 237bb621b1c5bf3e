import { type ReceivablesFilters, type ReceivablesReport, receivablesReport } from '../accounts/statement.ts'
import { fail } from '../core/errors.ts'
import { type PrepaidReport, prepaidReport } from '../prepaid/report.ts'
import {
  addQuantity,
  addSums,
  getOrCreate,
  type Sums,
  safeAdd,
  storedAmount,
  storedQuantity,
  storedSignedAmount,
  zeroSums,
} from '../receipts/amounts.ts'
import {
  addCharges,
  CHARGES,
  isValueOnly,
  isVoid,
  lineFigures,
  netAmount,
  type ReceiptFigures,
  receiptFigures,
  revenueShare,
} from '../receipts/figures.ts'
import type { ReportFilters } from '../receipts/filters.ts'
import { applyCurrentNames, type CurrentMethod, currentMethod } from '../receipts/names.ts'
import { effectiveSale } from '../receipts/records.ts'
import type { EffectiveSale, RefundRow } from '../receipts/rows.ts'
import { type ReportScope, reportScope } from '../receipts/scope.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { compared, type WithComparison } from './compare.ts'
import { averageOf } from './order-types.ts'
import { stockOnHand } from './stock-on-hand.ts'
import { addTax, addTaxClasses, classRows, type TaxClassRow, type TaxRow } from './tax-classes.ts'
import { windowTips } from './tips.ts'

const OF_METHOD = ['amount', 'surcharge', 'rounding'] as const
const OF_ITEM = ['quantity', 'total', 'netSales', 'tax', 'serviceCharge', 'cost', 'margin'] as const
const OF_DAY = ['total', ...CHARGES, 'refunds', 'transactions', 'refundTransactions'] as const
const OF_WINDOW = [
  /** Prices times quantities, before any discount, tax or charge. */
  'grossSales',
  /** Receipt totals with tax and service, refunds deducted. */
  'totalSales',
  ...CHARGES,
  'refunds',
  'surcharges',
  'rounding',
  'voids',
  'voidTransactions',
  'discounts',
  'cost',
  'transactions',
  'refundTransactions',
] as const

type MethodRow = Sums<typeof OF_METHOD> & CurrentMethod

interface ItemRow extends Sums<typeof OF_ITEM> {
  itemId: string
  name: string
}

interface DayRow extends Sums<typeof OF_DAY> {
  date: string
}

interface PrepaidSold {
  sold: number
  refunded: number
  payments: Array<CurrentMethod & { amount: number }>
}

export function reportHead(state: State, scope: ReportScope, { from, to }: ReportFilters) {
  const { timeZone, storeId, dayStart } = scope
  return {
    currency: state.settings.currency || 'IDR',
    timeZone,
    storeId,
    from: from ?? null,
    to: to ?? null,
    ...dayStart,
  }
}

type Receipt = EffectiveSale | RefundRow

/** The rows of one report while its receipts are read. */
function createLists() {
  return {
    taxes: new Map<string, TaxRow>(),
    classes: new Map<string, TaxClassRow>(),
    methods: new Map<string, MethodRow>(),
    items: new Map<string, ItemRow>(),
    days: new Map<string, DayRow>(),
  }
}

function addMethod(methods: Map<string, MethodRow>, row: PaymentRow, sign: number): void {
  const { methodId, name, type } = row
  const method = getOrCreate(methods, methodId, () => ({
    methodId,
    name: '',
    type: type || 'other',
    ...zeroSums(OF_METHOD),
  }))
  method.name = name || methodId
  method.amount = safeAdd(method.amount, sign * revenueShare(row))
  method.surcharge = safeAdd(method.surcharge, sign * storedAmount(row.surcharge, 'payment.surcharge'))
  method.rounding = safeAdd(method.rounding, sign * storedSignedAmount(row.rounding, 'payment.rounding'))
}

function addItem(items: Map<string, ItemRow>, line: Receipt['lines'][number], sign: number): void {
  const { itemId, name } = line
  // What another system sold may stand in no catalogue: there only its name tells it from the rest.
  const item = getOrCreate(items, itemId ?? `name:${name}`, () => ({ itemId, name: '', ...zeroSums(OF_ITEM) }))
  item.name = name || itemId
  const figures = lineFigures(line)
  addQuantity(item, sign * storedQuantity(line.quantity))
  item.total = safeAdd(item.total, sign * figures.total)
  item.netSales = safeAdd(item.netSales, sign * netAmount(figures))
  item.tax = safeAdd(item.tax, sign * figures.tax)
  item.serviceCharge = safeAdd(item.serviceCharge, sign * figures.serviceCharge)
  item.cost = safeAdd(item.cost, sign * figures.cost)
  item.margin = item.netSales - item.cost
}

function addPrepaid({ paymentMethods }: State, report: { prepaid?: PrepaidSold }, sale: Receipt, sign: number): void {
  if (!sale.valueLines?.length) return
  report.prepaid ??= { sold: 0, refunded: 0, payments: [] }
  const { prepaid } = report
  const value = storedAmount(sale.valueTotal, 'sale.valueTotal')
  if (sign > 0) prepaid.sold = safeAdd(prepaid.sold, value)
  else prepaid.refunded = safeAdd(prepaid.refunded, value)
  for (const payment of sale.payments) {
    if (!payment.value) continue
    let row = prepaid.payments.find(({ methodId }) => methodId === payment.methodId)
    if (!row) {
      row = { ...currentMethod(paymentMethods, payment), amount: 0 }
      prepaid.payments.push(row)
    }
    row.amount = safeAdd(row.amount, sign * storedAmount(payment.value, 'payment.value'))
  }
}

/** Taxes and charges are part of the total: a receipt that says otherwise is damaged. */
function assertTaxes({ total, tax, serviceCharge, orderTax }: ReceiptFigures): void {
  if (tax + serviceCharge > total || orderTax > tax) fail('INVALID_REPORT_AMOUNT', 'Tax exceeds receipt total')
}

function countReceipt(
  row: Pick<DayRow, 'refunds' | 'transactions' | 'refundTransactions'>,
  { sign, total }: ReceiptFigures,
): void {
  if (sign > 0) row.transactions += 1
  else addSums(row, { refundTransactions: 1, refunds: total })
}

const marginRateOf = (margin: number, netSales: number) =>
  netSales ? Math.round((margin / netSales) * 10_000) / 100 || 0 : 0

/** What the shop sold, took and gave back in a window. */
function summaryOf(state: State, filters: ReportFilters) {
  const scope = reportScope(state, filters)
  const totals = zeroSums(OF_WINDOW)
  const lists = createLists()
  const value: { prepaid?: PrepaidSold } = {}

  for (const { sale: stored, day } of scope.documents()) {
    const sale = effectiveSale(state, stored)
    const figures = receiptFigures(sale)
    assertTaxes(figures)
    const { sign, total } = figures
    addCharges(totals, figures)
    totals.totalSales = safeAdd(totals.totalSales, sign * total)
    totals.discounts = safeAdd(totals.discounts, sign * storedAmount(sale.discount, 'sale.discount'))
    totals.cost = safeAdd(totals.cost, sign * figures.cost)
    totals.surcharges = safeAdd(totals.surcharges, sign * figures.surcharge)
    totals.rounding = safeAdd(totals.rounding, sign * figures.rounding)
    addTaxClasses(state, sale, figures, lists.classes)
    for (const detail of sale.taxSummary ?? []) addTax(lists.taxes, detail, sign)
    addPrepaid(state, value, sale, sign)
    for (const row of sale.payments ?? []) addMethod(lists.methods, row, sign)
    if (isValueOnly(sale)) continue

    if (sign > 0) totals.grossSales = safeAdd(totals.grossSales, storedAmount(sale.subtotal, 'sale.subtotal'))
    const row = getOrCreate(lists.days, day, () => ({ date: day, ...zeroSums(OF_DAY) }))
    row.total = safeAdd(row.total, sign * total)
    addCharges(row, figures)
    countReceipt(row, figures)
    countReceipt(totals, figures)
    for (const line of sale.lines) addItem(lists.items, line, sign)
  }
  for (const row of scope.receiptsWith(isVoid)) {
    addSums(totals, { voids: storedAmount(row.total, 'sale.total'), voidTransactions: 1 })
  }

  const { netSales, totalSales, cost, transactions } = totals
  const margin = netSales - cost
  const tips = windowTips(state, scope)
  applyCurrentNames(lists.methods, state.paymentMethods)
  applyCurrentNames(lists.items, state.items)
  return {
    ...reportHead(state, scope, filters),
    ...totals,
    /** Sales with payment fees and cash rounding: what customers paid for goods. */
    customerPaid: totalSales + totals.surcharges + totals.rounding,
    otherTax: totals.tax - totals.pb1,
    taxes: [...lists.taxes.values()],
    margin,
    averageTicket: averageOf(totalSales, transactions),
    marginRate: marginRateOf(margin, netSales),
    payments: [...lists.methods.values()].sort((a, b) => b.amount - a.amount),
    topItems: [...lists.items.values()].sort((a, b) => b.netSales - a.netSales),
    salesByDay: [...lists.days.values()].sort((a, b) => (a.date < b.date ? -1 : 1)),
    ...stockOnHand(state, scope.storeId),
    ...value,
    total: totalSales,
    costTotal: cost,
    ...(lists.classes.size && { taxClasses: classRows(lists.classes) }),
    ...(tips && { tips }),
  }
}

type Summary = ReturnType<typeof summaryOf>
export type SummaryReport = Summary & WithComparison<Summary>

type OfKind<Kind> = ReportFilters & { kind: Kind; at?: string }

/**
 * The summary of a window, read from what the receipts say: nothing is priced again. What is owed and what was paid ahead
 * have reports of their own, by their kind.
 */
export function report(state: State, filters: OfKind<'receivables'>): ReceivablesReport
export function report(state: State, filters: OfKind<'prepaid'>): PrepaidReport
export function report(state: State, filters?: ReportFilters): SummaryReport
export function report(state: State, filters: ReportFilters = {}): SummaryReport | ReceivablesReport | PrepaidReport {
  return compared<SummaryReport | ReceivablesReport | PrepaidReport>(filters, (own) => {
    if (own.kind === 'receivables') return receivablesReport(state, own as ReceivablesFilters)
    if (own.kind === 'prepaid') return prepaidReport(state, own)
    const built = summaryOf(state, own)
    return runHooks('report.section', state, built, { storeId: built.storeId, kind: 'report', filters: own })
  })
}
