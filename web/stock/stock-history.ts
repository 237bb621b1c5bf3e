/*
 * Shows stock movements or a valuation of the stock, and exports either as CSV. renderHistory
 * draws the filters and then asks currentReport for the single report that is kept, which is
 * reused or loaded anew. loadReport fills in that same object, either at once or when the server
 * answers, and in the latter case draws again. Changing a filter or turning a page just alters the
 * query and renders; the different key then leads to a new load.
 */
import { toCSV } from '../../shared/core/csv.ts'
import { runToEnd } from '../../shared/core/incremental-sum.ts'
import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { keepsStock } from '../../shared/stock/slots.ts'
import { type StockCard, stockCard, stockCsvSteps } from '../../shared/stock/stock-card.ts'
import { type PastValuation, type PastValuationRow, valuationAt } from '../../shared/stock/valuation.ts'
import type { Client } from '../client/client.ts'
import { createStoreChoice } from '../client/store-choice.ts'
import { withParams } from '../device/transport.ts'
import { formatNumber, t } from '../i18n.ts'
import { type Column, columnTable, type Figure, figures } from '../ui/column-table.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { type LiveMarkup, live } from '../ui/live.ts'
import { notice, showMore, skeleton, tag } from '../ui/states.ts'
import { movementTable } from './movement-table.ts'
import { canSeeFullStockHistory } from './stock-access.ts'
import { movementTypeChoices, parseReasonQuery } from './stock-words.ts'

/** Movements of a period, and the value of the stock on a day. Calculated here in the demo, otherwise by the server. */

export type HistoryView = 'movements' | 'valuation'

/**
 * Serves both as the limit of the query and as the step of turnPages. If the two differed, pages
 * would overlap or skip movements.
 */
const PAGE_SIZE = 20

export interface HistoryDeps {
  /** Returns the server's response as text. Throws if it isn't successful. */
  fetchText(path: string): Promise<string>
  save(name: string, content: string): void
}

/**
 * Besides the starting values, this defines which filter names exist: isFilterName accepts its
 * keys and nothing else. An empty string means that nothing is chosen.
 */
const EMPTY_FILTER = { itemId: '', variantId: '', from: '', to: '', types: '', reason: '', asOf: '' }
type FilterName = keyof typeof EMPTY_FILTER
/**
 * Checks own properties, so that an inherited name such as 'toString' isn't taken for a filter.
 */
const isFilterName = (name: string | undefined): name is FilterName =>
  name !== undefined && Object.hasOwn(EMPTY_FILTER, name)

/**
 * The key, state and reconnects tell what the report was made for. The value and error are added
 * to the same object later; while it has neither, the skeleton is shown.
 */
interface Report {
  key: string
  state: State
  reconnects: number
  value?: StockCard | PastValuation
  error?: string
}

type HistoryClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'money' | 'can' | 'actor' | 'request' | 'render' | 'networkDown' | 'errorText'
>

export function createStockHistory(client: HistoryClient, { fetchText, save }: HistoryDeps) {
  const filter = { ...EMPTY_FILTER }
  // Starts at 0 again when the active store changes, so that another store's list isn't opened
  // beyond its last movement.
  const offset = createStoreChoice(client.page, () => 0)
  let lastReport: Report | undefined

  // The result of parseReasonQuery is spread after the filter, so its fields replace the raw ones
  // of the same name. Whatever is added here also becomes part of the report's key and causes a
  // load when it changes.
  const buildQuery = () => ({
    ...filter,
    ...parseReasonQuery(filter.reason),
    offset: offset.value,
    limit: PAGE_SIZE,
    storeId: client.page.activeStore,
    timeZone: client.state.settings.timeZone ?? '',
  })

  // ---------- loading ----------

  function loadReport(view: HistoryView, report: Report): void {
    // The branches without a request finish before this returns, so reportContent finds their
    // value or error in the same drawing and no further render is needed.
    if (!canSeeFullStockHistory(client)) {
      report.error = t('stockcard.ownerOnly')
    } else if (client.envelope?.demo) {
      report.value =
        view === 'movements' ? stockCard(client.state, buildQuery()) : valuationAt(client.state, buildQuery())
    } else if (client.networkDown()) {
      report.error = t('stockcard.online')
    } else {
      void client
        .request('GET', withParams('/api/reports', { ...buildQuery(), kind: view }))
        .then((value) => {
          // Written to the report that the request was made for, not to lastReport. A slow answer
          // to an earlier query thus can't replace the result of a later one.
          report.value = value as StockCard | PastValuation
        })
        .catch((error) => {
          report.error = client.errorText(error)
        })
        .finally(() => {
          // A report that has been replaced, or whose view was left, is stored without drawing.
          // Otherwise an old answer would redraw a page that doesn't show it.
          if (lastReport === report && client.page.view === 'inventory') client.render()
        })
    }
  }

  /** Loads again after every change of the state, since sales on other tills also move the stock, and after an outage. */
  function currentReport(view: HistoryView): Report {
    const { state, envelope } = client
    const { reconnects } = client.page
    // The principal and the actor belong to the key, so that a report loaded for one member isn't
    // reused for the next.
    const key = JSON.stringify([view, buildQuery(), envelope?.principal, client.actor()])
    // The state is compared by identity, which relies on each change producing a new object. A
    // failed report is reused as well, so an error isn't requested again at every drawing. With a
    // different key, such as after turning a page, the earlier value is dropped because it answers
    // another query.
    if (lastReport?.key === key && lastReport.state === state && lastReport.reconnects === reconnects) return lastReport
    // The old value is shown until the new one arrives.
    lastReport = {
      key,
      state,
      reconnects,
      ...(lastReport?.key === key && lastReport.value && { value: lastReport.value }),
    }
    loadReport(view, lastReport)
    return lastReport
  }

  // ---------- filters ----------

  function filterField(name: FilterName, label: string, type: 'select' | 'date' | 'text', options = {}): Markup {
    // The attribute carries the filter's name to changeFilter, which reads it as
    // dataset.stockFilter.
    return field(name, label, filter[name], type, { ...options, attrs: { 'data-stock-filter': name } })
  }

  function filters(view: HistoryView): Markup {
    // A valuation has just the one field. It returns before the item and variant are checked, so
    // both stay chosen for the movements.
    if (view === 'valuation')
      return html`<div class="stock-filters">${filterField('asOf', t('stockcard.asOf'), 'date')}</div>`
    const { items } = client.state
    const tracked = items.filter((item) => !item.deleted && keepsStock(item))
    // Applies also to an item that has stopped keeping stock. The filter is changed while drawing,
    // hence before buildQuery reads it for the report.
    if (!findById(tracked, filter.itemId)) filter.itemId = ''
    // Without an item there are no variants, so the next line clears the variant as well.
    const variants = findById(items, filter.itemId)?.variants ?? []
    if (!findById(variants, filter.variantId)) filter.variantId = ''
    return html`<div class="stock-filters">
      ${filterField('itemId', t('common.item'), 'select', { options: [{ id: '', name: t('stockcard.choose') }, ...tracked] })}
      ${filterField('variantId', t('doc.lineVariant'), 'select', { options: [{ id: '', name: t('stockcard.all') }, ...variants] })}
      ${filterField('from', t('stockcard.from'), 'date')}${filterField('to', t('stockcard.to'), 'date')}
      ${filterField('types', t('common.type'), 'select', { options: [{ id: '', name: t('stockcard.allTypes') }, ...movementTypeChoices()] })}${filterField('reason', t('inventory.reasonCol'), 'text')}
    </div>`
  }

  function changeFilter({ dataset, value }: HTMLInputElement): void {
    const name = dataset.stockFilter
    if (!isFilterName(name)) return
    filter[name] = value
    // A variant belongs to one item and would match nothing under another.
    if (name === 'itemId') filter.variantId = ''
    // The new filter may leave fewer movements than the current offset, which would show an empty
    // page.
    offset.value = 0
    client.render()
  }

  function turnPages(pages: number): void {
    // Only the lower end is limited here: from 20, one page back gives 0, and another stays at 0.
    // The upper end is kept by the disabled "next" button.
    offset.value = Math.max(0, offset.value + pages * PAGE_SIZE)
    client.render()
  }

  // ---------- reports ----------

  const csvButton = () =>
    ghost('CSV', 'stock-csv', { icon: 'download', small: true, attrs: { 'data-stock-card': 'csv' } })

  function movementsReport({ rows, total, opening, closing }: StockCard): Markup {
    const ends: Figure[] = [
      { label: t('stockcard.opening'), value: formatNumber(opening) },
      { label: t('stockcard.closing'), value: formatNumber(closing) },
    ]
    const pager = (name: 'previous' | 'next', disabled: boolean) =>
      ghost(t(`stockcard.${name}`), `stock-${name}`, { small: true, disabled, attrs: { 'data-stock-card': name } })
    // "Next" is disabled on the last page: with 41 movements, offset 20 gives 40 and leaves it
    // enabled, while offset 40 gives 60 and disables it. The items are named in the table only if
    // the list isn't limited to one.
    return html`<section class="panel stack">
      <div class="stock-report-head">${figures(ends)}${csvButton()}</div>
      <p class="muted">${t('stockcard.balanceHelp')}</p>
      ${rows.length ? movementTable(client, rows, { costs: true, items: !filter.itemId }) : html`<p class="muted">${t('list.emptyDefault')}</p>`}
      <div class="pager">${pager('previous', offset.value === 0)}<span>${t('stockcard.movementCount', { count: total })}</span>${pager('next', offset.value + PAGE_SIZE >= total)}</div>
    </section>`
  }

  const itemName = (row: PastValuationRow) => row.name || findById(client.state.items, row.itemId)?.name || row.itemId

  function valuationReport({ rows: allRows, totals, byCategory }: PastValuation): Markup {
    const { money, page } = client
    // Only the displayed rows are cut to the list limit. The totals and categories come from the
    // report itself and still cover the rows left out.
    const rows = allRows.slice(0, page.listLimit)
    const rowStatus = (row: PastValuationRow): [string, 'orange' | undefined] => {
      // Checked first, so a row without a cost is marked as such even if it also counts as
      // estimated.
      if (row.source === 'none') return [t('stockcard.withoutCost'), 'orange']
      return [row.estimated ? t('stockcard.estimated') : t('stockcard.status.ok'), undefined]
    }
    const columns: Column<PastValuationRow>[] = [
      {
        label: t('common.item'),
        type: 'text',
        value: (row) => [itemName(row), row.variantName].filter(Boolean).join(' · '),
      },
      { label: t('inventory.current'), type: 'number', value: (row) => row.quantity },
      { label: t('stockcard.average'), type: 'money', value: (row) => row.unitCost },
      { label: t('inventory.value'), type: 'money', value: (row) => row.value, main: true },
      { label: t('stockcard.retail'), type: 'money', value: (row) => row.retailValue },
      {
        label: t('common.status'),
        type: 'text',
        // The plain text and the coloured tag both come from rowStatus, so they can't contradict
        // each other.
        value: (row) => rowStatus(row)[0],
        shown: (row) => tag(...rowStatus(row)),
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
      ${rows.length ? columnTable({ caption: t('stockcard.valuation'), columns, rows, money }) : html`<p class="muted">${t('list.emptyDefault')}</p>`}${showMore(allRows.length, rows.length)}
    </section>${categories.length > 0 && html`<section class="panel"><h2>${t('common.category')}</h2>${figures(categories)}</section>`}`
  }

  function reportContent(view: HistoryView): Markup {
    const { value, error } = currentReport(view)
    // The error goes before the value. If loading again fails while an older value is still held,
    // the notice appears instead of outdated figures.
    if (error) {
      const retry = ghost(t('stockcard.refresh'), 'stock-refresh', { attrs: { 'data-stock-card': 'refresh' } })
      return notice(error, 'error', { actions: retry })
    }
    if (!value) {
      return html`<div role="status"><span class="visually-hidden">${t('stockcard.loading')}</span>${skeleton('rows')}</div>`
    }
    // Only a stock card has an opening balance, which tells the two kinds apart. The view is part
    // of the report's key, so the value belongs to the view that was asked for.
    return 'opening' in value ? movementsReport(value) : valuationReport(value)
  }

  /** Two parts, so that turning a page doesn't redraw the filters with their thousands of items. */
  function renderHistory(view: HistoryView): LiveMarkup {
    // Drawn first, since they clear an item or variant that was deleted.
    const fields = filters(view)
    const report = html`<div class="stack">${reportContent(view)}</div>`
    return live('div', { class: 'stock-history stack' }, fields, report)
  }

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
    // The order has to match the header's seven columns. Numbers are passed on unformatted, unlike
    // those on the screen.
    const cells = rows.map((row) => [
      ...[itemName(row), row.variantName, row.quantity, row.unitCost, row.value, row.retailValue],
      row.estimated,
    ])
    return [header, ...cells]
  }

  async function exportCsv(view: HistoryView): Promise<void> {
    // Checked here too, since the demo's export below reads the state directly and doesn't pass
    // through loadReport.
    if (!canSeeFullStockHistory(client)) throw new Error(t('stockcard.ownerOnly'))
    if (view === 'valuation') {
      // Uses the same report as the screen, but with all of its rows, including those beyond the
      // list limit.
      const { value } = currentReport(view)
      if (value && 'totals' in value) save('stock-valuation.csv', toCSV(valuationRows(value)))
      return
    }
    // The file begins with the first movement, whichever page is open.
    const query = { ...buildQuery(), offset: 0 }
    if (client.envelope?.demo) {
      save('stock-movements.csv', runToEnd(stockCsvSteps(client.state, query)).join(''))
      return
    }
    // The member reads the same message whatever made the download fail, and nothing is saved.
    const content = await fetchText(withParams('/api/reports', { ...query, kind: view, format: 'csv' })).catch(() => {
      throw new Error(t('stockcard.exportFailed'))
    })
    save('stock-movements.csv', content)
  }

  // Forgetting the report is what makes the next drawing load. A render alone would reuse a failed
  // report as long as its key, state and reconnects are unchanged.
  function refresh(): void {
    lastReport = undefined
    client.render()
  }

  return { renderHistory, changeFilter, turnPages, refresh, exportCsv }
}
