import { runToEnd } from '../../shared/core/incremental-sum.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { isPlainObject } from '../../shared/core/validate.ts'
import type { ReportFilters } from '../../shared/receipts/filters.ts'
import { type SalesBreakdown, salesBreakdown } from '../../shared/reports/breakdown.ts'
import { type CellRow, shopExportSteps } from '../../shared/reports/sales-export.ts'
import { report, type SummaryReport } from '../../shared/reports/summary.ts'
import type { Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { serverReports } from '../device/report-access.ts'
import { createSyncCache } from '../device/sync-cache.ts'
import { withParams } from '../device/transport.ts'
import { t } from '../i18n.ts'
import type { OlderReceipts } from '../sales/older-receipts.ts'
import { createMemo } from '../ui/memo.ts'

/** Reports over any period, computed on this device if it has the receipts, or else by the server. */

type ServedReportsClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'request' | 'render' | 'networkDown' | 'actor' | 'role' | 'can' | 'errorText'
>

interface Reports {
  summary: SummaryReport
  breakdown: SalesBreakdown
}

/** A report, with a notice if it may be incomplete. */
export interface Served<Report> {
  value: Report
  notice?: string
  /** The server is still computing the report; this one is from the data on this device. */
  pending?: true
}

const DEFAULT_WINDOW_DAYS = 7

export function createServedReports(
  client: ServedReportsClient,
  olderReceipts: Pick<OlderReceipts, 'partial' | 'windowFrom'>,
) {
  const { ask } = createSyncCache(client)
  const reportCache = createMemo<Map<string, unknown>>()

  /** Computes a report from the data on this device. Cached until the state changes. */
  function localReport<Kind extends keyof Reports>(kind: Kind, filters: ReportFilters): Reports[Kind] {
    const { state } = client
    const reports = reportCache([state, state.sales.length], () => new Map())
    const key = JSON.stringify([kind, filters])
    const build = kind === 'breakdown' ? salesBreakdown : report
    const value = reports.get(key) ?? build(state, filters)
    reports.set(key, value)
    return value as Reports[Kind]
  }

  /**
   * True if this device has all receipts since a day, and if no day is given. The first day of its window may lack its
   * morning, and isn't covered.
   */
  function hasReceiptsSince(from: string | null | undefined): boolean {
    const start = olderReceipts.windowFrom()
    if (!olderReceipts.partial() || !from || !start) return true
    return from >= dayOf(new Date(Date.parse(start) + DAY_MS).toISOString())
  }

  /** Says why the server can't be asked; empty if it can. */
  function unavailableReason(): string {
    const days = Number(client.state.history?.days) || DEFAULT_WINDOW_DAYS
    if (!serverReports(client)) return t('history.partialReport', { count: days })
    return client.networkDown() ? t('history.offlineReport', { count: days }) : ''
  }

  /** Returns this device's figures with a notice if receipts are missing here, until the server has answered. */
  function servedReport<Kind extends keyof Reports>(kind: Kind, filters: ReportFilters): Served<Reports[Kind]> {
    const local = () => localReport(kind, filters)
    if (hasReceiptsSince(filters.from)) return { value: local() }
    const notice = unavailableReason()
    if (notice) return { value: local(), notice }
    const { value, error } = ask<Reports[Kind]>(withParams('/api/reports', { ...filters, kind }))
    if (error) return { value: local(), notice: t('history.serverFailed', { error }) }
    if (value) return { value }
    return { value: local(), notice: t('history.serverLoading'), pending: true }
  }

  /** Rows of the receipts CSV. Throws if receipts are missing here and the server can't be asked. */
  async function salesRows(range: { from: string; to: string; storeId: string }): Promise<CellRow[]> {
    if (!hasReceiptsSince(range.from)) {
      const notice = unavailableReason()
      if (notice) throw new Error(notice)
      const answer = await client.request('GET', withParams('/api/reports', { kind: 'sales-rows', ...range }))
      return isPlainObject(answer) && Array.isArray(answer.rows) ? answer.rows : []
    }
    const { state } = client
    return runToEnd(shopExportSteps(state, range))
  }

  return { covers: hasReceiptsSince, report: servedReport, localReport, salesRows }
}

export type ServedReports = ReturnType<typeof createServedReports>
