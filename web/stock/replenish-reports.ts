import { isPlainObject } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { dormant } from '../../shared/stock/dormant.ts'
import { orderSuggestions } from '../../shared/stock/order-suggestions.ts'
import { replenishProposal } from '../../shared/stock/refill.ts'
import type { Client } from '../client/client.ts'
import { bringServerUpToDate, type ReportReader } from '../device/report-access.ts'
import { withParams } from '../device/transport.ts'

/** Restocking reports, from the server, which knows every sale, or else from the data on this device. */

export type ReplenishReportsClient = ReportReader & Pick<Client, 'state' | 'request' | 'render' | 'now' | 'errorText'>

const LOCAL_REPORTS = { replenish: replenishProposal, 'to-order': orderSuggestions, dormant }
type ReportKind = keyof typeof LOCAL_REPORTS
type ReportOf<K extends ReportKind> = ReturnType<(typeof LOCAL_REPORTS)[K]>

interface ReportParams {
  storeId: string
  sourceId?: string
  method?: string
  days?: number
}

/** Has neither value nor error while it is loading. */
export interface ReportResult<Report> {
  value?: Report
  error?: string
  /** Calculated from the data on this device, without the server. */
  isLocal?: boolean
}

interface CachedReport extends ReportResult<unknown> {
  state: State
  loadedAt: number
  reconnects: number
}

/** Every sale changes the state, but a list shouldn't change that often while somebody reads it. */
const CACHE_MS = 60_000

const afterPaint = () => new Promise((resolve) => setTimeout(resolve))

export function createReplenishReports(client: ReplenishReportsClient) {
  let cache = new Map<string, CachedReport>()

  async function fetchReport(kind: ReportKind, params: ReportParams & { at: string }): Promise<unknown> {
    if (!(await bringServerUpToDate(client))) return null
    const answer = await client.request('GET', withParams('/api/reports', { kind, ...params })).catch(() => null)
    return isPlainObject(answer) && !answer.error ? answer : null
  }

  async function loadReport(kind: ReportKind, params: ReportParams, cached: CachedReport): Promise<void> {
    const query = { ...params, at: client.now() }
    try {
      await afterPaint()
      const answer = await fetchReport(kind, query)
      cached.value = answer ?? LOCAL_REPORTS[kind](client.state, query)
      cached.isLocal = answer === null
    } catch (error) {
      cached.error = client.errorText(error)
    }
    client.render()
  }

  /** Returns the cached report at once. If it is missing or old, loads it and redraws the page. */
  function getReport<K extends ReportKind>(kind: K, params: ReportParams): ReportResult<ReportOf<K>> {
    const key = JSON.stringify([kind, params])
    const cached = cache.get(key)
    const now = Date.parse(client.now())
    const { reconnects } = client.page
    const isFresh = cached && (cached.error || cached.state === client.state || now - cached.loadedAt < CACHE_MS)
    if (isFresh && cached.reconnects === reconnects) return cached as ReportResult<ReportOf<K>>
    const loading: CachedReport = { state: client.state, loadedAt: now, reconnects, value: cached?.value }
    cache.set(key, loading)
    void loadReport(kind, params, loading)
    return loading as ReportResult<ReportOf<K>>
  }

  /** For changes that affect the reports. */
  function clearCache(): void {
    cache = new Map()
  }

  /**
   * Reloads reports of an older state when somebody returns to the page: they may have changed what the reports showed.
   */
  function expireOutdated(): void {
    for (const [key, cached] of cache) {
      if (cached.state === client.state) continue
      if (cached.error) cache.delete(key)
      else cached.loadedAt = 0
    }
  }

  return { getReport, clearCache, expireOutdated }
}

export type ReplenishReportsReader = ReturnType<typeof createReplenishReports>
