/*
 * Draws the dashboard of the office and handles its period form and its export of sales. A render
 * reads the period from the page's filters, loads one summary for it, and hands that same value to
 * the tiles, charges, best sellers and payments. The week chart, the comparison with last week,
 * the low stock and the latest sales don't follow the chosen period: they start from today or from
 * the state on this device. Choosing a period writes it to the page and renders again.
 */
import { businessDay, clockMinutes, shiftDay } from '../../shared/core/business-day.ts'
import { csv } from '../../shared/core/csv.ts'
import { findById } from '../../shared/core/validate.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { compare } from '../../shared/reports/compare.ts'
import type { SummaryReport } from '../../shared/reports/summary.ts'
import { findSales } from '../../shared/sale/find-sales.ts'
import { shopTimeZone } from '../../shared/state/time-zone.ts'
import { stockAlerts } from '../../shared/stock/thresholds.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { choosePeriod } from '../client/on-screen.ts'
import type { Screen } from '../client/screen.ts'
import { formatDate, formatNumber, shortNumber, signedMoney, TIME_ZONE, t } from '../i18n.ts'
import { download } from '../shell/files.ts'
import { canOpen } from '../shell/pages.ts'
import { lineName, STATUS_COLORS } from '../stock/stock-words.ts'
import { type Figure, figures } from '../ui/column-table.ts'
import { attributes, type Content, classes, factLine, html, joinFacts, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, panel, stat, textButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { methodName } from '../ui/method-name.ts'
import { soldName } from '../ui/sold-name.ts'
import { tag } from '../ui/states.ts'
import {
  type ChosenDays,
  chosenPeriod,
  currentBusinessDay,
  dayText,
  nightNote,
  periodForm,
  periodOfRange,
  periodText,
  typedDays,
  weekdayText,
} from './periods.ts'
import { servedNotices } from './served-notice.ts'
import type { Served, ServedReports } from './served-reports.ts'

/** The first page of the office: current figures, best sellers, low stock and latest sales. */

type OverviewClient = Pick<
  Client,
  'state' | 'page' | 'money' | 'now' | 'render' | 'toast' | 'can' | 'canView' | 'roleId' | 'actor'
>

interface OverviewDeps {
  document: Document
  reports: Pick<ServedReports, 'report' | 'localReport' | 'salesRows'>
  saleTable(sales: readonly ReceiptRow[]): Markup
}

const MAX_LOW_STOCK = 6
const MAX_LATEST_SALES = 5
/** The others are folded. */
const VISIBLE_BEST_SELLERS = 8
/**
 * Oldest first, so that today is the last bar, which the chart marks as the current one.
 */
const DAYS_BACK = [6, 5, 4, 3, 2, 1, 0]

export function createDashboardUI(client: OverviewClient, { document, reports, saleTable }: OverviewDeps) {
  const money = (amount: number) => client.money(amount)
  // A function rather than a value, so a dashboard left open overnight uses the new business day
  // at its next render.
  const today = () => currentBusinessDay(client, client.page.activeStore)
  const period = () => chosenPeriod(client.page.filters, today())
  const activeStore = () => findById(client.state.stores, client.page.activeStore)

  // The time zone is a parameter because the callers differ: the main figures use the one of the
  // display, the comparison with last week the one of the shop.
  function loadSummary(from: string, to: string, timeZone: string): Served<SummaryReport> {
    return reports.report('summary', { storeId: client.page.activeStore, from, to, timeZone })
  }

  // ---------- the period ----------

  function tiles(value: SummaryReport, countingNotice: Content): Markup {
    const tile = (label: Content, amount: number, foot: string) => stat(label, money(amount), foot)
    const averageLabel = html`<span title="${t('dashboard.averageHelp')}">${t('dashboard.average')}</span>`
    const average = tile(averageLabel, value.averageTicket, t('dashboard.averageFoot'))
    // With sales but no recorded costs, the foot of the margin tile says so, because nothing was
    // deducted to get that margin.
    return html`<div class="stats">
      ${tile(t('dashboard.netSales'), value.totalSales, t('dashboard.receipts', { count: value.transactions }))}${average}
      ${tile(t('dashboard.margin'), value.margin, t(value.netSales && !value.costTotal ? 'dashboard.marginNoCost' : 'dashboard.marginFoot'))}
      ${tile(t('dashboard.taxCollected'), value.tax, t('dashboard.refunded', { amount: money(value.refunds) }))}${countingNotice}
    </div>`
  }

  function chargesLine({ serviceCharge, pb1, otherTax }: SummaryReport): Markup | false {
    // Other taxes alone don't bring up this section; they are listed here only beside a service
    // charge or pb1.
    if (!serviceCharge && !pb1) return false
    const rows: Figure[] = [
      { label: t('charges.serviceCollected'), value: money(serviceCharge) },
      { label: t('charges.pb1Collected'), value: money(pb1) },
      { label: t('charges.otherTaxes'), value: money(otherTax) },
    ]
    return html`<section class="figure-line"><h2>${t('charges.reportTitle')}</h2>${figures(rows)}</section>`
  }

  /** List rows, each with a bar relative to the largest amount. */
  function rankedRows(rows: ReadonlyArray<{ title: string; subtitle?: string; amount: number }>): Markup[] {
    // The 1 prevents a division by zero when there are no rows or all amounts are 0. Amounts of
    // 200, 50 and -400 give a highest of 400 and shares of 0.5, 0.13 and 0: a negative amount sets
    // the scale but gets no bar itself.
    const highest = Math.max(1, ...rows.map(({ amount }) => Math.abs(amount)))
    return rows.map(({ title, subtitle, amount }) => {
      const share = Math.round((Math.max(0, amount) / highest) * 100) / 100
      const line = html`${subtitle}<i class="share-line" style="--share:${share}"></i>`
      return listRow({ title, subtitle: line, trailing: money(amount) })
    })
  }

  function bestSellersPanel({ topItems }: SummaryReport): Markup {
    const rows = rankedRows(
      topItems.map((item) => ({
        title: soldName(item),
        subtitle: `${t('common.quantity')} ${formatNumber(item.quantity)}`,
        amount: item.total,
      })),
    )
    // The shares were computed for all rows before this cut, so the folded bars have the same
    // scale as the visible ones. Of 11 items, 8 are shown and 3 are folded.
    const hiddenRows = rows.slice(VISIBLE_BEST_SELLERS)
    const fold =
      hiddenRows.length > 0 &&
      html`<details class="fold"><summary>${t('list.showMore', { count: hiddenRows.length })}</summary>${listGroup(hiddenRows, 'ranked')}</details>`
    const content = rows.length
      ? html`${listGroup(rows.slice(0, VISIBLE_BEST_SELLERS), 'ranked')}${fold}`
      : html`<p class="muted">${t('reports.empty')}</p>`
    return panel(t('dashboard.topItems'), content)
  }

  function paymentsPanel({ payments: methods, surcharges }: SummaryReport): Markup {
    // Money that only bought a gift card is no sale: a row with 0 would say that nothing was paid by that method.
    const rows = rankedRows(
      methods
        .map((row) => ({ title: methodName(client.state, row) || '—', amount: row.amount + row.surcharge }))
        .filter(({ amount }) => amount),
    )
    // Added after the ranking, so it has no bar and doesn't change the scale. The rows above
    // already contain their own surcharges, so this amount must not be added to them.
    if (surcharges) rows.push(listRow({ title: t('dashboard.withSurcharges'), trailing: money(surcharges) }))
    const noPayments = html`<p class="muted">${t('dashboard.noPayments')}</p>`
    return panel(t('dashboard.payments'), rows.length ? listGroup(rows, 'ranked') : noPayments)
  }

  // ---------- today ----------

  /** Compares today so far with the whole same weekday of last week, so it is usually behind until the evening. */
  function weekComparison(): Markup {
    const timeZone = shopTimeZone(client.state)
    const day = businessDay(Date.parse(client.now()), activeStore()?.dayStartsAt || '00:00', timeZone)
    // Seven days back gives the same weekday, and both requests use the same time zone, so the two
    // days are cut alike.
    const lastWeekDay = shiftDay(day, -7)
    const [todaySummary, lastWeekSummary] = [
      loadSummary(day, day, timeZone),
      loadSummary(lastWeekDay, lastWeekDay, timeZone),
    ]
    const salesChange = compare(todaySummary.value, lastWeekSummary.value).totalSales
    // There is room for one notice, and the one about last week goes first.
    const noticeText = lastWeekSummary.notice ?? todaySummary.notice
    // Defaults replace undefined but not null. A missing comparison therefore shows 0 %, while a
    // null percentage reaches the check below and is shown as having no baseline.
    const { current = 0, previous = 0, delta = 0, percent = 0 } = salesChange ?? {}
    const time = formatDate(client.now(), { hour: '2-digit', minute: '2-digit' })
    const rows = rankedRows([
      { title: t('reports.range.1'), subtitle: t('dashboard.soFar', { time }), amount: current },
      { title: dayText(lastWeekDay, { weekday: 'short' }), subtitle: t('dashboard.wholeDay'), amount: previous },
    ])
    // Rounds to one decimal: 12.345 becomes 123.45, then 123, then 12.3.
    const share = percent === null ? t('reports.noBaseline') : `${formatNumber(Math.round(percent * 10) / 10)} %`
    return panel(
      t('dashboard.vsWeek'),
      html`${listGroup(rows, 'ranked')}<p class="${classes('change', delta > 0 && 'up')}">${signedMoney(delta, money)} · ${share}</p>
      <p class="muted">${t('dashboard.vsWeekDates', { today: dayText(day), previous: dayText(lastWeekDay) })}</p>${noticeText && html`<p class="muted">${noticeText}</p>`}`,
    )
  }

  function weekChart(): Markup {
    const { from, to } = periodOfRange('7', today())
    // This report comes back as the summary itself, without the notice that a served one can
    // carry, so the chart has none to show.
    const { salesByDay } = reports.localReport('summary', {
      storeId: client.page.activeStore,
      from,
      to,
      timeZone: TIME_ZONE,
    })
    const days = DAYS_BACK.map((daysBack) => {
      const day = shiftDay(to, -daysBack)
      // A day that isn't in the report counts as 0, so the chart keeps its seven bars.
      const amount = salesByDay.find(({ date }) => date === day)?.total ?? 0
      return { label: weekdayText(day), amount }
    })
    // The 1 stands in when no day had any sales, since dividing by 0 would give NaN for the
    // shares.
    const highest = Math.max(...days.map(({ amount }) => Math.abs(amount))) || 1
    const bars = days.map(({ label, amount }, index) => {
      // The minimum keeps a sliver visible for small or empty days: with a highest of 500,000, an
      // amount of 4,000 rounds to 0.01 and is raised to 0.02. A day with more refunds than sales
      // gets a bar by its absolute amount; the sign is kept in the title.
      const share = Math.max(0.02, Math.round((Math.abs(amount) / highest) * 100) / 100)
      const attrs = attributes({
        class: classes('bar', index === days.length - 1 && 'now'),
        title: `${label} · ${money(amount)}`,
      })
      return html`<div ${attrs}><div class="bar-track"><span class="amount">${amount !== 0 && shortNumber(amount)}</span><i class="bar-fill" style="--share:${share}"></i></div><span class="bar-label">${label}</span></div>`
    })
    const weekTotal = days.reduce((total, { amount }) => total + amount, 0)
    // Assistive technology treats an element with the role of an image as one graphic, so the
    // label has to carry the figures of all days.
    const chartLabel = days.map(({ label, amount }) => `${label} ${money(amount)}`).join(', ')
    return panel(
      t('dashboard.last7'),
      html`<div class="bars" role="img" aria-label="${chartLabel}">${bars}</div>`,
      html`<span class="muted">${factLine(joinFacts([activeStore()?.name, money(weekTotal)]))}</span>`,
    )
  }

  // ---------- stock and latest sales ----------

  function lowStockPanel(): Markup {
    const { state, page } = client
    // Inactive and deleted items go before the cut, or they would use up its six places. One item
    // can give several alerts, and the limit counts alerts, in the order of the items rather than
    // by urgency.
    const alerts = state.items
      .filter((item) => !item.deleted && item.active !== false)
      .flatMap((item) => stockAlerts(state, item, page.activeStore).map((slot) => ({ itemId: item.id, ...slot })))
      .slice(0, MAX_LOW_STOCK)
    const rows = alerts.map((slot) => {
      const remainingText = t('dashboard.left', { count: formatNumber(slot.quantity) })
      return listRow({ title: lineName(state, slot), trailing: tag(remainingText, STATUS_COLORS[slot.status]) })
    })
    const link = client.canView('inventory') && textButton(t('dashboard.seeStock'), 'navigate', { id: 'inventory' })
    const noAlerts = html`<p class="muted">${t('dashboard.stockOk')}</p>`
    return panel(t('dashboard.watch'), rows.length ? listGroup(rows) : noAlerts, link)
  }

  function latestSalesPanel(): Markup {
    const { state, page } = client
    // The empty text means that nothing is searched for; store, role and user are what describe
    // the wanted sales.
    const query = { storeId: page.activeStore, role: client.roleId(), actorId: client.actor(), text: '' }
    // The list is a page of the till: from the office a link leads there.
    const allSalesLink = client.canView('sales')
      ? textButton(t('dashboard.allReceipts'), 'navigate', { id: 'sales' })
      : canOpen(state, client.roleId(), 'sales', page.activeStore) &&
        html`<a class="text-button" href="/?view=sales">${t('dashboard.allReceipts')}</a>`
    // The cut keeps the first five, so it relies on the search returning the newest sales first.
    return panel(t('dashboard.lastSales'), saleTable(findSales(state, query).slice(0, MAX_LATEST_SALES)), allSalesLink)
  }

  function renderDashboard(): Markup {
    const filters = period()
    // Loaded once per render and shared, so the tiles and the panels of the period can't show
    // different answers.
    const answer = loadSummary(filters.from, filters.to, TIME_ZONE)
    const { value } = answer
    const { pageNotice, countingNotice } = servedNotices(answer)
    // The same permission is checked again in the export itself, which doesn't depend on this
    // button being drawn.
    const tools =
      client.can('sales.viewAll') && ghost(t('dashboard.export'), 'export-sales', { icon: 'download', small: true })
    const form = periodForm({
      name: 'report',
      period: filters,
      today: today(),
      rangeAction: 'dashboard-range',
      applyAction: 'apply-filters',
      scope: activeStore()?.name ?? '',
    })
    return live(
      'main',
      { class: 'main overview' },
      html`<div class="overview-head">${form}${tools}</div>`,
      nightNote(client.state, client.page.activeStore),
      pageNotice,
      tiles(value, countingNotice),
      chargesLine(value),
      html`<div class="columns">${weekChart()}${weekComparison()}</div>`,
      html`<div class="columns even">${bestSellersPanel(value)}<div class="stack">${paymentsPanel(value)}${lowStockPanel()}</div></div>`,
      latestSalesPanel(),
    )
  }

  // ---------- actions ----------

  async function exportSales(): Promise<void> {
    if (!client.can('sales.viewAll')) throw new Error(t('auth.roleDenied'))
    const filters = period()
    // The store comes after the spread, so the active store wins over one that the filters might
    // hold.
    const rows = await reports.salesRows({ ...filters, storeId: client.page.activeStore })
    // The date in the name is the day of the export, not the exported period.
    const name = `tobrena-${t('export.file.sales')}-${today()}.csv`
    download(document, name, csv(rows))
    // Names the days, which the list of receipts doesn't show. This file counts calendar days, as the tax office does, where the
    // figures of a bar keep the night with its evening.
    const hasNights = clockMinutes(activeStore()?.dayStartsAt) > 0
    client.toast(`${t('export.done')} ${periodText(filters)}${hasNights ? `. ${t('export.calendarDays')}` : ''}`)
  }

  // Takes either typed days or the id of a preset range. The page must be changed before the
  // render, because the render reads the period from there.
  function setPeriod(chosen: ChosenDays): void {
    choosePeriod(client.page, chosen)
    client.render()
  }

  const actions: ActionTable = {
    'export-sales': exportSales,
    'apply-filters': () => setPeriod(typedDays(document, 'report', today())),
    'dashboard-range': ({ dataset }) => setPeriod(dataset.id ?? ''),
  }

  // Checks the shape without widening it, so callers can still use the dashboard page by name
  // without a check for undefined.
  return { pages: { dashboard: renderDashboard }, actions } satisfies Screen
}
