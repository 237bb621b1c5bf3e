import { toCSV } from '../../shared/core/csv.ts'
import type { State } from '../../shared/state/model.ts'
import { demandReport } from '../../shared/stock/demand.ts'
import { dormantSteps } from '../../shared/stock/dormant.ts'
import { orderSuggestions } from '../../shared/stock/order-suggestions.ts'
import { replenishProposal } from '../../shared/stock/refill.ts'
import type { StockMovement } from '../../shared/stock/rows.ts'
import {
  documentNumber,
  STOCK_CARD_CSV_HEADER,
  stockCardCsvRows,
  stockCardSteps,
} from '../../shared/stock/stock-card.ts'
import { stockElsewhereOf } from '../../shared/stock/stock-elsewhere.ts'
import { valuationSteps } from '../../shared/stock/valuation.ts'
import type { Call, Routes } from '../call.ts'
import type { Shop } from '../shop.ts'
import { type ReadableStores, type ReportQuery, type Reports, reportInSteps } from './reports.ts'

type RestockingQuery = Parameters<typeof replenishProposal>[1]

export function stockReports(shop: Pick<Shop, 'state'>): Reports {
  /** Rules take numbers, and queries have only texts. */
  const restockingQuery = (query: ReportQuery, pricesOf: ReadableStores) => {
    const days = query.days && { days: Number(query.days) }
    return { ...query, ...days, pricesOf } as RestockingQuery & { pricesOf: ReadableStores }
  }
  const restockingReport =
    (make: (state: State, query: ReturnType<typeof restockingQuery>) => object) =>
    (query: ReportQuery, pricesOf: ReadableStores) =>
      make(shop.state, restockingQuery(query, pricesOf))

  function* movementSteps(state: State, { format, ...filter }: ReportQuery): Generator<void, object> {
    const card = yield* stockCardSteps(state, filter, { unbounded: format === 'csv' })
    if (format !== 'csv') {
      const withPaper = (row: StockMovement) => ({ ...row, paper: documentNumber(state, row.refId) })
      return { ...card, rows: card.rows.map(withPaper) }
    }
    const content = toCSV([STOCK_CARD_CSV_HEADER, ...stockCardCsvRows(state, card)])
    return { status: 200, content, headers: { 'Content-Type': 'text/csv; charset=utf-8' } }
  }

  return {
    replenish: restockingReport(replenishProposal),
    'to-order': restockingReport(orderSuggestions),
    dormant: (query, pricesOf) => reportInSteps(shop, (state) => dormantSteps(state, restockingQuery(query, pricesOf))),
    demand: restockingReport(demandReport),
    valuation: (query) => reportInSteps(shop, (state) => valuationSteps(state, query)),
    movements: (query) => reportInSteps(shop, (state) => movementSteps(state, query)),
  }
}

export function stockRoutes(shop: Pick<Shop, 'state'>): Routes {
  function stockElsewhere({ query, principal }: Call) {
    const exceptStoreId = (principal.kind === 'device' && principal.storeId) || null
    return stockElsewhereOf(shop.state, query.get('itemId') ?? '', { exceptStoreId })
  }
  return { 'GET /api/stock/elsewhere': [['owner', 'device', 'waiter', 'staff'], stockElsewhere] }
}
