import { itemText } from '../../shared/catalogue/item-text.ts'
import { sum } from '../../shared/core/money.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { costOf, stockValue } from '../../shared/stock/average-cost.ts'
import { stockOf } from '../../shared/stock/ledger.ts'
import { keepsStock } from '../../shared/stock/slots.ts'
import { alerting, lowStockThreshold, type StockSlot, stockSlots, stockStatus } from '../../shared/stock/thresholds.ts'
import type { Client } from '../client/client.ts'
import { formatDate, formatNumber, getLanguage, t } from '../i18n.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { primary, textButton } from '../ui/kit.ts'
import { type LiveMarkup, live } from '../ui/live.ts'
import { longTable } from '../ui/long-table.ts'
import { createMemo } from '../ui/memo.ts'
import { createReservedCount } from '../ui/reserved.ts'
import { empty, showMore, tag } from '../ui/states.ts'
import { actionsHeader } from '../ui/tables.ts'
import { latestMovements, reasonOf } from './movement-table.ts'
import { receivesGoods, seesCosts } from './stock-access.ts'
import { lineName, movementKind, signedQuantity, stockStatusLine } from './stock-words.ts'

/** What the shop at work holds of each item, what runs low at its edge, and what moved last. */

const LEVEL_FILTERS = ['all', 'low', 'out', 'none'] as const
type LevelFilter = (typeof LEVEL_FILTERS)[number]

const LATEST = 25

export function createStockLevels(client: Pick<Client, 'state' | 'page' | 'money' | 'envelope' | 'can'>) {
  let filter: LevelFilter = 'all'
  const last = createMemo<readonly Item[]>()
  /** Drawn lines, for as long as nothing else may show in them. */
  const drawn = createMemo<Map<Item, Markup>>()
  const reserved = createReservedCount(client)

  const slotCosts = (item: Item) => {
    const { state, page } = client
    return stockSlots(state, item, page.activeStore).map((slot) => ({
      ...slot,
      ...costOf(state, item, page.activeStore, slot.variantId),
    }))
  }

  function matches(item: Item): boolean {
    if (filter === 'all') return true
    if (filter === 'none') return slotCosts(item).some(({ source }) => source === 'none')
    return stockStatus(client.state, item, client.page.activeStore) === filter
  }

  function found(): readonly Item[] {
    const { state, page } = client
    const words = page.search.trim().toLowerCase()
    const listed = (item: Item) =>
      !item.deleted && item.active !== false && keepsStock(item) && itemText(item).includes(words)
    return last([state, page.activeStore, filter, words], () =>
      state.items.filter((item) => listed(item) && matches(item)),
    )
  }

  // ---------- one line ----------

  function costCells(item: Item): Markup | false {
    if (!seesCosts(client)) return false
    const slots = slotCosts(item)
    const costs = slots.map(
      ({ variantName, unitCost, source }) =>
        html`<span class="slot-cost">${variantName && html`<small>${variantName}</small>`}${client.money(unitCost)}${
          source !== 'average' && html`<small>${t('stockcard.estimated')}</small>`
        }</span>`,
    )
    const value = sum(slots, ({ quantity, unitCost }) => stockValue(quantity, unitCost))
    return html`<td class="amount" data-cell="meta" data-cost data-optional>${costs}</td><td class="amount" data-cell="meta" data-cost>${client.money(value)}</td>`
  }

  function variantNotes(slots: readonly StockSlot[]): Content[] {
    return slots.flatMap(({ variantName, quantity, status }, at) => [
      at > 0 && ' · ',
      html`<span class="${status !== 'ok' && `is-${status}`}">${variantName} ${formatNumber(quantity)}</span>`,
    ])
  }

  function draw(item: Item): Markup {
    const { state, page } = client
    const slots = stockSlots(state, item, page.activeStore)
    const status = stockStatus(state, item, page.activeStore)
    const asks = alerting(status)
    const quantity = tag(formatNumber(stockOf(item, page.activeStore)), asks ? 'orange' : undefined)
    const under = slots.some((slot) => slot.variantId) ? variantNotes(slots) : item.sku
    const kept = reserved(item.id)
    const orders = kept > 0 && html`<small>${t('pos.reserved', { count: formatNumber(kept) })}</small>`
    return html`<tr class="${asks && `is-${status}`}"><td data-cell="title"><button type="button" class="item-open" data-action="stock-panel" data-stock-card="panel" data-item="${item.id}">${item.name}</button><small>${under}</small></td>
      <td class="amount" data-cell="amount">${quantity}${orders}</td>
      <td class="amount" data-cell="meta" data-label="${t('inventory.threshold')}">${formatNumber(lowStockThreshold(state, item))}</td>${costCells(item)}
      <td data-cell="meta">${stockStatusLine(status)}</td>
      <td data-cell="action">${receivesGoods(client) && textButton(t('inventory.adjustShort'), 'stock-adjust', { id: item.id, small: true })}</td></tr>`
  }

  /** A line that was drawn before stays while nothing of it may have changed. */
  function rowsNow(): (item: Item) => Markup {
    const { state, page } = client
    const shows = [state, page.activeStore, getLanguage(), seesCosts(client), receivesGoods(client)]
    const rows = drawn(shows, () => new Map())
    return (item) => {
      const row = rows.get(item) ?? draw(item)
      rows.set(item, row)
      return row
    }
  }

  // ---------- the page's parts ----------

  function filters(): Markup {
    const offered = LEVEL_FILTERS.filter((id) => id !== 'none' || seesCosts(client))
    const chip = (id: LevelFilter) =>
      html`<label class="chip"><input type="radio" name="stock-status" value="${id}" ${id === filter && html`checked`} data-stock-status>${t(`stockcard.filter.${id}`)}</label>`
    return html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('common.status')}">${offered.map(chip)}</div>`
  }

  /** Where nothing is counted, the way there is the catalogue. */
  function nothing(): Markup {
    const counts = client.state.items.some((item) => !item.deleted && item.active !== false && keepsStock(item))
    if (counts) return empty(t('list.noResults'), '')
    const open =
      client.can('catalog.write') && primary(t('inventory.emptyAction'), 'navigate', 'catalog', { icon: 'catalog' })
    return empty(t('inventory.empty'), t('inventory.emptyHint'), { action: open })
  }

  function table(): LiveMarkup {
    const all = found()
    const shown = all.slice(0, client.page.listLimit)
    const costs =
      seesCosts(client) &&
      html`<th class="amount" data-optional>${t('stockcard.average')}</th><th class="amount">${t('inventory.value')}</th>`
    const head = html`<thead><tr><th>${t('common.item')}</th><th class="amount">${t('inventory.current')}</th><th class="amount">${t('inventory.threshold')}</th>${costs}<th>${t('common.status')}</th>${actionsHeader()}</tr></thead>`
    const list = longTable(head, shown, rowsNow(), { none: nothing })
    return live('section', { class: 'levels' }, list, showMore(all.length, shown.length))
  }

  function latest(): Markup {
    const { state, page } = client
    const moved = latestMovements(state.stockMovements, LATEST, (row) => row.storeId === page.activeStore)
    const rows = moved.map((row) => {
      const { type, quantity, at } = row
      return html`<tr><td data-cell="meta">${formatDate(at)}</td><td data-cell="title">${lineName(state, row)}</td><td class="${classes('amount', quantity < 0 && 'is-minus')}" data-cell="amount">${signedQuantity(quantity)}</td><td data-cell="meta">${reasonOf(state, row) || movementKind(type)}</td></tr>`
    })
    const head = html`<tr><th>${t('common.date')}</th><th>${t('common.item')}</th><th class="amount">${t('inventory.movement')}</th><th>${t('inventory.reasonCol')}</th></tr>`
    return html`<section class="panel latest"><h2>${t('inventory.movements')}</h2>${
      rows.length
        ? html`<div class="table-wrap as-cards"><table><thead>${head}</thead><tbody>${rows}</tbody></table></div>`
        : html`<p class="muted">${t('list.emptyDefault')}</p>`
    }</section>`
  }

  function choose(value: string): void {
    filter = LEVEL_FILTERS.find((id) => id === value) ?? 'all'
  }

  /** The item that is shown alone. */
  function only(): string {
    const [item, ...others] = found()
    return item && !others.length ? item.id : ''
  }

  return { filters, table, latest, choose, only }
}
