import { toCSV } from '../../shared/core/csv.ts'
import type { State } from '../../shared/state/model.ts'
import { demandReport } from '../../shared/stock/demand.ts'
import { dormant } from '../../shared/stock/dormant.ts'
import { orderSuggestions } from '../../shared/stock/order-suggestions.ts'
import { replenishProposal } from '../../shared/stock/refill.ts'
import type { StockMovement } from '../../shared/stock/rows.ts'
import { documentNumber, STOCK_CARD_CSV_HEADER, stockCard, stockCardCsvRows } from '../../shared/stock/stock-card.ts'
import { stockElsewhereOf } from '../../shared/stock/stock-elsewhere.ts'
import { valuationAt } from '../../shared/stock/valuation.ts'
import type { Call, Routes } from '../call.ts'
import type { Shop } from '../shop.ts'
import { type ReadableStores, type ReportQuery, type Reports, reportOnRows } from './reports.ts'

type RestockingQuery = Parameters<typeof replenishProposal>[1]

export function stockReports(shop: Pick<Shop, 'state'>): Reports {
  /** Makes a report of a rule that takes numbers, since queries have only texts. */
  const restockingReport =
    (make: (state: State, query: RestockingQuery & { pricesOf: ReadableStores }) => object) =>
    (query: ReportQuery, pricesOf: ReadableStores) => {
      const days = query.days && { days: Number(query.days) }
      return make(shop.state, { ...query, ...days, pricesOf } as RestockingQuery & { pricesOf: ReadableStores })
    }

  function movements({ format, ...filter }: ReportQuery) {
    const card = stockCard(shop.state, filter, { unbounded: format === 'csv' })
    if (format !== 'csv') {
      const withPaper = (row: StockMovement) => ({ ...row, paper: documentNumber(shop.state, row.refId) })
      return { ...card, rows: card.rows.map(withPaper) }
    }
    const content = toCSV([STOCK_CARD_CSV_HEADER, ...stockCardCsvRows(shop.state, card)])
    return { status: 200, content, headers: { 'Content-Type': 'text/csv; charset=utf-8' } }
  }

  return {
    replenish: restockingReport(replenishProposal),
    'to-order': restockingReport(orderSuggestions),
    dormant: restockingReport(dormant),
    demand: restockingReport(demandReport),
    valuation(query) {
      const makeReport = () => valuationAt(shop.state, query)
      const { asOf: from = '' } = query
      return from ? reportOnRows(shop.state.stockMovements, { from }, makeReport) : makeReport()
    },
    movements: (query) =>
      query.itemId ? movements(query) : reportOnRows(shop.state.stockMovements, query, () => movements(query)),
  }
}

export function stockRoutes(shop: Pick<Shop, 'state'>): Routes {
  function stockElsewhere({ query, principal }: Call) {
    const exceptStoreId = (principal.kind === 'device' && principal.storeId) || null
    return stockElsewhereOf(shop.state, query.get('itemId') ?? '', { exceptStoreId })
  }
  return { 'GET /api/stock/elsewhere': [['owner', 'device', 'waiter', 'staff'], stockElsewhere] }
}
