/*
 * Answers requests for sales and stock reports, the daily digest and the stock of other shops,
 * worked out from the shop's state at each request. Reports and digests first pass assertReads,
 * which lets the owner through and otherwise judges the member whom reader finds. Stock elsewhere
 * goes by the route's list of callers alone. Results go out as objects, except the stock card,
 * which can also be CSV.
 */
import { grantStale } from '../../shared/access/decision.ts'
import { dashboardShops, roleCan, staffRole } from '../../shared/access/roles.ts'
import { toCSV } from '../../shared/core/csv.ts'
import { findById } from '../../shared/core/validate.ts'
import { salesBreakdown } from '../../shared/reports/breakdown.ts'
import { computeDigest } from '../../shared/reports/digest.ts'
import { digestFormatter } from '../../shared/reports/digest-format.ts'
import { digestLanguage } from '../../shared/reports/digest-schedule.ts'
import { digestText } from '../../shared/reports/digest-text.ts'
import type { ReportFilters } from '../../shared/reports/filters.ts'
import { salesExportRows, salesInRange } from '../../shared/reports/sales-export.ts'
import { report } from '../../shared/reports/summary.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import type { State } from '../../shared/state/model.ts'
import { demandReport } from '../../shared/stock/demand.ts'
import { dormant } from '../../shared/stock/dormant.ts'
import { stockElsewhereOf } from '../../shared/stock/elsewhere.ts'
import { orderSuggestions } from '../../shared/stock/order-suggestions.ts'
import { replenishProposal } from '../../shared/stock/refill.ts'
import { STOCK_CARD_CSV_HEADER, stockCard, stockCardCsvRows } from '../../shared/stock/stock-card.ts'
import { valuationAt } from '../../shared/stock/valuation.ts'
import { localeOf, translate } from '../../web/i18n.ts'
import { type Call, type Routes, refuse } from './call.ts'
import { open } from './secrets.ts'
import type { Shop } from './shop.ts'

type RestockingQuery = Parameters<typeof replenishProposal>[1]
/**
 * The key is the kind in the query. All four take the same query, so a new restocking report needs
 * only a line here.
 */
const RESTOCKING: Readonly<Record<string, (state: State, query: RestockingQuery) => object>> = {
  replenish: replenishProposal,
  'to-order': orderSuggestions,
  dormant,
  demand: demandReport,
}

/** Reports over the whole history, for those who may read the figures of the shops that they ask for. */

export function reportRoutes(shop: Shop): Routes {
  /** The member who asks: with their own account, or at a till with the grant of their PIN. */
  function reader({ principal, grant }: Call): Staff | null {
    const { staff } = shop.state
    if (principal.kind === 'staff') return findById(staff, principal.staffId) ?? null
    const facts = open(shop, grant, ['grant'])?.grant
    const member = findById(staff, facts?.staffId)
    // A grant counts only at the till it was given to, and no longer at the very moment it
    // expires.
    const holds = facts && facts.deviceId === principal.deviceId && facts.expiresAt > shop.now()
    // Even an unexpired grant is turned down once it is stale against the member's present rights.
    // Each failure gives null, which assertReads answers with 403.
    return holds && member && !grantStale(shop.state, member.id, facts.rightsVersion) ? member : null
  }

  // A storeId of null asks for all shops together. It has to run before a report is made, as the
  // report functions are not told who is asking.
  function assertReads(call: Call, storeId: string | null): void {
    if (call.principal.kind === 'owner') return
    const { state } = shop
    const member = reader(call)
    const shops = dashboardShops(state, member)
    // Null from dashboardShops means no limit. A member limited to main may ask for main, but
    // neither for annex nor, with null, for all shops.
    const inShops = shops === null || (storeId !== null && shops.includes(storeId))
    if (!member || !inShops || !roleCan(state, staffRole(state, member, storeId), 'reports.view')) {
      refuse(403, 'FORBIDDEN', 'These reports are for those who run the shop')
    }
  }

  function exportRows({ from = '', to = '', storeId = '' }: Record<string, string>) {
    const { state } = shop
    const { sales, stores, customers, paymentCorrections = [] } = state
    // Falls back to the id when no row has it, and to an empty text when there is no id, so an
    // export never fails over a missing name.
    const nameIn = (rows: ReadonlyArray<{ id: string; name: string }>) => (id: string | null | undefined) =>
      findById(rows, id)?.name ?? id ?? ''
    // Only the sales in range become rows; allSales passes the uncut list along for whatever lies
    // outside the range.
    return salesExportRows(salesInRange(sales, { from, to, storeId }), {
      allSales: sales,
      corrections: paymentCorrections,
      state,
      store: nameIn(stores),
      customer: nameIn(customers),
    })
  }

  function movements({ format, ...filter }: Record<string, string>) {
    // Only the CSV asks for an unbounded card; on screen the card keeps the limits of stockCard.
    const card = stockCard(shop.state, filter, { unbounded: format === 'csv' })
    if (format !== 'csv') return card
    const content = toCSV([STOCK_CARD_CSV_HEADER, ...stockCardCsvRows(shop.state, card)])
    return { status: 200, content, headers: { 'Content-Type': 'text/csv; charset=utf-8' } }
  }

  function reports(call: Call) {
    // The grant is proof and not a filter, so it is taken out before the rest of the query reaches
    // a report.
    const { grant: _grant, ...asked } = Object.fromEntries(call.query)
    // A missing or empty storeId becomes null and so needs the right to all shops, as the report
    // would cover them all.
    assertReads(call, asked.storeId || null)
    const { kind, ...rest } = asked
    const filters: ReportFilters = rest
    if (kind === 'summary') return report(shop.state, filters)
    if (kind === 'breakdown') return salesBreakdown(shop.state, filters)
    if (kind === 'sales-rows') return { rows: exportRows(rest) }
    const makes = RESTOCKING[kind ?? '']
    // Query values are text, so days=60 is turned into the number 60. Without days the field is
    // left out, and the report falls back on its own handling.
    if (makes) return makes(shop.state, { ...rest, ...(rest.days && { days: Number(rest.days) }) } as RestockingQuery)
    if (kind === 'valuation') return valuationAt(shop.state, rest)
    if (kind === 'movements') return movements(rest)
    return refuse(501, 'NOT_AVAILABLE', 'This report is not available in this version')
  }

  /** Nothing is mailed from here, so that there is nothing to say of deliveries. */
  function digest(call: Call) {
    const { state, refusals } = shop
    const [storeId, day] = [call.query.get('storeId') ?? '', call.query.get('day') ?? '']
    // Here all shops must be asked for by the word all; a missing storeId stays an empty text and
    // is not taken for null.
    assertReads(call, storeId === 'all' ? null : storeId)
    // Refused sales of the shop asked for go in as well, because their cash may lie in the drawer
    // though the state has no such sale.
    const rejected = [...refusals.values()].filter((row) => row.storeId === storeId)
    const made = computeDigest(state, { storeId, day, rejected })
    const language = digestLanguage(state)
    // Needs the finished digest, since currency and time zone come from it.
    const format = digestFormatter(language, translate, localeOf(language), made.currency, made.timeZone)
    return { text: digestText(made, format), sending: false, deliveries: [] }
  }

  function elsewhere({ query, principal }: Call) {
    // Only a device stands in a shop whose own stock can be left out; for owner and staff every
    // shop is listed.
    const exceptStoreId = (principal.kind === 'device' && principal.storeId) || null
    return stockElsewhereOf(shop.state, query.get('itemId') ?? '', { exceptStoreId })
  }

  // Lets in each kind of caller; the finer check for reports and digests is made in their
  // handlers.
  const anybody = ['owner', 'device', 'staff'] as const
  return {
    'GET /api/stock/elsewhere': [anybody, elsewhere],
    'GET /api/reports': [anybody, reports],
    'GET /api/digest': [anybody, digest],
  }
}
