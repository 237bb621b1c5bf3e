import { businessDay } from '../../shared/catalogue/business-clock.ts'
import { rowById, rowsWhere } from '../../shared/core/row-index.ts'
import { localeOf } from '../../shared/core/words.ts'
import { digestLanguage } from '../../shared/documents/words.ts'
import { hideLaborCosts } from '../../shared/plugins/team/labor.ts'
import { refundOf } from '../../shared/receipts/written.ts'
import { salesBreakdown } from '../../shared/reports/breakdown.ts'
import { computeDigest } from '../../shared/reports/digest.ts'
import { digestFormatter } from '../../shared/reports/digest-format.ts'
import { digestSubject } from '../../shared/reports/digest-schedule.ts'
import { digestText } from '../../shared/reports/digest-text.ts'
import { salesInRange, shopExportRows } from '../../shared/reports/sales-export.ts'
import { report } from '../../shared/reports/summary.ts'
import { dashboardShops, roleBase, roleCan, staffRole } from '../../shared/schemas/role-rights.ts'
import { type Call, type Routes, refuse } from '../call.ts'
import { oneTable } from '../router.ts'
import { memberAsking } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { serverText } from '../words.ts'
import { digestDeliveries } from './digest-deliveries.ts'
import type { Incidents } from './incidents.ts'
import { createReconcilingRefusals } from './reconciling-refusals.ts'
import { closingsIn } from './tax/tax-closings.ts'

/** Reports over the whole history, for those who may read the figures of the shops that they ask for. */

/** What a report is asked for, but for its `kind`. */
export type ReportQuery = Readonly<Record<string, string>>
/** The reports of a subject, by their `kind`. */
export type Reports = Readonly<Record<string, (query: ReportQuery, readable: Readable, isOwner: boolean) => unknown>>
/** The shops whose figures the reader may see; null for all. */
export type Readable = readonly string[] | null

function assertReads(shop: Shop, call: Call, storeId: string | null): Readable {
  if (call.principal.kind === 'owner') return null
  const { state } = shop
  const member = memberAsking(shop, call.principal, call.grant)
  const shops = dashboardShops(state, member)
  const inShops = shops === null || (storeId !== null && shops.includes(storeId))
  if (!member || !inShops || !roleCan(state, staffRole(state, member, storeId), 'reports.view')) {
    refuse(403, 'FORBIDDEN', 'These reports are for those who run the shop')
  }
  return shops
}

/** All the shops whose figures the reader may see, for a table of them all. */
export function readableShops(shop: Shop, call: Call): Readable {
  const own =
    call.principal.kind === 'owner' ? null : dashboardShops(shop.state, memberAsking(shop, call.principal, call.grant))
  return assertReads(shop, call, own?.[0] ?? null)
}

export function reportRoutes(shop: Shop, tables: readonly Reports[]): Routes {
  const reports = oneTable(tables)

  async function answerReport(call: Call) {
    const { grant: _grant, kind = '', ...query } = Object.fromEntries(call.query)
    const readable = assertReads(shop, call, query.storeId || null)
    const [, make] = reports.get(kind) ?? refuse(501, 'NOT_AVAILABLE', 'This report is not available in this version')
    const isOwner =
      call.principal.kind === 'owner' ||
      roleBase(shop.state, memberAsking(shop, call.principal, call.grant)?.role) === 'owner'
    await shop.readAhead()
    return make(query, readable, isOwner)
  }

  return { 'GET /api/reports': [['owner', 'device', 'staff'], answerReport] }
}

export function salesReports(shop: Pick<Shop, 'state'>): Reports {
  function exportRows({ from = '', to = '', storeId = '' }: ReportQuery) {
    const { sales } = shop.state
    const found = salesInRange(sales, { from, to, storeId })
    const refunded = found.flatMap((row) => rowById(sales, refundOf(row)) ?? [])
    const others = found.filter((row) => !refundOf(row))
    return shopExportRows(shop.state, found, [...refunded, ...others, ...rowsWhere(sales, refundOf, Boolean)])
  }

  return {
    summary: (query) => report(shop.state, query),
    // Hours beside their cost would tell everybody what an hour costs.
    breakdown: (query, _readable, isOwner) => salesBreakdown(isOwner ? shop.state : hideLaborCosts(shop.state), query),
    'sales-rows': (query) => ({ rows: exportRows(query) }),
  }
}

/** The summary of a day as people read it. */
export async function writtenDigest(shop: Shop, incidents: Incidents, storeId: string, day: string) {
  await shop.readAhead()
  const { state, accepted } = shop
  const dayOf = (at: string) => businessDay(state, storeId, at) ?? ''
  // What counts after all is in the figures themselves. What was settled is told a last time, on that day.
  const rejected = createReconcilingRefusals(shop)
    .all()
    .filter(
      ({ commandId, rejectedAt, settled, settledAt = rejectedAt, ...row }) =>
        row.storeId === storeId &&
        !accepted.has(commandId) &&
        dayOf(rejectedAt) <= day &&
        (!settled || dayOf(settledAt) >= day),
    )
  const closedMonths = closingsIn(shop, storeId).map((closing) => closing.month)
  const { print, payment } = incidents.open(storeId)
  const told = { rejected, closedMonths, incidents: { print: print.length, payment: payment.length } }
  const made = computeDigest(state, { storeId, day, ...told })
  const language = digestLanguage(state)
  const format = digestFormatter(language, serverText, localeOf(language), made.currency, made.timeZone, shop.now())
  return { subject: digestSubject(made, format), text: digestText(made, format) }
}

export function digestRoutes(shop: Shop, incidents: Incidents): Routes {
  async function digest(call: Call) {
    const [storeId, day] = [call.query.get('storeId') ?? '', call.query.get('day') ?? '']
    assertReads(shop, call, storeId === 'all' ? null : storeId)
    const { text } = await writtenDigest(shop, incidents, storeId, day)
    return { text, sending: true, deliveries: digestDeliveries(shop, storeId) }
  }

  return { 'GET /api/digest': [['owner', 'device', 'staff'], digest] }
}
