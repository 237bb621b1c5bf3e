import { toCSV } from '../../shared/core/csv.ts'
import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { keepsStock } from '../../shared/stock/slots.ts'
import { STOCK_CARD_CSV_HEADER, type StockCard, stockCard, stockCardCsvRows } from '../../shared/stock/stock-card.ts'
import { type PastValuation, type PastValuationRow, valuationAt } from '../../shared/stock/valuation.ts'
import type { Client } from '../client/client.ts'
import { withParams } from '../device/transport.ts'
import { formatNumber, t } from '../i18n.ts'
import { type Column, columnTable, type Figure, figures } from '../ui/column-table.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { type LiveMarkup, live } from '../ui/live.ts'
import { notice, showMore, skeleton, tag } from '../ui/states.ts'
import { movementTable } from './movement-table.ts'
import { seesHistory } from './stock-access.ts'
import { movementKinds, readReason } from './stock-words.ts'

/** Every movement of a period, and what the stock was worth on a day: counted here in the demo, else by the server. */

export type HistoryView = 'movements' | 'valuation'

const PAGE = 20

export interface HistoryDeps {
  /** The server's answer to a path as it comes; refuses what is no success. */
  fetchText(path: string): Promise<string>
  save(name: string, content: string): void
}

const NOTHING = { itemId: '', variantId: '', from: '', to: '', types: '', reason: '', asOf: '' }
type Filter = keyof typeof NOTHING
const isFilter = (name: string | undefined): name is Filter => name !== undefined && Object.hasOwn(NOTHING, name)

interface Report {
  key: string
  state: State
  value?: StockCard | PastValuation
  error?: string
}

type HistoryClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'money' | 'can' | 'actor' | 'request' | 'render' | 'networkDown' | 'errorText'
>

export function createStockHistory(client: HistoryClient, { fetchText, save }: HistoryDeps) {
  const chosen = { ...NOTHING }
  let offset = 0
  let last: Report | undefined

  const asked = () => ({
    ...chosen,
    ...readReason(chosen.reason),
    offset,
    limit: PAGE,
    storeId: client.page.activeStore,
    timeZone: client.state.settings.timeZone ?? '',
  })

  // ---------- the figures ----------

  function load(view: HistoryView, report: Report): void {
    if (!seesHistory(client)) {
      report.error = t('stockcard.ownerOnly')
    } else if (client.envelope?.demo) {
      report.value = view === 'movements' ? stockCard(client.state, asked()) : valuationAt(client.state, asked())
    } else if (client.networkDown()) {
      report.error = t('stockcard.online')
    } else {
      void client
        .request('GET', withParams('/api/reports', { ...asked(), kind: view }))
        .then((value) => {
          report.value = value as StockCard | PastValuation
        })
        .catch((error) => {
          report.error = client.errorText(error)
        })
        .finally(() => {
          if (last === report && client.page.view === 'inventory') client.render()
        })
    }
  }

  /** Asked again once anything changed: a sale on another till moves the stock too. */
  function reportOf(view: HistoryView): Report {
    const { state, envelope } = client
    const key = JSON.stringify([view, asked(), envelope?.principal, client.actor()])
    if (last?.key === key && last.state === state) return last
    // What was shown stays until the new answer is there.
    last = { key, state, ...(last?.key === key && last.value && { value: last.value }) }
    load(view, last)
    return last
  }

  // ---------- what is asked for ----------

  function input(name: Filter, label: string, type: 'select' | 'date' | 'text', options = {}): Markup {
    return field(name, label, chosen[name], type, { ...options, attrs: { 'data-stock-filter': name } })
  }

  function filters(view: HistoryView): Markup {
    if (view === 'valuation')
      return html`<div class="stock-filters">${input('asOf', t('stockcard.asOf'), 'date')}</div>`
    const { items } = client.state
    const tracked = items.filter((item) => !item.deleted && keepsStock(item))
    const variants = findById(items, chosen.itemId)?.variants ?? []
    return html`<div class="stock-filters">
      ${input('itemId', t('common.item'), 'select', { options: [{ id: '', name: t('stockcard.choose') }, ...tracked] })}
      ${input('variantId', t('doc.lineVariant'), 'select', { options: [{ id: '', name: t('stockcard.all') }, ...variants] })}
      ${input('from', t('stockcard.from'), 'date')}${input('to', t('stockcard.to'), 'date')}
      ${input('types', t('common.type'), 'select', { options: [{ id: '', name: t('stockcard.allTypes') }, ...movementKinds()] })}${input('reason', t('inventory.reasonCol'), 'text')}
    </div>`
  }

  function choose({ dataset, value }: HTMLInputElement): void {
    const name = dataset.stockFilter
    if (!isFilter(name)) return
    chosen[name] = value
    if (name === 'itemId') chosen.variantId = ''
    offset = 0
    client.render()
  }

  function turn(pages: number): void {
    offset = Math.max(0, offset + pages * PAGE)
    client.render()
  }

  // ---------- what is shown ----------

  const csvButton = () =>
    ghost('CSV', 'stock-csv', { icon: 'download', small: true, attrs: { 'data-stock-card': 'csv' } })

  function movements({ rows, total, opening, closing }: StockCard): Markup {
    const ends: Figure[] = [
      { label: t('stockcard.opening'), value: formatNumber(opening) },
      { label: t('stockcard.closing'), value: formatNumber(closing) },
    ]
    const pager = (name: 'previous' | 'next', disabled: boolean) =>
      ghost(t(`stockcard.${name}`), `stock-${name}`, { small: true, disabled, attrs: { 'data-stock-card': name } })
    return html`<section class="panel stack">
      <div class="stock-report-head">${figures(ends)}${csvButton()}</div>
      <p class="muted">${t('stockcard.balanceHelp')}</p>
      ${rows.length ? movementTable(client, rows, { costs: true, items: !chosen.itemId }) : html`<p class="muted">${t('list.emptyDefault')}</p>`}
      <div class="pager">${pager('previous', offset === 0)}<span>${t('stockcard.movementCount', { count: total })}</span>${pager('next', offset + PAGE >= total)}</div>
    </section>`
  }

  const nameOf = (row: PastValuationRow) => row.name || findById(client.state.items, row.itemId)?.name || row.itemId

  function valuation({ rows: all, totals, byCategory }: PastValuation): Markup {
    const { money, page } = client
    const rows = all.slice(0, page.listLimit)
    const statusOf = (row: PastValuationRow): [string, 'orange' | undefined] => {
      if (row.source === 'none') return [t('stockcard.withoutCost'), 'orange']
      return [row.estimated ? t('stockcard.estimated') : t('stockcard.status.ok'), undefined]
    }
    const columns: Column<PastValuationRow>[] = [
      {
        label: t('common.item'),
        type: 'text',
        value: (row) => [nameOf(row), row.variantName].filter(Boolean).join(' · '),
      },
      { label: t('inventory.current'), type: 'number', value: (row) => row.quantity },
      { label: t('stockcard.average'), type: 'money', value: (row) => row.unitCost },
      { label: t('inventory.value'), type: 'money', value: (row) => row.value, main: true },
      { label: t('stockcard.retail'), type: 'money', value: (row) => row.retailValue },
      {
        label: t('common.status'),
        type: 'text',
        value: (row) => statusOf(row)[0],
        shown: (row) => tag(...statusOf(row)),
      },
    ]
    const sums: Figure[] = [
      { label: t('inventory.value'), value: money(totals.value) },
      { label: t('stockcard.withoutCost'), value: formatNumber(totals.withoutCost) },
    ]
    const categories = byCategory.map(({ name, value }) => ({
      label: name || t('stockcard.noCategory'),
      value: money(value),
    }))
    return html`<section class="panel stack">
      <div class="stock-report-head">${figures(sums)}${csvButton()}</div>
      ${rows.length ? columnTable({ caption: t('stockcard.valuation'), columns, rows, money }) : html`<p class="muted">${t('list.emptyDefault')}</p>`}${showMore(all.length, rows.length)}
    </section>${categories.length > 0 && html`<section class="panel stock-categories"><h2>${t('common.category')}</h2>${figures(categories)}</section>`}`
  }

  function shown(view: HistoryView): Markup {
    const { value, error } = reportOf(view)
    if (error) {
      const retry = ghost(t('stockcard.refresh'), 'stock-refresh', { attrs: { 'data-stock-card': 'refresh' } })
      return notice(error, 'error', { actions: retry })
    }
    if (!value) {
      return html`<div role="status"><span class="visually-hidden">${t('stockcard.loading')}</span>${skeleton('rows')}</div>`
    }
    return 'opening' in value ? movements(value) : valuation(value)
  }

  /** Turning a page leaves the filters, with their thousands of items, as they are. */
  const report = (view: HistoryView): LiveMarkup =>
    live('div', { class: 'stock-history stack' }, filters(view), html`<div class="stack">${shown(view)}</div>`)

  // ---------- files ----------

  function valuationRows({ rows }: PastValuation) {
    const header = [
      t('common.item'),
      t('doc.lineVariant'),
      t('inventory.current'),
      t('stockcard.average'),
      t('inventory.value'),
      t('stockcard.retail'),
      t('stockcard.estimated'),
    ]
    const cells = rows.map((row) => [
      ...[nameOf(row), row.variantName, row.quantity, row.unitCost, row.value, row.retailValue],
      row.estimated,
    ])
    return [header, ...cells]
  }

  async function exportCsv(view: HistoryView): Promise<void> {
    if (!seesHistory(client)) throw new Error(t('stockcard.ownerOnly'))
    if (view === 'valuation') {
      const { value } = reportOf(view)
      if (value && 'totals' in value) save('stock-valuation.csv', toCSV(valuationRows(value)))
      return
    }
    const query = { ...asked(), offset: 0 }
    if (client.envelope?.demo) {
      const card = stockCard(client.state, query, { unbounded: true })
      save('stock-movements.csv', toCSV([STOCK_CARD_CSV_HEADER, ...stockCardCsvRows(client.state, card)]))
      return
    }
    const content = await fetchText(withParams('/api/reports', { ...query, kind: view, format: 'csv' })).catch(() => {
      throw new Error(t('stockcard.exportFailed'))
    })
    save('stock-movements.csv', content)
  }

  function refresh(): void {
    last = undefined
    client.render()
  }

  return { report, choose, turn, refresh, exportCsv }
}
