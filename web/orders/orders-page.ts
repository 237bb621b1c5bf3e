import { groupBy } from '../../shared/core/groups.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { customerMatcher } from '../../shared/customers/search.ts'
import { depositsHeldReport, type HeldRow } from '../../shared/orders/reports.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { engagementHeld, isClosed, openEngagements } from '../../shared/value/orders.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { searchFor } from '../client/on-screen.ts'
import { dayOf } from '../client/page-memory.ts'
import { formatDate, getLanguage, t } from '../i18n.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { chips, dataAttr, ghost, listGroup, listRow, primary } from '../ui/kit.ts'
import { live, longList, type Piece } from '../ui/live.ts'
import { createMemo } from '../ui/memo.ts'
import { empty, pageSearch, phoneFold, showMore } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import {
  type Bucket,
  bucketsAt,
  DUE_BUCKETS,
  dayAhead,
  leftToPay,
  numbered,
  orderStatusLine,
  statusKey,
} from './order-words.ts'

/** What the shop promised, by day and hour, and the money that it holds for it. */

export const FILTERS = ['today', 'overdue', 'ready', 'tomorrow', 'all'] as const
type Filter = (typeof FILTERS)[number] | 'day'

const CALENDAR_DAYS = 14
/** A row is lower: the rest is for what stands above the list. */
const ROW = { height: 64 }
const MIN_NUMBER = 3
const MINUTE = 60_000
const HOUR: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' }
const DAY: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short' }

interface DueOrder {
  order: Engagement
  day: string
  bucket: Bucket
}

type OrdersPageClient = Pick<Client, 'state' | 'page' | 'money' | 'now' | 'can' | 'canView' | 'render'>

export interface OrdersPageDeps {
  document: Document
  /** Saves the list of the shop's orders as a file; null where the device has no files. */
  exportOrders: (() => unknown) | null
}

export function createOrdersPage(client: OrdersPageClient, deps: OrdersPageDeps) {
  const { money } = client
  let filter: Filter = 'today'
  let pickedDay = ''
  const [due, days, held] = [createMemo<DueOrder[]>(), createMemo<Markup>(), createMemo<Markup>()]

  function openRows(now: string): DueOrder[] {
    const bucketOf = bucketsAt(now)
    return openEngagements(client.state)
      .filter((order) => !isClosed(order) && order.storeId === client.page.activeStore)
      .sort((a, b) => (a.dueAt < b.dueAt ? -1 : 1))
      .map((order) => {
        const day = dayOf(order.dueAt)
        return { order, day, bucket: bucketOf(day) }
      })
  }

  function shows({ order, day, bucket }: DueOrder, by: Filter): boolean {
    if (by === 'all') return true
    if (by === 'ready') return order.status === 'ready'
    return by === 'day' ? day === pickedDay : bucket === by
  }

  const countOf = (rows: readonly DueOrder[]) =>
    Object.fromEntries(FILTERS.map((by) => [by, rows.filter((row) => shows(row, by)).length])) as Record<
      (typeof FILTERS)[number],
      number
    >

  /** Whoever comes says a name, the end of a phone number, or that of the order. */
  function matcher(query: string): (row: DueOrder) => boolean {
    const matches = customerMatcher(query)
    const number = query.trim().replace(/^#/, '').toUpperCase()
    const isNumber = (order: Engagement) => number.length >= MIN_NUMBER && numbered(order).includes(number)
    return ({ order }) => {
      const { id, customerId, customerName, pickupBy } = order
      const customer = rowById(client.state.customers, customerId) ?? { id: customerId, name: customerName }
      return matches(customer) || (!!pickupBy && matches({ id, ...pickupBy })) || isNumber(order)
    }
  }

  // ---------- the list ----------

  function paidWords({ id, total }: Engagement): string {
    const held = engagementHeld(client.state, id)
    if (held <= 0) return ''
    return held >= total ? t('orders.paid') : t('orders.depositHeld', { amount: money(held) })
  }

  /** The hour leads, as on the slip in the kitchen; the day only where the heading doesn't say it. */
  function row({ order, bucket }: DueOrder, now: string): Markup {
    const { id, kind, customerName, dueAt } = order
    const day = (bucket === 'overdue' || bucket === 'later') && formatDate(dueAt, DAY)
    const left = leftToPay(client.state, order)
    const words = [kind !== 'order' && t(`orders.kind.${kind}`), paidWords(order)].filter(Boolean)
    return listRow({
      leading: html`<span class="due"><b>${formatDate(dueAt, HOUR)}</b>${day && html`<small>${day}</small>`}</span>`,
      title: customerName,
      subtitle: html`${orderStatusLine(order, now)}${words.map((word) => html` · ${word}`)}`,
      trailing: html`<span class="to-pay"><b class="${classes('amount', left === 0 && 'nil')}">${money(left)}</b><small>${numbered(order)}</small></span>`,
      action: 'order-open',
      id,
      attrs: { 'data-order-row': id, 'data-order-bucket': bucket, 'data-order-status': statusKey(order, now) },
    })
  }

  function dayList(rows: readonly DueOrder[], now: string): Piece[] {
    if (!rows.length)
      return [html`<section class="panel">${empty(t('orders.empty'), '', { icon: 'orders' })}</section>`]
    const shown = rows.slice(0, client.page.listLimit)
    const groups = DUE_BUCKETS.map((bucket) => {
      const due = shown.filter((order) => order.bucket === bucket)
      const title = html`<h2>${t(`orders.group.${bucket}`)}</h2>`
      const list = longList('div', { class: 'list-group' }, due, (order) => row(order, now), ROW)
      return due.length > 0 && live('section', { class: `order-group is-${bucket}` }, title, list)
    })
    return [...groups, showMore(rows.length, shown.length)]
  }

  // ---------- beside it ----------

  function calendar(rows: readonly DueOrder[], late: number, now: string): Markup {
    const byDay = groupBy(rows, ({ day }) => day)
    const days = Array.from({ length: CALENDAR_DAYS }, (_, at) => {
      const day = dayAhead(now, at)
      const count = byDay.get(day)?.length ?? 0
      const isPicked = filter === 'day' && day === pickedDay
      return html`<button type="button" class="${classes('calendar-day', !count && 'nil')}" aria-pressed="${String(isPicked)}" ${dataAttr('order-day', day)}><small>${formatDate(day, { weekday: 'short' })}</small><b>${formatDate(day, { day: 'numeric' })}</b><span class="option-count">${count || ''}</span></button>`
    })
    const overdue =
      late > 0 &&
      html`<button type="button" class="late-days" ${dataAttr('order-filter', 'overdue')}>${t('orders.group.overdue')}<span class="tag orange">${late}</span></button>`
    return html`<section class="panel calendar"><div class="panel-head"><h2>${t('orders.calendar')}</h2>${overdue}</div><div class="calendar-days">${days}</div></section>`
  }

  function heldRow({ engagementId, depositIds, customerName, ageDays, overdue, held }: HeldRow): Markup {
    const order = engagementId ? numbered({ id: engagementId }) : t('orders.held.noOrder')
    return listRow({
      title: customerName || '—',
      subtitle: html`${order} · ${t('orders.held.age', { days: ageDays })}${overdue && html` · <span class="is-late">${t('orders.status.late')}</span>`}`,
      trailing: html`<span class="amount">${money(held)}</span>`,
      attrs: { 'data-held-row': engagementId ?? depositIds[0] },
    })
  }

  function heldReport(at: string): Markup {
    const { rows, total } = depositsHeldReport(client.state, { at, storeId: client.page.activeStore })
    const sum = t('orders.held.total', { amount: money(total), count: rows.length })
    const list = rows.length
      ? html`<p class="muted">${sum}</p>${listGroup(rows.map(heldRow))}`
      : html`<p class="muted">${t('orders.held.none')}</p>`
    return html`<section class="panel deposits" data-held-total="${total}"><h2>${t('orders.held.title')}</h2>${list}</section>`
  }

  function renderOrders() {
    const now = client.now()
    // None of this changes with the letters of a search, and some of it reads the deposits of years.
    const shop = [client.state, client.page.activeStore, getLanguage(), Math.floor(Date.parse(now) / MINUTE)]
    const rows = due(shop, () => openRows(now))
    const counts = countOf(rows)
    // Whoever comes back sees orders, where there are any.
    const isOpening = !deps.document.querySelector('.orders-page')
    if (isOpening && !rows.some((row) => shows(row, filter))) filter = FILTERS.find((id) => counts[id]) ?? 'today'
    const isOffice = client.can('reports.view')
    const options = FILTERS.map((id) => ({ id, label: t(`orders.filter.${id}`), count: counts[id] }))
    const day = {
      id: 'day' as const,
      label: formatDate(pickedDay, { day: '2-digit', month: 'short' }),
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
      client.canView('pos') && primary(t('orders.create'), 'order-begin', '', { icon: 'plus' }),
    ]
    // Who is looked for is found whatever the day.
    const asked = client.page.search.trim()
    const shown = asked ? rows.filter(matcher(asked)) : rows.filter((row) => shows(row, filter))
    return live(
      'main',
      { class: 'main office orders-page' },
      filters,
      pageHeading('', '', tools) || null,
      pageSearch(t('customers.search')),
      phoneFold(t('orders.calendar'), filter === 'day'),
      days([...shop, filter, pickedDay], () => calendar(rows, counts.overdue, now)),
      live('div', { class: 'order-list stack loose' }, dayList(shown, now)),
      isOffice && held(shop, () => heldReport(now)),
    )
  }

  function choose(next: Filter, day = ''): void {
    filter = next
    pickedDay = day
    searchFor(client.page, '')
    // What was looked for is no part of the markup.
    const field = deps.document.querySelector<HTMLInputElement>('[data-page-search] input')
    if (field) field.value = ''
    client.render()
  }

  const actions: ActionTable = {
    // The chosen day is pressed already.
    'order-filter': ({ dataset }) => dataset.id !== 'day' && choose(dataset.id as Filter),
    'order-day': ({ dataset }) => choose('day', dataset.id),
    'order-export': () => deps.exportOrders?.(),
  }
  return { renderOrders, counts: () => countOf(openRows(client.now())), actions }
}
