import { menuPartShares } from '../catalogue/menu-parts.ts'
import { dayWindow, isDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { rowsWith } from '../core/row-index.ts'
import { DAY_MS, dayInUtc, previousDayInUtc } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import { PROOF_EXPORT_COLUMNS, proofCells, saleHasProof } from '../payments/review.ts'
import { saleCharges } from '../receipts/charges.ts'
import { correctedSale } from '../receipts/records.ts'
import type { EffectiveSale, PaymentCorrection, ReceiptRow, RefundLine, RefundRow } from '../receipts/rows.ts'
import { receiptsBetween } from '../receipts/scope.ts'
import { lineTaxClass } from '../sale/discounts.ts'
import type { SaleLine, TipShare } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { createAccountNameLookup } from '../value/describe-move.ts'

/**
 * Receipts as rows of cells for the accountant, the same from a device and from the shop server. A refund has negative
 * amounts. Whoever writes the file guards its text.
 */

type Cell = string | number
export type CellRow = Cell[]

/** New columns go at the end: nobody's spreadsheet breaks. */
export const SALES_EXPORT_HEADER = [
  'Receipt',
  'Type',
  'Original receipt',
  'Date',
  'Store',
  'Customer',
  'Subtotal',
  'Discount',
  'Tax',
  'Service charge',
  'PB1',
  'Other tax',
  'Total',
  'Refunded',
  'Surcharge',
  'Payments',
  'Method changed',
  'tax_class',
  'order_tax',
  'prices_include',
] as const

/** Each group stands in a file only when one of its receipts needs it. */
export const ORDER_TYPE_EXPORT_COLUMNS = ['order_type', 'external_ref'] as const
export const TIP_EXPORT_COLUMNS = ['tip', 'tip_staff'] as const
export const PSP_EXPORT_COLUMNS = ['intent_id', 'provider_ref'] as const
const ACCOUNT_EXPORT_COLUMNS = ['account'] as const

export const SALES_LINES_EXPORT_HEADER = [
  'Receipt',
  'Type',
  'Date',
  'Store',
  'Line',
  'Item id',
  'Item',
  'Variant',
  'Category',
  'Quantity',
  'Net',
  'Tax',
  'Total',
  'menuItemId',
  'Menu step',
] as const

type NameOf = (id: string | null | undefined) => string
const itself: NameOf = (id) => id ?? ''

/** Older receipts say when they were made in other words. */
type Dated = { createdAt?: string; date?: string }
const madeAt = (row: ReceiptRow) => (row as Dated).createdAt ?? row.at

/** The receipts of some calendar days in the shops' own zone, whatever day start a shop has. */
export function salesInRange(
  sales: readonly ReceiptRow[],
  { from, to, storeId }: { from?: string; to?: string; storeId?: string },
): ReceiptRow[] {
  const window = (day: string) => (isDay(day) ? dayWindow(day) : fail('INVALID_FILTER', 'from and to must be days'))
  const start = from ? window(from).start : null
  const end = to ? window(to).end : null
  const near = [
    previousDayInUtc(start ?? Number.NEGATIVE_INFINITY),
    dayInUtc((end ?? Number.POSITIVE_INFINITY) + DAY_MS),
  ] as const
  return receiptsBetween({ sales: sales as ReceiptRow[] }, ...near).filter((row) => {
    if (storeId && row.storeId && row.storeId !== storeId) return false
    const stamp = Date.parse(madeAt(row) ?? (row as Dated).date ?? '')
    return Number.isNaN(stamp) ? start === null : (start === null || stamp >= start) && (end === null || stamp < end)
  })
}

interface SalesExportOptions {
  /** Every receipt known, for what was refunded since. */
  allSales?: readonly ReceiptRow[]
  store?: NameOf
  customer?: NameOf
  corrections?: PaymentCorrection[]
  state?: State | null
}

const signOf = (row: ReceiptRow) => (row.type === 'REFUND' ? -1 : 1)
const signed = (sign: number, amount: number | undefined) => sign * (amount ?? 0) || 0
const numberOf = (row: ReceiptRow) => (row.type === 'REFUND' ? undefined : row.number) || row.id

/** A sale's tips, those added later too; a refund's are what it gave back. */
function tipsOf(receipt: ReceiptRow, state: State | null): { tip: number; staff: TipShare[] } {
  const later = receipt.type === 'SALE' ? rowsWith(state?.tips, 'saleId', receipt.id) : []
  const shares = new Map<string, number>()
  for (const { staffId, amount } of [...(receipt.tipStaff ?? []), ...later.flatMap((row) => row.staff)]) {
    shares.set(staffId, (shares.get(staffId) ?? 0) + amount)
  }
  return {
    tip: (receipt.tip ?? 0) + later.reduce((total, row) => total + row.amount, 0),
    staff: [...shares].map(([staffId, amount]) => ({ staffId, amount })),
  }
}

function tipCells(receipt: ReceiptRow, state: State | null): CellRow {
  const { tip, staff } = tipsOf(receipt, state)
  const sign = signOf(receipt)
  return [tip ? sign * tip : '', staff.map((share) => `${share.staffId} ${sign * share.amount}`).join(' + ')]
}

function taxClassesOf(receipt: ReceiptRow, state: State | null): string {
  const classes = receipt.lines.map((line) => line.taxClass ?? (state && lineTaxClass(state, line)) ?? '')
  return [...new Set(classes.filter(Boolean))].sort().join('|')
}

function baseCells(
  receipt: ReceiptRow,
  paid: EffectiveSale | RefundRow,
  refunded: number,
  { store = itself, customer = itself, state = null }: SalesExportOptions,
): CellRow {
  const sign = signOf(receipt)
  const { serviceCharge, pb1Total, otherTax } = saleCharges(receipt)
  const payments = paid.payments.map((row) => `${row.name || row.methodId} ${signed(sign, row.amount)}`)
  return [
    numberOf(receipt),
    receipt.type ?? 'SALE',
    receipt.type === 'REFUND' ? receipt.originalSaleId : '',
    madeAt(receipt) ?? '',
    store(receipt.storeId),
    customer(receipt.customerId),
    signed(sign, receipt.subtotal),
    receipt.discount ?? 0,
    signed(sign, receipt.tax),
    signed(sign, serviceCharge),
    signed(sign, pb1Total),
    signed(sign, otherTax),
    signed(sign, receipt.total),
    refunded,
    signed(sign, paid.surcharge),
    payments.join(' + '),
    'corrected' in paid ? (paid.corrected?.at ?? '') : '',
    taxClassesOf(receipt, state),
    signed(sign, pb1Total),
    receipt.pricesInclude ?? 'none',
  ]
}

/** The names of order types as sales froze them: a refund has only the id. */
function orderTypeNames(sales: readonly ReceiptRow[]): Map<string, string> {
  const names = new Map<string, string>()
  for (const row of sales) {
    const frozen = row.type === 'SALE' ? row.orderType : undefined
    if (frozen && row.orderTypeId) names.set(row.orderTypeId, frozen.name || frozen.key || '')
  }
  return names
}

const externalRef = (row: ReceiptRow) => (row.type === 'SALE' ? (row.externalRef ?? '') : '')
const attempts = (row: ReceiptRow) => row.payments.filter((payment) => payment.attemptId)

/** The receipts CSV: a header, then one row for each receipt. */
export function salesExportRows(sales: readonly ReceiptRow[], options: SalesExportOptions = {}): CellRow[] {
  const { allSales = sales, corrections = [], state = null } = options
  const refunded = new Map<string, number>()
  for (const row of allSales) {
    if (row.type !== 'REFUND') continue
    refunded.set(row.originalSaleId, (refunded.get(row.originalSaleId) ?? 0) + row.total)
  }
  const typeNames = orderTypeNames(allSales)
  const paidOf = (row: ReceiptRow) =>
    row.type === 'REFUND' ? row : correctedSale({ paymentCorrections: corrections }, row)
  const accountOf = state ? createAccountNameLookup(state) : undefined
  /** The rooms and companies that a receipt charges. */
  const accountsOf = (row: ReceiptRow) => {
    const names = paidOf(row).payments.map((payment) => accountOf?.(row, payment) ?? '')
    return [...new Set(names.filter(Boolean))]
  }
  const typeCells = (row: ReceiptRow): CellRow => {
    const id = row.orderTypeId ?? ''
    return [
      (row.type === 'SALE' && (row.orderType?.name || row.orderType?.key)) || typeNames.get(id) || id,
      externalRef(row),
    ]
  }
  const groups: ReadonlyArray<{
    columns: readonly string[]
    needs: (row: ReceiptRow) => boolean
    cells: (row: ReceiptRow) => CellRow
  }> = [
    {
      columns: ORDER_TYPE_EXPORT_COLUMNS,
      needs: (row) => Boolean(row.orderTypeId || externalRef(row)),
      cells: typeCells,
    },
    {
      columns: TIP_EXPORT_COLUMNS,
      needs: (row) => Boolean(row.tip) || (row.type === 'SALE' && rowsWith(state?.tips, 'saleId', row.id).length > 0),
      cells: (row) => tipCells(row, state),
    },
    {
      columns: PROOF_EXPORT_COLUMNS,
      needs: (row) => state !== null && saleHasProof(state, row),
      cells: (row) => (state ? proofCells(state, row) : []),
    },
    {
      columns: PSP_EXPORT_COLUMNS,
      needs: (row) => attempts(row).length > 0,
      cells: (row) => [
        attempts(row)
          .map((payment) => payment.attemptId)
          .join('|'),
        attempts(row)
          .map((payment) => payment.reference ?? '')
          .join('|'),
      ],
    },
    {
      columns: ACCOUNT_EXPORT_COLUMNS,
      needs: (row) => accountsOf(row).length > 0,
      cells: (row) => [accountsOf(row).join('|')],
    },
  ]
  const needed = groups.filter((group) => sales.some(group.needs))
  return [
    [...SALES_EXPORT_HEADER, ...needed.flatMap((group) => group.columns)],
    ...sales.map((row) => [
      ...baseCells(row, paidOf(row), refunded.get(row.id) ?? 0, options),
      ...needed.flatMap((group) => group.cells(row)),
    ]),
  ]
}

/** The same with all that a shop knows of them, and its names for stores and customers. */
export function shopExportRows(state: State, sales: readonly ReceiptRow[], allSales = state.sales): CellRow[] {
  const nameIn = (rows: ReadonlyArray<{ id: string; name: string }>) => (id: string | null | undefined) =>
    findById(rows, id)?.name ?? id ?? ''
  const names = { store: nameIn(state.stores), customer: nameIn(state.customers) }
  return salesExportRows(sales, { allSales, corrections: state.paymentCorrections ?? [], state, ...names })
}

interface LinesExportOptions {
  allSales?: readonly ReceiptRow[]
  store?: NameOf
  category?: NameOf
}

/**
 * The receipt-lines CSV: one row for each line, a set menu split into what was chosen in it.
 * @public
 */
export function salesLineExportRows(sales: readonly ReceiptRow[], options: LinesExportOptions = {}): CellRow[] {
  const { allSales = sales, store = itself, category = itself } = options
  const sold = new Map(allSales.flatMap((row) => (row.type === 'REFUND' ? [] : [[row.id, row.lines] as const])))

  function lineRows(receipt: ReceiptRow, line: SaleLine | RefundLine): CellRow[] {
    const sign = signOf(receipt)
    const lineId = 'lineId' in line ? line.lineId : line.id
    const head = [numberOf(receipt), receipt.type ?? 'SALE', madeAt(receipt) ?? '', store(receipt.storeId), lineId]
    const original =
      receipt.type === 'REFUND'
        ? sold.get(receipt.originalSaleId)?.find((other) => String(other.id) === String(lineId))
        : (line as SaleLine)
    const parts = menuPartShares(line, original)
    if (parts) {
      return parts.map((part) => [
        ...head,
        part.itemId,
        part.name,
        part.variantName ?? '',
        category(part.categoryId),
        signed(sign, part.quantity),
        signed(sign, part.net),
        signed(sign, part.tax),
        signed(sign, part.total),
        part.menuItemId,
        part.stepName,
      ])
    }
    return [
      [
        ...head,
        line.itemId,
        line.name || line.itemId,
        line.variantName ?? '',
        category(line.categoryId ?? original?.categoryId),
        signed(sign, line.quantity),
        signed(sign, line.taxable ?? line.total),
        signed(sign, line.tax),
        signed(sign, line.total),
        '',
        '',
      ],
    ]
  }

  return [[...SALES_LINES_EXPORT_HEADER], ...sales.flatMap((row) => row.lines.flatMap((line) => lineRows(row, line)))]
}
