import type { State } from '../../state/model.ts'
import { MAIN_STORE } from '../../state/shops.ts'
import type { PluginEngine } from '../bundle.ts'
import { type TradeOptions, tradeBreakdown, tradeSummary } from './figures.ts'

interface ReportContext {
  state: State
  kind: string
  storeId: string | null
  filters?: { from?: string | null; to?: string | null; timeZone?: string | null }
}

/** The figures of the notas ride on the reports, so that a server which holds every year sends them too. */
function reportSection(report: object, { state, kind, storeId, filters }: ReportContext): object {
  const { from, to, timeZone } = filters ?? {}
  const days: TradeOptions = { from: from ?? '', to: to ?? '', ...(timeZone && { timeZone }) }
  if (kind === 'report') return { ...report, trade: tradeSummary(state, { ...days, storeId: storeId ?? MAIN_STORE }) }
  return kind === 'breakdown' ? { ...report, trade: tradeBreakdown(state, { ...days, storeId }) } : report
}

export const engine = { hooks: { 'report.section': reportSection } } satisfies PluginEngine
