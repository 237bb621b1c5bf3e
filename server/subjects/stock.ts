/*
 * Offers stock reports and a lookup of an item's stock in other shops. A report is a generator
 * over the state, which `reportInSteps` runs. The four restocking rules go through a wrapper that
 * turns their day count into a number, while valuation and movements get the query's texts as they
 * are. The lookup is a plain route that reads the state directly.
 */
import type { State } from '../../shared/state/model.ts'
import { demandSteps } from '../../shared/stock/demand.ts'
import { dormantSteps } from '../../shared/stock/dormant.ts'
import { suggestionSteps } from '../../shared/stock/order-suggestions.ts'
import { replenishSteps } from '../../shared/stock/refill.ts'
import type { StockMovement } from '../../shared/stock/rows.ts'
import { documentNumber, stockCardSteps, stockCsvSteps } from '../../shared/stock/stock-card.ts'
import { stockElsewhereOf } from '../../shared/stock/stock-elsewhere.ts'
import { valuationSteps } from '../../shared/stock/valuation.ts'
import type { Call, Routes } from '../call.ts'
import type { Shop } from '../shop.ts'
import { type ReadableStores, type ReportQuery, type Reports, reportInSteps } from './reports.ts'

type RestockingQuery = Parameters<typeof replenishSteps>[1] & { pricesOf: ReadableStores }

export function stockReports(shop: Pick<Shop, 'state'>): Reports {
  /** Makes a report of a rule that takes numbers, since queries have only texts. */
  const restockingReport =
    (steps: (state: State, query: RestockingQuery) => Generator<void, object>) =>
    (query: ReportQuery, pricesOf: ReadableStores) => {
      // The text '30' becomes 30. Without `days` this is undefined, and spreading that adds
      // nothing.
      const days = query.days && { days: Number(query.days) }
      // The order matters: the number comes after the query to replace its text, and `pricesOf`
      // comes last so that no query parameter can take its place.
      return reportInSteps(shop, (state) => steps(state, { ...query, ...days, pricesOf } as RestockingQuery))
    }

  function* movementSteps(state: State, { format, ...filter }: ReportQuery): Generator<void, object> {
    if (format === 'csv') {
      // `yield*` passes the pauses of the inner generator on to the runner, and gives its result
      // at the end.
      const parts = yield* stockCsvSteps(state, filter)
      return { status: 200, content: parts.values(), headers: { 'Content-Type': 'text/csv; charset=utf-8' } }
    }
    const card = yield* stockCardSteps(state, filter)
    const withPaper = (row: StockMovement) => ({ ...row, paper: documentNumber(state, row.refId) })
    return { ...card, rows: card.rows.map(withPaper) }
  }

  return {
    replenish: restockingReport(replenishSteps),
    'to-order': restockingReport(suggestionSteps),
    dormant: restockingReport(dormantSteps),
    demand: restockingReport(demandSteps),
    valuation: (query) => reportInSteps(shop, (state) => valuationSteps(state, query)),
    movements: (query) => reportInSteps(shop, (state) => movementSteps(state, query)),
  }
}

export function stockRoutes(shop: Pick<Shop, 'state'>): Routes {
  function stockElsewhere({ query, principal }: Call) {
    // A device that belongs to a shop leaves that shop out. Other callers, and a device without a
    // shop, pass null.
    const exceptStoreId = (principal.kind === 'device' && principal.storeId) || null
    return stockElsewhereOf(shop.state, query.get('itemId') ?? '', { exceptStoreId })
  }
  return { 'GET /api/stock/elsewhere': [['owner', 'device', 'waiter', 'staff'], stockElsewhere] }
}
