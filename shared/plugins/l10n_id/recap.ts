import { shiftDay } from '../../core/business-day.ts'
import { fail } from '../../core/errors.ts'
import { getOrCreate, groupBy } from '../../core/groups.ts'
import { runToEnd, type StepsResult } from '../../core/incremental-sum.ts'
import { rowById } from '../../core/row-index.ts'
import { findById, wholeOr0 } from '../../core/validate.ts'
import { addSums, type Sums, zeroSums } from '../../receipts/amounts.ts'
import { isOrderTax } from '../../receipts/charges.ts'
import { isVoid, voidedSaleIds } from '../../receipts/figures.ts'
import { fiscalTimeZone, type LocalParts, localParts } from '../../receipts/fiscal-month.ts'
import type { ReceiptRow, RefundLine } from '../../receipts/rows.ts'
import { eachReceiptBetween } from '../../receipts/scope.ts'
import { writtenAt } from '../../receipts/written.ts'
import { lineTaxClass } from '../../sale/discounts.ts'
import type { SaleLine } from '../../sale/rows.ts'
import type { Store } from '../../schemas/stores.ts'
import { TAX_CLASSES } from '../../schemas/validators.ts'
import type { State } from '../../state/model.ts'
import { assertMonth, monthRange, nextMonth, previousMonth, zonedStart } from './months.ts'

/**
 * The regional tax that a store owes for a month. All figures are read from the receipts as they were priced, and never
 * computed again. A closed month stays as it was declared: receipts that arrive later count in the first month that is
 * still open.
 */

export const FISCAL_CLASSES = [...TAX_CLASSES, 'unclassified'] as const
export type FiscalClass = (typeof FISCAL_CLASSES)[number]

export const AMOUNT_KEYS = ['net', 'service', 'base', 'pbjt', 'otherTax', 'total'] as const
type ClassAmounts = Sums<typeof AMOUNT_KEYS>

type ReceiptLine = SaleLine | RefundLine

const refundedSale = (state: State, sale: ReceiptRow): ReceiptRow | undefined =>
  sale.type === 'REFUND' ? rowById(state.sales, sale.originalSaleId) : undefined

function refundedLine(original: ReceiptRow | undefined, line: ReceiptLine): ReceiptLine | undefined {
  if (!original || !('lineId' in line)) return undefined
  return (original.lines as readonly ReceiptLine[]).find((soldLine) => String(soldLine.id) === String(line.lineId))
}

/**
 * The class that a line was sold under. `soldLine` is the line that a refund takes back. Older lines have no class, and
 * get the current one of their item.
 */
export function lineFiscalClass(state: State, line: ReceiptLine, soldLine?: ReceiptLine): FiscalClass {
  const storedClass = [line.taxClass, soldLine?.taxClass].find((taxClass) =>
    FISCAL_CLASSES.includes(taxClass as FiscalClass),
  )
  return storedClass ?? lineTaxClass(state, { ...line, taxDetails: line.taxDetails ?? [] })
}

/** Amounts of a receipt by class. Those of refunds are positive too. */
export function receiptClasses(state: State, sale: ReceiptRow): Map<FiscalClass, ClassAmounts> {
  const original = refundedSale(state, sale)
  const pricedSale = (original ?? sale) as { serviceInTaxBase?: false }
  const classes = new Map<FiscalClass, ClassAmounts>()
  for (const line of (sale.lines ?? []) as readonly ReceiptLine[]) {
    const taxClass = lineFiscalClass(state, line, refundedLine(original, line))
    const [total, tax, service] = [wholeOr0(line.total), wholeOr0(line.tax), wholeOr0(line.serviceCharge)]
    let pbjt = 0
    for (const detail of line.taxDetails ?? []) if (isOrderTax(detail)) pbjt += wholeOr0(detail.amount)
    const net = total - tax - service
    const base = pricedSale.serviceInTaxBase === false ? net : net + service
    const amounts = getOrCreate(classes, taxClass, () => zeroSums(AMOUNT_KEYS))
    addSums(amounts, { net, service, base, pbjt, otherTax: tax - pbjt, total })
  }
  return classes
}

export interface FiscalDocument {
  sale: ReceiptRow
  kind: 'SALE' | 'REFUND' | 'VOID'
  sign: 1 | -1
  local: LocalParts
  /** Part of the figures. A sale and its void are both left out, unless the sale was already declared. */
  counted: boolean
}

const NOTHING_DECLARED: ReadonlySet<string> = new Set()

interface DocumentScope {
  storeId: string
  declaredIds?: ReadonlySet<string>
}

/**
 * Converts receipts of a store to the documents that its tax return is made of. Throws if one has no valid time. Like all
 * figures here, it yields after each receipt, so that the shop server answers tills in between.
 */
export function* fiscalDocuments(
  state: State,
  receipts: Iterable<ReceiptRow>,
  { storeId, declaredIds = NOTHING_DECLARED }: DocumentScope,
): Generator<void, FiscalDocument[]> {
  const timeZone = fiscalTimeZone(state, storeId)
  const voided = voidedSaleIds(state)
  const documents: FiscalDocument[] = []
  for (const sale of receipts) {
    yield
    if (sale.storeId !== storeId || (sale.type !== 'SALE' && sale.type !== 'REFUND')) continue
    const isVoidReceipt = isVoid(sale)
    documents.push({
      sale,
      kind: isVoidReceipt ? 'VOID' : sale.type,
      sign: sale.type === 'REFUND' ? -1 : 1,
      local: localParts(writtenAt(sale), timeZone),
      counted: isVoidReceipt ? declaredIds.has(sale.originalSaleId) : !voided.has(sale.id) || declaredIds.has(sale.id),
    })
  }
  return documents
}

interface ClassRow extends ClassAmounts {
  taxClass: FiscalClass
  documents: number
}

const emptyFlow = () => ({ count: 0, ...zeroSums(AMOUNT_KEYS) })

/** Sums up documents by tax class, and counts sales, refunds and voids. */
export function* summarise(state: State, documents: readonly FiscalDocument[]) {
  const classes = new Map<FiscalClass, ClassRow>()
  const [sales, refunds] = [emptyFlow(), emptyFlow()]
  const voids = { count: 0, total: 0 }
  const totals = zeroSums(AMOUNT_KEYS)
  let nonTaxableBase = 0
  for (const { sale, kind, sign, counted } of documents) {
    yield
    if (!counted) {
      if (kind !== 'VOID') continue
      voids.count += 1
      voids.total += wholeOr0(sale.total)
      continue
    }
    const flow = sign > 0 ? sales : refunds
    flow.count += 1
    for (const [taxClass, amounts] of receiptClasses(state, sale)) {
      const row = getOrCreate(classes, taxClass, () => ({ taxClass, documents: 0, ...zeroSums(AMOUNT_KEYS) }))
      row.documents += 1
      addSums(row, amounts, sign)
      addSums(totals, amounts, sign)
      addSums(flow, amounts)
      if (amounts.pbjt === 0) nonTaxableBase += sign * amounts.base
    }
  }
  return {
    classes: FISCAL_CLASSES.flatMap((taxClass) => classes.get(taxClass) ?? []),
    sales,
    refunds,
    voids,
    totals: { ...totals, taxableBase: totals.base - nonTaxableBase, nonTaxableBase },
  }
}

/** A closed month, with the figures that were declared. */
export interface Closure {
  month: string
  saleIds: readonly string[]
  /** Number of receipts that the history had when the month was closed. */
  seq?: number
  totals?: { base: number; pbjt: number }
}

export function requireFiscalStore(state: State, storeId: unknown): Store {
  return findById(state.stores, storeId) ?? fail('UNKNOWN_STORE', 'Unknown fiscal store')
}

export function idsDeclaredInOtherMonths(closures: readonly Closure[], month: string): Set<string> {
  return new Set(closures.flatMap((closure) => (closure.month === month ? [] : closure.saleIds)))
}

/** True if the sale was made since the plugin was turned on: the lines of older ones have no tax class. */
export const hasTaxClass = (sale: ReceiptRow): boolean =>
  (sale.lines as readonly ReceiptLine[] | undefined)?.some((line) => line.taxClass) === true

/**
 * Documents that a month declares: its own, and those of closed months that arrived late. A closed month keeps those
 * that it declared.
 */
function* monthDocuments(
  state: State,
  { storeId, month, closures }: { storeId: string; month: string; closures: readonly Closure[] },
): Generator<void, FiscalDocument[]> {
  const declaredIds = idsDeclaredInOtherMonths(closures, month)
  const closed = new Set(closures.map((closure) => closure.month))
  const ownClosure = closures.find((closure) => closure.month === month)
  const timeZone = fiscalTimeZone(state, storeId)
  const receiptsSince = (firstMonth: string) =>
    eachReceiptBetween(state, monthRange(firstMonth, timeZone).from, monthRange(month, timeZone).to)
  // Each closing covered all receipts that had arrived by then.
  const coveredCount = Math.max(0, ...closures.map(({ seq = 0 }) => seq))
  const lateIds = new Set<string>()
  const undeclared = new Map<string, ReceiptRow>()
  function addReceipt(row: ReceiptRow | undefined): void {
    if (row && !declaredIds.has(row.id)) undeclared.set(row.id, row)
    if (row && isVoid(row)) addReceipt(rowById(state.sales, row.originalSaleId))
  }
  for (let place = coveredCount || state.sales.length; place < state.sales.length; place++) {
    yield
    const row = state.sales[place] as ReceiptRow
    if (hasTaxClass(row)) lateIds.add(row.id)
    if (!ownClosure) addReceipt(row)
  }
  for (const id of ownClosure?.saleIds ?? []) {
    yield
    addReceipt(rowById(state.sales, id))
  }
  const firstMonth = coveredCount ? month : ([month, ...closed].sort()[0] ?? month)
  for (const row of ownClosure ? [] : receiptsSince(firstMonth)) {
    yield
    addReceipt(row)
  }
  // Months before the first closed one are never closed, so a receipt of theirs that arrives later is late as well.
  const firstClosedMonth = [...closed].sort()[0] ?? ''
  const isLate = ({ sale, local }: FiscalDocument) =>
    closed.has(local.month) || (local.month < firstClosedMonth && lateIds.has(sale.id))
  /** The month in which a late receipt counts. */
  const firstOpenMonth = (lateMonth: string) => {
    let openMonth = lateMonth < firstClosedMonth ? firstClosedMonth : lateMonth
    while (closed.has(openMonth)) openMonth = nextMonth(openMonth)
    return openMonth
  }
  const documents = yield* fiscalDocuments(state, undeclared.values(), { storeId, declaredIds })
  const declaredHere = documents.filter(
    (document) =>
      ownClosure || (isLate(document) ? firstOpenMonth(document.local.month) : document.local.month) === month,
  )
  // A voided sale is listed in the month of its void.
  const voids = new Set(declaredHere.flatMap(({ sale }) => (isVoid(sale) ? sale.originalSaleId : [])))
  return declaredHere.filter(({ sale, kind, counted }) => counted || kind !== 'SALE' || voids.has(sale.id))
}

/** The figures of a store's monthly return. */
export function* recapSteps(
  state: State,
  { storeId, month: requestedMonth, closures = [] }: { storeId: string; month: string; closures?: readonly Closure[] },
) {
  const month = assertMonth(requestedMonth)
  const store = requireFiscalStore(state, storeId)
  const timeZone = fiscalTimeZone(state, storeId)
  const documents = yield* monthDocuments(state, { storeId, month, closures })
  const ownFigures = yield* summarise(
    state,
    documents.filter(({ local }) => local.month === month),
  )
  const lateDocuments = documents.filter(({ local }) => local.month !== month)
  const lateFigures = yield* summarise(state, lateDocuments)
  const totals = { ...ownFigures.totals }
  addSums(totals, lateFigures.totals)
  const previousClosure = closures.find((closure) => closure.month === previousMonth(month))
  const { base = 0, pbjt = 0 } = previousClosure?.totals ?? {}
  return {
    storeId,
    storeName: store.name || storeId,
    npwpd: store.taxRegistration?.npwpd ?? '',
    nitku: store.taxRegistration?.nitku ?? '',
    month,
    timeZone,
    ...monthRange(month, timeZone),
    currency: state.settings.currency || 'IDR',
    ...ownFigures,
    /** Late receipts of closed months, which count in this one. */
    regularisation: {
      months: [...new Set(lateDocuments.map(({ local }) => local.month))].sort(),
      documents: lateDocuments.filter(({ counted }) => counted).length,
      classes: lateFigures.classes,
      totals: lateFigures.totals,
    },
    declared: totals,
    previous: previousClosure?.totals
      ? { month: previousClosure.month, base, pbjt, change: { base: totals.base - base, pbjt: totals.pbjt - pbjt } }
      : null,
    saleIds: documents.map(({ sale }) => sale.id).sort(),
  }
}

export type FiscalRecap = StepsResult<typeof recapSteps>

export const fiscalRecap = (...scope: Parameters<typeof recapSteps>): FiscalRecap => runToEnd(recapSteps(...scope))

/** The documents of a period, both days included. Closed months make no difference here. */
export function* documentsBetween(
  state: State,
  scope: { storeId: string; from: string; to: string },
): Generator<void, FiscalDocument[]> {
  const { storeId, from, to } = scope
  const timeZone = fiscalTimeZone(state, storeId)
  const receipts = eachReceiptBetween(state, zonedStart(from, timeZone), zonedStart(shiftDay(to, 1), timeZone))
  const documents = yield* fiscalDocuments(state, receipts, { storeId })
  return documents.filter(({ local }) => local.date >= from && local.date <= to)
}

export function* dailySteps(state: State, scope: { storeId: string; from: string; to: string }) {
  const days = [...groupBy(yield* documentsBetween(state, scope), ({ local }) => local.date)]
  const rows = []
  for (const [date, documents] of days.sort(([a], [b]) => (a < b ? -1 : 1))) {
    const { classes, sales, refunds, voids, totals } = yield* summarise(state, documents)
    rows.push({ date, classes, sales: sales.count, refunds: refunds.count, voids: voids.count, totals })
  }
  return rows
}
