/*
 * Adds a `trade` key to two kinds of report through the `report.section` hook, and hands other
 * kinds back unchanged.
 */
import type { State } from '../../state/model.ts'
import { MAIN_STORE } from '../../state/shops.ts'
import type { PluginEngine } from '../bundle.ts'
import { type TradeOptions, tradeBreakdownSteps, tradeSummarySteps } from './figures.ts'

interface ReportContext {
  state: State
  kind: string
  storeId: string | null
  filters?: { from?: string | null; to?: string | null; timeZone?: string | null }
}

/** Adds the trade figures to the reports, so that the server, which has all years, sends them too. */
function* addReportSection(report: object, { state, kind, storeId, filters }: ReportContext): Generator<void, object> {
  const { from, to, timeZone } = filters ?? {}
  // Null limits become '' (no limit). An empty time zone is left out, because a null would
  // override the default.
  const options: TradeOptions = { from: from ?? '', to: to ?? '', ...(timeZone && { timeZone }) }
  if (kind === 'report')
    return { ...report, trade: yield* tradeSummarySteps(state, { ...options, storeId: storeId ?? MAIN_STORE }) }
  // Null stays null here and means all stores, whereas the summary falls back to the main store.
  return kind === 'breakdown'
    ? { ...report, trade: yield* tradeBreakdownSteps(state, { ...options, storeId }) }
    : report
}

export const engine = { hooks: { 'report.section': addReportSection } } satisfies PluginEngine
