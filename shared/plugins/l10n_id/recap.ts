import { shiftDay } from '../../core/business-day.ts'
import { fail } from '../../core/errors.ts'
import { groupBy } from '../../core/groups.ts'
import { inListOrder, rowById } from '../../core/row-index.ts'
import { findById } from '../../core/validate.ts'
import { addSums, getOrCreate, type Sums, zeroSums } from '../../receipts/amounts.ts'
import { isOrderTax } from '../../receipts/charges.ts'
import { isVoid, voidedSaleIds } from '../../receipts/figures.ts'
import { fiscalTimeZone, type LocalParts, localParts } from '../../receipts/fiscal-month.ts'
import type { ReceiptRow, RefundLine } from '../../receipts/rows.ts'
import { receiptsBetween } from '../../receipts/scope.ts'
import { writtenAt } from '../../receipts/written.ts'
import { lineTaxClass } from '../../sale/discounts.ts'
import type { SaleLine } from '../../sale/rows.ts'
import type { Store } from '../../schemas/stores.ts'
import { TAX_CLASSES } from '../../schemas/validators.ts'
import type { State } from '../../state/model.ts'
import { assertMonth, monthRange, nextMonth, previousMonth, zonedStart } from './months.ts'

/**
 * What a store owes its region for a month. Each figure is read from the receipts as they were priced; none is worked out
 * again. A month that was closed stays as it was declared: what comes late counts in the first month that is still open.
 */

export const FISCAL_CLASSES = [...TAX_CLASSES, 'unclassified'] as const
export type FiscalClass = (typeof FISCAL_CLASSES)[number]

export const AMOUNTS = ['net', 'service', 'base', 'pbjt', 'otherTax', 'total'] as const
type ClassAmounts = Sums<typeof AMOUNTS>

/** A figure that is no whole number counts for nothing. */
export const whole = (value: unknown): number => (Number.isSafeInteger(value) ? (value as number) : 0)

type ReceiptLine = SaleLine | RefundLine

const refundedSale = (state: State, sale: ReceiptRow): ReceiptRow | undefined =>
  sale.type === 'REFUND' ? rowById(state.sales, sale.originalSaleId) : undefined

function refundedLine(original: ReceiptRow | undefined, line: ReceiptLine): ReceiptLine | undefined {
  if (!original || !('lineId' in line)) return undefined
  return (original.lines as readonly ReceiptLine[]).find((sold) => String(sold.id) === String(line.lineId))
}

/** The class that a line was sold under; older lines are classed as the catalogue has them today. */
export function lineFiscalClass(state: State, line: ReceiptLine, refunded?: ReceiptLine): FiscalClass {
  const frozen = [line.taxClass, refunded?.taxClass].find((taxClass) =>
    FISCAL_CLASSES.includes(taxClass as FiscalClass),
  )
  return frozen ?? lineTaxClass(state, { ...line, taxDetails: line.taxDetails ?? [] })
}

/** The amounts of a receipt by class, none with a sign. */
export function receiptClasses(state: State, sale: ReceiptRow): Map<FiscalClass, ClassAmounts> {
  const original = refundedSale(state, sale)
  const priced = (original ?? sale) as { serviceInTaxBase?: false }
  const classes = new Map<FiscalClass, ClassAmounts>()
  for (const line of (sale.lines ?? []) as readonly ReceiptLine[]) {
    const taxClass = lineFiscalClass(state, line, refundedLine(original, line))
    const [total, tax, service] = [whole(line.total), whole(line.tax), whole(line.serviceCharge)]
    let pbjt = 0
    for (const detail of line.taxDetails ?? []) if (isOrderTax(detail)) pbjt += whole(detail.amount)
    const net = total - tax - service
    const base = priced.serviceInTaxBase === false ? net : net + service
    const amounts = getOrCreate(classes, taxClass, () => zeroSums(AMOUNTS))
    addSums(amounts, { net, service, base, pbjt, otherTax: tax - pbjt, total })
  }
  return classes
}

interface FiscalDocument {
  sale: ReceiptRow
  kind: 'SALE' | 'REFUND' | 'VOID'
  sign: 1 | -1
  local: LocalParts
  /** Whether it is part of the figures: a sale and its void cancel each other out, unless the sale was declared. */
  counted: boolean
}

const NOTHING_DECLARED: ReadonlySet<string> = new Set()

interface DocumentScope {
  storeId: string
  declared?: ReadonlySet<string>
}

/** What some receipts are for the tax office. One without a time is refused where its day is asked for. */
export function fiscalDocuments(
  state: State,
  receipts: Iterable<ReceiptRow>,
  { storeId, declared = NOTHING_DECLARED }: DocumentScope,
): FiscalDocument[] {
  const timeZone = fiscalTimeZone(state, storeId)
  const voided = voidedSaleIds(state)
  const documents: FiscalDocument[] = []
  for (const sale of receipts) {
    if (sale.storeId !== storeId || (sale.type !== 'SALE' && sale.type !== 'REFUND')) continue
    const isOwnVoid = isVoid(sale)
    documents.push({
      sale,
      kind: isOwnVoid ? 'VOID' : sale.type,
      sign: sale.type === 'REFUND' ? -1 : 1,
      local: localParts(writtenAt(sale), timeZone),
      counted: isOwnVoid ? declared.has(sale.originalSaleId) : !voided.has(sale.id) || declared.has(sale.id),
    })
  }
  return documents
}

interface ClassRow extends ClassAmounts {
  taxClass: FiscalClass
  documents: number
}

const noFlow = () => ({ count: 0, ...zeroSums(AMOUNTS) })

/** Sums up some documents. */
export function summarise(state: State, documents: readonly FiscalDocument[]) {
  const classes = new Map<FiscalClass, ClassRow>()
  const [sales, refunds] = [noFlow(), noFlow()]
  const voids = { count: 0, total: 0 }
  const totals = zeroSums(AMOUNTS)
  let nonTaxableBase = 0
  for (const { sale, kind, sign, counted } of documents) {
    if (!counted) {
      if (kind !== 'VOID') continue
      voids.count += 1
      voids.total += whole(sale.total)
      continue
    }
    const flow = sign > 0 ? sales : refunds
    flow.count += 1
    for (const [taxClass, amounts] of receiptClasses(state, sale)) {
      const row = getOrCreate(classes, taxClass, () => ({ taxClass, documents: 0, ...zeroSums(AMOUNTS) }))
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

/** A month that was closed, with what it declared. */
export interface Closure {
  month: string
  saleIds: readonly string[]
  /** The last receipt that it covers, in the order of the history. */
  seq?: number
  totals?: { base: number; pbjt: number }
}

export function fiscalStore(state: State, storeId: unknown): Store {
  return findById(state.stores, storeId) ?? fail('UNKNOWN_STORE', 'Unknown fiscal store')
}

export function declaredElsewhere(closures: readonly Closure[], month: string): Set<string> {
  return new Set(closures.flatMap((closure) => (closure.month === month ? [] : closure.saleIds)))
}

/** Whether a receipt was written while the shop declared its taxes here. */
export const isTaxed = (sale: ReceiptRow): boolean =>
  (sale.lines as readonly ReceiptLine[] | undefined)?.some((line) => line.taxClass) === true

/** The documents that a month declares: its own, and those that came too late for theirs. */
function takenDocuments(
  state: State,
  { storeId, month, closures }: { storeId: string; month: string; closures: readonly Closure[] },
): FiscalDocument[] {
  const declared = declaredElsewhere(closures, month)
  const closed = new Set(closures.map((closure) => closure.month))
  const own = closures.find((closure) => closure.month === month)
  const timeZone = fiscalTimeZone(state, storeId)
  const since = (first: string) =>
    receiptsBetween(state, monthRange(first, timeZone).from, monthRange(month, timeZone).to)
  // Each closing took all that had come by then.
  const covered = Math.max(0, ...closures.map(({ seq = 0 }) => seq))
  const sinceClosing = covered ? state.sales.slice(covered) : []
  const receipts = own
    ? own.saleIds.flatMap((id) => rowById(state.sales, id) ?? [])
    : covered
      ? [...since(month), ...sinceClosing]
      : since([month, ...closed].sort()[0] ?? month)
  const withVoided = receipts.flatMap((row) =>
    isVoid(row) ? [row, rowById(state.sales, row.originalSaleId) ?? row] : row,
  )
  const open = inListOrder(state.sales, withVoided).filter(({ id }) => !declared.has(id))
  // Nobody closes a month before the first that was closed: a receipt that comes of one since is late as well.
  const first = [...closed].sort()[0] ?? ''
  const lateIds = new Set(sinceClosing.filter(isTaxed).map(({ id }) => id))
  const isLate = ({ sale, local }: FiscalDocument) =>
    closed.has(local.month) || (local.month < first && lateIds.has(sale.id))
  /** The month in which a receipt of a closed one counts. */
  const openAfter = (late: string) => {
    let next = late < first ? first : late
    while (closed.has(next)) next = nextMonth(next)
    return next
  }
  const documents = fiscalDocuments(state, open, { storeId, declared })
  const taken = documents.filter(
    (document) => own || (isLate(document) ? openAfter(document.local.month) : document.local.month) === month,
  )
  // A voided sale goes with its void: it comes back in the month of that one.
  const voids = new Set(taken.flatMap(({ sale }) => (isVoid(sale) ? sale.originalSaleId : [])))
  return taken.filter(({ sale, kind, counted }) => counted || kind !== 'SALE' || voids.has(sale.id))
}

/** The figures of a store's monthly return. */
export function fiscalRecap(
  state: State,
  { storeId, month: asked, closures = [] }: { storeId: string; month: string; closures?: readonly Closure[] },
) {
  const month = assertMonth(asked)
  const store = fiscalStore(state, storeId)
  const timeZone = fiscalTimeZone(state, storeId)
  const taken = takenDocuments(state, { storeId, month, closures })
  const own = summarise(
    state,
    taken.filter(({ local }) => local.month === month),
  )
  const late = taken.filter(({ local }) => local.month !== month)
  const carried = summarise(state, late)
  const totals = { ...own.totals }
  addSums(totals, carried.totals)
  const before = closures.find((closure) => closure.month === previousMonth(month))
  const { base = 0, pbjt = 0 } = before?.totals ?? {}
  return {
    storeId,
    storeName: store.name || storeId,
    npwpd: store.taxRegistration?.npwpd ?? '',
    nitku: store.taxRegistration?.nitku ?? '',
    month,
    timeZone,
    ...monthRange(month, timeZone),
    currency: state.settings.currency || 'IDR',
    ...own,
    /** Receipts of months already closed, which count in this one. */
    regularisation: {
      months: [...new Set(late.map(({ local }) => local.month))].sort(),
      documents: late.filter(({ counted }) => counted).length,
      classes: carried.classes,
      totals: carried.totals,
    },
    declared: totals,
    previous: before?.totals
      ? { month: before.month, base, pbjt, change: { base: totals.base - base, pbjt: totals.pbjt - pbjt } }
      : null,
    saleIds: taken.map(({ sale }) => sale.id).sort(),
  }
}

export type FiscalRecap = ReturnType<typeof fiscalRecap>

/** The documents of a period, both days included, with nothing declared yet. */
export function documentsBetween(state: State, scope: { storeId: string; from: string; to: string }): FiscalDocument[] {
  const { storeId, from, to } = scope
  const timeZone = fiscalTimeZone(state, storeId)
  const receipts = receiptsBetween(state, zonedStart(from, timeZone), zonedStart(shiftDay(to, 1), timeZone))
  return fiscalDocuments(state, receipts, { storeId }).filter(({ local }) => local.date >= from && local.date <= to)
}

export function fiscalDaily(state: State, scope: { storeId: string; from: string; to: string }) {
  return [...groupBy(documentsBetween(state, scope), ({ local }) => local.date)]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([date, documents]) => {
      const { classes, sales, refunds, voids, totals } = summarise(state, documents)
      return { date, classes, sales: sales.count, refunds: refunds.count, voids: voids.count, totals }
    })
}
