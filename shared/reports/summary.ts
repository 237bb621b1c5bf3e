import {
  type ReportFilters as ReceivablesFilters,
  type ReceivablesReport,
  receivablesReport,
} from '../accounts/statement.ts'
import { fail } from '../core/errors.ts'
import { type PrepaidFilters, type PrepaidReport, prepaidReport } from '../prepaid/report.ts'
import type { EffectiveSale, RefundRow } from '../sale/receipt-rows.ts'
import { effectiveSale } from '../sale/records.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { runHooks } from '../state/hooks.ts'
import type { State } from '../state/model.ts'
import { addQuantity, amountOf, plus, rowOf, signedAmountOf, soldQuantity } from './amounts.ts'
import { compared, type WithComparison } from './compare.ts'
import type { ReportFilters } from './filters.ts'
import { nameToday } from './names.ts'
import { averageOf } from './order-types.ts'
import { addCharges, isValueOnly, isVoid, type ReceiptFigures, receiptFigures, revenueShare } from './receipts.ts'
import { type DayStart, type ReportScope, reportScope } from './scope.ts'
import { type StockOnHand, stockOnHand } from './stock-on-hand.ts'
import { addTax, addTaxClasses, classRows, type TaxClassRow, type TaxRow } from './tax-classes.ts'
import { type WindowTips, windowTips } from './tips.ts'

export interface MethodRow {
  methodId: string
  name: string
  type: string
  amount: number
  surcharge: number
  rounding: number
}

export interface ItemRow {
  itemId: string
  name: string
  quantity: number
  total: number
  netSales: number
  tax: number
  serviceCharge: number
  cost: number
  margin: number
}

export interface PrepaidSold {
  sold: number
  refunded: number
  payments: Array<{ methodId: string; name: string; type: string; amount: number }>
}

export interface ReportHead extends DayStart {
  currency: string
  timeZone: string
  storeId: string | null
  from: string | null
  to: string | null
}

interface Totals {
  /** Prices times quantities, before any discount, tax or charge. */
  grossSales: number
  /** What was sold without any tax and without service charge, refunds deducted. */
  netSales: number
  /** Receipt totals with tax and service, refunds deducted. */
  totalSales: number
  /** The same with payment fees and cash rounding: what customers paid for goods. */
  customerPaid: number
  refunds: number
  surcharges: number
  rounding: number
  voids: number
  voidTransactions: number
  tax: number
  serviceCharge: number
  pb1: number
}

/** What the shop sold, took and gave back in a window. */
export interface SummaryReport extends ReportHead, Totals, StockOnHand, WithComparison<SummaryReport> {
  otherTax: number
  taxes: TaxRow[]
  discounts: number
  cost: number
  margin: number
  transactions: number
  refundTransactions: number
  averageTicket: number
  marginRate: number
  payments: MethodRow[]
  topItems: ItemRow[]
  salesByDay: DayRow[]
  prepaid?: PrepaidSold
  total: number
  costTotal: number
  taxClasses?: TaxClassRow[]
  tips?: WindowTips
}

export function reportHead(state: State, scope: ReportScope, { from, to }: ReportFilters): ReportHead {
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

function emptyTotals(): Totals & Pick<SummaryReport, 'discounts' | 'cost' | 'transactions' | 'refundTransactions'> {
  return {
    grossSales: 0,
    netSales: 0,
    totalSales: 0,
    customerPaid: 0,
    refunds: 0,
    surcharges: 0,
    rounding: 0,
    voids: 0,
    voidTransactions: 0,
    tax: 0,
    serviceCharge: 0,
    pb1: 0,
    discounts: 0,
    cost: 0,
    transactions: 0,
    refundTransactions: 0,
  }
}

const emptyDay = (date: string) => ({
  date,
  total: 0,
  netSales: 0,
  tax: 0,
  serviceCharge: 0,
  pb1: 0,
  refunds: 0,
  transactions: 0,
  refundTransactions: 0,
})

export type DayRow = ReturnType<typeof emptyDay>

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

function addMethod({ paymentMethods }: State, methods: Map<string, MethodRow>, row: PaymentRow, sign: number): void {
  const { methodId, name, type } = row
  const method = rowOf(methods, methodId, () => ({
    methodId,
    name: '',
    type: type || 'other',
    amount: 0,
    surcharge: 0,
    rounding: 0,
  }))
  method.name = nameToday(paymentMethods, methodId, name)
  method.amount = plus(method.amount, sign * revenueShare(row))
  method.surcharge = plus(method.surcharge, sign * amountOf(row.surcharge, 'payment.surcharge'))
  method.rounding = plus(method.rounding, sign * signedAmountOf(row.rounding, 'payment.rounding'))
}

function addItem(
  { items: catalogue }: State,
  items: Map<string, ItemRow>,
  line: Receipt['lines'][number],
  sign: number,
): void {
  const { itemId, name } = line
  // What another system sold may stand in no catalogue: there only its name tells it from the rest.
  const item = rowOf(items, itemId ?? `name:${name}`, () => ({
    itemId,
    name: '',
    quantity: 0,
    total: 0,
    netSales: 0,
    tax: 0,
    serviceCharge: 0,
    cost: 0,
    margin: 0,
  }))
  item.name = nameToday(catalogue, itemId, name)
  const total = amountOf(line.total, 'line.total')
  const tax = amountOf(line.tax, 'line.tax')
  const serviceCharge = amountOf(line.serviceCharge, 'line.serviceCharge')
  const cost = amountOf(line.costTotal, 'line.costTotal')
  const netSales = total - tax - serviceCharge
  addQuantity(item, sign * soldQuantity(line.quantity))
  item.total = plus(item.total, sign * total)
  item.netSales = plus(item.netSales, sign * netSales)
  item.tax = plus(item.tax, sign * tax)
  item.serviceCharge = plus(item.serviceCharge, sign * serviceCharge)
  item.cost = plus(item.cost, sign * cost)
  item.margin = item.netSales - item.cost
}

function addPrepaid({ paymentMethods }: State, report: { prepaid?: PrepaidSold }, sale: Receipt, sign: number): void {
  if (!sale.valueLines?.length) return
  report.prepaid ??= { sold: 0, refunded: 0, payments: [] }
  const { prepaid } = report
  const value = amountOf(sale.valueTotal, 'sale.valueTotal')
  if (sign > 0) prepaid.sold = plus(prepaid.sold, value)
  else prepaid.refunded = plus(prepaid.refunded, value)
  for (const { methodId, name, type, value: paid } of sale.payments) {
    if (!paid) continue
    let row = prepaid.payments.find((other) => other.methodId === methodId)
    if (!row) {
      row = { methodId, name: nameToday(paymentMethods, methodId, name), type: type || 'other', amount: 0 }
      prepaid.payments.push(row)
    }
    row.amount = plus(row.amount, sign * amountOf(paid, 'payment.value'))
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
  else {
    row.refundTransactions += 1
    row.refunds = plus(row.refunds, total)
  }
}

const marginRateOf = (margin: number, netSales: number) =>
  netSales ? Math.round((margin / netSales) * 10_000) / 100 || 0 : 0

function summaryOf(state: State, filters: ReportFilters): SummaryReport {
  const scope = reportScope(state, filters)
  const totals = emptyTotals()
  const lists = createLists()
  const value: { prepaid?: PrepaidSold } = {}

  for (const { sale: stored, day } of scope.documents()) {
    const sale = effectiveSale(state, stored)
    const figures = receiptFigures(sale)
    assertTaxes(figures)
    const { sign, total } = figures
    addCharges(totals, figures)
    totals.totalSales = plus(totals.totalSales, sign * total)
    totals.discounts = plus(totals.discounts, sign * amountOf(sale.discount, 'sale.discount'))
    totals.cost = plus(totals.cost, sign * figures.cost)
    totals.surcharges = plus(totals.surcharges, sign * figures.surcharge)
    totals.rounding = plus(totals.rounding, sign * figures.rounding)
    addTaxClasses(state, sale, figures, lists.classes)
    for (const detail of sale.taxSummary ?? []) addTax(lists.taxes, detail, sign)
    addPrepaid(state, value, sale, sign)
    for (const row of sale.payments ?? []) addMethod(state, lists.methods, row, sign)
    if (isValueOnly(sale)) continue

    if (sign > 0) totals.grossSales = plus(totals.grossSales, amountOf(sale.subtotal, 'sale.subtotal'))
    const row = rowOf(lists.days, day, () => emptyDay(day))
    row.total = plus(row.total, sign * total)
    addCharges(row, figures)
    countReceipt(row, figures)
    countReceipt(totals, figures)
    for (const line of sale.lines) addItem(state, lists.items, line, sign)
  }
  for (const row of scope.receiptsWith(isVoid)) {
    totals.voids = plus(totals.voids, amountOf(row.total, 'sale.total'))
    totals.voidTransactions += 1
  }

  const { discounts, cost, transactions, refundTransactions, ...figures } = totals
  const { netSales, totalSales } = figures
  const margin = netSales - cost
  const tips = windowTips(state, scope)
  return {
    ...reportHead(state, scope, filters),
    ...figures,
    customerPaid: totalSales + figures.surcharges + figures.rounding,
    otherTax: figures.tax - figures.pb1,
    taxes: [...lists.taxes.values()],
    discounts,
    cost,
    margin,
    transactions,
    refundTransactions,
    averageTicket: averageOf(totalSales, transactions),
    marginRate: marginRateOf(margin, netSales),
    payments: [...lists.methods.values()].sort((one, other) => other.amount - one.amount),
    topItems: [...lists.items.values()].sort((one, other) => other.netSales - one.netSales),
    salesByDay: [...lists.days.values()].sort((one, other) => (one.date < other.date ? -1 : 1)),
    ...stockOnHand(state, scope.storeId),
    ...value,
    total: totalSales,
    costTotal: cost,
    ...(lists.classes.size && { taxClasses: classRows(lists.classes) }),
    ...(tips && { tips }),
  }
}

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
    if (own.kind === 'prepaid') return prepaidReport(state, own as PrepaidFilters)
    const built = summaryOf(state, own)
    return runHooks('report.section', state, built, { storeId: built.storeId, kind: 'report', filters: own })
  })
}
