/*
 * Adds up the receipts of a period into the summary report: sales, taxes, payments, items and
 * days, with current stock beside them. Control runs from report or reportSteps through the
 * comparison wrapper to buildSummary, which makes a single pass over the documents and feeds
 * shared totals and maps of rows. The sign in a receipt's figures decides whether its amounts are
 * added, as for a sale, or taken off, as for a refund. Names, sorting and derived figures wait
 * until the pass is over. The work is a generator, so a caller can pause between receipts.
 */
import { type ReceivablesFilters, type ReceivablesReport, receivablesSteps } from '../accounts/statement.ts'
import { fail } from '../core/errors.ts'
import { getOrCreate } from '../core/groups.ts'
import { runToEnd, type StepsResult } from '../core/incremental-sum.ts'
import { type PrepaidReport, prepaidSteps } from '../prepaid/report.ts'
import {
  addQuantity,
  addSums,
  assertStoredQuantity,
  type Sums,
  safeAdd,
  storedAmount,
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
import type { EffectiveSale, ReceiptRow, RefundRow } from '../receipts/rows.ts'
import { type ReportScope, reportScope } from '../receipts/scope.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { runHookSteps } from '../schemas/hooks.ts'
import type { State } from '../state/model.ts'
import { buildWithComparison, type WithComparison } from './compare.ts'
import { averageOf } from './order-types.ts'
import { stockOnHand } from './stock-on-hand.ts'
import { addTax, addTaxClasses, classRows, type TaxClassRow, type TaxRow } from './tax-classes.ts'
import { windowTips } from './tips.ts'

const METHOD_SUMS = ['amount', 'surcharge', 'rounding'] as const
const ITEM_SUMS = ['quantity', 'total', 'netSales', 'tax', 'serviceCharge', 'cost', 'margin'] as const
const DAY_SUMS = ['total', ...CHARGES, 'refunds', 'transactions', 'refundTransactions'] as const
/**
 * The names become fields of the report, since buildSummary spreads these totals into its result.
 * netSales, tax and pb1, which it reads later, come in through CHARGES.
 */
const WINDOW_SUMS = [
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

type MethodRow = Sums<typeof METHOD_SUMS> & CurrentMethod

interface ItemRow extends Sums<typeof ITEM_SUMS> {
  itemId: string
  name: string
}

interface DayRow extends Sums<typeof DAY_SUMS> {
  date: string
}

interface PrepaidTotals {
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

/** Rows of a report, by id, while its receipts are added up. */
function createLists() {
  return {
    taxes: new Map<string, TaxRow>(),
    classes: new Map<string, TaxClassRow>(),
    methods: new Map<string, MethodRow>(),
    items: new Map<string, ItemRow>(),
    days: new Map<string, DayRow>(),
  }
}

function addPayment(methods: Map<string, MethodRow>, row: PaymentRow, sign: number): void {
  const { methodId, name, type } = row
  const method = getOrCreate(methods, methodId, () => ({
    methodId,
    name: '',
    type: type || 'other',
    ...zeroSums(METHOD_SUMS),
  }))
  method.name = name || methodId
  method.amount = safeAdd(method.amount, sign * revenueShare(row))
  method.surcharge = safeAdd(method.surcharge, sign * storedAmount(row.surcharge, 'payment.surcharge'))
  // Rounding can be negative by itself, so it is read as a signed amount: −200 lowers the sum on a
  // sale and raises it on a refund.
  method.rounding = safeAdd(method.rounding, sign * storedSignedAmount(row.rounding, 'payment.rounding'))
}

function addItem(items: Map<string, ItemRow>, line: Receipt['lines'][number], sign: number): void {
  const { itemId, name } = line
  // Items sold in another system may have no id: then their name identifies them.
  const item = getOrCreate(items, itemId ?? `name:${name}`, () => ({ itemId, name: '', ...zeroSums(ITEM_SUMS) }))
  item.name = name || itemId
  const figures = lineFigures(line)
  // The check comes before the sign, since a stored quantity may not be negative even on a refund.
  addQuantity(item, sign * assertStoredQuantity(line.quantity))
  item.total = safeAdd(item.total, sign * figures.total)
  item.netSales = safeAdd(item.netSales, sign * netAmount(figures))
  item.tax = safeAdd(item.tax, sign * figures.tax)
  item.serviceCharge = safeAdd(item.serviceCharge, sign * figures.serviceCharge)
  item.cost = safeAdd(item.cost, sign * figures.cost)
  // Recomputed from the sums, so it stays equal to their difference; it can be negative when
  // refunds outweigh sales.
  item.margin = item.netSales - item.cost
}

/** Adds prepaid value that a receipt sold or refunded, and the payments for it. */
function addPrepaid({ paymentMethods }: State, report: { prepaid?: PrepaidTotals }, sale: Receipt, sign: number): void {
  if (!sale.valueLines?.length) return
  // Created at the first receipt with value lines, so a report without prepaid value has no
  // prepaid section at all.
  report.prepaid ??= { sold: 0, refunded: 0, payments: [] }
  const { prepaid } = report
  const value = storedAmount(sale.valueTotal, 'sale.valueTotal')
  // Sales and refunds are kept apart here, but the payment rows below are net: 100,000 sold and
  // 30,000 refunded by one method leave 70,000 there.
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
  // Refunds are kept as a positive amount although they also lower the sales total: a sale of
  // 25,000 and a refund of 10,000 give a total of 15,000, refunds of 10,000 and one transaction of
  // each kind.
  if (sign > 0) row.transactions += 1
  else addSums(row, { refundTransactions: 1, refunds: total })
}

/**
 * Percentage with two decimals: 50,000 of 90,000 is 0.5555…, times 10,000 rounds to 5556, which
 * gives 55.56. Without net sales it is 0, and the last || 0 turns a rounded −0 into 0.
 */
const marginPercent = (margin: number, netSales: number) =>
  netSales ? Math.round((margin / netSales) * 10_000) / 100 || 0 : 0

function* buildSummary(state: State, filters: ReportFilters) {
  const scope = reportScope(state, filters)
  const totals = zeroSums(WINDOW_SUMS)
  const lists = createLists()
  const prepaidSection: { prepaid?: PrepaidTotals } = {}
  const tippedReceipts: ReceiptRow[] = []

  // Called by scope.documents for the rows it reads. A void is checked against the window by its
  // own row, so it counts on its own day and not on that of its sale. Tipped receipts are gathered
  // without that check; windowTips gets the scope along with them, and must run after the loop has
  // filled the list.
  function readReceipt(row: ReceiptRow): void {
    if (row.tip) tippedReceipts.push(row)
    if (isVoid(row) && scope.isSelected(row))
      addSums(totals, { voids: storedAmount(row.total, 'sale.total'), voidTransactions: 1 })
  }

  for (const document of scope.documents(readReceipt)) {
    // Comes before the skip, so that a row without a document also gives the caller a chance to
    // pause.
    yield
    if (!document) continue
    const { sale: storedSale, day } = document
    const sale = effectiveSale(state, storedSale)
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
    addPrepaid(state, prepaidSection, sale, sign)
    for (const row of sale.payments ?? []) addPayment(lists.methods, row, sign)
    // A receipt with nothing but prepaid value stops here: its payments are counted above, but it
    // is no transaction and adds no day or item, so it doesn't lower the average ticket.
    if (isValueOnly(sale)) continue

    // Refunds are not taken off gross sales, unlike totalSales above.
    if (sign > 0) totals.grossSales = safeAdd(totals.grossSales, storedAmount(sale.subtotal, 'sale.subtotal'))
    const row = getOrCreate(lists.days, day, () => ({ date: day, ...zeroSums(DAY_SUMS) }))
    row.total = safeAdd(row.total, sign * total)
    addCharges(row, figures)
    // The same count goes to the day and to the window, so that the transactions of the days add
    // up to those of the window.
    countReceipt(row, figures)
    countReceipt(totals, figures)
    for (const line of sale.lines) addItem(lists.items, line, sign)
  }

  const { netSales, totalSales, cost, transactions } = totals
  const margin = netSales - cost
  const tips = windowTips(state, scope, tippedReceipts)
  applyCurrentNames(lists.methods, state.paymentMethods)
  applyCurrentNames(lists.items, state.items)
  // A later spread overwrites an equal name before it, so a new total must not share its name with
  // a stock or prepaid field.
  return {
    ...reportHead(state, scope, filters),
    ...totals,
    /** Sales with payment fees and cash rounding: what customers paid for goods. */
    customerPaid: totalSales + totals.surcharges + totals.rounding,
    otherTax: totals.tax - totals.pb1,
    taxes: [...lists.taxes.values()],
    margin,
    averageTicket: averageOf(totalSales, transactions),
    marginRate: marginPercent(margin, netSales),
    payments: [...lists.methods.values()].sort((a, b) => b.amount - a.amount),
    topItems: [...lists.items.values()].sort((a, b) => b.netSales - a.netSales),
    salesByDay: [...lists.days.values()].sort((a, b) => (a.date < b.date ? -1 : 1)),
    ...stockOnHand(state, scope.storeId),
    ...prepaidSection,
    total: totalSales,
    costTotal: cost,
    ...(lists.classes.size && { taxClasses: classRows(lists.classes) }),
    ...(tips && { tips }),
  }
}

type Summary = StepsResult<typeof buildSummary>
export type SummaryReport = Summary & WithComparison<Summary>

type FiltersOfKind<Kind> = ReportFilters & { kind: Kind; at?: string }

/**
 * Summary of a window, from the amounts on its receipts: nothing is priced again. `kind` asks for the report of
 * receivables or of prepaid value instead.
 */
export function report(state: State, filters: FiltersOfKind<'receivables'>): ReceivablesReport
export function report(state: State, filters: FiltersOfKind<'prepaid'>): PrepaidReport
/**
 * Overloads are tried in order, so this general one has to come last: the filters of the two kinds
 * above are also ReportFilters.
 */
export function report(state: State, filters?: ReportFilters): SummaryReport
export function report(state: State, filters: ReportFilters = {}): SummaryReport | ReceivablesReport | PrepaidReport {
  return runToEnd(reportSteps(state, filters))
}

/** Yields after each receipt that it reads. */
export function reportSteps(state: State, filters: ReportFilters) {
  // With a comparison the builder also runs for the earlier period, so it must read reportFilters
  // and not the outer filters.
  return buildWithComparison<SummaryReport | ReceivablesReport | PrepaidReport>(filters, function* (reportFilters) {
    if (reportFilters.kind === 'receivables') return yield* receivablesSteps(state, reportFilters as ReceivablesFilters)
    if (reportFilters.kind === 'prepaid') return yield* prepaidSteps(state, reportFilters)
    const summary = yield* buildSummary(state, reportFilters)
    // Hooks get the finished summary, and what runHookSteps returns is the report; the two kinds
    // above return before this.
    return yield* runHookSteps('report.section', state, summary, {
      storeId: summary.storeId,
      kind: 'report',
      filters: reportFilters,
    })
  })
}
