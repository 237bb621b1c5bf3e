import { businessDay } from '../../shared/catalogue/business-clock.ts'
import { isActive } from '../../shared/core/validate.ts'
import { localeOf } from '../../shared/core/words.ts'
import { digestLanguage } from '../../shared/documents/words.ts'
import { hideLaborCosts } from '../../shared/plugins/team/labor.ts'
import { breakdownSteps } from '../../shared/reports/breakdown.ts'
import { digestSteps } from '../../shared/reports/digest.ts'
import { digestFormatter } from '../../shared/reports/digest-format.ts'
import { digestSubject } from '../../shared/reports/digest-schedule.ts'
import { digestText } from '../../shared/reports/digest-text.ts'
import { shopExportSteps } from '../../shared/reports/sales-export.ts'
import { reportSteps } from '../../shared/reports/summary.ts'
import { dashboardShops, roleBase, roleCan, staffRole } from '../../shared/schemas/role-rights.ts'
import { frozenState } from '../../shared/state/copies.ts'
import type { State } from '../../shared/state/model.ts'
import { type Call, isAnswer, type Routes, refuse } from '../call.ts'
import { jsonParts } from '../long-text.ts'
import { mergeTables } from '../router.ts'
import { callingMember } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { runInSteps } from '../steps.ts'
import { serverText } from '../words.ts'
import { digestDeliveries } from './digest-deliveries.ts'
import type { Incidents } from './incidents.ts'
import { createRefusedMoney } from './reconciling-refusals.ts'
import { closingsOfStore } from './tax/tax-closings.ts'

/** Reports over the whole history, for members who may see the figures. */

/** The query without `kind`. */
export type ReportQuery = Readonly<Record<string, string>>
/** A subject's reports by `kind`. */
export type Reports = Readonly<
  Record<string, (query: ReportQuery, readable: ReadableStores, isOwner: boolean) => unknown>
>
/** Shops whose figures the reader may see. Null for all. */
export type ReadableStores = readonly string[] | null

/**
 * Returns all shops whose figures the reader may see. Refuses if they may not see `storeId`, or all shops if it is
 * null.
 */
function assertReadable(shop: Shop, call: Call, storeId: string | null): ReadableStores {
  if (call.principal.kind === 'owner') return null
  const { state } = shop
  const member = callingMember(shop, call.principal, call.grant)
  const managedIds = dashboardShops(state, member)
  const mayRead = (id: string | null) => roleCan(state, staffRole(state, member, id), 'reports.view')
  // Whoever may read the figures of each open shop also reads the sums of all.
  const readsAll = state.stores.filter(isActive).every(({ id }) => managedIds?.includes(id) && mayRead(id))
  const storeIds = readsAll ? null : managedIds
  const inShops = storeIds === null || (storeId !== null && storeIds.includes(storeId))
  if (!member || !inShops || !mayRead(storeId)) {
    refuse(403, 'FORBIDDEN', 'These reports are for those who run the shop')
  }
  return storeIds
}

/** Null for all shops. */
const managedStoreIds = (shop: Shop, { principal, grant }: Call): ReadableStores =>
  principal.kind === 'owner' ? null : dashboardShops(shop.state, callingMember(shop, principal, grant))

/** Returns all shops whose figures the reader may see, for tables that cover several. */
export const reportStoreIds = (shop: Shop, call: Call): ReadableStores =>
  assertReadable(shop, call, managedStoreIds(shop, call)?.[0] ?? null)

export function reportRoutes(shop: Shop, tables: readonly Reports[]): Routes {
  const reports = mergeTables(tables)

  async function answerReport(call: Call) {
    const { grant: _grant, kind = '', ...query } = Object.fromEntries(call.query)
    const { storeId = '', sourceId = '' } = query
    // Managers also send goods from their store to others, and have to know what is needed there.
    const isOwnSource = kind === 'replenish' && managedStoreIds(shop, call)?.includes(sourceId)
    const readable = assertReadable(shop, call, (isOwnSource ? sourceId : storeId) || null)
    const [, make] = reports.get(kind) ?? refuse(501, 'NOT_AVAILABLE', 'This report is not available in this version')
    const isOwner =
      call.principal.kind === 'owner' ||
      roleBase(shop.state, callingMember(shop, call.principal, call.grant)?.role) === 'owner'
    await shop.readAhead()
    const report = await make(query, readable, isOwner)
    return isAnswer(report) ? report : { status: 200, content: jsonParts(report) }
  }

  return { 'GET /api/reports': [['owner', 'device', 'staff'], answerReport] }
}

/**
 * Makes a report in steps, between which tills are answered. What they change meanwhile belongs to the next report: half of
 * it would make the figures wrong.
 */
export const reportInSteps = <Report>(
  { state }: Pick<Shop, 'state'>,
  makeReport: (state: State) => Generator<void, Report>,
): Promise<Report> => runInSteps(makeReport(frozenState(state)))

export function salesReports(shop: Pick<Shop, 'state'>): Reports {
  return {
    summary: (query) => reportInSteps(shop, (state) => reportSteps(state, query)),
    // Together, hours and labour costs would reveal wages.
    breakdown: (query, _readable, isOwner) =>
      reportInSteps(shop, (state) => breakdownSteps(isOwner ? state : hideLaborCosts(state), query)),
    'sales-rows': async (query) => ({ rows: await reportInSteps(shop, (state) => shopExportSteps(state, query)) }),
  }
}

export async function composeDigest(shop: Shop, incidents: Incidents, storeId: string, day: string) {
  await shop.readAhead()
  const { state, accepted } = shop
  const dayOf = (at: string) => businessDay(state, storeId, at) ?? ''
  // Commands accepted later are part of the figures. Settled refusals are mentioned once more on the day they were
  // settled.
  const rejected = createRefusedMoney(shop)
    .all()
    .filter(
      ({ commandId, rejectedAt, settled, settledAt = rejectedAt, ...row }) =>
        row.storeId === storeId &&
        !accepted.has(commandId) &&
        dayOf(rejectedAt) <= day &&
        (!settled || dayOf(settledAt) >= day),
    )
  const closedMonths = closingsOfStore(shop, storeId).map((closing) => closing.month)
  const { print, payment } = incidents.openIncidents(storeId)
  const facts = { rejected, closedMonths, incidents: { print: print.length, payment: payment.length } }
  const digest = await reportInSteps(shop, (frozen) => digestSteps(frozen, { storeId, day, ...facts }))
  const language = digestLanguage(state)
  const format = digestFormatter(language, serverText, localeOf(language), digest.currency, digest.timeZone, shop.now())
  return { subject: digestSubject(digest, format), text: digestText(digest, format) }
}

export function digestRoutes(shop: Shop, incidents: Incidents): Routes {
  async function digest(call: Call) {
    const [storeId, day] = [call.query.get('storeId') ?? '', call.query.get('day') ?? '']
    assertReadable(shop, call, storeId === 'all' ? null : storeId)
    const { text } = await composeDigest(shop, incidents, storeId, day)
    return { text, sending: true, deliveries: digestDeliveries(shop, storeId) }
  }

  return { 'GET /api/digest': [['owner', 'device', 'staff'], digest] }
}
