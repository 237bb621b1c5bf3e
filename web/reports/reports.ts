/*
 * Draws the reports page and carries out its actions. A drawing first settles which store may be
 * read, then which report is open, then asks for the breakdown of that store and period and turns
 * it into tiles, charges and tables. The export takes the same store, period and table definitions
 * but ends in a CSV file. The chosen days and the last report live in the closure, while the open
 * tab is in the page memory; the actions change such values and then ask for a new drawing.
 */
import { OWNER_KEYS } from '../../shared/access/owner-key.ts'
import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { toCSV } from '../../shared/core/csv.ts'
import { findById } from '../../shared/core/validate.ts'
import { receiptNumberById } from '../../shared/documents/source.ts'
import type { HourRow, RefundReportRow, SalesBreakdown } from '../../shared/reports/breakdown.ts'
import { type StockReport, stockReport } from '../../shared/reports/stock-report.ts'
import { UNCLASSIFIED } from '../../shared/reports/tax-classes.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { openTab } from '../client/on-screen.ts'
import type { Screen } from '../client/screen.ts'
import { createStoreChoice } from '../client/store-choice.ts'
import { formatDate, formatNumber, type TextKey, TIME_ZONE, t } from '../i18n.ts'
import { download } from '../shell/files.ts'
import { columnTable, type Figure, figures } from '../ui/column-table.ts'
import { field } from '../ui/fields.ts'
import { attributes, type Content, classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { appBar, ghost, listRow, stat, textButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { reasonLabel } from '../ui/reason-name.ts'
import { reportStoreAccess } from '../ui/report-stores.ts'
import { staffName } from '../ui/staff-name.ts'
import { empty, notice } from '../ui/states.ts'
import {
  type ChosenDays,
  chosenPeriod,
  currentBusinessDay,
  nightNote,
  periodForm,
  periodText,
  typedDays,
} from './periods.ts'
import { type Labels, type ReportData, reportTable, type TableName } from './report-tables.ts'
import { REPORT_TABS, type ReportExtension, type ReportTab, type TabData } from './report-tabs.ts'
import { servedNotices } from './served-notice.ts'
import type { Served, ServedReports } from './served-reports.ts'

/** The page of reports: one at a time, over any period, and each also as a CSV file. */

type ReportsClient = Pick<
  Client,
  'state' | 'page' | 'hidden' | 'can' | 'money' | 'now' | 'render' | 'toast' | 'errorText'
>

interface ReportsDeps {
  document: Document
  storeAllowed(storeId: string): boolean
  reports: Pick<ServedReports, 'report'>
  /** The daily summary. Its shop is that of the other reports, until another one is chosen. */
  digest: { scopeText(storeId: string): string; panel(storeId: string): Markup; actions: ActionTable }
  /** Content that plugins add below the report, one element each. */
  pluginContent(): readonly Markup[]
  /** Adds reports for one kind of shop, and chooses and orders all of them. */
  extension(): ReportExtension | undefined
}

/** A report. One that a plugin adds has a single table, named by the report's id. */
type Tab = Omit<ReportTab, 'tables' | 'file' | 'isNeeded'> & { tables: readonly string[]; file?: string }

/** Hours from the first receipt to the last, including quiet ones between. */
function busyHours(rows: readonly HourRow[]): readonly HourRow[] {
  const busy = ({ transactions, refunds }: HourRow) => transactions > 0 || refunds > 0
  // With sales at indexes 8 and 10, this slices from 8 to 11 and keeps the quiet 9. If no hour is
  // busy, both searches give -1, so the slice runs from 0 to 0 and is empty.
  return rows.slice(Math.max(0, rows.findIndex(busy)), rows.findLastIndex(busy) + 1)
}

/**
 * Call this once per screen: the filters and the last report are kept in this closure, so a second
 * call would start again with its own.
 */
export function createReportsUI(client: ReportsClient, deps: ReportsDeps) {
  const money = (amount: number) => client.money(amount)
  // Follows the active store, not the one chosen in the filter. It is worked out on each call, so
  // a page left open moves on to the next business day.
  const today = () => currentBusinessDay(client, client.page.activeStore)
  // Holds a choice rather than two dates. `period` resolves it against today each time, so '7' on
  // 4 March 2026 means 26 February to 4 March.
  let chosenDays: ChosenDays = '7'
  /** Reports are about the active store until another one is chosen. */
  const chosenStore = createStoreChoice(client.page, () => client.page.activeStore)
  const period = () => chosenPeriod(chosenDays, today())
  // Remembers the report shown last, so that it stays beside the list when no tab is open.
  let lastTabId = ''

  const findPluginReport = (id: string) => findById(deps.extension()?.reportKinds() ?? [], id)
  const reportLabel = (id: string) => findPluginReport(id)?.label ?? t(`reports.tab.${id}` as TextKey)
  // Plugin reports are tried first. The cast is sound only if any other name is that of a built-in
  // table.
  const findTable = (name: string) => findPluginReport(name)?.table ?? reportTable(name as TableName)
  const storeName = (id: string | null) => nameOfStore(client.state, id)

  function visibleTabs(): Tab[] {
    // A report is dropped if it is hidden for this client, or if its own condition finds that the
    // shop has no use for it.
    const coreTabs = REPORT_TABS.filter(
      ({ id, isNeeded }) => !client.hidden('report', id) && (!isNeeded || isNeeded(client.state)),
    )
    const extension = deps.extension()
    if (!extension) return [...coreTabs]
    // A plugin report gets its id as its one table name, which is how `findTable` reaches its
    // table later.
    const allTabs: Tab[] = [...extension.reportKinds().map(({ id, icon }) => ({ id, icon, tables: [id] })), ...coreTabs]
    // The extension decides the final order, and an id that it leaves out is not listed. `flatMap`
    // drops ids that match no report, and plugin reports come first in the list handed to it.
    return extension.reportTabs(allTabs.map(({ id }) => id)).flatMap((id) => findById(allTabs, id) ?? [])
  }

  /** A phone shows the list of reports until one is opened; a wider screen always shows one beside it. */
  function currentTab(): Tab {
    const tabs = visibleTabs()
    // Tries the open tab, then the last one, then the first in the list, so a report that has
    // become hidden gives way to another. At least one report must be visible, since the next line
    // reads its id.
    const tab = findById(tabs, client.page.tab) ?? findById(tabs, lastTabId) ?? (tabs[0] as Tab)
    lastTabId = tab.id
    return tab
  }

  const allowedStores = () => reportStoreAccess(client.state.stores, deps.storeAllowed, '')

  function ensureReadableStore(): void {
    const { reads } = allowedStores()
    // Falls back to all stores where the access allows it, otherwise to the active store. The
    // empty string stands for all stores here.
    if (!reads(chosenStore.value)) chosenStore.value = reads('') ? '' : client.page.activeStore
  }

  function loadBreakdown(): Served<SalesBreakdown> {
    // The filter's empty string for all stores becomes null in the request. Callers must expect an
    // error: the page catches it and shows it as a notice.
    return deps.reports.report('breakdown', { storeId: chosenStore.value || null, ...period(), timeZone: TIME_ZONE })
  }

  /** The stock report is built only if it is shown, since it reads all stock, orders and invoices. */
  function tabData(breakdown: SalesBreakdown): TabData {
    let stock: StockReport | undefined
    return {
      breakdown,
      money,
      get stock() {
        // Kept for the life of this object, so the figures and all tables of one drawing share one
        // stock report. Spreading the object would run the getter and lose the delay.
        stock ??= stockReport(client.state, chosenStore.value || null, formatNumber)
        return stock
      },
    }
  }

  // The flags depend on the data at hand: `service` on a service charge other than zero, `viaMenu`
  // on at least one row that has the value, even if it is 0.
  function createLabels({ totals, categories }: SalesBreakdown): Labels {
    const { staff } = client.state
    return {
      allStores: !chosenStore.value,
      service: totals.serviceCharge !== 0,
      viaMenu: categories.some((row) => row.viaMenu !== undefined),
      // A name stored in the row wins. The text for an owner key is used only if no staff member
      // has that id, so such a member keeps their own name.
      staff: (id, name) =>
        name ||
        (id && !findById(staff, id) && OWNER_KEYS.includes(id) ? t('reports.ownerKey') : staffName(client.state, id)),
      store: storeName,
      receipt: (id) => (id ? `#${receiptNumberById(client.state, id)}` : ''),
      // A shift that can't be found shows a dash, so one missing record doesn't stop the table or
      // the export.
      shift(id) {
        const shift = findById(client.state.shifts, id)
        return shift ? `${staffName(client.state, shift.staffId)} · ${formatDate(shift.openedAt)}` : '—'
      },
      // An id without a name belongs to a deleted category, while a row with neither is
      // uncategorized. The id itself is never shown.
      category: ({ categoryId, name }) => name || t(categoryId ? 'reports.deletedCategory' : 'reports.uncategorized'),
      orderType: (row) => orderTypeLabel(row, t, t('reports.noOrderType')),
      reason: (id, text) => reasonLabel(client.state, id, text ?? ''),
    }
  }

  // ---------- filters and figures ----------

  const storeText = () => (chosenStore.value ? storeName(chosenStore.value) : t('reports.allStores'))

  const scopeText = (tab: Tab) => {
    if (tab.id === 'digest') return deps.digest.scopeText(chosenStore.value)
    // The stock report is built without a period, so its subtitle names the store alone.
    return tab.id === 'stock' ? storeText() : `${storeText()} · ${periodText(period())}`
  }

  function filterForm(): Markup {
    const options = allowedStores().options(chosenStore.value)
    return periodForm({
      name: 'reports',
      period: period(),
      today: today(),
      rangeAction: 'reports-range',
      applyAction: 'reports-apply',
      scope: storeText(),
      fields: field('reports-store', t('reports.store'), chosenStore.value, 'select', { options }),
    })
  }

  // Takes its numbers from the breakdown that feeds the tables, so tiles and tables agree about
  // store and period. The notice goes inside the group, after the last tile.
  function statTiles({ totals, employees }: SalesBreakdown, countingNotice: Content): Markup {
    const figure = (name: TextKey, value: Content, foot: string) => stat(t(name), value, foot)
    const { net, transactions, refunds, refundTransactions, discounts } = totals
    // Can be focused, since phones scroll it sideways and nothing in it takes the focus.
    return html`<div class="stats" tabindex="0" role="group" aria-label="${t('nav.reports')}">
      ${figure('reports.stat.net', money(net), t('reports.stat.receipts', { count: transactions }))}
      ${figure('reports.stat.refunds', money(refunds), t('reports.stat.refundCount', { count: refundTransactions }))}
      ${figure('reports.stat.discounts', money(discounts), t('reports.stat.discountFoot'))}
      ${figure('reports.stat.employees', employees.length, t('reports.stat.employeesFoot'))}${countingNotice}
    </div>`
  }

  // A breakdown without tax classes counts as having none.
  function chargeLines({ totals, taxClasses = [] }: SalesBreakdown): Markup[] {
    const { serviceCharge, pb1, tax, surcharges, rounding } = totals
    const row = (name: TextKey, amount: number): Figure => ({ label: t(name), value: money(amount) })
    const line = (title: string, rows: readonly Figure[]) =>
      html`<section class="figure-line"><h2>${title}</h2>${figures(rows)}</section>`
    // The tax total includes PB1, so the other taxes are the rest: a tax of 15,000 with 10,000 of
    // PB1 leaves 5,000. The first three rows stay even at zero, while surcharges and rounding
    // appear only if they have an amount.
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
    // PB1 needs no check of its own, being part of `tax`. A shop with VAT alone passes through
    // `tax`, without any service charge.
    const hasCharges = Boolean(serviceCharge || tax || surcharges || rounding)
    const lines = [
      ...(hasCharges ? [line(t('charges.reportTitle'), collected)] : []),
      ...(classRows.length ? [line(t('reports.taxClasses'), classRows)] : []),
    ]
    // An empty array lets the caller spread the result without leaving an empty box on the page.
    return lines.length ? [html`<div class="report-charges stack">${lines}</div>`] : []
  }

  // ---------- a report ----------

  function renderTable(name: string, data: ReportData, labels: Labels): Markup | '' {
    const table = findTable(name)
    const allRows = table.rows(data)
    // Only the screen trims the quiet hours at both ends; the export writes the rows as the table
    // gives them.
    const rows = name === 'hours' ? busyHours(allRows as readonly HourRow[]) : allRows
    // The empty string tells `reportBody` that there is nothing to show, so it leaves out the
    // heading too.
    if (!rows.length) return ''
    // Refunds alone get a button per row, which opens the receipt by the row's id. For other
    // tables this is false, and spreading false below adds no property.
    const action = name === 'refunds' && {
      label: t('reports.col.receipt'),
      cell: (row: object) => textButton(t('reports.open'), 'receipt', { id: (row as RefundReportRow).id, small: true }),
    }
    return columnTable({
      caption: reportLabel(name),
      columns: table.columns(labels),
      rows,
      money,
      bar: table.bar,
      ...(action && { action }),
    })
  }

  function reportBody(tab: Tab, breakdown: SalesBreakdown): Content {
    const data = tabData(breakdown)
    const labels = createLabels(breakdown)
    const rows = tab.figures?.(data) ?? []
    // A heading is needed only to tell several tables apart, and not for the one named after the
    // report: the employees report puts one above `takers` but none above `employees`.
    const hasTitle = (name: string) => tab.tables.length > 1 && name !== tab.id
    // Empty tables vanish together with their headings. Only if none is left does the text for an
    // empty report appear.
    const tables = tab.tables.flatMap((name) => {
      const table = renderTable(name, data, labels)
      return table ? [html`${hasTitle(name) && html`<h3>${reportLabel(name)}</h3>`}${table}`] : []
    })
    return html`${rows.length > 0 && figures(rows)}${tab.hint && html`<p class="muted">${t(tab.hint)}</p>`}${
      tab.id === 'voids' && client.can('catalog.write') && ghost(t('reasons.manage'), 'manage-reasons', { small: true })
    }${tables.length ? tables : empty(t(tab.emptyText ?? 'reports.empty'), t('reports.emptyHint'), { icon: tab.icon })}`
  }

  function tabList(tab: Tab): Markup {
    // The highlighted row comes from `tab`, not from the page memory, so the list also marks a
    // report that is shown as a fallback.
    const rows = visibleTabs().map(({ id, icon }) =>
      listRow({
        title: reportLabel(id),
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

  /** Filters, and below them notes about the figures. */
  const filterSection = (notes?: Markup | false) =>
    live('div', { class: 'report-scope stack tight' }, filterForm(), notes)

  /** Updated one by one, so that a sync doesn't reset a date that somebody is typing. */
  function pageSections(tab: Tab): Markup[] {
    // The digest and the stock report get a class of their own, since their subtitle doesn't show
    // the chosen period.
    const head = html`<header class="${classes('report-head', ['digest', 'stock'].includes(tab.id) && 'own-scope')}"><h2>${reportLabel(tab.id)}</h2><p class="muted">${scopeText(tab)}</p></header>`
    const sectionAttrs = { class: 'panel report' }
    // Covers the tables and figures as well as the request, because either can throw while the
    // page is drawn.
    try {
      const answer = loadBreakdown()
      const { value } = answer
      const { pageNotice, countingNotice } = servedNotices(answer)
      return [
        filterSection(html`${nightNote(client.state, chosenStore.value)}${pageNotice}`),
        statTiles(value, countingNotice),
        ...chargeLines(value),
        tabList(tab),
        tab.id === 'digest'
          ? live('section', sectionAttrs, head, deps.digest.panel(chosenStore.value))
          : html`<section ${attributes(sectionAttrs)}>${head}${reportBody(tab, value)}</section>`,
      ]
    } catch (error) {
      // Filters and the list of reports stay, so that somebody can pick another store, period or
      // report after an error.
      return [filterSection(notice(client.errorText(error), 'error')), tabList(tab)]
    }
  }

  function renderReports(): Markup {
    // Must come before anything that reads the chosen store, or the filter and the request would
    // use a store that this user may not see.
    ensureReadableStore()
    const tab = currentTab()
    const backBar = appBar({
      title: reportLabel(tab.id),
      leading: { action: 'reports-home', label: t('office.reportTypes') },
    })
    const exportButton = ghost(t('reports.export'), 'reports-export', { id: tab.id, icon: 'download', small: true })
    // The digest has no tables, so there is nothing to export.
    const tools = tab.id !== 'digest' && html`<div class="page-heading">${exportButton}</div>`
    // `has-detail` looks at the tab in the page memory rather than at `tab`, which always falls
    // back to some report. Otherwise a phone would never get back to the list.
    const attrs = {
      class: classes('main reports', client.page.tab && 'has-detail', tab.id === 'digest' && 'one-day'),
      'data-page': `reports/${client.page.tab}`,
    }
    return live('main', attrs, backBar, tools, pageSections(tab), deps.pluginContent())
  }

  // ---------- actions ----------

  function exportReport(): void {
    const tab = currentTab()
    const { value, notice: noticeText, pending } = loadBreakdown()
    // While the answer is pending, its figures are not ready for a file, so the notice is thrown
    // as the error. Stock is exempt because its report is built from the client's own state.
    if (pending && tab.id !== 'stock') throw new Error(noticeText)
    // The voids report, for example, exports `voidRows` although `voidReasons` comes first. A
    // report without `file` exports its first table.
    const tableName = tab.file ?? tab.tables[0] ?? ''
    const table = findTable(tableName)
    const columns = table.columns(createLabels(value))
    const rows = table.rows(tabData(value))
    // The header and the rows go through the same columns in the same order, so labels and values
    // can't drift apart.
    const text = toCSV([
      columns.map((column) => column.label),
      ...rows.map((row) => columns.map((column) => column.value(row))),
    ])
    const { from, to } = period()
    // With all stores chosen, the store id is empty and `filter(Boolean)` removes it, which avoids
    // a trailing hyphen. For the store `main`, a name ends in `2026-02-26_2026-03-04-main`.
    const fileName = [
      'tobrena',
      findPluginReport(tab.id)?.file ?? t(`reports.file.${tab.id}` as TextKey),
      `${from}_${to}`,
      chosenStore.value,
    ]
      .filter(Boolean)
      .join('-')
    download(deps.document, `${fileName}.csv`, text)
    client.toast(t('export.done'))
  }

  // Reads the store from the form, since a selection there isn't stored until an action runs.
  // Without the field, the stored choice stays.
  const typedStoreId = () =>
    deps.document.querySelector<HTMLSelectElement>('#field-reports-store')?.value ?? chosenStore.value

  // An empty id closes the open report, which is how the back button returns a phone to the list.
  function showTab(tab: string): void {
    openTab(client.page, tab)
    client.render()
  }

  const actions: ActionTable = {
    'reports-tab': ({ dataset }) => showTab(dataset.id ?? ''),
    'reports-home': () => showTab(''),
    'reports-apply': () => {
      // Days and store are both taken from the form before the page is drawn again, so the new
      // drawing already shows them together.
      chosenDays = typedDays(deps.document, 'reports', today())
      chosenStore.value = typedStoreId()
      client.render()
    },
    'reports-range': ({ dataset }) => {
      // A range button also takes over a store that was selected but not yet applied, so that
      // selection isn't lost.
      chosenDays = dataset.id ?? ''
      chosenStore.value = typedStoreId()
      client.render()
    },
    'reports-export': exportReport,
    ...deps.digest.actions,
  }

  return { pages: { reports: renderReports }, actions } satisfies Screen
}
