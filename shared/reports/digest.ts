import { stockoutSummary } from '../catalogue/stockouts.ts'
import { type DayWindow, DIGEST_DEFAULTS, dayWindow, isDay, shiftDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { compareStrings } from '../core/groups.ts'
import { omitEmpty, pick } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { firstNaming, rowById } from '../core/row-index.ts'
import { findById, isActive, roundQuantity } from '../core/validate.ts'
import { prepaidDigest } from '../prepaid/day.ts'
import type { ReportFilters } from '../receipts/filters.ts'
import { reportScope } from '../receipts/scope.ts'
import { writtenAt } from '../receipts/written.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { storeIn } from '../state/named-in.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import { replenishActive, replenishDigest } from '../stock/replenish-digest.ts'
import { stockAlerts } from '../stock/thresholds.ts'
import { pricedTicket, ticketTotal } from '../tickets/ticket-record.ts'
import { salesBreakdown } from './breakdown.ts'
import { controlEvents, controlGroups, reasonText, weekRows } from './digest-controls.ts'
import { ordersOfDay } from './digest-orders.ts'
import {
  fiscalReminder,
  incidentsOf,
  integrationsOf,
  pluginDigestRows,
  refusedOfDay,
  type ServerFacts,
} from './digest-outside.ts'
import { ageingTabs, namedAccounts } from './digest-tabs.ts'
import { report } from './summary.ts'
import { personOf } from './who.ts'

interface DigestOptions extends ServerFacts {
  /** A store, or "all". */
  storeId: string
  day: string
}

const WEEK = 7
const WEEKS_BACK = [7, 14, 21, 28]

const storeOf = (row: { storeId?: string | null }) => row.storeId ?? MAIN_STORE

/** The store's business days, and what a report is asked for them. */
function calendarOf(state: State, store: Store) {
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

type Calendar = ReturnType<typeof calendarOf>

function dayFigures(state: State, { window, filters }: Calendar, day: string) {
  const { totalSales, transactions } = report(state, filters(window(day)))
  return { day, net: totalSales, receipts: transactions }
}

/** The same weekday before, as far back as the shop sold anything. */
function comparisons(state: State, store: Store, calendar: Calendar, day: string) {
  const soldBefore = (end: number) =>
    firstNaming(state.sales, storeIn, store.id, (row) => row.type === 'SALE' && Date.parse(row.at) < end) !== undefined
  const weeks = WEEKS_BACK.map((days) => shiftDay(day, -days)).filter((past) => soldBefore(calendar.window(past).end))
  const figures = weeks.map((past) => dayFigures(state, calendar, past))
  const mean = (key: 'net' | 'receipts') => sum(figures, (row) => row[key]) / figures.length
  const lastWeek = shiftDay(day, -WEEK)
  return {
    lastWeek: figures.find((row) => row.day === lastWeek) ?? dayFigures(state, calendar, lastWeek),
    average: figures.length
      ? { net: Math.round(mean('net')), receipts: Math.round(mean('receipts') * 10) / 10, days: figures.length }
      : null,
  }
}

/** Closed shifts whose cash or slips were off. */
function zRows(state: State, store: Store, inDay: (at: string | undefined) => boolean) {
  return state.shifts
    .filter((shift) => storeOf(shift) === store.id && shift.status === 'closed' && inDay(shift.closedAt))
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

/** Cash that left a drawer without a note or a photo. What guests got back of money without a receipt has neither. */
function unjustified(state: State, store: Store, inDay: (at: string) => boolean) {
  return state.cashMovements
    .filter((row) => row.type === 'out' && storeOf(row) === store.id && inDay(writtenAt(row)))
    .filter((row) => !row.moneyId && !row.came && !(row.note?.trim() && row.photos?.length))
    .map((row) => ({
      id: row.id,
      at: writtenAt(row),
      staff: personOf(state, row.actor),
      amount: row.amount,
      ...reasonText(state, row, 'cash_out'),
      missingNote: !row.note?.trim(),
      missingPhoto: !row.photos?.length,
    }))
    .sort((one, other) => compareStrings(one.at, other.at))
}

function ticketAmount(state: State, ticket: State['tickets'][number], at: string): number | null {
  try {
    return ticketTotal(state, pricedTicket(ticket), at)
  } catch {
    // An item may be gone since, or the shop be closed: the ticket is told all the same.
    return null
  }
}

function openTickets(state: State, store: Store, end: string) {
  return state.tickets
    .filter((ticket) => storeOf(ticket) === store.id && (ticket.createdAt ?? '') < end)
    .map((ticket) => ({
      id: ticket.id,
      name: ticket.name ?? '',
      createdAt: ticket.createdAt ?? '',
      lines: ticket.lines.length,
      amount: ticketAmount(state, ticket, end),
    }))
    .sort((a, b) => compareStrings(a.createdAt, b.createdAt))
}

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

/** Favourites that nobody bought all week. */
function unsoldFavorites(state: State, store: Store, filters: ReportFilters) {
  if (!store.favorites?.length) return []
  const sold = new Map<string, number>()
  const add = (key: string, quantity: number) => sold.set(key, roundQuantity((sold.get(key) ?? 0) + quantity))
  for (const { sale } of reportScope(state, filters).documents()) {
    const sign = sale.type === 'REFUND' ? -1 : 1
    for (const { itemId, variantId, quantity } of sale.lines) {
      add(itemId, sign * quantity)
      if (variantId) add(`${itemId}|${variantId}`, sign * quantity)
    }
  }
  return store.favorites.flatMap((favorite) => {
    const { itemId, variantId } = favorite
    const item = rowById(state.items, itemId)
    if (!item || item.active === false || (sold.get(variantId ? `${itemId}|${variantId}` : itemId) ?? 0) > 0) return []
    const variant = findById(item.variants, variantId)?.name
    return { ...favorite, name: variant ? `${item.name} · ${variant}` : item.name }
  })
}

function storeDigest(state: State, store: Store, options: DigestOptions) {
  const { day } = options
  const calendar = calendarOf(state, store)
  const { window, filters, timeZone, dayStartsAt } = calendar
  const today = window(day)
  const end = new Date(today.end).toISOString()
  const weekStart = shiftDay(day, 1 - WEEK)
  const between = (start: number) => (at: string | undefined) => {
    const stamp = Date.parse(at ?? '')
    return stamp >= start && stamp < today.end
  }
  const inDay = between(today.start)
  const inWeek = between(window(weekStart).start)
  const ofStore = <Row extends { storeId?: string | null }>(rows: readonly Row[] = []) =>
    rows.filter((row) => storeOf(row) === store.id)

  const summary = report(state, filters(today))
  const breakdown = salesBreakdown(state, filters(today))
  const week = filters(window(weekStart), today)
  const opened = ofStore(state.shifts).filter((shift) => Date.parse(shift.openedAt) < today.end)
  const empty = !summary.transactions && !summary.refundTransactions
  const [last] = empty ? opened.toSorted((a, b) => compareStrings(b.openedAt, a.openedAt)) : []
  const granted = breakdown.discounts.filter((row) => row.kind !== 'comp')
  const { approvals, losses, orderTypes } = breakdown

  const corrections = ofStore(state.paymentCorrections).filter((row) => inDay(row.at))
  const methods = (rows: ReadonlyArray<{ methodId: string; name: string }>) =>
    rows.map((row) => row.name || row.methodId)
  const unsold = unsoldFavorites(state, store, week)
  const stockouts = stockoutSummary(state, store.id, day)
  const replenish = replenishActive(state, store.id) ? replenishDigest(state, { storeId: store.id, day }) : null
  const integrations = integrationsOf(options.integrations)
  const fiscal = fiscalReminder(state, store.id, day, options.closedMonths)
  const incidents = incidentsOf(options.incidents)
  const sections = pluginDigestRows(state, store.id, day)
  const orders = ordersOfDay(state, store.id, { end, next: window(shiftDay(day, 1)) })
  const prepaid = prepaidDigest(state, { storeId: store.id, start: today.start, end: today.end })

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
    empty,
    lastShift: last
      ? { staff: personOf(state, last.staffId), openedAt: last.openedAt, closedAt: last.closedAt ?? null }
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
    compare: comparisons(state, store, calendar, day),
    discounts: { amount: breakdown.totals.discounts, count: sum(granted, (row) => row.count) },
    controls: controlGroups(state, controlEvents(state, breakdown)),
    zs: zRows(state, store, inDay),
    openShifts: opened
      .filter((shift) => shift.status === 'open')
      .map(({ id, staffId, openedAt }) => ({ shiftId: id, staff: personOf(state, staffId), openedAt }))
      .sort((a, b) => compareStrings(a.openedAt, b.openedAt)),
    cashOuts: unjustified(state, store, inDay),
    openTickets: openTickets(state, store, end),
    accounts: ageingTabs(state, store.id, today.end),
    ...refusedOfDay(state, options.rejected),
    lowStock: lowStock(state, store),
    approvals: {
      ...approvals.totals,
      selfBy: approvals.byApprover
        .filter((row) => row.self > 0)
        .map(({ staffId, self }) => ({ staff: personOf(state, staffId), count: self })),
    },
    ...(unsold.length && { keyItemsUnsold: unsold }),
    ...(!stockouts.empty && { stockouts }),
    ...(corrections.length && {
      corrections: corrections.map((row) => ({
        saleId: row.saleId,
        number: row.number ?? null,
        total: row.total,
        from: methods(row.from),
        to: methods(row.to),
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
    ...namedAccounts(state, store.id, end),
    ...omitEmpty({ orders, prepaid, integrations, fiscal, incidents }),
    ...(sections.length && { sections }),
    ...(replenish && (replenish.stockouts || replenish.latePurchases) && { replenish }),
    week: {
      from: weekStart,
      to: day,
      rows: weekRows(
        state,
        controlEvents(state, salesBreakdown(state, week)),
        ofStore(state.shifts).filter((shift) => shift.status === 'closed' && inWeek(shift.closedAt)),
      ),
    },
  }
}

export type Digest = ReturnType<typeof storeDigest>

/** All shops together, each with its own digest. */
function consolidated(state: State, day: string) {
  const stores = state.stores.filter(isActive).map((store) => storeDigest(state, store, { storeId: store.id, day }))
  const total = (key: Exclude<keyof Digest['sales'], 'average'>) => sum(stores, (digest) => digest.sales[key])
  const [net, receipts] = [total('net'), total('receipts')]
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
      refunds: total('refunds'),
      refundCount: total('refundCount'),
    },
    tips: { total: sum(stores, (digest) => digest.tips?.total) },
  }
}

export type ConsolidatedDigest = ReturnType<typeof consolidated>

/** One business day of a store, or of all of them, as its owner wants to know it. */
export function computeDigest(state: State, options: DigestOptions): Digest | ConsolidatedDigest {
  const store = findById(state.stores, options.storeId)
  if (!store && options.storeId !== 'all') return fail('UNKNOWN_STORE', 'Unknown digest store')
  if (!isDay(options.day)) return fail('INVALID_FILTER', 'day must be a calendar date (YYYY-MM-DD)')
  return store ? storeDigest(state, store, options) : consolidated(state, options.day)
}
