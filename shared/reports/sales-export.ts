/*
 * Turns receipts into CSV rows, either one per receipt or one per line. The receipt export is a
 * generator: it reads receipts one by one, gathers the cells of the fixed and the optional
 * columns, and drops unused optional columns once the last receipt is read. A caller can run it to
 * the end at once or pause between steps. Lookups go to the full list of receipts, so that refunds
 * and original sales are found even when they are outside the exported range. Cells are matched to
 * headers by position alone, so the two must change together.
 */
import { menuPartShares } from '../catalogue/menu-parts.ts'
import { dayWindow, isDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import { newestWith, rowById, rowsWith, valuesOf } from '../core/row-index.ts'
import { DAY_MS, dayInUtc, previousDayInUtc } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import { PROOF_EXPORT_COLUMNS, proofCells, saleHasProof } from '../payments/review.ts'
import { saleCharges } from '../receipts/charges.ts'
import { correctedSale } from '../receipts/records.ts'
import type { EffectiveSale, PaymentCorrection, ReceiptRow, RefundLine, RefundRow } from '../receipts/rows.ts'
import { eachReceiptBetween } from '../receipts/scope.ts'
import { refundOf } from '../receipts/written.ts'
import { lineTaxClass } from '../sale/discounts.ts'
import type { SaleLine, TipShare } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { createAccountNameLookup } from '../value/describe-move.ts'

/**
 * Receipts as rows of cells for the accountant, the same from a device and from the shop server. Refunds are negative,
 * except for their discount. Text is escaped when the file is written.
 */

type Cell = string | number
export type CellRow = Cell[]

/** New columns go at the end, so that nobody's spreadsheet breaks. */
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

/** Optional columns: a file has those of a group only if one of its receipts needs them. */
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

/**
 * `storedName` is the name that the receipt itself kept, for a lookup that no longer finds the id.
 */
type NameLookup = (id: string | null | undefined, storedName?: string | null) => string
const idAsName: NameLookup = (id) => id ?? ''

/** Older receipts have their time in other fields. */
type LegacyDates = { createdAt?: string; date?: string }
const receiptTime = (row: ReceiptRow) => (row as LegacyDates).createdAt ?? row.at

interface ReceiptRange {
  from?: string
  to?: string
  storeId?: string
}

/**
 * Receipts from the day `from` to the day `to`, and null for each other one that it reads. Both are calendar days in Bali,
 * whatever time zone and day start a shop has.
 */
function* eachSaleInRange(
  sales: readonly ReceiptRow[],
  { from, to, storeId }: ReceiptRange,
): Generator<ReceiptRow | null> {
  // An invalid day is refused here, when the generator takes its first step and not when it is
  // created.
  const window = (day: string) => (isDay(day) ? dayWindow(day) : fail('INVALID_FILTER', 'from and to must be days'))
  const start = from ? window(from).start : null
  const end = to ? window(to).end : null
  // A rough choice by UTC day, one day wider at each end because Bali's days don't match UTC's: 1
  // May there begins at 16:00 UTC on 30 April. The exact comparison follows in the loop.
  const nearbyDays = [
    previousDayInUtc(start ?? Number.NEGATIVE_INFINITY),
    dayInUtc((end ?? Number.POSITIVE_INFINITY) + DAY_MS),
  ] as const
  for (const row of eachReceiptBetween({ sales: sales as ReceiptRow[] }, ...nearbyDays)) {
    // A receipt without any of the three times parses the empty string, which gives NaN.
    const stamp = Date.parse(receiptTime(row) ?? (row as LegacyDates).date ?? '')
    // The end is exclusive: a receipt at exactly midnight belongs to the next day.
    const isInRange = (start === null || stamp >= start) && (end === null || stamp < end)
    // A receipt that has no store passes the filter for any store.
    const isOfShop = !storeId || !row.storeId || row.storeId === storeId
    // Every comparison with NaN is false, so undated receipts need their own rule: they are kept
    // unless `from` is given, whatever `to` says. Null still goes out for a rejected receipt,
    // which lets the caller pause during a long search.
    yield isOfShop && (Number.isNaN(stamp) ? start === null : isInRange) ? row : null
  }
}

/** @public */
export const salesInRange = (...scope: Parameters<typeof eachSaleInRange>): ReceiptRow[] =>
  [...eachSaleInRange(...scope)].filter((row) => row !== null)

interface SalesExportOptions {
  /** All known receipts, to find later refunds of the exported ones. */
  allSales?: readonly ReceiptRow[]
  store?: NameLookup
  customer?: NameLookup
  /**
   * Without these, the payments are exported without later changes of method.
   */
  corrections?: PaymentCorrection[]
  /**
   * Needed for later tips, proofs, account names, and tax classes that a line didn't store.
   */
  state?: State | null
}

const signOf = (row: ReceiptRow) => (row.type === 'REFUND' ? -1 : 1)
/**
 * For a refund, -1 * 0 is -0 in JavaScript; `|| 0` turns that into a plain 0.
 */
const signedAmount = (sign: number, amount: number | undefined) => sign * (amount ?? 0) || 0
const receiptNumber = (row: ReceiptRow) => (row.type === 'REFUND' ? undefined : row.number) || row.id

/** Tips of a sale, including later ones, or those that a refund gave back. */
function receiptTips(receipt: ReceiptRow, state: State | null): { tip: number; staff: TipShare[] } {
  // Later tips are looked up for sales only; a refund has what it gave back in its own fields.
  const laterTips = receipt.type === 'SALE' ? rowsWith(state?.tips, 'saleId', receipt.id) : []
  const shares = new Map<string, number>()
  // Shares are merged by person: 5,000 at the sale and 3,000 later become a single share of 8,000.
  for (const { staffId, amount } of [...(receipt.tipStaff ?? []), ...laterTips.flatMap((row) => row.staff)]) {
    shares.set(staffId, (shares.get(staffId) ?? 0) + amount)
  }
  return {
    tip: (receipt.tip ?? 0) + laterTips.reduce((total, row) => total + row.amount, 0),
    staff: [...shares].map(([staffId, amount]) => ({ staffId, amount })),
  }
}

function tipCells(receipt: ReceiptRow, state: State | null): CellRow {
  const { tip, staff } = receiptTips(receipt, state)
  const sign = signOf(receipt)
  // No tip gives an empty cell instead of 0. On a refund both cells are negative, such as `owner
  // -5000`.
  return [tip ? sign * tip : '', staff.map((share) => `${share.staffId} ${sign * share.amount}`).join(' + ')]
}

function receiptTaxClasses(receipt: ReceiptRow, state: State | null): string {
  // The class stored on the line comes first; only a line without one is looked up in the state,
  // if there is one.
  const classes = receipt.lines.map((line) => line.taxClass ?? (state && lineTaxClass(state, line)) ?? '')
  // Sorted and without duplicates, so that the cell doesn't depend on the order of the lines.
  return [...new Set(classes.filter(Boolean))].sort().join('|')
}

/**
 * Amounts come from the receipt as written, but payments and surcharge from its corrected form.
 */
function baseCells(
  receipt: ReceiptRow,
  correctedReceipt: EffectiveSale | RefundRow,
  refundedAmount: number,
  { store = idAsName, customer = idAsName, state = null }: SalesExportOptions,
): CellRow {
  const sign = signOf(receipt)
  const { serviceCharge, pb1Total, otherTax } = saleCharges(receipt)
  const payments = correctedReceipt.payments.map(
    (row) => `${row.name || row.methodId} ${signedAmount(sign, row.amount)}`,
  )
  // These 20 cells must stay in the order of `SALES_EXPORT_HEADER`. The discount and the refunded
  // amount are the only amounts without the sign.
  return [
    receiptNumber(receipt),
    receipt.type ?? 'SALE',
    receipt.type === 'REFUND' ? receipt.originalSaleId : '',
    receiptTime(receipt) ?? '',
    store(receipt.storeId),
    customer(receipt.customerId, receipt.customerName),
    signedAmount(sign, receipt.subtotal),
    receipt.discount ?? 0,
    signedAmount(sign, receipt.tax),
    signedAmount(sign, serviceCharge),
    signedAmount(sign, pb1Total),
    signedAmount(sign, otherTax),
    signedAmount(sign, receipt.total),
    refundedAmount,
    signedAmount(sign, correctedReceipt.surcharge),
    payments.join(' + '),
    'corrected' in correctedReceipt ? (correctedReceipt.corrected?.at ?? '') : '',
    receiptTaxClasses(receipt, state),
    signedAmount(sign, pb1Total),
    receipt.pricesInclude ?? 'none',
  ]
}

const externalRef = (row: ReceiptRow) => (row.type === 'SALE' ? (row.externalRef ?? '') : '')
const providerPayments = (row: ReceiptRow) => row.payments.filter((payment) => payment.attemptId)

/** Rows of the receipts CSV: a header, then one for each receipt. Yields after each one that it reads. */
function* exportSteps(
  sales: Iterable<ReceiptRow | null>,
  options: SalesExportOptions & Required<Pick<SalesExportOptions, 'allSales'>>,
): Generator<void, CellRow[]> {
  const { allSales, corrections = [], state = null } = options
  // Collected once for the whole export, so that a receipt without refunds skips the search for
  // them.
  const refundedIds = valuesOf(allSales, refundOf)
  // Adds up several refunds of one sale: 20,000 and 30,000 give 50,000, as a positive number.
  const refundedAmount = ({ id }: ReceiptRow) =>
    refundedIds.has(id) ? sum([...newestWith(allSales, refundOf, id)], (refund) => refund.total) : 0
  // Corrections apply to sales only; a refund keeps its own payments.
  const correctedReceipt = (row: ReceiptRow) =>
    row.type === 'REFUND' ? row : correctedSale({ paymentCorrections: corrections }, row)
  const findAccountName = state ? createAccountNameLookup(state) : undefined
  /** Rooms and companies that a receipt was charged to. */
  const accountNames = (row: ReceiptRow) => {
    // Uses the corrected payments, so a sale moved to another method shows the account of that
    // method. Without a state there are no names, and the column isn't added.
    const names = correctedReceipt(row).payments.map((payment) => findAccountName?.(row, payment) ?? '')
    return [...new Set(names.filter(Boolean))]
  }
  /** The order type, and the platform's number for the order. */
  const orderTypeCells = (row: ReceiptRow): CellRow => {
    const id = row.orderTypeId ?? ''
    // A refund has only the type's id.
    const sale = id && row.type === 'REFUND' ? rowById(allSales, row.originalSaleId) : row
    // The type as stored at the sale wins over the current one, so a rename doesn't change old
    // rows. The bare id is the last resort.
    const orderType = (sale?.type === 'SALE' && sale.orderType) || findById(state?.orderTypes, id)
    return [orderType?.name || orderType?.key || id, externalRef(row)]
  }
  // Each group must return as many cells as it has columns, or the columns after it would shift.
  const columnGroups: ReadonlyArray<{
    columns: readonly string[]
    needs: (row: ReceiptRow) => boolean
    cells: (row: ReceiptRow) => CellRow
  }> = [
    {
      columns: ORDER_TYPE_EXPORT_COLUMNS,
      needs: (row) => Boolean(row.orderTypeId || externalRef(row)),
      cells: orderTypeCells,
    },
    {
      columns: TIP_EXPORT_COLUMNS,
      needs: (row) => Boolean(row.tip) || (row.type === 'SALE' && rowsWith(state?.tips, 'saleId', row.id).length > 0),
      cells: (row) => tipCells(row, state),
    },
    {
      columns: PROOF_EXPORT_COLUMNS,
      needs: (row) => state !== null && saleHasProof(state, row),
      // The empty list is never written: without a state `needs` is false, so the group isn't
      // used.
      cells: (row) => (state ? proofCells(state, row) : []),
    },
    {
      columns: PSP_EXPORT_COLUMNS,
      needs: (row) => providerPayments(row).length > 0,
      cells: (row) => [
        providerPayments(row)
          .map((payment) => payment.attemptId)
          .join('|'),
        providerPayments(row)
          .map((payment) => payment.reference ?? '')
          .join('|'),
      ],
    },
    {
      columns: ACCOUNT_EXPORT_COLUMNS,
      needs: (row) => accountNames(row).length > 0,
      cells: (row) => [accountNames(row).join('|')],
    },
  ]

  // Whether a group is used is known only after the last receipt, so cells are kept for all groups
  // and filtered afterwards.
  const usedGroups = new Set<(typeof columnGroups)[number]>()
  const receipts: CellRow[][] = []
  for (const row of sales) {
    // Comes before the null check, so that receipts outside the range also give the caller a
    // chance to pause.
    yield
    if (!row) continue
    for (const group of columnGroups) if (!usedGroups.has(group) && group.needs(row)) usedGroups.add(group)
    const cells = baseCells(row, correctedReceipt(row), refundedAmount(row), options)
    receipts.push([cells, ...columnGroups.map((group) => group.cells(row))])
  }
  // Index 0 stands for the fixed columns and the groups follow in order; `columns` and the entries
  // of `receipts` use the same indexes. If only tips are used, the second group is kept and a row
  // has 20 + 2 cells.
  const isUsed = [true, ...columnGroups.map((group) => usedGroups.has(group))]
  const columns = [SALES_EXPORT_HEADER, ...columnGroups.map((group) => group.columns)]
  const rows: CellRow[] = [columns.flatMap((names, index) => (isUsed[index] ? names : []))]
  for (const cells of receipts) {
    rows.push(cells.flatMap((values, index) => (isUsed[index] ? values : [])))
    // Building the rows is a second pass over the receipts, and can be paused like the first.
    yield
  }
  return rows
}

/**
 * Rows of the receipts CSV: a header, then one for each receipt.
 * @public
 */
export const salesExportRows = (sales: readonly ReceiptRow[], options: SalesExportOptions = {}): CellRow[] =>
  runToEnd(exportSteps(sales, { allSales: sales, ...options }))

/** Rows of the receipts CSV for a range, with the shop's payment corrections and its names for stores and customers. */
export function shopExportSteps(state: State, range: ReceiptRange): Generator<void, CellRow[]> {
  /** Receipts also have the name of a customer who was deleted since. */
  const createNameLookup =
    (rows: ReadonlyArray<{ id: string; name: string }>): NameLookup =>
    (id, storedName) =>
      rowById(rows, id)?.name ?? storedName ?? id ?? ''
  const nameLookups = { store: createNameLookup(state.stores), customer: createNameLookup(state.customers) }
  const { sales, paymentCorrections: corrections = [] } = state
  // The range limits only which receipts are exported. With the full list in `allSales`, a sale of
  // 1 May shows a refund of 3 May even in a file for 1 May alone.
  return exportSteps(eachSaleInRange(sales, range), { allSales: sales, corrections, state, ...nameLookups })
}

interface LinesExportOptions {
  allSales?: readonly ReceiptRow[]
  store?: NameLookup
  category?: NameLookup
}

/**
 * The receipt-lines CSV: one row for each line, a set menu split into what was chosen in it.
 * @public
 */
export function salesLineExportRows(sales: readonly ReceiptRow[], options: LinesExportOptions = {}): CellRow[] {
  // By default only the exported receipts are known. A refund whose sale isn't among them needs
  // `allSales` to find the line that was sold.
  const { allSales = sales, store = idAsName, category = idAsName } = options
  const linesBySale = new Map(allSales.flatMap((row) => (row.type === 'REFUND' ? [] : [[row.id, row.lines] as const])))

  function lineRows(receipt: ReceiptRow, line: SaleLine | RefundLine): CellRow[] {
    const sign = signOf(receipt)
    // A refund line points to the sold line by `lineId`, so both rows show the same number in the
    // file.
    const lineId = 'lineId' in line ? line.lineId : line.id
    const sharedCells = [
      receiptNumber(receipt),
      receipt.type ?? 'SALE',
      receiptTime(receipt) ?? '',
      store(receipt.storeId),
      lineId,
    ]
    // Ids are compared as strings, so that 1 and "1" match. The result is undefined if the sale or
    // its line isn't known.
    const soldLine =
      receipt.type === 'REFUND'
        ? linesBySale.get(receipt.originalSaleId)?.find((candidate) => String(candidate.id) === String(lineId))
        : (line as SaleLine)
    const parts = menuPartShares(line, soldLine)
    if (parts) {
      // The parts repeat the receipt's cells and the line number, so one menu line of three dishes
      // gives three rows with the same number.
      return parts.map((part) => [
        ...sharedCells,
        part.itemId,
        part.name,
        part.variantName ?? '',
        category(part.categoryId),
        signedAmount(sign, part.quantity),
        signedAmount(sign, part.net),
        signedAmount(sign, part.tax),
        signedAmount(sign, part.total),
        part.menuItemId,
        part.stepName,
      ])
    }
    // An ordinary line gives a single row. Net falls back to the total if no taxable amount was
    // stored, a refund line can take its category from the sold line, and the two empty cells fill
    // the menu columns.
    return [
      [
        ...sharedCells,
        line.itemId,
        line.name || line.itemId,
        line.variantName ?? '',
        category(line.categoryId ?? soldLine?.categoryId),
        signedAmount(sign, line.quantity),
        signedAmount(sign, line.taxable ?? line.total),
        signedAmount(sign, line.tax),
        signedAmount(sign, line.total),
        '',
        '',
      ],
    ]
  }

  // The header is copied, so that a caller who changes the rows can't alter the constant. A
  // receipt without lines adds no row.
  return [[...SALES_LINES_EXPORT_HEADER], ...sales.flatMap((row) => row.lines.flatMap((line) => lineRows(row, line)))]
}
