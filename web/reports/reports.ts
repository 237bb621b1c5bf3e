import { OWNER_KEYS } from '../../shared/access/owner-key.ts'
import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { toCSV } from '../../shared/core/csv.ts'
import { findById } from '../../shared/core/validate.ts'
import { numberOf } from '../../shared/documents/source.ts'
import type { HourRow, RefundReportRow, SalesBreakdown } from '../../shared/reports/breakdown.ts'
import { type StockReport, stockReport } from '../../shared/reports/stock-report.ts'
import { UNCLASSIFIED } from '../../shared/reports/tax-classes.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { openTab } from '../client/on-screen.ts'
import type { Screen } from '../client/screen.ts'
import { formatDate, formatNumber, type TextKey, TIME_ZONE, t } from '../i18n.ts'
import { download } from '../shell/files.ts'
import { columnTable, type Figure, figures } from '../ui/column-table.ts'
import { field } from '../ui/fields.ts'
import { attributes, type Content, classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { appBar, ghost, listRow, stat, textButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { reportStores } from '../ui/report-stores.ts'
import { staffName } from '../ui/staff-name.ts'
import { empty, notice } from '../ui/states.ts'
import { type ChosenDays, chosenPeriod, nightNote, periodForm, periodText, tradingDay, typedPeriod } from './periods.ts'
import { type Labels, type ReportData, reportTable, type TableName } from './report-tables.ts'
import { type OwnReports, REPORT_TABS, type ReportTab, type TabData } from './report-tabs.ts'
import { noticesOf } from './served-notice.ts'
import type { Served, ServedReports } from './served-reports.ts'

/** What sells, when and by whom: a kind of report at a time, over any days, each also as a file. */

type ReportsClient = Pick<
  Client,
  'state' | 'page' | 'hidden' | 'can' | 'money' | 'now' | 'render' | 'toast' | 'errorText'
>

interface ReportsDeps {
  document: Document
  storeAllowed(storeId: string): boolean
  reports: Pick<ServedReports, 'report'>
  reasonLabel(id: string | null | undefined, text: string | undefined): string
  /** The daily summary. Its shop is that of the other reports, until another one is chosen. */
  digest: { scopeText(storeId: string): string; panel(storeId: string): Markup; actions: ActionTable }
  /** What plugins report, one element each. */
  more(): readonly Markup[]
  /** Reports that only shops like this one read, and the order of all of them. */
  own(): OwnReports | undefined
}

/** A report. What a plugin brings is one table, with the report's own id. */
type Tab = Omit<ReportTab, 'tables' | 'file' | 'when'> & { tables: readonly string[]; file?: string }

/** The hours with trade, and the quiet ones between them. */
function busyHours(rows: readonly HourRow[]): readonly HourRow[] {
  const busy = ({ transactions, refunds }: HourRow) => transactions > 0 || refunds > 0
  return rows.slice(Math.max(0, rows.findIndex(busy)), rows.findLastIndex(busy) + 1)
}

export function createReportsUI(client: ReportsClient, deps: ReportsDeps) {
  const money = (amount: number) => client.money(amount)
  const today = () => tradingDay(client, client.page.activeStore)
  let days: ChosenDays = '7'
  let store = ''
  /** The shop at work when `store` was chosen. */
  let atWork = ''
  const period = () => chosenPeriod(days, today())
  let chosen = ''

  const added = (id: string) => findById(deps.own()?.reportKinds() ?? [], id)
  const label = (id: string) => added(id)?.label ?? t(`reports.tab.${id}` as TextKey)
  const tableFor = (name: string) => added(name)?.table ?? reportTable(name as TableName)
  const storeName = (id: string | null) => nameOfStore(client.state, id)

  function shown(): Tab[] {
    const usual = REPORT_TABS.filter(({ id, when }) => !client.hidden('report', id) && (!when || when(client.state)))
    const own = deps.own()
    if (!own) return [...usual]
    const all: Tab[] = [...own.reportKinds().map(({ id, icon }) => ({ id, icon, tables: [id] })), ...usual]
    return own.reportTabs(all.map(({ id }) => id)).flatMap((id) => findById(all, id) ?? [])
  }

  /** A phone shows the list of reports until one is opened; a wider screen always shows one beside it. */
  function current(): Tab {
    const tabs = shown()
    const tab = findById(tabs, client.page.tab) ?? findById(tabs, chosen) ?? (tabs[0] as Tab)
    chosen = tab.id
    return tab
  }

  const stores = () => reportStores(client.state.stores, deps.storeAllowed, '')

  /** Reports are about the shop at work. Another choice holds until somebody goes to work in another shop. */
  function followShop(): void {
    const { activeStore } = client.page
    const { reads } = stores()
    if (atWork !== activeStore) store = activeStore
    atWork = activeStore
    if (!reads(store)) store = reads('') ? '' : activeStore
  }

  function served(): Served<SalesBreakdown> {
    return deps.reports.report('breakdown', { storeId: store || null, ...period(), timeZone: TIME_ZONE })
  }

  /** All stock, orders and invoices are read only for a report that shows them. */
  function dataOf(breakdown: SalesBreakdown): TabData {
    let stock: StockReport | undefined
    return {
      breakdown,
      money,
      get stock() {
        stock ??= stockReport(client.state, store || null, formatNumber)
        return stock
      },
    }
  }

  function labelsOf({ totals, categories }: SalesBreakdown): Labels {
    const { staff } = client.state
    return {
      allStores: !store,
      service: totals.serviceCharge !== 0,
      viaMenu: categories.some((row) => row.viaMenu !== undefined),
      staff: (id, name) =>
        name ||
        (id && !findById(staff, id) && OWNER_KEYS.includes(id) ? t('reports.ownerKey') : staffName(client.state, id)),
      store: storeName,
      receipt: (id) => (id ? `#${numberOf(client.state, id)}` : ''),
      shift(id) {
        const shift = findById(client.state.shifts, id)
        return shift ? `${staffName(client.state, shift.staffId)} · ${formatDate(shift.openedAt)}` : '—'
      },
      category: ({ categoryId, name }) => name || categoryId || t('reports.uncategorized'),
      orderType: (row) => orderTypeLabel(row, t, t('reports.noOrderType')),
      reason: (id, text) => deps.reasonLabel(id, text ?? ''),
    }
  }

  // ---------- filters and figures ----------

  const storeText = () => (store ? storeName(store) : t('reports.allStores'))

  const scopeOf = (tab: Tab) => {
    if (tab.id === 'digest') return deps.digest.scopeText(store)
    return tab.id === 'stock' ? storeText() : `${storeText()} · ${periodText(period())}`
  }

  function filterForm(): Markup {
    const options = stores().options(store)
    return periodForm({
      name: 'reports',
      period: period(),
      today: today(),
      range: 'reports-range',
      apply: 'reports-apply',
      scope: storeText(),
      fields: field('reports-store', t('reports.store'), store, 'select', { options }),
    })
  }

  function stats({ totals, employees }: SalesBreakdown, counting: Content): Markup {
    const figure = (name: TextKey, value: Content, foot: string) => stat(t(name), value, foot)
    const { net, transactions, refunds, refundTransactions, discounts } = totals
    // A phone scrolls them sideways, and the keys reach nothing in them.
    return html`<div class="stats" tabindex="0" role="group" aria-label="${t('nav.reports')}">
      ${figure('reports.stat.net', money(net), t('reports.stat.receipts', { count: transactions }))}
      ${figure('reports.stat.refunds', money(refunds), t('reports.stat.refundCount', { count: refundTransactions }))}
      ${figure('reports.stat.discounts', money(discounts), t('reports.stat.discountFoot'))}
      ${figure('reports.stat.employees', employees.length, t('reports.stat.employeesFoot'))}${counting}
    </div>`
  }

  function charges({ totals, taxClasses = [] }: SalesBreakdown): Markup[] {
    const { serviceCharge, pb1, tax, surcharges, rounding } = totals
    const row = (name: TextKey, amount: number): Figure => ({ label: t(name), value: money(amount) })
    const line = (title: string, rows: readonly Figure[]) =>
      html`<section class="figure-line"><h2>${title}</h2>${figures(rows)}</section>`
    const collected = [
      row('charges.serviceCollected', serviceCharge),
      row('charges.pb1Collected', pb1),
      row('charges.otherTaxes', tax - pb1),
      ...(surcharges ? [row('dashboard.surcharges', surcharges)] : []),
      ...(rounding ? [row('reports.rounding', rounding)] : []),
    ]
    const classRows = taxClasses.map(({ taxClass, base, service, tax: amount }) => ({
      label: taxClass === UNCLASSIFIED ? t('zreport.classUnclassified') : t(`tax.class.${taxClass}` as TextKey),
      value: money(amount),
      note: t('reports.taxClassRow', { base: money(base), service: money(service) }),
    }))
    const anyCharge = Boolean(serviceCharge || pb1 || surcharges || rounding)
    const lines = [
      ...(anyCharge ? [line(t('charges.reportTitle'), collected)] : []),
      ...(classRows.length ? [line(t('reports.taxClasses'), classRows)] : []),
    ]
    return lines.length ? [html`<div class="report-charges stack">${lines}</div>`] : []
  }

  // ---------- a report ----------

  function tableOf(name: string, data: ReportData, labels: Labels): Markup | '' {
    const table = tableFor(name)
    const all = table.rows(data)
    const rows = name === 'hours' ? busyHours(all as readonly HourRow[]) : all
    if (!rows.length) return ''
    const action = name === 'refunds' && {
      label: t('reports.col.receipt'),
      cell: (row: object) => textButton(t('reports.open'), 'receipt', { id: (row as RefundReportRow).id, small: true }),
    }
    return columnTable({
      caption: label(name),
      columns: table.columns(labels),
      rows,
      money,
      bar: table.bar,
      ...(action && { action }),
    })
  }

  function reportBody(tab: Tab, breakdown: SalesBreakdown): Content {
    const data = dataOf(breakdown)
    const labels = labelsOf(breakdown)
    const rows = tab.figures?.(data) ?? []
    const titled = (name: string) => tab.tables.length > 1 && name !== tab.id
    const tables = tab.tables.flatMap((name) => {
      const table = tableOf(name, data, labels)
      return table ? [html`${titled(name) && html`<h3>${label(name)}</h3>`}${table}`] : []
    })
    return html`${rows.length > 0 && figures(rows)}${tab.hint && html`<p class="muted">${t(tab.hint)}</p>`}${
      tab.id === 'voids' && client.can('catalog.write') && ghost(t('reasons.manage'), 'manage-reasons', { small: true })
    }${tables.length ? tables : empty(t(tab.nothing ?? 'reports.empty'), t('reports.emptyHint'), { icon: tab.icon })}`
  }

  function kinds(tab: Tab): Markup {
    const rows = shown().map(({ id, icon }) =>
      listRow({
        title: label(id),
        leading: uiIcon(icon),
        action: 'reports-tab',
        id,
        className: id === tab.id ? 'active' : '',
        attrs: { 'aria-current': id === tab.id && 'true' },
      }),
    )
    const title = html`<h2>${t('office.reportTypes')}</h2>`
    const list = live('div', { class: 'list-group report-tabs' }, rows)
    return live('nav', { class: 'report-kinds', 'aria-label': t('reports.title') }, title, list)
  }

  /** The chosen days, and under them what the server says about their figures. */
  const scope = (words?: Markup | false) => live('div', { class: 'report-scope stack tight' }, filterForm(), words)

  /** Redrawn in pieces: a sync meanwhile takes no date away that somebody types. */
  function pieces(tab: Tab): Markup[] {
    const head = html`<header class="${classes('report-head', ['digest', 'stock'].includes(tab.id) && 'own-scope')}"><h2>${label(tab.id)}</h2><p class="muted">${scopeOf(tab)}</p></header>`
    const report = { class: 'panel report' }
    try {
      const answer = served()
      const { value } = answer
      const { lasting, counting } = noticesOf(answer)
      return [
        scope(html`${nightNote(client.state, store)}${lasting}`),
        stats(value, counting),
        ...charges(value),
        kinds(tab),
        tab.id === 'digest'
          ? live('section', report, head, deps.digest.panel(store))
          : html`<section ${attributes(report)}>${head}${reportBody(tab, value)}</section>`,
      ]
    } catch (error) {
      return [scope(notice(client.errorText(error), 'error')), kinds(tab)]
    }
  }

  function renderReports(): Markup {
    followShop()
    const tab = current()
    const back = appBar({ title: label(tab.id), leading: { action: 'reports-home', label: t('office.reportTypes') } })
    const file = ghost(t('reports.export'), 'reports-export', { id: tab.id, icon: 'download', small: true })
    const tools = tab.id !== 'digest' && html`<div class="page-heading">${file}</div>`
    const own = {
      class: classes('main reports', client.page.tab && 'has-detail', tab.id === 'digest' && 'one-day'),
      'data-page': `reports/${client.page.tab}`,
    }
    return live('main', own, back, tools, pieces(tab), deps.more())
  }

  // ---------- what can be done ----------

  function exportReport(): void {
    const tab = current()
    const { value, notice: words, pending } = served()
    if (pending && tab.id !== 'stock') throw new Error(words)
    const name = tab.file ?? tab.tables[0] ?? ''
    const table = tableFor(name)
    const columns = table.columns(labelsOf(value))
    const rows = table.rows(dataOf(value))
    const text = toCSV([
      columns.map((column) => column.label),
      ...rows.map((row) => columns.map((column) => column.value(row))),
    ])
    const { from, to } = period()
    const file = ['tobrena', added(tab.id)?.file ?? t(`reports.file.${tab.id}` as TextKey), `${from}_${to}`, store]
      .filter(Boolean)
      .join('-')
    download(deps.document, `${file}.csv`, text)
    client.toast(t('export.done'))
  }

  const typedStore = () => deps.document.querySelector<HTMLSelectElement>('#field-reports-store')?.value ?? store

  function show(tab: string): void {
    openTab(client.page, tab)
    client.render()
  }

  const actions: ActionTable = {
    'reports-tab': ({ dataset }) => show(dataset.id ?? ''),
    'reports-home': () => show(''),
    'reports-apply': () => {
      days = typedPeriod(deps.document, 'reports')
      store = typedStore()
      client.render()
    },
    'reports-range': ({ dataset }) => {
      days = dataset.id ?? ''
      store = typedStore()
      client.render()
    },
    'reports-export': exportReport,
    ...deps.digest.actions,
  }

  return { pages: { reports: renderReports }, actions } satisfies Screen
}
