/*
 * Computes the daily summary of a store, or of all active ones, as plain data with raw amounts and
 * no wording. digestSteps checks the request and hands over to storeDigest, which runs the sales
 * reports for the day and the week, gathers the lists of things to check and returns one object;
 * consolidatedDigest repeats this for each store and adds up the sales. One calendar per store
 * supplies the day windows and report filters, so that the sections agree on where a day starts
 * and ends. The generators delegate with yield*, which lets a caller spread the work over many
 * steps, while computeDigest runs it in one go.
 */
import { stockoutSummary } from '../catalogue/stockouts.ts'
import { type DayWindow, DIGEST_DEFAULTS, dayWindow, isDay, shiftDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { compareStrings } from '../core/groups.ts'
import { runToEnd, type StepsResult } from '../core/incremental-sum.ts'
import { omitEmpty, pick } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { firstNaming, rowById } from '../core/row-index.ts'
import { findById, isActive, roundQuantity } from '../core/validate.ts'
import { prepaidDigestSteps } from '../prepaid/summaries.ts'
import type { ReportFilters } from '../receipts/filters.ts'
import { reportScope } from '../receipts/scope.ts'
import { writtenAt } from '../receipts/written.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { storeIn } from '../state/references.ts'
import { storeIdOf } from '../state/shops.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { replenishActive, replenishDigestSteps } from '../stock/replenish-digest.ts'
import { stockAlerts } from '../stock/thresholds.ts'
import { pricedTicket, ticketTotal } from '../tickets/ticket-record.ts'
import { breakdownSteps } from './breakdown.ts'
import { ageingTabs, namedAccounts } from './digest-accounts.ts'
import { controlEvents, controlGroups, reasonTextOrKey, weekRows } from './digest-controls.ts'
import {
  fiscalReminder,
  incidentCounts,
  integrationFaults,
  pluginDigestSections,
  refusalSummary,
  type ServerFacts,
} from './digest-external.ts'
import { ordersOfDay } from './digest-orders.ts'
import { personOf } from './people.ts'
import { reportSteps, type SummaryReport } from './summary.ts'

/**
 * What to summarise, plus the server's facts that the state doesn't hold. storeDigest uses those
 * facts for refusals, integrations, closed months and incidents; consolidatedDigest passes on just
 * the store and the day.
 */
interface DigestOptions extends ServerFacts {
  /** A store, or "all". */
  storeId: string
  /**
   * A real calendar date as YYYY-MM-DD: 2026-02-30 is refused. It names the business day, whose
   * limits depend on the store's dayStartsAt and the shop's time zone.
   */
  day: string
}

const DAYS_PER_WEEK = 7
/** The oldest first. */
const COMPARED_DAYS_BACK = [28, 21, 14, 7]

/** Business days of a store, as windows and as report filters. */
function createCalendar(state: State, store: Store) {
  // With || an empty setting also falls back to the default, not just a missing one.
  const dayStartsAt = store.dayStartsAt || DIGEST_DEFAULTS.dayStartsAt
  const timeZone = shopTimeZone(state)
  const window = (day: string): DayWindow => dayWindow(day, dayStartsAt, timeZone)
  const filters = (from: DayWindow, to = from): ReportFilters => ({
    storeId: store.id,
    from: from.from,
    to: to.to,
    timeZone,
  })
  return { dayStartsAt, timeZone, window, filters }
}

type Calendar = ReturnType<typeof createCalendar>

/**
 * Runs a complete sales report for one day and keeps two figures of it. It is costly:
 * weekdayComparisons calls it four times per store.
 */
function* dayFigures(state: State, { window, filters }: Calendar, day: string) {
  const { totalSales, transactions } = (yield* reportSteps(state, filters(window(day)))) as SummaryReport
  return { day, net: totalSales, receipts: transactions }
}

type DayFigures = StepsResult<typeof dayFigures>

/**
 * Figures of the same weekday a week earlier, and the average of the last four such days, back to the store's first
 * sale.
 */
function* weekdayComparisons(state: State, store: Store, calendar: Calendar, day: string) {
  // Tells whether the store had opened for business by then: a refund alone doesn't count, and a
  // sale at the very instant `end` belongs to the next day.
  const hasSalesBefore = (end: number) =>
    firstNaming(state.sales, storeIn, store.id, (row) => row.type === 'SALE' && Date.parse(row.at) < end) !== undefined
  const pastDays: DayFigures[] = []
  for (const days of COMPARED_DAYS_BACK) pastDays.push(yield* dayFigures(state, calendar, shiftDay(day, -days)))
  // Skips the days before the store's first sale, which would pull the average down, but keeps
  // later days without sales as zeros. If 25,000 came in 14 days back and 50,000 seven days back,
  // with nothing earlier, the index is 2 and the average is 75,000 / 2 = 37,500 over 2 days.
  const firstDay = pastDays.findIndex((row) => row.receipts || hasSalesBefore(calendar.window(row.day).end))
  const figures = firstDay < 0 ? [] : pastDays.slice(firstDay)
  // Call this only when `figures` has rows: with none it would divide 0 by 0 and give NaN, which
  // is why the average below becomes null. lastWeek is filled in either way, with zeros if need
  // be.
  const average = (key: 'net' | 'receipts') => sum(figures, (row) => row[key]) / figures.length
  return {
    lastWeek: pastDays.at(-1) as DayFigures,
    average: figures.length
      ? { net: Math.round(average('net')), receipts: Math.round(average('receipts') * 10) / 10, days: figures.length }
      : null,
  }
}

/** Closed shifts whose cash or slips differed from what was expected. */
function shiftDifferences(state: State, store: Store, isInDay: (at: string | undefined) => boolean) {
  // A shift belongs to the day on which it was closed, whenever it was opened. Cash that matches
  // isn't enough to leave it out: with a difference of 0 in cash but −10,000 on a card method, the
  // row stays because of `methods`.
  return state.shifts
    .filter((shift) => storeIdOf(shift) === store.id && shift.status === 'closed' && isInDay(shift.closedAt))
    .map((shift) => ({
      shiftId: shift.id,
      staff: personOf(state, shift.staffId),
      closedAt: shift.closedAt ?? '',
      difference: shift.difference ?? 0,
      reason: shift.differenceReason ?? '',
      methods: (shift.methodCounts ?? [])
        .filter((row) => row.difference !== 0)
        .map(({ methodId, name, difference }) => ({
          name: name || findById(state.paymentMethods, methodId)?.name || methodId,
          difference,
        })),
    }))
    .filter((row) => row.difference !== 0 || row.methods.length > 0)
    .sort((a, b) => compareStrings(a.closedAt, b.closedAt))
}

/** Cash outs that lack a note or a photo. Money that guests got back without a receipt needs neither. */
function unjustifiedCashOuts(state: State, store: Store, isInDay: (at: string) => boolean) {
  // Both a note and a photo are needed, and a note of nothing but spaces counts as missing. The
  // flags below tell which of the two is lacking.
  return state.cashMovements
    .filter((row) => row.type === 'out' && storeIdOf(row) === store.id && isInDay(writtenAt(row)))
    .filter((row) => !row.moneyId && !row.came && !(row.note?.trim() && row.photos?.length))
    .map((row) => ({
      id: row.id,
      at: writtenAt(row),
      staff: personOf(state, row.actor),
      amount: row.amount,
      ...reasonTextOrKey(state, row, 'cash_out'),
      missingNote: !row.note?.trim(),
      missingPhoto: !row.photos?.length,
    }))
    .sort((a, b) => compareStrings(a.at, b.at))
}

/**
 * Callers must handle null, which means that the amount is unknown, not zero.
 */
function ticketAmount(state: State, ticket: State['tickets'][number], at: string): number | null {
  try {
    return ticketTotal(state, pricedTicket(ticket), at)
  } catch {
    // An item may have been deleted since, or the shop closed: the ticket is listed without its amount.
    return null
  }
}

/**
 * Includes tickets left over from earlier days, and those without a creation time, as '' sorts
 * before any date. The times are compared as text, so `end` has to be in the same ISO format as
 * createdAt. The list comes from the tickets that the state holds now, even if the day is long
 * past.
 */
function openTickets(state: State, store: Store, end: string) {
  return state.tickets
    .filter((ticket) => storeIdOf(ticket) === store.id && (ticket.createdAt ?? '') < end)
    .map((ticket) => ({
      id: ticket.id,
      name: ticket.name ?? '',
      createdAt: ticket.createdAt ?? '',
      lines: ticket.lines.length,
      amount: ticketAmount(state, ticket, end),
    }))
    .sort((a, b) => compareStrings(a.createdAt, b.createdAt))
}

/**
 * One item can give several rows, one for each variant with an alert. The lowest quantity comes
 * first, and names break ties.
 */
function lowStock(state: State, store: Store) {
  return state.items
    .filter((item) => item.trackStock === true && item.active !== false)
    .flatMap((item) =>
      stockAlerts(state, item, store.id).map(({ variantId, variantName, quantity }) => ({
        itemId: item.id,
        name: variantName ? `${item.name} · ${variantName}` : item.name,
        quantity,
        ...(variantId !== null && { variantId }),
      })),
    )
    .sort((a, b) => a.quantity - b.quantity || a.name.localeCompare(b.name))
}

/** Favourites that weren't sold in the period. */
function* unsoldFavorites(state: State, store: Store, filters: ReportFilters) {
  // Without favourites there is no need to walk through a week of receipts.
  if (!store.favorites?.length) return []
  const soldQuantities = new Map<string, number>()
  // Rounds after each step, so that fractions cancel out: 0.1 and 0.2 sold, then 0.3 refunded,
  // would otherwise leave a tiny amount above zero and count as sold.
  const addSold = (key: string, quantity: number) =>
    soldQuantities.set(key, roundQuantity((soldQuantities.get(key) ?? 0) + quantity))
  for (const document of reportScope(state, filters).documents()) {
    // Comes before the check for a missing document, so that skipped entries hand back control
    // too.
    yield
    if (!document) continue
    const { sale } = document
    // Refunds are subtracted: a favourite sold once and refunded once has a net quantity of 0 and
    // is listed as unsold.
    const sign = sale.type === 'REFUND' ? -1 : 1
    for (const { itemId, variantId, quantity } of sale.lines) {
      addSold(itemId, sign * quantity)
      // A variant is counted under its own key as well as its item's. A favourite without a
      // variant is thus met by a sale of any variant, but a favourite variant only by its own
      // sales.
      if (variantId) addSold(`${itemId}|${variantId}`, sign * quantity)
    }
  }
  return store.favorites.flatMap((favorite) => {
    const { itemId, variantId } = favorite
    const item = rowById(state.items, itemId)
    if (!item || item.active === false || (soldQuantities.get(variantId ? `${itemId}|${variantId}` : itemId) ?? 0) > 0)
      return []
    const variant = findById(item.variants, variantId)?.name
    return { ...favorite, name: variant ? `${item.name} · ${variant}` : item.name }
  })
}

function* storeDigest(state: State, store: Store, options: DigestOptions) {
  const { day } = options
  const calendar = createCalendar(state, store)
  const { window, filters, timeZone, dayStartsAt } = calendar
  const today = window(day)
  const end = new Date(today.end).toISOString()
  // The week includes the day itself, hence 1 − 7 = −6 days: for 2026-03-02 it starts on
  // 2026-02-24.
  const weekStart = shiftDay(day, 1 - DAYS_PER_WEEK)
  const createPeriodTest = (start: number) => (at: string | undefined) => {
    const stamp = Date.parse(at ?? '')
    // The start is included and the end is not, so a row falls in just one day. A missing time
    // parses to NaN, for which both comparisons are false, so such a row is in no period.
    return stamp >= start && stamp < today.end
  }
  const isInDay = createPeriodTest(today.start)
  const isInWeek = createPeriodTest(window(weekStart).start)
  const rowsOfStore = <Row extends { storeId?: string | null }>(rows: readonly Row[] = []) =>
    rows.filter((row) => storeIdOf(row) === store.id)

  const summary = (yield* reportSteps(state, filters(today))) as SummaryReport
  const breakdown = yield* breakdownSteps(state, filters(today))
  const week = filters(window(weekStart), today)
  const openedShifts = rowsOfStore(state.shifts).filter((shift) => Date.parse(shift.openedAt) < today.end)
  // A day with only refunds isn't empty.
  const isEmpty = !summary.transactions && !summary.refundTransactions
  // The last shift is looked up only for an empty day, and may be from days before. It is
  // undefined if no shift was ever opened.
  const [lastShift] = isEmpty ? openedShifts.toSorted((a, b) => compareStrings(b.openedAt, a.openedAt)) : []
  const discountRows = breakdown.discounts.filter((row) => row.kind !== 'comp')
  const { approvals, losses, orderTypes } = breakdown

  const corrections = rowsOfStore(state.paymentCorrections).filter((row) => isInDay(row.at))
  const methodNames = (rows: ReadonlyArray<{ methodId: string; name: string }>) =>
    rows.map((row) => row.name || row.methodId)
  const unsoldItems = yield* unsoldFavorites(state, store, week)
  const stockouts = stockoutSummary(state, store.id, day)
  const replenish = replenishActive(state, store.id)
    ? yield* replenishDigestSteps(state, { storeId: store.id, day })
    : null
  const integrations = integrationFaults(options.integrations)
  const fiscal = fiscalReminder(state, store.id, day, options.closedMonths)
  const incidents = incidentCounts(options.incidents)
  const sections = pluginDigestSections(state, store.id, day)
  const orders = yield* ordersOfDay(state, store.id, { end, next: window(shiftDay(day, 1)) })
  const prepaid = yield* prepaidDigestSteps(state, { storeId: store.id, start: today.start, end: today.end })
  // Both account lists stop at the same instant, but ageingTabs takes it in milliseconds and
  // namedAccounts as an ISO string.
  const accounts = yield* ageingTabs(state, store.id, today.end)
  const overdueAccounts = yield* namedAccounts(state, store.id, end)
  const comparisons = yield* weekdayComparisons(state, store, calendar, day)
  const weekBreakdown = yield* breakdownSteps(state, week)

  // Keys spread in with && are absent when there is nothing to tell, as spreading 0, false or null
  // adds nothing; readers must expect them to be missing. Payment amounts include the surcharge,
  // and methods that come to zero are dropped.
  return {
    version: 1,
    storeId: store.id,
    storeName: store.name,
    businessName: state.settings.businessName || '',
    day,
    dayStartsAt,
    timeZone,
    from: today.from,
    // The first instant of the next business day.
    to: end,
    currency: summary.currency,
    // No sale and no refund on this day.
    empty: isEmpty,
    lastShift: lastShift
      ? {
          staff: personOf(state, lastShift.staffId),
          openedAt: lastShift.openedAt,
          closedAt: lastShift.closedAt ?? null,
        }
      : null,
    sales: {
      net: summary.totalSales,
      receipts: summary.transactions,
      average: summary.averageTicket,
      refunds: summary.refunds,
      refundCount: summary.refundTransactions,
    },
    payments: summary.payments
      .map(({ name, type, amount, surcharge }) => ({ name, type, amount: amount + surcharge }))
      .filter((row) => row.amount !== 0),
    compare: comparisons,
    discounts: { amount: breakdown.totals.discounts, count: sum(discountRows, (row) => row.count) },
    controls: controlGroups(state, controlEvents(state, breakdown)),
    zs: shiftDifferences(state, store, isInDay),
    openShifts: openedShifts
      .filter((shift) => shift.status === 'open')
      .map(({ id, staffId, openedAt }) => ({ shiftId: id, staff: personOf(state, staffId), openedAt }))
      .sort((a, b) => compareStrings(a.openedAt, b.openedAt)),
    cashOuts: unjustifiedCashOuts(state, store, isInDay),
    openTickets: openTickets(state, store, end),
    accounts,
    ...refusalSummary(state, options.rejected),
    lowStock: lowStock(state, store),
    approvals: {
      ...approvals.totals,
      selfBy: approvals.byApprover
        .filter((row) => row.self > 0)
        .map(({ staffId, self }) => ({ staff: personOf(state, staffId), count: self })),
    },
    ...(unsoldItems.length && { keyItemsUnsold: unsoldItems }),
    ...(!stockouts.empty && { stockouts }),
    ...(corrections.length && {
      corrections: corrections.map((row) => ({
        saleId: row.saleId,
        number: row.number ?? null,
        total: row.total,
        from: methodNames(row.from),
        to: methodNames(row.to),
        reason: row.reason ?? '',
        staff: personOf(state, row.actor),
        at: row.at,
      })),
    }),
    ...(summary.tips?.total && { tips: { total: summary.tips.total, count: summary.tips.count } }),
    ...(orderTypes && {
      orderTypes: orderTypes.map((row) => pick(row, ['id', 'name', 'key', 'kind', 'tickets', 'total', 'commission'])),
    }),
    ...(losses.totals.count && { losses: losses.totals }),
    ...overdueAccounts,
    ...omitEmpty({ orders, prepaid, integrations, fiscal, incidents }),
    ...(sections.length && { sections }),
    ...(replenish && (replenish.stockouts || replenish.latePurchases) && { replenish }),
    week: {
      from: weekStart,
      to: day,
      rows: weekRows(
        state,
        controlEvents(state, weekBreakdown),
        rowsOfStore(state.shifts).filter((shift) => shift.status === 'closed' && isInWeek(shift.closedAt)),
      ),
    },
  }
}

/**
 * Inferred from the returned object, so a field added or removed there changes the type for all
 * who read a digest.
 */
export type Digest = StepsResult<typeof storeDigest>

/** Sums over the active shops, with the digest of each. */
function* consolidatedDigest(state: State, day: string) {
  const stores: Digest[] = []
  for (const store of state.stores.filter(isActive))
    stores.push(yield* storeDigest(state, store, { storeId: store.id, day }))
  // Averages can't be added up, so the key is barred here and the average is worked out anew from
  // the totals. Shops with 100,000 on 1 receipt and 100,000 on 4 average 200,000 / 5 = 40,000, not
  // the 62,500 between their own averages.
  const sumSales = (key: Exclude<keyof Digest['sales'], 'average'>) => sum(stores, (digest) => digest.sales[key])
  const [net, receipts] = [sumSales('net'), sumSales('receipts')]
  return {
    version: 1,
    consolidated: true as const,
    storeId: 'all',
    storeName: state.settings.businessName || '',
    day,
    currency: state.settings.currency || 'IDR',
    timeZone: shopTimeZone(state),
    stores,
    sales: {
      net,
      receipts,
      average: receipts ? Math.round(net / receipts) : 0,
      refunds: sumSales('refunds'),
      refundCount: sumSales('refundCount'),
    },
    tips: { total: sum(stores, (digest) => digest.tips?.total) },
  }
}

/**
 * The literal `consolidated: true` tells this type from Digest, which has no such key.
 */
export type ConsolidatedDigest = StepsResult<typeof consolidatedDigest>

/** The daily summary of one store, or of all. Yields after each receipt. */
export function* digestSteps(state: State, options: DigestOptions): Generator<void, Digest | ConsolidatedDigest> {
  const store = findById(state.stores, options.storeId)
  // As in any generator, these checks run at the first step and not when digestSteps is called, so
  // a refusal surfaces there.
  if (!store && options.storeId !== 'all') return fail('UNKNOWN_STORE', 'Unknown digest store')
  if (!isDay(options.day)) return fail('INVALID_FILTER', 'day must be a calendar date (YYYY-MM-DD)')
  // yield* takes the whole conditional, so either generator is run through and its result
  // returned.
  return yield* store ? storeDigest(state, store, options) : consolidatedDigest(state, options.day)
}

export const computeDigest = (state: State, options: DigestOptions) => runToEnd(digestSteps(state, options))
