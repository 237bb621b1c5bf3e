import { compareStrings } from '../../../shared/core/groups.ts'
import { findById } from '../../../shared/core/validate.ts'
import { receiptName } from '../../../shared/documents/source.ts'
import { type TradeDay, type TradeSummary, tradeSummary } from '../../../shared/plugins/trade/figures.ts'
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
import { countNotice, itemFace, tradeConfig } from './home.ts'
import { chartPeriod, PRESETS, presetOf } from './period.ts'
import { buyerName } from './ways.ts'
import '../../ui/styles/trade.css'

/** A trade shop in its owner's hand: what was sold first, then who owes what, in each of the shops. */

type OverviewClient = Pick<
  Client,
  'state' | 'page' | 'money' | 'now' | 'render' | 'navigate' | 'mediaSrc' | 'can' | 'canView'
>

interface TradeOverviewDeps {
  identity: Pick<Identity, 'boundStore' | 'storeAllowed' | 'chooseStore'>
  reports: Pick<ServedReports, 'report'>
  /** The Android app saves no file. */
  savesFiles: boolean
  enter: Motion['enter']
}

/** Rows of a card; the others are a tap away. */
const SHOWN = 6
/** Goods in sight: those that run out come first. */
const GOODS = 8
/** More bars than this stand too close for figures. */
const ROOMY = 10

const nothing = (text = t('reports.empty')) => html`<p class="muted">${text}</p>`
const rowsOr = (rows: readonly Markup[]) => (rows.length ? listGroup(rows) : nothing())

export function createTradeOverview(client: OverviewClient, deps: TradeOverviewDeps) {
  const { identity } = deps
  /** Somebody chooses the dates themselves. */
  let custom = false

  const money = (amount: number) => client.money(amount)
  /** The page's figures go by the calendar, as the notas do. */
  const today = () => dayOf(client.now())

  interface Figures {
    figures: TradeSummary
    answer: Served<unknown>
  }

  function figuresOf({ from, to }: Period, storeId = client.page.activeStore): Figures {
    const params = { storeId, from, to, timeZone: TIME_ZONE }
    const answer = deps.reports.report('summary', params)
    const { trade } = answer.value as { trade?: TradeSummary }
    return { figures: trade ?? tradeSummary(client.state, params), answer }
  }

  // ---------- which shop, which days ----------

  /** The same days in every shop; a tap brings that shop's page. */
  function shops(period: Period): Markup | false {
    const { state, page } = client
    const own = state.stores.filter(
      ({ id, active }) => active !== false && identity.storeAllowed(id) && pluginActive(state, 'trade', id),
    )
    if (own.length < 2 || identity.boundStore()) return false
    const rows = own.map(({ id, name }) => {
      const on = id === page.activeStore
      return html`<button type="button" class="${classes('shop', on && 'active')}" aria-pressed="${String(on)}" ${dataAttr('trade-shop', id)}><span>${name}</span><b class="amount">${money(figuresOf(period, id).figures.revenue)}</b></button>`
    })
    return html`<div class="shops" role="group" aria-label="${t('common.store')}">${rows}</div>`
  }

  /** With the reason why the figures of those days may not be whole. */
  function periods(period: Period, reason: Content): Markup {
    const chosen = presetOf(period, today())
    const open = custom || !chosen
    const row = chips({
      label: t('plugin.trade.period'),
      action: 'trade-range',
      value: open ? 'custom' : chosen,
      options: [...PRESETS, 'custom' as const].map((id) => ({ id, label: t(`plugin.trade.range.${id}`) })),
    })
    const dates =
      open &&
      html`<form class="trade-dates">${field('report-from', t('dashboard.from'), period.from, 'date')}${field('report-to', t('dashboard.to'), period.to, 'date')}${ghost(t('dashboard.apply'), 'apply-filters')}</form>`
    return html`<div class="trade-period stack tight">${row}${dates}${reason}</div>`
  }

  // ---------- figures ----------

  function tiles(figures: TradeSummary, counting: Content): Markup {
    const { revenue, transactions, received, totalReceived, due, customers, expenses, margin } = figures
    const tile = (label: string, amount: number, foot: string) => stat(label, money(amount), foot)
    const means = { cash: money(received.cash), bank: money(received.transfer) }
    const last = tradeConfig(client).costsReady
      ? tile(t('plugin.trade.margin'), margin, t('plugin.trade.marginFoot'))
      : html`<div class="panel stat to-do"><small>${t('plugin.trade.margin')}</small><p>${t('plugin.trade.costNeeded')}</p>${textButton(t('plugin.trade.costs'), 'trade-costs', { small: true })}</div>`
    return html`<div class="stats trade-stats">
      ${tile(t('plugin.trade.sold'), revenue, t('plugin.trade.notaCount', { count: transactions }))}
      ${tile(t('plugin.trade.received'), totalReceived, t('plugin.trade.receivedFoot', means))}
      ${tile(t('plugin.trade.due'), due, t('plugin.trade.dueFoot', { count: customers.length }))}
      ${tile(t('plugin.trade.expenses'), expenses, t('plugin.trade.expensesFoot'))}${last}${counting}
    </div>`
  }

  function chart(days: readonly TradeDay[], title: string): Markup {
    if (!days.length) return panel(title, nothing())
    const highest = Math.max(1, ...days.map(({ sales }) => Math.abs(sales)))
    const dense = days.length > ROOMY
    const bars = days.map(({ date, sales, notas }) => {
      const share = Math.max(0.02, Math.round((Math.abs(sales) / highest) * 100) / 100)
      const said = [dayText(date, { weekday: 'long' }), money(sales), t('plugin.trade.notaCount', { count: notas })]
      const own = attributes({ class: classes('bar', date === today() && 'now'), title: said.join(' · ') })
      const label = dense ? Number(date.slice(8)) : weekdayText(date)
      return html`<div ${own}><div class="bar-track"><span class="amount">${!dense && sales !== 0 && shortNumber(sales)}</span><i class="bar-fill" style="--share:${share}"></i></div><span class="bar-label">${label}</span></div>`
    })
    const sum = days.reduce((total, { sales }) => total + sales, 0)
    const said = days.map(({ date, sales }) => `${dayText(date)} ${money(sales)}`).join(', ')
    return panel(
      title,
      html`<div class="${classes('bars', dense && 'is-dense')}" role="img" aria-label="${said}">${bars}</div>`,
      html`<b class="amount">${money(sum)}</b>`,
    )
  }

  // ---------- cards ----------

  function products({ products: rows }: TradeSummary): Markup {
    const best = rows.slice(0, SHOWN).map(({ name, quantity, unit, amount }, at) =>
      listRow({
        title: name,
        subtitle: `${formatNumber(quantity)} ${unit}`.trim(),
        leading: html`<span class="rank">${at + 1}</span>`,
        trailing: money(amount),
      }),
    )
    const all = textButton(t('plugin.trade.allProducts'), 'trade-report', { id: 'products', small: true })
    return panel(t('plugin.trade.topProducts'), rowsOr(best), all)
  }

  function buyers({ buyers: rows }: TradeSummary): Markup {
    const best = rows.slice(0, SHOWN).map((row) => {
      const owes =
        row.due > 0 && html` · <span class="still-owes">${t('plugin.trade.owes', { amount: money(row.due) })}</span>`
      return listRow({
        title: buyerName(row),
        subtitle: html`${t('plugin.trade.notaCount', { count: row.notas })}${owes}`,
        trailing: money(row.amount),
        ...(row.id && { action: 'customer-detail', id: row.id }),
      })
    })
    const all = textButton(t('plugin.trade.allBuyers'), 'trade-report', { id: 'buyers', small: true })
    return panel(t('plugin.trade.topBuyers'), rowsOr(best), all)
  }

  function paidHow({ type, payments }: ReceiptRow): string {
    if (type === 'REFUND') return t('sales.refund')
    const [first, ...others] = payments ?? []
    if (!first) return ''
    return others.length
      ? t('plugin.trade.split')
      : findById(client.state.paymentMethods, first.methodId)?.name || first.name
  }

  function latest(): Markup {
    const { state, page } = client
    const here = state.sales.filter(({ storeId }) => !storeId || storeId === page.activeStore)
    const rows = here
      .sort((a, b) => compareStrings(b.at, a.at))
      .slice(0, SHOWN)
      .map((sale) => {
        const { id, at, customerId, customerName, total, type } = sale
        const when = formatDate(at, { day: '2-digit', month: 'short', hour: '2-digit', minute: '2-digit' })
        return listRow({
          title: buyerName({ id: customerId, name: findById(state.customers, customerId)?.name || customerName || '' }),
          subtitle: joinFacts([`#${receiptName(state, sale)}`, when, paidHow(sale)]),
          trailing: type === 'REFUND' ? `−${money(total)}` : money(total),
          action: 'receipt',
          id,
        })
      })
    const all =
      client.canView('sales') && textButton(t('plugin.trade.allNotas'), 'navigate', { id: 'sales', small: true })
    return panel(t('plugin.trade.latest'), rowsOr(rows), all)
  }

  function debtors({ customers, missingCount }: TradeSummary): Markup {
    const rows = customers.slice(0, SHOWN).map(({ id, name, due, accountId }) =>
      listRow({
        title: name,
        trailing: html`<b class="amount">${money(due)}</b>`,
        action: 'trade-collect-customer',
        id,
        attrs: { 'data-account': accountId },
      }),
    )
    const proofs =
      client.canView('payment-review') &&
      ghost(t('plugin.trade.missing', { count: missingCount }), 'navigate', {
        id: 'payment-review',
        icon: missingCount ? 'alert' : 'check',
        className: missingCount ? 'is-asking' : '',
      })
    const all =
      customers.length > SHOWN &&
      client.canView('receivables') &&
      textButton(t('plugin.trade.allDue'), 'navigate', { id: 'receivables', small: true })
    return panel(
      t('plugin.trade.customers'),
      html`${rows.length ? listGroup(rows) : nothing(t('plugin.trade.empty'))}<div class="panel-steps wrap">${ghost(t('plugin.trade.collect'), 'trade-collect', { icon: 'inbox' })}${proofs}</div>`,
      all,
    )
  }

  /** What runs out comes first. */
  function stock({ stock: rows }: TradeSummary): Markup {
    const { inventoryReady } = tradeConfig(client)
    const items = new Map(client.state.items.map((item) => [item.id, item]))
    const isLow = ({ quantity, threshold }: (typeof rows)[number]) => inventoryReady && quantity <= threshold
    const ordered = [...rows.filter(isLow), ...rows.filter((row) => !isLow(row))]
    const list = ordered.map((row) => {
      const item = items.get(row.id)
      const count = html`<b class="amount">${formatNumber(row.quantity)}</b>`
      return listRow({
        title: row.name,
        subtitle: item?.unit,
        leading: itemFace(client, item),
        trailing: inventoryReady ? count : t('plugin.trade.unknown'),
        className: isLow(row) ? 'is-low' : '',
      })
    })
    const others =
      list.length > GOODS &&
      html`<details class="fold"><summary>${t('list.showMore', { count: list.length - GOODS })}</summary>${listGroup(list.slice(GOODS))}</details>`
    const count = !inventoryReady && primary(t('plugin.trade.count'), 'trade-count')
    const receive =
      client.canView('inventory') && ghost(t('plugin.trade.receiveStock'), 'navigate', { id: 'inventory' })
    return panel(
      t('plugin.trade.stock'),
      html`${!inventoryReady && countNotice()}${listGroup(list.slice(0, GOODS))}${others}<div class="panel-steps wrap">${count}${receive}</div>`,
    )
  }

  // ---------- the page ----------

  function quick(): Markup {
    return html`<div class="quick">${primary(t('plugin.trade.sale'), 'trade-sale', '', { icon: 'cart' })}${ghost(t('plugin.trade.collect'), 'trade-collect', { icon: 'inbox' })}${ghost(t('plugin.trade.expense'), 'cash-move', { icon: 'cash' })}</div>`
  }

  function renderOverview(): Markup {
    const filters = chosenPeriod(client.page.filters, today())
    const { figures, answer } = figuresOf(filters)
    const days = chartPeriod(filters)
    const week = days.from === filters.from ? { figures, answer } : figuresOf(days)
    const { lasting, counting } = servedNotices(answer.notice ? answer : week.answer)
    const oneDay = filters.from === filters.to
    const charted = chart(week.figures.byDay, t(oneDay ? 'plugin.trade.chartWeek' : 'plugin.trade.chartPeriod'))
    const files =
      deps.savesFiles &&
      client.can('sales.viewAll') &&
      ghost(t('dashboard.export'), 'export-sales', { icon: 'download', small: true })
    // Until the stock was counted, counting is what the owner has to do.
    const { inventoryReady } = tradeConfig(client)
    const goods = stock(figures)
    return live(
      'main',
      { class: 'main trade', 'data-page': `overview/${client.page.activeStore}` },
      html`<p class="trade-name muted">${client.state.settings.businessName}</p>`,
      html`<div class="trade-files">${files}</div>`,
      shops(filters),
      periods(filters, lasting),
      quick(),
      tiles(figures, counting),
      html`<div class="trade-cards">${!inventoryReady && goods}${charted}${products(figures)}${buyers(figures)}${latest()}${debtors(figures)}${inventoryReady && goods}</div>`,
    )
  }

  // ---------- what can be done ----------

  function moveIn(): void {
    const rising = [{ opacity: 0, transform: 'translateY(6px)' }, {}]
    const figures = '.trade :is(.stat > b, .panel-head > b, .list-trailing)'
    deps.enter('trade-figures', rising, { selector: figures, max: 12, duration: 240, stagger: 24 })
    const growing = [{ transform: 'scaleY(0)', transformOrigin: 'bottom' }, { transformOrigin: 'bottom' }]
    deps.enter('trade-bars', growing, { selector: '.trade .bar-fill', max: 31, duration: 320, stagger: 18 })
  }

  function setRange(range: string): void {
    if (range === 'custom') {
      custom = !custom
      client.render()
      return
    }
    custom = false
    choosePeriod(client.page, range)
    client.render()
    moveIn()
  }

  const actions: ActionTable = {
    'trade-range': ({ dataset }) => setRange(dataset.id ?? ''),
    'trade-report': ({ dataset }) => client.navigate('reports', dataset.id),
    'trade-shop': ({ dataset }) => {
      // A basket has the prices and the stock of the shop where it was rung up.
      if (client.page.basket.length) throw new Error(t('store.basketBusy'))
      identity.chooseStore(dataset.id ?? client.page.activeStore)
      client.render()
    },
  }
  return { renderOverview, actions } satisfies Screen & Record<string, unknown>
}
