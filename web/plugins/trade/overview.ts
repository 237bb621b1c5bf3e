/*
 * Builds the owner's page from a summary of figures for one store and period. renderOverview reads
 * the period from the page's filters, loads the summary, loads a second one if the chart starts on
 * another day, and hands them to functions that each turn a part into a card. Between renders,
 * this code itself remembers just whether the date fields are open. The period and the store live
 * outside it, so the actions change them there and then render again.
 */
import { compareStrings } from '../../../shared/core/groups.ts'
import { findById } from '../../../shared/core/validate.ts'
import { receiptName } from '../../../shared/documents/source.ts'
import { type TradeDay, type TradeSummary, tradeSummary } from '../../../shared/plugins/trade/figures.ts'
import { effectivePayments } from '../../../shared/receipts/records.ts'
import type { ReceiptRow } from '../../../shared/receipts/rows.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { ActionTable, Client } from '../../client/client.ts'
import type { Identity } from '../../client/identity.ts'
import { choosePeriod } from '../../client/on-screen.ts'
import { dayOf } from '../../client/page-memory.ts'
import type { Screen } from '../../client/screen.ts'
import { formatDate, formatNumber, shortNumber, TIME_ZONE, t } from '../../i18n.ts'
import { chosenPeriod, dayText, type Period, weekdayText } from '../../reports/periods.ts'
import { servedNotices } from '../../reports/served-notice.ts'
import type { Served, ServedReports } from '../../reports/served-reports.ts'
import type { Motion } from '../../shell/motion.ts'
import { field } from '../../ui/fields.ts'
import { attributes, type Content, classes, html, joinFacts, type Markup } from '../../ui/html.ts'
import { chips, dataAttr, ghost, listGroup, listRow, panel, primary, stat, textButton } from '../../ui/kit.ts'
import { live } from '../../ui/live.ts'
import { countNotice, itemPicture, tradeConfig } from './home.ts'
import { chartPeriod, findPreset, PRESETS } from './period.ts'
import { buyerName } from './trade-ui.ts'
import '../../ui/styles/trade.css'

/** The owner's overview of a trade shop: sales first, then debts, for each store. */

type OverviewClient = Pick<
  Client,
  'state' | 'page' | 'money' | 'now' | 'render' | 'navigate' | 'mediaSrc' | 'can' | 'canView'
>

interface TradeOverviewDeps {
  identity: Pick<Identity, 'boundStore' | 'storeAllowed' | 'chooseStore'>
  reports: Pick<ServedReports, 'report'>
  /** False in the Android app, which can't save files. */
  savesFiles: boolean
  enter: Motion['enter']
}

/** Rows of a card; a button leads to the rest. */
const MAX_ROWS = 6
/** Goods that are shown; the rest can be unfolded. */
const MAX_STOCK_ROWS = 8
/** More bars are too close together for amounts. */
const MAX_LABELLED_BARS = 10

const emptyText = (text = t('reports.empty')) => html`<p class="muted">${text}</p>`
const listOrEmpty = (rows: readonly Markup[]) => (rows.length ? listGroup(rows) : emptyText())

export function createTradeOverview(client: OverviewClient, deps: TradeOverviewDeps) {
  const { identity } = deps
  /** The date fields are open. */
  let isCustom = false

  const money = (amount: number) => client.money(amount)
  /** Figures are by calendar day, as the notas are. */
  const today = () => dayOf(client.now())

  // The figures travel with the answer they came from, because its notice may have to be shown
  // beside them.
  interface Figures {
    figures: TradeSummary
    answer: Served<unknown>
  }

  // Prefers the served report. If its answer has no `trade`, the summary is computed from the
  // client's own state, so there are figures either way. Both ways get the same params, time zone
  // included, so they mean the same days.
  function loadFigures({ from, to }: Period, storeId = client.page.activeStore): Figures {
    const params = { storeId, from, to, timeZone: TIME_ZONE }
    const answer = deps.reports.report('summary', params)
    const { trade } = answer.value as { trade?: TradeSummary }
    return { figures: trade ?? tradeSummary(client.state, params), answer }
  }

  // ---------- store and period ----------

  /** Revenue of each store in the same period; a tap opens that store's page. */
  function storeButtons(period: Period): Markup | false {
    const { state, page } = client
    // A store without an `active` field counts as active; only an explicit false drops it. The
    // store must also be allowed for this user and have the plugin switched on.
    const stores = state.stores.filter(
      ({ id, active }) => active !== false && identity.storeAllowed(id) && pluginActive(state, 'trade', id),
    )
    // With a single store, or on a client that is bound to one, there is nothing to choose.
    if (stores.length < 2 || identity.boundStore()) return false
    const rows = stores.map(({ id, name }) => {
      const isCurrent = id === page.activeStore
      // Each button loads the summary of its own store, so this row costs one report per store at
      // every render.
      return html`<button type="button" class="${classes('shop', isCurrent && 'active')}" aria-pressed="${String(isCurrent)}" ${dataAttr('trade-shop', id)}><span>${name}</span><b class="amount">${money(loadFigures(period, id).figures.revenue)}</b></button>`
    })
    return html`<div class="shops" role="group" aria-label="${t('common.store')}">${rows}</div>`
  }

  /** `reason` explains why figures of the period may be incomplete. */
  function periodPicker(period: Period, reason: Content): Markup {
    const preset = findPreset(period, today())
    // The date fields also stay open when the period matches no preset; otherwise no chip would be
    // marked and the dates would be nowhere to see.
    const showsDates = isCustom || !preset
    const row = chips({
      label: t('plugin.trade.period'),
      action: 'trade-range',
      value: showsDates ? 'custom' : preset,
      options: [...PRESETS, 'custom' as const].map((id) => ({ id, label: t(`plugin.trade.range.${id}`) })),
    })
    const dates =
      showsDates &&
      html`<form class="trade-dates">${field('report-from', t('dashboard.from'), period.from, 'date')}${field('report-to', t('dashboard.to'), period.to, 'date')}${ghost(t('dashboard.apply'), 'apply-filters')}</form>`
    return html`<div class="trade-period stack tight">${row}${dates}${reason}</div>`
  }

  // ---------- figures ----------

  function tiles(figures: TradeSummary, countingNotice: Content): Markup {
    const { revenue, transactions, received, totalReceived, due, customers, expenses, margin } = figures
    const tile = (label: string, amount: number, foot: string) => stat(label, money(amount), foot)
    const means = { cash: money(received.cash), bank: money(received.transfer) }
    // A margin without purchase costs would be wrong, so until they are confirmed this tile asks
    // for them. Its button opens the cost sheet, which sets `costsReady` at the end.
    const marginTile = tradeConfig(client).costsReady
      ? tile(t('plugin.trade.margin'), margin, t('plugin.trade.marginFoot'))
      : html`<div class="panel stat to-do"><small>${t('plugin.trade.margin')}</small><p>${t('plugin.trade.costNeeded')}</p>${textButton(t('plugin.trade.costs'), 'trade-costs', { small: true })}</div>`
    return html`<div class="stats trade-stats">
      ${tile(t('plugin.trade.sold'), revenue, t('plugin.trade.notaCount', { count: transactions }))}
      ${tile(t('plugin.trade.received'), totalReceived, t('plugin.trade.receivedFoot', means))}
      ${tile(t('plugin.trade.due'), due, t('plugin.trade.dueFoot', { count: customers.length }))}
      ${tile(t('plugin.trade.expenses'), expenses, t('plugin.trade.expensesFoot'))}${marginTile}${countingNotice}
    </div>`
  }

  function chart(days: readonly TradeDay[], title: string): Markup {
    if (!days.length) return panel(title, emptyText())
    // At least 1, so that a period without sales doesn't divide by zero. The absolute value lets a
    // day with a negative sum have a bar of its size as well.
    const highest = Math.max(1, ...days.map(({ sales }) => Math.abs(sales)))
    // Ten days still get amounts and weekdays; from eleven on, there are just day numbers.
    const isDense = days.length > MAX_LABELLED_BARS
    const bars = days.map(({ date, sales, notas }) => {
      // Rounded to hundredths, but at least 0.02, so that a day without sales still shows a
      // sliver. If the highest is 400,000, then 100,000 gives 0.25, while 3,000 gives 0.0075,
      // which is rounded to 0.01 and raised to 0.02.
      const share = Math.max(0.02, Math.round((Math.abs(sales) / highest) * 100) / 100)
      const facts = [dayText(date, { weekday: 'long' }), money(sales), t('plugin.trade.notaCount', { count: notas })]
      const attrs = attributes({ class: classes('bar', date === today() && 'now'), title: facts.join(' · ') })
      // The day of the month is cut from the date, and Number drops its leading zero: '2026-03-02'
      // gives '02', then 2.
      const label = isDense ? Number(date.slice(8)) : weekdayText(date)
      return html`<div ${attrs}><div class="bar-track"><span class="amount">${!isDense && sales !== 0 && shortNumber(sales)}</span><i class="bar-fill" style="--share:${share}"></i></div><span class="bar-label">${label}</span></div>`
    })
    const sum = days.reduce((total, { sales }) => total + sales, 0)
    // The chart has the role of an image, so a screen reader gets this label instead of the bars.
    // It therefore names each day with its amount, even where the bars are too dense to show them.
    const label = days.map(({ date, sales }) => `${dayText(date)} ${money(sales)}`).join(', ')
    return panel(
      title,
      html`<div class="${classes('bars', isDense && 'is-dense')}" role="img" aria-label="${label}">${bars}</div>`,
      html`<b class="amount">${money(sum)}</b>`,
    )
  }

  // ---------- cards ----------

  function productsCard({ products: rows }: TradeSummary): Markup {
    // Keeps the order of the summary, and the rank is merely the place in it. The trim removes the
    // space that is left behind when the unit is empty.
    const topRows = rows.slice(0, MAX_ROWS).map(({ name, quantity, unit, amount }, index) =>
      listRow({
        title: name,
        subtitle: `${formatNumber(quantity)} ${unit}`.trim(),
        leading: html`<span class="rank">${index + 1}</span>`,
        trailing: money(amount),
      }),
    )
    const allButton = textButton(t('plugin.trade.allProducts'), 'trade-report', { id: 'products', small: true })
    return panel(t('plugin.trade.topProducts'), listOrEmpty(topRows), allButton)
  }

  function buyersCard({ buyers: rows }: TradeSummary): Markup {
    const topRows = rows.slice(0, MAX_ROWS).map((row) => {
      const owes =
        row.due > 0 && html` · <span class="still-owes">${t('plugin.trade.owes', { amount: money(row.due) })}</span>`
      // The row opens the customer only if it has an id that is still found in the state.
      // Otherwise the spread adds nothing, and the row has no action.
      return listRow({
        title: buyerName(row),
        subtitle: html`${t('plugin.trade.notaCount', { count: row.notas })}${owes}`,
        trailing: money(row.amount),
        ...(row.id && findById(client.state.customers, row.id) && { action: 'customer-detail', id: row.id }),
      })
    })
    const allButton = textButton(t('plugin.trade.allBuyers'), 'trade-report', { id: 'buyers', small: true })
    return panel(t('plugin.trade.topBuyers'), listOrEmpty(topRows), allButton)
  }

  // A refund is named as such, whatever it was paid with. A sale with several payments is called
  // split; a single payment gets the current name of its method or, if that is gone, the name kept
  // in the payment.
  function paymentName(sale: ReceiptRow): string {
    if (sale.type === 'REFUND') return t('sales.refund')
    // These are the payments after corrections, so a sale that was moved from cash to a card shows
    // the card.
    const [first, ...furtherPayments] = effectivePayments(client.state, sale)
    if (!first) return ''
    return furtherPayments.length
      ? t('plugin.trade.split')
      : findById(client.state.paymentMethods, first.methodId)?.name || first.name
  }

  // The latest receipts of the store, whatever period is chosen above.
  function latestSales(): Markup {
    const { state, page } = client
    // A sale without a store counts for whichever store is active. The filter also makes a new
    // array, so the sort below doesn't reorder the sales in the client's state.
    const storeSales = state.sales.filter(({ storeId }) => !storeId || storeId === page.activeStore)
    const rows = storeSales
      .sort((a, b) => compareStrings(b.at, a.at))
      .slice(0, MAX_ROWS)
      .map((sale) => {
        // The customer's present name goes before the one stored in the sale, so a renamed
        // customer shows correctly. A refund's total gets a minus sign in front.
        const { id, at, customerId, customerName, total, type } = sale
        return listRow({
          title: buyerName({ id: customerId, name: findById(state.customers, customerId)?.name || customerName || '' }),
          subtitle: joinFacts([`#${receiptName(state, sale)}`, formatDate(at), paymentName(sale)]),
          trailing: type === 'REFUND' ? `−${money(total)}` : money(total),
          action: 'receipt',
          id,
        })
      })
    const allButton =
      client.canView('sales') && textButton(t('plugin.trade.allNotas'), 'navigate', { id: 'sales', small: true })
    return panel(t('plugin.trade.latest'), listOrEmpty(rows), allButton)
  }

  function debtorsCard({ customers, missingCount }: TradeSummary): Markup {
    // A row hands over the account as well as the customer, so that the action gets both.
    const rows = customers.slice(0, MAX_ROWS).map(({ id, name, due, accountId }) =>
      listRow({
        title: name,
        trailing: html`<b class="amount">${money(due)}</b>`,
        action: 'trade-collect-customer',
        id,
        attrs: { 'data-account': accountId },
      }),
    )
    // Stays even when no proof is missing, but then with a check mark instead of an alert, so the
    // way to that page doesn't vanish.
    const proofsButton =
      client.canView('payment-review') &&
      ghost(t('plugin.trade.missing', { count: missingCount }), 'navigate', {
        id: 'payment-review',
        icon: missingCount ? 'alert' : 'check',
        className: missingCount ? 'is-asking' : '',
      })
    // Appears from the seventh debtor on, since up to six are all on the card, and only for those
    // who may see the page.
    const allButton =
      customers.length > MAX_ROWS &&
      client.canView('receivables') &&
      textButton(t('plugin.trade.allDue'), 'navigate', { id: 'receivables', small: true })
    return panel(
      t('plugin.trade.customers'),
      html`${rows.length ? listGroup(rows) : emptyText(t('plugin.trade.empty'))}<div class="panel-steps wrap">${ghost(t('plugin.trade.collect'), 'trade-collect', { icon: 'inbox' })}${proofsButton}</div>`,
      allButton,
    )
  }

  /** Goods that run out come first. */
  function stockCard({ stock: rows }: TradeSummary): Markup {
    const { inventoryReady } = tradeConfig(client)
    // A map, so that each row finds its unit and picture without a search through all the items.
    const items = new Map(client.state.items.map((item) => [item.id, item]))
    // Nothing is low before the count, as the quantities mean little until then. The threshold
    // itself is low already: 5 left with a threshold of 5 is marked.
    const isLow = ({ quantity, threshold }: (typeof rows)[number]) => inventoryReady && quantity <= threshold
    // Two filters with opposite conditions keep each row exactly once, and in the summary's order
    // within both groups.
    const ordered = [...rows.filter(isLow), ...rows.filter((row) => !isLow(row))]
    const list = ordered.map((row) => {
      const item = items.get(row.id)
      const count = html`<b class="amount">${formatNumber(row.quantity)}</b>`
      return listRow({
        title: row.name,
        subtitle: item?.unit,
        leading: itemPicture(client, item),
        trailing: inventoryReady ? count : t('plugin.trade.unknown'),
        className: isLow(row) ? 'is-low' : '',
      })
    })
    // With 11 goods, 8 are shown, and the fold offers the other 3. Up to 8 there is no fold.
    const hiddenRows =
      list.length > MAX_STOCK_ROWS &&
      html`<details class="fold"><summary>${t('list.showMore', { count: list.length - MAX_STOCK_ROWS })}</summary>${listGroup(list.slice(MAX_STOCK_ROWS))}</details>`
    const countButton = !inventoryReady && primary(t('plugin.trade.count'), 'trade-count')
    const receiveButton =
      client.canView('inventory') && ghost(t('plugin.trade.receiveStock'), 'navigate', { id: 'inventory' })
    return panel(
      t('plugin.trade.stock'),
      html`${!inventoryReady && countNotice()}${listGroup(list.slice(0, MAX_STOCK_ROWS))}${hiddenRows}<div class="panel-steps wrap">${countButton}${receiveButton}</div>`,
    )
  }

  // ---------- the page ----------

  function quickActions(): Markup {
    return html`<div class="quick">${primary(t('plugin.trade.sale'), 'next-sale', '', { icon: 'cart' })}${ghost(t('plugin.trade.collect'), 'trade-collect', { icon: 'inbox' })}${ghost(t('plugin.trade.expense'), 'cash-move', { icon: 'cash' })}</div>`
  }

  function renderOverview(): Markup {
    const filters = chosenPeriod(client.page.filters, today())
    const { figures, answer } = loadFigures(filters)
    const days = chartPeriod(filters)
    // The chart may reach further back than the chosen period, for example when that is a single
    // day. Only then is a second summary loaded; with the same start, the first one serves both.
    const charted = days.from === filters.from ? { figures, answer } : loadFigures(days)
    // The notice of the page's own figures goes first. If they have none, the answer behind the
    // chart may still have something to explain.
    const { pageNotice, countingNotice } = servedNotices(answer.notice ? answer : charted.answer)
    const isSingleDay = filters.from === filters.to
    const chartPanel = chart(
      charted.figures.byDay,
      t(isSingleDay ? 'plugin.trade.chartWeek' : 'plugin.trade.chartPeriod'),
    )
    // Needs both a platform that can save files and the right to see everybody's sales.
    const exportButton =
      deps.savesFiles &&
      client.can('sales.viewAll') &&
      ghost(t('dashboard.export'), 'export-sales', { icon: 'download', small: true })
    // The stock comes first until it was counted, which is the owner's next task.
    const { inventoryReady } = tradeConfig(client)
    // Built once, then placed first or last below: the two conditions are opposites, so it appears
    // exactly once.
    const stockPanel = stockCard(figures)
    return live(
      'main',
      { class: 'main trade', 'data-page': `overview/${client.page.activeStore}` },
      html`<p class="trade-name muted">${client.state.settings.businessName}</p>`,
      html`<div class="trade-files">${exportButton}</div>`,
      storeButtons(filters),
      periodPicker(filters, pageNotice),
      quickActions(),
      tiles(figures, countingNotice),
      html`<div class="trade-cards">${!inventoryReady && stockPanel}${chartPanel}${productsCard(figures)}${buyersCard(figures)}${latestSales()}${debtorsCard(figures)}${inventoryReady && stockPanel}</div>`,
    )
  }

  // ---------- actions ----------

  function animateFigures(): void {
    const rising = [{ opacity: 0, transform: 'translateY(6px)' }, {}]
    const figures = '.trade :is(.stat > b, .panel-head > b, .list-trailing)'
    deps.enter('trade-figures', rising, { selector: figures, max: 12, duration: 240, stagger: 24 })
    // The origin is at the bottom in both keyframes, so the bars grow upwards from their base for
    // the whole animation.
    const growing = [{ transform: 'scaleY(0)', transformOrigin: 'bottom' }, { transformOrigin: 'bottom' }]
    deps.enter('trade-bars', growing, { selector: '.trade .bar-fill', max: 31, duration: 320, stagger: 18 })
  }

  /** Shows another period. `custom` only opens or closes the date fields. */
  function setRange(range: string): void {
    // Leaves the period alone, so the figures stay the same and needn't be animated.
    if (range === 'custom') {
      isCustom = !isCustom
      client.render()
      return
    }
    // Choosing a preset closes the date fields. The period must be stored before the render that
    // reads it, and the animation comes last because its selectors look for the elements just
    // rendered.
    isCustom = false
    choosePeriod(client.page, range)
    client.render()
    animateFigures()
  }

  // Covers just the actions that change or leave this page. Others in its markup, such as
  // `trade-count` and `trade-costs`, belong to the opening sheets.
  const actions: ActionTable = {
    'trade-range': ({ dataset }) => setRange(dataset.id ?? ''),
    'trade-report': ({ dataset }) => client.navigate('reports', dataset.id),
    'trade-shop': ({ dataset }) => {
      // A basket has the prices and the stock of the store where it was started.
      if (client.page.basket.length) throw new Error(t('store.basketBusy'))
      // The store has to change before the render, which loads its figures by the active store.
      identity.chooseStore(dataset.id ?? client.page.activeStore)
      client.render()
    },
  }
  return { renderOverview, actions } satisfies Screen & Record<string, unknown>
}
