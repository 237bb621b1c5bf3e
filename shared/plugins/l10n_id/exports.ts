/*
 * Turns fiscal documents and ready-made recaps into rows and CSV text. A period's receipts pass
 * through two generators: `transactionSteps` returns the rows, which `fiscalCsvSteps` then writes
 * as a file, and both pause after each row so that a caller can spread the work. The monthly
 * return and the PPN table start from recaps computed elsewhere and are built in one go. The three
 * files share the same cell, line and header functions, so quoting and line ends agree between
 * them. `FISCAL_CSV_COLUMNS` decides which fields of a row reach the receipts file, and in which
 * order.
 */
import type { StepsResult } from '../../core/incremental-sum.ts'
import { rowById } from '../../core/row-index.ts'
import { wholeOr0 } from '../../core/validate.ts'
import { addSums, zeroSums } from '../../receipts/amounts.ts'
import { voidedSaleIds } from '../../receipts/figures.ts'
import { effectivePayments } from '../../receipts/records.ts'
import type { ReceiptRow } from '../../receipts/rows.ts'
import type { State } from '../../state/model.ts'
import type { PpnRecap } from './ppn.ts'
import {
  AMOUNT_KEYS,
  documentsBetween,
  FISCAL_CLASSES,
  type FiscalClass,
  type FiscalDocument,
  type FiscalRecap,
  receiptClasses,
  requireFiscalStore,
} from './recap.ts'

/** Files for the tax offices. Their columns must never change, since other programs read them. */

type Cell = string | number | null | undefined

/**
 * Exempts negative whole amounts from the quoting of formula-like texts: -5000 stays bare, while
 * -12.5 and +62 are quoted.
 */
const INTEGER = /^-?\d+$/

/**
 * The tax office prescribes this format. Texts that a spreadsheet might take for a formula are only quoted, and not
 * changed as in other exports.
 */
function cellText(value: Cell): string {
  // Null and undefined become an empty cell, but 0 stays "0".
  const text = String(value ?? '')
  const mustQuote = /[",;\r\n]/.test(text) || (/^[=+\-@\t]/.test(text) && !INTEGER.test(text))
  // Quotes inside the text are doubled before it is wrapped: 5" pipe becomes "5"" pipe".
  return mustQuote ? `"${text.replaceAll('"', '""')}"` : text
}

/**
 * The line end belongs to each line, the last one included, so lines can be joined without a
 * separator.
 */
const csvLine = (row: readonly Cell[]) => `${row.map(cellText).join(',')}\r\n`

/**
 * The byte order mark tells spreadsheets that the text is UTF-8. It may stand only at the very
 * start, so call this once per file and add further lines with `csvLine`.
 */
export function toCsv(header: readonly string[], rows: ReadonlyArray<readonly Cell[]>): string {
  return `\uFEFF${[header, ...rows].map(csvLine).join('')}`
}

type ClassBases = Record<`base_${FiscalClass}`, number>

/** Key, header and description. */
export const FISCAL_CSV_COLUMNS: ReadonlyArray<readonly [keyof FiscalTransaction, string, string]> = [
  ['npwpd', 'NPWPD', 'Regional taxpayer number (store.taxRegistration.npwpd)'],
  ['nitku', 'NITKU', 'Business place number (store.taxRegistration.nitku)'],
  ['storeId', 'Kode outlet / Store id', 'Store identifier'],
  ['number', 'Nomor nota / Receipt number', 'Printed receipt number (<till prefix>-<n>), else the receipt id'],
  ['type', 'Jenis / Type', 'SALE, REFUND or VOID'],
  ['originalNumber', 'Nota asal / Original receipt', 'Receipt refunded or voided'],
  ['deviceId', 'Kasir / Till', 'Till that recorded the receipt'],
  ['date', 'Tanggal / Date', 'Local date (store time zone) YYYY-MM-DD'],
  ['time', 'Jam / Time', 'Local time HH:MM:SS'],
  ['subtotal', 'Subtotal', 'Lines before discounts'],
  ['discount', 'Diskon / Discount', 'Discounts'],
  ['service', 'Service charge', 'Service charge (inside the PBJT base)'],
  ['net', 'Penjualan bersih / Net sales', 'After discounts, without service nor taxes'],
  ...FISCAL_CLASSES.map(
    (taxClass) =>
      [
        `base_${taxClass}`,
        `DPP ${taxClass} / PBJT base ${taxClass}`,
        `Net + service of the ${taxClass} lines`,
      ] as const,
  ),
  ['pbjt', 'PBJT', 'Regional order tax collected'],
  ['otherTax', 'Pajak lain / Other taxes', 'Other taxes (PPN…)'],
  ['total', 'Total', 'Receipt total'],
  ['payments', 'Pembayaran / Payments', 'method:amount, space separated (as corrected)'],
  ['operator', 'Operator', 'Staff id (empty for an auditor)'],
]

/**
 * An empty number counts as missing, so the id takes its place. The result is undefined if there
 * is no receipt.
 */
const receiptNumber = (sale: ReceiptRow | undefined): string | undefined =>
  sale && ((sale as { number?: string }).number || sale.id)

/** Lists each receipt of a period in one row. `redact` leaves out who sold it, for readers from the tax office. */
export function* transactionSteps(
  state: State,
  scope: { storeId: string; from: string; to: string; redact?: boolean },
) {
  // In a generator, this runs at the first step and not at the call, so a failure here surfaces
  // there. A store without a registration gets empty cells.
  const { npwpd = '', nitku = '' } = requireFiscalStore(state, scope.storeId).taxRegistration ?? {}
  // Built once from the whole state, before the rows, and not again for each receipt.
  const voided = voidedSaleIds(state)
  const describe = ({ sale, kind, sign, local }: FiscalDocument) => {
    // The last `|| 0` turns -0 into 0: with a sign of -1, an amount of 5000 becomes -5000, but 0
    // would become -0.
    const signed = (value: unknown) => sign * wholeOr0(value) || 0
    const classes = receiptClasses(state, sale)
    const sums = zeroSums(AMOUNT_KEYS)
    // The sign is applied here, so the fields taken from `sums` below must not go through `signed`
    // again.
    for (const amounts of classes.values()) addSums(sums, amounts, sign)
    const original = sale.type === 'REFUND' ? sale.originalSaleId : ''
    // Goes through all classes and not just those on the receipt, so that each row has every base
    // column, with 0 where the class is absent.
    const bases = FISCAL_CLASSES.map((taxClass) => [`base_${taxClass}`, signed(classes.get(taxClass)?.base)])
    // `saleId`, `at`, `archived` and `voided` have no column: they are for users of the rows and
    // don't reach the file. With a sign of -1, 50000 paid by `cash` reads `cash:-50000`.
    return {
      npwpd,
      nitku,
      storeId: scope.storeId,
      number: receiptNumber(sale) ?? '',
      saleId: sale.id,
      type: kind,
      originalNumber: original && (receiptNumber(rowById(state.sales, original)) ?? original),
      deviceId: sale.deviceId ?? '',
      at: sale.at,
      date: local.date,
      time: local.time,
      subtotal: signed(sale.subtotal),
      discount: signed(sale.discount),
      service: sums.service,
      net: sums.net,
      ...(Object.fromEntries(bases) as ClassBases),
      pbjt: sums.pbjt,
      otherTax: sums.otherTax,
      total: signed(sale.total),
      payments: effectivePayments(state, sale)
        .map(({ methodId, amount }) => `${methodId}:${signed(amount)}`)
        .join(' '),
      archived: sale.archived === true,
      voided: sale.type === 'SALE' && voided.has(sale.id),
      operator: scope.redact ? '' : sale.staffId || sale.actor || '',
    }
  }
  const rows = []
  // `yield*` passes on the pauses of the search and then hands over its result, so the documents
  // are complete before the first row is described.
  for (const document of yield* documentsBetween(state, scope)) {
    rows.push(describe(document))
    yield
  }
  // The rows are the generator's return value. A plain `for...of` over the steps would lose them.
  return rows
}

/**
 * Derived from the rows themselves, so a column whose key is no longer a field fails to compile.
 */
export type FiscalTransaction = StepsResult<typeof transactionSteps>[number]

/** The file of these receipts. Yields after each row. */
export function* fiscalCsvSteps(rows: readonly FiscalTransaction[]): Generator<void, string> {
  // `toCsv` gets no rows here: it supplies the byte order mark and the header, which are the whole
  // file if there are no receipts.
  const lines = [
    toCsv(
      FISCAL_CSV_COLUMNS.map(([, header]) => header),
      [],
    ),
  ]
  for (const row of rows) {
    lines.push(csvLine(FISCAL_CSV_COLUMNS.map(([key]) => row[key] as Cell)))
    yield
  }
  return lines.join('')
}

/** A figure of the tax return. `label` is for the file: on paper, each key has a text of its own. */
const figureRow = <const Key extends string>(
  key: Key,
  label: string,
  value: number,
  params: { taxClass?: FiscalClass; month?: string } = {},
) => ({ key, label, value, params })

type Recap = Pick<FiscalRecap, 'classes' | 'totals' | 'refunds' | 'voids' | 'regularisation' | 'declared' | 'previous'>

/** The figures of the monthly return, in the order of its form. Screen, paper and file all use them. */
export function sptpdRows(recap: Recap) {
  // Two rows per class, eight fixed ones, and two more if there is a previous month to compare:
  // two classes without one give 12 rows. Refunds are subtracted from 0 because a plain minus
  // would turn 0 into -0.
  const { classes, totals, refunds, voids, regularisation, declared, previous } = recap
  return [
    ...classes.flatMap(({ taxClass, base, pbjt }) => [
      figureRow('classBase', `DPP ${taxClass} / Base ${taxClass}`, base, { taxClass }),
      figureRow('classPbjt', `PBJT ${taxClass}`, pbjt, { taxClass }),
    ]),
    figureRow('service', 'Service charge (dalam DPP / in base)', totals.service),
    figureRow('nonTaxable', 'Penjualan tanpa PBJT / Sales without PBJT', totals.nonTaxableBase),
    figureRow('refunds', 'Retur / Refunds', 0 - refunds.base),
    figureRow('voids', 'Pembatalan / Voids', voids.total),
    figureRow('regularisationBase', 'Koreksi bulan lalu / Regularisation base', regularisation.totals.base),
    figureRow('regularisationPbjt', 'Koreksi bulan lalu / Regularisation PBJT', regularisation.totals.pbjt),
    figureRow('declaredBase', 'DPP dilaporkan / Declared base', declared.base),
    figureRow('declaredPbjt', 'PBJT dilaporkan / Declared PBJT', declared.pbjt),
    ...(previous
      ? [
          figureRow('changeBase', `Selisih ${previous.month} / Change base`, previous.change.base, {
            month: previous.month,
          }),
          figureRow('changePbjt', `Selisih ${previous.month} / Change PBJT`, previous.change.pbjt, {
            month: previous.month,
          }),
        ]
      : []),
  ]
}

/**
 * Only label and value are written, so the label has to name the class or month that `params`
 * holds. A `closedAt` of null gives an empty cell.
 */
export function sptpdCsv(
  recap: FiscalRecap,
  { status = 'open', closedAt = '' }: { status?: string; closedAt?: string | null } = {},
): string {
  return toCsv(
    ['Pos / Item', 'Nilai / Value (IDR)'],
    [
      ['NPWPD', recap.npwpd],
      ['NITKU', recap.nitku],
      ['Outlet / Store', recap.storeName],
      ['Masa pajak / Tax period', recap.month],
      ['Status', status],
      ['Ditutup / Closed at', closedAt],
      ...sptpdRows(recap).map(({ label, value }) => [label, value]),
    ],
  )
}

/**
 * Flattens the refunds of each rate into its row. They keep their own sign and are not deducted
 * from the other figures.
 */
export function ppnTable({ rates }: Pick<PpnRecap, 'rates'>) {
  return rates.map(({ rate, documents, dpp, dppNilaiLain, ppn, refunds }) => ({
    key: 'rate',
    rate,
    documents,
    dpp,
    dppNilaiLain,
    ppn,
    refundsDpp: refunds.dpp,
    refundsPpn: refunds.ppn,
    refundDocuments: refunds.documents,
  }))
}

export function ppnCsv(recap: PpnRecap): string {
  // Pads the line to the eight columns of the table, so that all lines have the same width. A new
  // column needs another empty cell here and in the total.
  const headerRow = (label: string, value: string): Cell[] => [label, value, '', '', '', '', '', '']
  const { documents, dpp, dppNilaiLain, ppn, refundsPpn } = recap.totals
  return toCsv(
    [
      'Tarif / Rate',
      'Nota / Receipts',
      'DPP',
      'DPP nilai lain',
      'PPN',
      'Retur / Refund receipts',
      'Retur DPP / Refund base',
      'Retur PPN / Refund PPN',
    ],
    [
      headerRow('NPWP', recap.npwp),
      headerRow('Outlet / Store', recap.storeName),
      headerRow('Masa pajak / Tax period', recap.month),
      ...ppnTable(recap).map((row) => [
        ...[`${row.rate}%`, row.documents, row.dpp, row.dppNilaiLain, row.ppn],
        ...[row.refundDocuments, row.refundsDpp, row.refundsPpn],
      ]),
      ['Total', documents, dpp, dppNilaiLain, ppn, '', '', refundsPpn],
    ],
  )
}
