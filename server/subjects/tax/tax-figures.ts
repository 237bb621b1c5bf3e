/*
 * Computes the figures of one store for a month or a period, as objects or as CSV files. Queries
 * are checked first, then the long calculations run in steps on the shop's state. A closed month
 * is answered from its stored closing, an open one is calculated anew. The result is a table of
 * functions by name, split into those shared with the tax office and the store's own.
 */
import { fiscalCsvSteps, ppnCsv, sptpdCsv, transactionSteps } from '../../../shared/plugins/l10n_id/exports.ts'
import { numberRuns, receiptGaps, sumHighestNumbers } from '../../../shared/plugins/l10n_id/gaps.ts'
import { assertMonth, fiscalPeriod } from '../../../shared/plugins/l10n_id/months.ts'
import { ppnSteps } from '../../../shared/plugins/l10n_id/ppn.ts'
import { dailySteps, type FiscalRecap, recapSteps, requireFiscalStore } from '../../../shared/plugins/l10n_id/recap.ts'
import { PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { fiscalTimeZone, localParts } from '../../../shared/receipts/fiscal-month.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import { refuse } from '../../call.ts'
import type { Shop } from '../../shop.ts'
import { runInSteps } from '../../steps.ts'
import { reportInSteps } from '../reports.ts'
import type { createTaxChain } from './tax-chain.ts'
import { closingsOfStore } from './tax-closings.ts'

/** Figures for the tax page and the tax office. The office gets them without names. */

interface TaxFile {
  filename: string
  body: string
  contentType: string
}

/** `redact` is set for the tax office. */
interface TaxQuery {
  query: URLSearchParams
  storeId: string
  redact: boolean
}

/**
 * Both the largest page of transactions and the size of a page when no limit is given.
 */
const MAX_ROWS = 1_000
/** More missing numbers mean that a till counts wrongly. */
const MAX_GAPS = 100_000

export function assertTaxed(shop: Pick<Shop, 'state'>, storeId: string): void {
  requireFiscalStore(shop.state, storeId)
  if (!pluginActive(shop.state, PLUGIN, storeId)) refuse(404, 'NOT_FOUND', 'The tax plugin is off in this store')
}

/**
 * Adds the number of documents: 10 sales, 2 refunds and 1 void make 13.
 */
function withDocumentCount({ sales, refunds, voids, ...recap }: Omit<FiscalRecap, 'saleIds'>) {
  return { ...recap, sales, refunds, voids, documents: sales.count + refunds.count + voids.count }
}

export function createTaxFigures(shop: Shop, chain: ReturnType<typeof createTaxChain>) {
  const csvFile = (filename: string, body: string): TaxFile => ({
    filename,
    body,
    contentType: 'text/csv;charset=utf-8',
  })

  /** Closed months keep their declared figures. */
  async function recapOfMonth(storeId: string, value: string | null) {
    const month = assertMonth(value)
    const closures = closingsOfStore(shop, storeId)
    const closing = closures.find((row) => row.month === month)
    // Returned before anything is calculated, so receipts that arrived after the closing can't
    // alter these figures.
    if (closing) return { status: 'closed', closedAt: closing.closedAt, recap: closing.recap, seq: closing.seq }
    // The sale ids are dropped because a stored closing keeps its recap without them, so both
    // cases have the same shape.
    const { saleIds: _saleIds, ...recap } = await reportInSteps(shop, (state) =>
      recapSteps(state, { storeId, month, closures }),
    )
    return { status: 'open', closedAt: null, recap, seq: null }
  }

  async function monthly({ query, storeId }: TaxQuery) {
    const { status, closedAt, recap, seq } = await recapOfMonth(storeId, query.get('month'))
    // Compared with null, since a month closed with 0 receipts in the chain still has a head.
    return { status, closedAt, recap: withDocumentCount(recap), ...(seq !== null && { head: { seq } }) }
  }

  async function monthlyFile({ query, storeId }: TaxQuery): Promise<TaxFile> {
    const { status, closedAt, recap } = await recapOfMonth(storeId, query.get('month'))
    // The CSV function takes a full recap, so the ids that `recapOfMonth` left out are replaced by
    // an empty list.
    return csvFile(`sptpd-${storeId}-${recap.month}.csv`, sptpdCsv({ ...recap, saleIds: [] }, { status, closedAt }))
  }

  const parsePeriod = (query: URLSearchParams) => fiscalPeriod(Object.fromEntries(query))

  async function readTransactions({ query, storeId, redact }: TaxQuery) {
    const period = parsePeriod(query)
    const rows = await reportInSteps(shop, (state) => transactionSteps(state, { storeId, ...period, redact }))
    return { ...period, rows }
  }

  // Returns one page of a period. The caller passes `next` back as `after` to get the following
  // page, until `next` is missing.
  async function transactions(request: TaxQuery) {
    const { rows, ...period } = await readTransactions(request)
    // A missing limit, 0 or a text that is no number gives 1,000. A limit of -5 becomes 1, and
    // 5,000 becomes 1,000.
    const limit = Math.min(MAX_ROWS, Math.max(1, Number(request.query.get('limit')) || MAX_ROWS))
    const after = request.query.get('after')
    // If `after` is the row at index 2, the page starts at 3. An unknown id gives -1 + 1 = 0,
    // which the next line tells apart from a valid start.
    const start = after ? rows.findIndex((row) => row.saleId === after) + 1 : 0
    if (after && !start) refuse(400, 'INVALID_FILTER', 'after names no receipt of this period')
    const page = rows.slice(start, start + limit)
    // With 2,500 rows and a limit of 1,000, the page from 2,000 is the last, as 3,000 is past the
    // end.
    const isLast = start + limit >= rows.length
    return { storeId: request.storeId, ...period, rows: page, ...(!isLast && { next: page.at(-1)?.saleId }) }
  }

  async function transactionsFile(request: TaxQuery): Promise<TaxFile> {
    const { from, to, rows } = await readTransactions(request)
    return csvFile(`pbjt-${request.storeId}-${from}-${to}.csv`, await runInSteps(fiscalCsvSteps(rows)))
  }

  async function daily({ query, storeId }: TaxQuery) {
    const period = parsePeriod(query)
    return { storeId, ...period, rows: await reportInSteps(shop, (state) => dailySteps(state, { storeId, ...period })) }
  }

  /** Receipt numbers that are missing in a period. */
  async function gaps({ query, storeId, redact }: TaxQuery) {
    const { from, to } = parsePeriod(query)
    const { state, refusals, accepted } = shop
    const timeZone = fiscalTimeZone(state, storeId)
    // Each refusal is marked with whether its command is also among the accepted ones.
    const rejections = [...refusals.values()]
      .filter((row) => row.storeId === storeId)
      .map((row) => ({ ...row, accepted: accepted.has(row.commandId) }))
    // Reads the history once, in steps between other requests.
    await runInSteps(numberRuns(state.sales))
    // Checked before the gaps are listed, to bound that work. With 40,000 receipts, the highest
    // numbers may add up to 140,000.
    if (sumHighestNumbers({ sales: state.sales, rejections }) > state.sales.length + MAX_GAPS)
      refuse(422, 'FISCAL_EXPORT_RANGE', 'Too many numbers are missing')
    // Days are those of the store's time zone, and both ends of the period count.
    const inRange = (at: string) => {
      const { date } = localParts(at, timeZone)
      return date >= from && date <= to
    }
    const report = receiptGaps({ sales: state.sales, rejections, storeId, inRange })
    // Messages of refusals may contain names.
    return redact ? { ...report, gaps: report.gaps.map((gap) => ({ ...gap, message: null })) } : report
  }

  async function verify({ query, storeId }: TaxQuery) {
    const { from, to } = parsePeriod(query)
    // This also writes: the chain seals all waiting receipts before it checks the period.
    const found = await chain.verify({ storeId, from, to, timeZone: fiscalTimeZone(shop.state, storeId) })
    return { ok: found.break === undefined, from, to, chain: found }
  }

  // May find nothing for a store. The page then gets the empty recap as it is, while the file is
  // refused with 404.
  function findPpnRecap({ query, storeId }: TaxQuery) {
    const scope = { storeId, month: assertMonth(query.get('month')), closures: closingsOfStore(shop, storeId) }
    return reportInSteps(shop, (state) => ppnSteps(state, scope))
  }

  async function ppnFile(request: TaxQuery): Promise<TaxFile> {
    const recap = (await findPpnRecap(request)) ?? refuse(404, 'NOT_FOUND', 'This store is not registered for VAT')
    return csvFile(`ppn-${request.storeId}-${recap.month}.csv`, ppnCsv(recap))
  }

  // The functions under `own` don't look at `redact`, so moving one to `shared` would need a check
  // of what it reveals.
  return {
    /** Also available to the tax office. */
    shared: {
      transactions,
      'transactions.csv': transactionsFile,
      daily,
      monthly,
      'monthly.csv': monthlyFile,
      gaps,
      verify,
    },
    own: { ppn: async (request: TaxQuery) => ({ recap: await findPpnRecap(request) }), 'ppn.csv': ppnFile },
  }
}

/**
 * Tells a file from a plain answer by its members, so a figure that isn't a file must not have
 * both a `filename` and a `body`.
 */
export const isTaxFile = (value: unknown): value is TaxFile =>
  value !== null && typeof value === 'object' && 'filename' in value && 'body' in value

export type TaxFigure = (request: TaxQuery) => object
