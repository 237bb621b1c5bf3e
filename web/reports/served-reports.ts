import { DAY_MS } from '../../shared/core/time.ts'
import { isPlainObject } from '../../shared/core/validate.ts'
import type { ReportFilters } from '../../shared/receipts/filters.ts'
import { type SalesBreakdown, salesBreakdown } from '../../shared/reports/breakdown.ts'
import { type CellRow, salesInRange, shopExportRows } from '../../shared/reports/sales-export.ts'
import { report, type SummaryReport } from '../../shared/reports/summary.ts'
import type { Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { serverReports } from '../device/report-access.ts'
import { createSyncCache } from '../device/sync-cache.ts'
import { withParams } from '../device/transport.ts'
import { t } from '../i18n.ts'
import type { OlderReceipts } from '../sales/older-receipts.ts'
import { createMemo } from '../ui/memo.ts'

/** Reports over any days: counted here where this device holds their receipts, else by the server. */

type ServedReportsClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'request' | 'render' | 'networkDown' | 'actor' | 'role' | 'can' | 'errorText'
>

interface Reports {
  summary: SummaryReport
  breakdown: SalesBreakdown
}

/** Figures, with the reason why they may not be whole. */
export interface Served<Report> {
  value: Report
  notice?: string
  /** The server is still counting; these are the figures of this device. */
  pending?: true
}

const USUAL_DAYS = 7

export function createServedReports(client: ServedReportsClient, older: Pick<OlderReceipts, 'partial' | 'windowFrom'>) {
  const { ask } = createSyncCache(client)
  const known = createMemo<Map<string, unknown>>()

  /** By this device alone; once for each state, however often a page is drawn. */
  function counted<Kind extends keyof Reports>(kind: Kind, filters: ReportFilters): Reports[Kind] {
    const { state } = client
    const reports = known([state, state.sales.length], () => new Map())
    const key = JSON.stringify([kind, filters])
    const build = kind === 'breakdown' ? salesBreakdown : report
    const value = reports.get(key) ?? build(state, filters)
    reports.set(key, value)
    return value as Reports[Kind]
  }

  /** Whether this device holds every receipt since a day: the first one of its window may have lost its morning. */
  function covers(from: string | null | undefined): boolean {
    const start = older.windowFrom()
    if (!older.partial() || !from || !start) return true
    return from >= dayOf(new Date(Date.parse(start) + DAY_MS).toISOString())
  }

  /** Why the server can't be asked; empty when it can. */
  function hindrance(): string {
    const days = Number(client.state.history?.days) || USUAL_DAYS
    if (!serverReports(client)) return t('history.partialReport', { count: days })
    return client.networkDown() ? t('history.offlineReport', { count: days }) : ''
  }

  function served<Kind extends keyof Reports>(kind: Kind, filters: ReportFilters): Served<Reports[Kind]> {
    const local = () => counted(kind, filters)
    if (covers(filters.from)) return { value: local() }
    const notice = hindrance()
    if (notice) return { value: local(), notice }
    const { value, error } = ask<Reports[Kind]>(withParams('/api/reports', { ...filters, kind }))
    if (error) return { value: local(), notice: t('history.serverFailed', { error }) }
    if (value) return { value }
    return { value: local(), notice: t('history.serverLoading'), pending: true }
  }

  /** The receipts of some days for the accountant. */
  async function salesRows(range: { from: string; to: string; storeId: string }): Promise<CellRow[]> {
    if (!covers(range.from)) {
      const notice = hindrance()
      if (notice) throw new Error(notice)
      const answer = await client.request('GET', withParams('/api/reports', { kind: 'sales-rows', ...range }))
      return isPlainObject(answer) && Array.isArray(answer.rows) ? answer.rows : []
    }
    const { state } = client
    return shopExportRows(state, salesInRange(state.sales, range))
  }

  return { covers, report: served, counted, salesRows }
}

export type ServedReports = ReturnType<typeof createServedReports>
