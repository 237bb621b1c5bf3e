/*
 * Renders a shop's open orders with filter chips, a search, a calendar and a report of held
 * deposits, and remembers the selected filter between renders. renderOrders takes the sorted
 * orders from a cache, resets the filter if the day or the opening of the page calls for it, and
 * then narrows the rows by search or by filter. Taps on a chip or a day go through setFilter,
 * which changes the selection and renders again. The cached parts share a key, and whatever else
 * such a part reads must be added to it.
 */
import { groupBy } from '../../shared/core/groups.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { customerMatcher } from '../../shared/customers/search.ts'
import { depositsHeldReport, type HeldRow } from '../../shared/orders/reports.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { ordersEnabled } from '../../shared/orders/settings.ts'
import { contactIfAmbiguous } from '../../shared/value/describe-move.ts'
import { engagementHeld, isClosed, openEngagements } from '../../shared/value/orders.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { searchFor } from '../client/on-screen.ts'
import { dayOf } from '../client/page-memory.ts'
import { DAY_MONTH, formatDate, getLanguage, t } from '../i18n.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { chips, dataAttr, ghost, listGroup, listRow, primary } from '../ui/kit.ts'
import { live, longList, type Piece } from '../ui/live.ts'
import { createMemo } from '../ui/memo.ts'
import { empty, pageSearch, phoneFold, showMore } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import {
  type Bucket,
  createBucketLookup,
  DUE_BUCKETS,
  dayAhead,
  displayNumber,
  leftToPay,
  orderStatusLine,
  statusKey,
} from './order-words.ts'

/** The orders page: open orders by day and hour, a calendar, and the deposits held for them. */

export const FILTERS = ['today', 'overdue', 'ready', 'tomorrow', 'all'] as const
/**
 * 'day' stands for a date picked in the calendar. It is kept out of FILTERS because it has no
 * permanent chip and no count, and is never selected automatically.
 */
type Filter = (typeof FILTERS)[number] | 'day'

const CALENDAR_DAYS = 14
/** More than the height of a row, to allow for what is above the list. */
const ROW_SIZE = { height: 64 }
/**
 * Shorter queries aren't looked for in order numbers, where one or two characters would often
 * match by chance.
 */
const MIN_NUMBER_LENGTH = 3
const MINUTE_MS = 60_000
const HOUR: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' }

/**
 * An open order with its day in the shop's time zone, worked out once for the filters, groups and
 * calendar.
 */
interface DueOrder {
  order: Engagement
  day: string
  bucket: Bucket
}

type OrdersPageClient = Pick<Client, 'state' | 'page' | 'money' | 'now' | 'can' | 'canView' | 'render'>

export interface OrdersPageDeps {
  document: Document
  /** Saves the list of the shop's orders as a file. Null if the device can't save files. */
  exportOrders: (() => unknown) | null
}

/**
 * The filter lives in this closure, so all renders must use the same returned object. A new one
 * begins without a choice made by hand.
 */
export function createOrdersPage(client: OrdersPageClient, deps: OrdersPageDeps) {
  const { money } = client
  let filter: Filter = 'today'
  /** The day on which the filter was selected. The next day begins with its own orders. */
  let filterDay = ''
  // True after a tap on a filter or a day, false after an automatic selection. Only a choice made
  // by hand can survive the reopening of the page.
  let isChosenByHand = false
  let pickedDay = ''
  const [rowsMemo, calendarMemo, heldMemo] = [createMemo<DueOrder[]>(), createMemo<Markup>(), createMemo<Markup>()]

  // Filtering makes a new array, so the sort doesn't reorder the list it came from. Due times are
  // compared as text, which is chronological for ISO instants in one format. The list limit and
  // the groups rely on this order.
  function listOpenOrders(now: string): DueOrder[] {
    const bucketOf = createBucketLookup(now)
    return openEngagements(client.state)
      .filter((order) => !isClosed(order) && order.storeId === client.page.activeStore)
      .sort((a, b) => (a.dueAt < b.dueAt ? -1 : 1))
      .map((order) => {
        const day = dayOf(order.dueAt)
        return { order, day, bucket: bucketOf(day) }
      })
  }

  function matchesFilter({ order, day, bucket }: DueOrder, filterId: Filter): boolean {
    if (filterId === 'all') return true
    if (filterId === 'ready') return order.status === 'ready'
    // The remaining filter ids are also names of buckets. The bucket 'later' has no filter of its
    // own, so those orders are found under 'all', by a picked day, by search or, once ready, under
    // 'ready'.
    return filterId === 'day' ? day === pickedDay : bucket === filterId
  }

  // Filters overlap, so the counts can add up to more than the rows: a ready order due today
  // counts under 'today', 'ready' and 'all'.
  const countByFilter = (rows: readonly DueOrder[]) =>
    Object.fromEntries(FILTERS.map((id) => [id, rows.filter((row) => matchesFilter(row, id)).length])) as Record<
      (typeof FILTERS)[number],
      number
    >

  /** Matches a name, the end of a phone number, or the number of the order. */
  function createMatcher(query: string): (row: DueOrder) => boolean {
    const matches = customerMatcher(query)
    // Brings what was typed into the form of an order number: " #ab12" becomes "AB12".
    const number = query.trim().replace(/^#/, '').toUpperCase()
    const matchesNumber = (order: Engagement) =>
      number.length >= MIN_NUMBER_LENGTH && displayNumber(order).includes(number)
    return ({ order }) => {
      const { id, customerId, customerName, pickupBy } = order
      // If the customer isn't in the state, the name and id stored on the order are matched
      // instead.
      const customer = rowById(client.state.customers, customerId) ?? { id: customerId, name: customerName }
      return matches(customer) || (!!pickupBy && matches({ id, ...pickupBy })) || matchesNumber(order)
    }
  }

  // ---------- the list ----------

  function paidText({ id, total }: Engagement): string {
    // With a total of 400,000, holding 0 gives no text, 150,000 names that amount, and 400,000 or
    // more reads as paid. The check for nothing held comes first, so an order that costs 0 isn't
    // called paid.
    const heldAmount = engagementHeld(client.state, id)
    if (heldAmount <= 0) return ''
    return heldAmount >= total ? t('orders.paid') : t('orders.depositHeld', { amount: money(heldAmount) })
  }

  /** Begins with the hour, as kitchen slips do. The day is shown if the heading doesn't say it. */
  function orderRow({ order, bucket }: DueOrder, now: string): Markup {
    const { id, kind, customerId, customerName, dueAt } = order
    const day = (bucket === 'overdue' || bucket === 'later') && formatDate(dueAt, DAY_MONTH)
    const remaining = leftToPay(client.state, order)
    // Tells customers of the same name apart, by phone number for instance.
    const contact = contactIfAmbiguous(client.state, customerId)
    const details = [kind !== 'order' && t(`orders.kind.${kind}`), paidText(order), contact].filter(Boolean)
    return listRow({
      leading: html`<span class="due"><b>${formatDate(dueAt, HOUR)}</b>${day && html`<small>${day}</small>`}</span>`,
      title: customerName,
      subtitle: html`${orderStatusLine(order, now)}${details.map((detail) => html` · ${detail}`)}`,
      trailing: html`<span class="to-pay"><b class="${classes('amount', remaining === 0 && 'nil')}">${money(remaining)}</b><small>${displayNumber(order)}</small></span>`,
      action: 'order-open',
      id,
      attrs: { 'data-order-row': id, 'data-order-bucket': bucket, 'data-order-status': statusKey(order, now) },
    })
  }

  function dayList(rows: readonly DueOrder[], now: string): Piece[] {
    if (!rows.length)
      return [html`<section class="panel">${empty(t('orders.empty'), '', { icon: 'orders' })}</section>`]
    // The limit cuts the sorted rows before they are grouped, so the latest orders drop out first.
    // Of 130 rows with a limit of 100, the first 100 are shown, and showMore gets both numbers.
    const visibleRows = rows.slice(0, client.page.listLimit)
    const groups = DUE_BUCKETS.map((bucket) => {
      const groupRows = visibleRows.filter((order) => order.bucket === bucket)
      const title = html`<h2>${t(`orders.group.${bucket}`)}</h2>`
      const list = longList('div', { class: 'list-group' }, groupRows, (order) => orderRow(order, now), ROW_SIZE)
      // A group left empty by the filter or the limit gives false, so no heading stands without
      // rows.
      return groupRows.length > 0 && live('section', { class: `order-group is-${bucket}` }, title, list)
    })
    return [...groups, showMore(rows.length, visibleRows.length)]
  }

  // ---------- calendar and deposits ----------

  function calendar(rows: readonly DueOrder[], overdueCount: number, now: string): Markup {
    // Counts all the rows it is given, not just those of the selected filter. The days begin with
    // today, so overdue orders have no place among them and are reached by the button in the
    // heading.
    const byDay = groupBy(rows, ({ day }) => day)
    const days = Array.from({ length: CALENDAR_DAYS }, (_, index) => {
      const day = dayAhead(now, index)
      const count = byDay.get(day)?.length ?? 0
      const isPicked = filter === 'day' && day === pickedDay
      return html`<button type="button" class="${classes('calendar-day', !count && 'nil')}" aria-pressed="${String(isPicked)}" ${dataAttr('order-day', day)}><small>${formatDate(day, { weekday: 'short' })}</small><b>${formatDate(day, { day: 'numeric' })}</b><span class="option-count">${count || ''}</span></button>`
    })
    const overdueButton =
      overdueCount > 0 &&
      html`<button type="button" class="late-days" ${dataAttr('order-filter', 'overdue')}>${t('orders.group.overdue')}<span class="tag orange">${overdueCount}</span></button>`
    return html`<section class="panel calendar"><div class="panel-head"><h2>${t('orders.calendar')}</h2>${overdueButton}</div><div class="calendar-days">${days}</div></section>`
  }

  function heldRow({ engagementId, depositIds, customerName, ageDays, overdue, held }: HeldRow): Markup {
    // A deposit can be held without an order. A text then replaces the order number, and the row
    // is identified by its first deposit.
    const order = engagementId ? displayNumber({ id: engagementId }) : t('orders.held.noOrder')
    return listRow({
      title: customerName || '—',
      subtitle: html`${order} · ${t('orders.held.age', { days: ageDays })}${overdue && html` · <span class="is-late">${t('orders.status.late')}</span>`}`,
      trailing: html`<span class="amount">${money(held)}</span>`,
      attrs: { 'data-held-row': engagementId ?? depositIds[0] },
    })
  }

  function heldReport(at: string): Markup {
    const { rows, total } = depositsHeldReport(client.state, { at, storeId: client.page.activeStore })
    const totalText = t('orders.held.total', { amount: money(total), count: rows.length })
    const list = rows.length
      ? html`<p class="muted">${totalText}</p>${listGroup(rows.map(heldRow))}`
      : html`<p class="muted">${t('orders.held.none')}</p>`
    return html`<section class="panel deposits" data-held-total="${total}"><h2>${t('orders.held.title')}</h2>${list}</section>`
  }

  function renderOrders() {
    const now = client.now()
    // Cached while somebody types a search: some of this reads the deposits of years.
    const memoKey = [client.state, client.page.activeStore, getLanguage(), Math.floor(Date.parse(now) / MINUTE_MS)]
    // The key counts time in whole minutes: renders within the same minute can reuse the rows, yet
    // buckets and overdue deposits still move on with the clock.
    const rows = rowsMemo(memoKey, () => listOpenOrders(now))
    const counts = countByFilter(rows)
    // When the page is opened, selects a filter that has orders, if there is one.
    const isOpening = !deps.document.querySelector('.orders-page')
    // On reopening, a choice made by hand is kept only while it still matches an order; otherwise
    // the page would open on an empty list.
    const isKept = isChosenByHand && rows.some((row) => matchesFilter(row, filter))
    // A new day in the shop's time zone resets even a choice made by hand. Within a day, only
    // opening the page can do so.
    if (filterDay !== dayOf(now) || (isOpening && !isKept)) {
      // The order of FILTERS is the order of preference: with none today, none overdue and 3
      // ready, 'ready' is selected. 'all' comes last and catches orders that are due after
      // tomorrow.
      filter = FILTERS.find((id) => counts[id]) ?? 'today'
      filterDay = dayOf(now)
      isChosenByHand = false
    }
    const isOffice = client.can('reports.view')
    const options = FILTERS.map((id) => ({ id, label: t(`orders.filter.${id}`), count: counts[id] }))
    // This chip joins the others only while a picked day is the filter, so that the selection is
    // visible among them.
    const day = {
      id: 'day' as const,
      label: formatDate(pickedDay, DAY_MONTH),
      count: undefined,
    }
    const filters = chips({
      label: t('orders.filters'),
      action: 'order-filter',
      value: filter,
      options: filter === 'day' ? [...options, day] : options,
    })
    const tools = [
      isOffice && deps.exportOrders && ghost(t('orders.export'), 'order-export', { icon: 'download' }),
      client.canView('pos') &&
        ordersEnabled(client.state) &&
        primary(t('orders.create'), 'order-begin', '', { icon: 'plus' }),
    ]
    // A search ignores the filter.
    const query = client.page.search.trim()
    // Both branches make a new array and leave the cached rows as they are. The counts and the
    // calendar therefore don't change with the search.
    const visibleRows = query ? rows.filter(createMatcher(query)) : rows.filter((row) => matchesFilter(row, filter))
    // The calendar adds the filter and the picked day to its key because it marks the pressed day;
    // without them a tap would leave the old mark. The deposit report reads neither, so the shared
    // key is enough for it.
    return live(
      'main',
      { class: 'main office orders-page' },
      filters,
      pageHeading('', '', tools) || null,
      pageSearch(t('customers.search')),
      phoneFold(t('orders.calendar'), filter === 'day'),
      calendarMemo([...memoKey, filter, pickedDay], () => calendar(rows, counts.overdue, now)),
      live('div', { class: 'order-list stack loose' }, dayList(visibleRows, now)),
      isOffice && heldMemo(memoKey, () => heldReport(now)),
    )
  }

  function setFilter(next: Filter, day = ''): void {
    filter = next
    // Must be set before rendering. Otherwise the first tap after midnight would look like a
    // choice from the day before, and renderOrders would reset it at once.
    filterDay = dayOf(client.now())
    isChosenByHand = true
    // Falls back to the empty default for filters other than 'day', which drops a date picked
    // earlier.
    pickedDay = day
    // A search takes precedence over the filter, so it has to be cleared for the new filter to
    // show.
    searchFor(client.page, '')
    // The text in the search field isn't part of the markup, so rendering doesn't clear it.
    const field = deps.document.querySelector<HTMLInputElement>('[data-page-search] input')
    if (field) field.value = ''
    client.render()
  }

  const actions: ActionTable = {
    // The chip of the chosen day is active already.
    'order-filter': ({ dataset }) => dataset.id !== 'day' && setFilter(dataset.id as Filter),
    'order-day': ({ dataset }) => setFilter('day', dataset.id),
    'order-export': () => deps.exportOrders?.(),
  }
  // counts works from a fresh list, not the cached one, and leaves the filter alone, so it can be
  // called without rendering the page.
  return { renderOrders, counts: () => countByFilter(listOpenOrders(client.now())), actions }
}
