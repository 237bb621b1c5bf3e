import {
  type FiscalTransaction,
  fiscalCsv,
  fiscalTransactions,
  ppnCsv,
  sptpdCsv,
} from '../../../shared/plugins/l10n_id/exports.ts'
import { highestNumber, numbersOf, receiptGaps } from '../../../shared/plugins/l10n_id/gaps.ts'
import { assertMonth, fiscalPeriod } from '../../../shared/plugins/l10n_id/months.ts'
import { ppnRecap } from '../../../shared/plugins/l10n_id/ppn.ts'
import { type FiscalRecap, fiscalDaily, fiscalRecap, fiscalStore } from '../../../shared/plugins/l10n_id/recap.ts'
import { PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { fiscalTimeZone, localParts } from '../../../shared/receipts/fiscal-month.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import { refuse } from '../../call.ts'
import type { Shop } from '../../shop.ts'
import { runInSteps } from '../../steps.ts'
import type { taxChain } from './tax-chain.ts'
import { closingsIn } from './tax-closings.ts'

/** The figures of the tax page and of the tax office: the same ones, which that office reads without names. */

interface TaxFile {
  filename: string
  body: string
  contentType: string
}

/** Who reads: the owner, or the tax office. */
interface TaxQuery {
  query: URLSearchParams
  storeId: string
  redact: boolean
}

const MOST_ROWS = 1_000
/** Numbers that may be missing one after the other; more are a till that counts wrongly. */
const MOST_GAPS = 100_000

export function assertTaxed(shop: Pick<Shop, 'state'>, storeId: string): void {
  fiscalStore(shop.state, storeId)
  if (!pluginActive(shop.state, PLUGIN, storeId)) refuse(404, 'NOT_FOUND', 'The tax plugin is off in this store')
}

function withDocuments({ sales, refunds, voids, ...recap }: Omit<FiscalRecap, 'saleIds'>) {
  return { ...recap, sales, refunds, voids, documents: sales.count + refunds.count + voids.count }
}

export function taxFigures(shop: Shop, chain: ReturnType<typeof taxChain>) {
  const textFile = (filename: string, body: string): TaxFile => ({
    filename,
    body,
    contentType: 'text/csv;charset=utf-8',
  })

  /** A closed month is shown as it was declared. */
  function monthOf(storeId: string, asked: string | null) {
    const month = assertMonth(asked)
    const closures = closingsIn(shop, storeId)
    const closing = closures.find((row) => row.month === month)
    if (closing) return { status: 'closed', closedAt: closing.closedAt, recap: closing.recap, seq: closing.seq }
    const { saleIds: _saleIds, ...recap } = fiscalRecap(shop.state, { storeId, month, closures })
    return { status: 'open', closedAt: null, recap, seq: null }
  }

  function monthly({ query, storeId }: TaxQuery) {
    const { status, closedAt, recap, seq } = monthOf(storeId, query.get('month'))
    return { status, closedAt, recap: withDocuments(recap), ...(seq !== null && { head: { seq } }) }
  }

  function monthlyFile({ query, storeId }: TaxQuery): TaxFile {
    const { status, closedAt, recap } = monthOf(storeId, query.get('month'))
    return textFile(`sptpd-${storeId}-${recap.month}.csv`, sptpdCsv({ ...recap, saleIds: [] }, { status, closedAt }))
  }

  const periodOf = (query: URLSearchParams) => fiscalPeriod(Object.fromEntries(query))

  function rowsOf({ query, storeId, redact }: TaxQuery): { from: string; to: string; rows: FiscalTransaction[] } {
    const period = periodOf(query)
    return { ...period, rows: fiscalTransactions(shop.state, { storeId, ...period, redact }) }
  }

  function transactions(asked: TaxQuery) {
    const { rows, ...period } = rowsOf(asked)
    const limit = Math.min(MOST_ROWS, Math.max(1, Number(asked.query.get('limit')) || MOST_ROWS))
    const after = asked.query.get('after')
    const start = after ? rows.findIndex((row) => row.saleId === after) + 1 : 0
    if (after && !start) refuse(400, 'INVALID_FILTER', 'after names no receipt of this period')
    const page = rows.slice(start, start + limit)
    const isLast = start + limit >= rows.length
    return { storeId: asked.storeId, ...period, rows: page, ...(!isLast && { next: page.at(-1)?.saleId }) }
  }

  function transactionsFile(asked: TaxQuery): TaxFile {
    const { from, to, rows } = rowsOf(asked)
    return textFile(`pbjt-${asked.storeId}-${from}-${to}.csv`, fiscalCsv(rows))
  }

  function daily({ query, storeId }: TaxQuery) {
    const period = periodOf(query)
    return { storeId, ...period, rows: fiscalDaily(shop.state, { storeId, ...period }) }
  }

  async function gaps({ query, storeId, redact }: TaxQuery) {
    const { from, to } = periodOf(query)
    const { state, refusals, accepted } = shop
    const timeZone = fiscalTimeZone(state, storeId)
    const rejections = [...refusals.values()]
      .filter((row) => row.storeId === storeId)
      .map((row) => ({ ...row, accepted: accepted.has(row.commandId) }))
    // Years of receipts are read once, between the requests of the tills.
    await runInSteps(numbersOf(state.sales))
    const highest = highestNumber({ sales: state.sales, rejections })
    if (highest > state.sales.length + MOST_GAPS) refuse(422, 'FISCAL_EXPORT_RANGE', 'Too many numbers are missing')
    const inRange = (at: string) => {
      const { date } = localParts(at, timeZone)
      return date >= from && date <= to
    }
    const report = receiptGaps({ sales: state.sales, rejections, storeId, inRange })
    // A refusal may name a customer.
    return redact ? { ...report, gaps: report.gaps.map((gap) => ({ ...gap, message: null })) } : report
  }

  async function verify({ query, storeId }: TaxQuery) {
    const { from, to } = periodOf(query)
    const found = await chain.verify({ storeId, from, to, timeZone: fiscalTimeZone(shop.state, storeId) })
    return { ok: found.break === undefined, from, to, chain: found }
  }

  const ppnOf = ({ query, storeId }: TaxQuery) =>
    ppnRecap(shop.state, { storeId, month: assertMonth(query.get('month')), closures: closingsIn(shop, storeId) })

  function ppnFile(asked: TaxQuery): TaxFile {
    const recap = ppnOf(asked) ?? refuse(404, 'NOT_FOUND', 'This store is not registered for VAT')
    return textFile(`ppn-${asked.storeId}-${recap.month}.csv`, ppnCsv(recap))
  }

  return {
    /** What the tax office may read as well. */
    shared: {
      transactions,
      'transactions.csv': transactionsFile,
      daily,
      monthly,
      'monthly.csv': monthlyFile,
      gaps,
      verify,
    },
    own: { ppn: (asked: TaxQuery) => ({ recap: ppnOf(asked) }), 'ppn.csv': ppnFile },
  }
}

export const isFile = (value: unknown): value is TaxFile =>
  value !== null && typeof value === 'object' && 'filename' in value && 'body' in value

export type TaxFigure = (asked: TaxQuery) => object
