/*
 * Draws the stock table of the active store, its filter chips and a panel of recent movements. For
 * the table, matchingItems picks items by search text and filter, the page's list limit cuts them,
 * and rowRenderer supplies the rows. The item list and the rendered rows are each kept in a memo
 * until one of its listed dependencies changes, so anything new that they come to depend on has to
 * be added there. setFilter only stores the choice; the caller has to draw the table again.
 */
import { itemSearchText } from '../../shared/catalogue/item-text.ts'
import { sum } from '../../shared/core/money.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { costOf, stockValue } from '../../shared/stock/average-cost.ts'
import { stockOf } from '../../shared/stock/ledger.ts'
import { keepsStock } from '../../shared/stock/slots.ts'
import {
  alerting,
  isKeptIn,
  lowStockThreshold,
  type StockSlot,
  type StockStatus,
  stockSlots,
  stockStatus,
} from '../../shared/stock/thresholds.ts'
import type { Client } from '../client/client.ts'
import { formatDate, formatNumber, getLanguage, t } from '../i18n.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { primary, statusLine, textButton } from '../ui/kit.ts'
import { type LiveMarkup, live } from '../ui/live.ts'
import { longTable } from '../ui/long-table.ts'
import { createMemo } from '../ui/memo.ts'
import { createReservedCount } from '../ui/reserved.ts'
import { empty, showMore, tag } from '../ui/states.ts'
import { actionsHeader } from '../ui/tables.ts'
import { latestMovements, reasonText } from './movement-table.ts'
import { canSeeCosts, canWriteStock } from './stock-access.ts'
import { lineName, movementTypeName, STATUS_COLORS, signedQuantity, stockStatusLine } from './stock-words.ts'

/** Stock of each item in the active shop, and the latest movements. */

const LEVEL_FILTERS = ['all', 'low', 'out', 'none'] as const
/**
 * 'low' and 'out' are compared with the item's stock status. 'none' stands for a missing cost, not
 * for missing stock.
 */
type LevelFilter = (typeof LEVEL_FILTERS)[number]

const MAX_MOVEMENTS = 25

export function createStockLevels(client: Pick<Client, 'state' | 'page' | 'money' | 'envelope' | 'can'>) {
  let filter: LevelFilter = 'all'
  const itemsMemo = createMemo<readonly Item[]>()
  /** Rendered rows, until something that they show may have changed. */
  const rowsMemo = createMemo<Map<Item, Markup>>()
  const countReserved = createReservedCount(client)

  // Joins each slot of the item in the active store with the cost of that slot's variant. The cost
  // fields are spread last, so they win where both have the same name.
  const slotsWithCosts = (item: Item) => {
    const { state, page } = client
    return stockSlots(state, item, page.activeStore).map((slot) => ({
      ...slot,
      ...costOf(state, item, page.activeStore, slot.variantId),
    }))
  }

  /** Null if the shop doesn't keep the item: it isn't missing there. */
  function shopStatus(item: Item): StockStatus | null {
    const { state, page } = client
    return isKeptIn(state, item, page.activeStore) ? stockStatus(state, item, page.activeStore) : null
  }

  function matchesFilter(item: Item): boolean {
    if (filter === 'all') return true
    // One slot without a cost is enough, so an item is listed even if its other variants have one.
    if (filter === 'none') return slotsWithCosts(item).some(({ source }) => source === 'none')
    // An item that the store doesn't keep has the status null, which equals neither 'low' nor
    // 'out', and so appears under neither.
    return shopStatus(item) === filter
  }

  function matchingItems(): readonly Item[] {
    const { state, page } = client
    // Trimmed before it becomes a dependency, so a trailing space doesn't cause a new search. An
    // empty query matches every text. As the query is in lower case, matching relies on
    // itemSearchText returning lower case too.
    const query = page.search.trim().toLowerCase()
    const isListed = (item: Item) =>
      !item.deleted && item.active !== false && keepsStock(item) && itemSearchText(item).includes(query)
    // The filter is tested last because it has to work out slots or a status, which is spared for
    // items that the simpler conditions already exclude.
    return itemsMemo([state, page.activeStore, filter, query], () =>
      state.items.filter((item) => isListed(item) && matchesFilter(item)),
    )
  }

  // ---------- one line ----------

  function costCells(item: Item): Markup | false {
    // Gives no cells at all instead of empty ones. table() leaves out the two headers under the
    // same condition, and both have to agree or the columns would shift.
    if (!canSeeCosts(client)) return false
    const slots = slotsWithCosts(item)
    // Any source other than 'average' gets the note "estimated", including 'none'.
    const costs = slots.map(
      ({ variantName, unitCost, source }) =>
        html`<span class="slot-cost">${variantName && html`<small>${variantName}</small>`}${client.money(unitCost)}${
          source !== 'average' && html`<small>${t('stockcard.estimated')}</small>`
        }</span>`,
    )
    // Added up slot by slot, because variants of one item can have different costs.
    const value = sum(slots, ({ quantity, unitCost }) => stockValue(quantity, unitCost))
    return html`<td class="amount" data-cell="meta" data-cost data-optional>${costs}</td><td class="amount" data-cell="meta" data-cost>${client.money(value)}</td>`
  }

  function variantNotes(slots: readonly StockSlot[]): Content[] {
    // The separator goes before each variant but the first, so the line neither starts nor ends
    // with one.
    return slots.flatMap(({ variantName, quantity, status }, index) => [
      index > 0 && ' · ',
      html`<span class="${status !== 'ok' && `is-${status}`}">${variantName} ${formatNumber(quantity)}</span>`,
    ])
  }

  function renderRow(item: Item): Markup {
    const { state, page } = client
    const slots = stockSlots(state, item, page.activeStore)
    const status = shopStatus(item)
    const isAlerting = alerting(status)
    // Without a status the quantity takes the colour of 'ok', so that zero stock isn't marked as a
    // shortage in a store that doesn't keep the item.
    const quantity = tag(formatNumber(stockOf(item, page.activeStore)), STATUS_COLORS[status ?? 'ok'])
    // A single slot with a variant is enough to list the quantities per variant in place of the
    // SKU.
    const subtitle = slots.some((slot) => slot.variantId) ? variantNotes(slots) : item.sku
    const reservedCount = countReserved(item.id)
    const orders =
      reservedCount > 0 && html`<small>${t('pos.reserved', { count: formatNumber(reservedCount) })}</small>`
    return html`<tr class="${isAlerting && `is-${status}`}"><td data-cell="title"><button type="button" class="item-open" data-action="stock-panel" data-stock-card="panel" data-item="${item.id}">${item.name}</button><small>${subtitle}</small></td>
      <td class="amount" data-cell="amount">${quantity}${orders}</td>
      <td class="amount" data-cell="meta" data-label="${t('inventory.threshold')}">${formatNumber(lowStockThreshold(state, item))}</td>${costCells(item)}
      <td data-cell="meta">${status ? stockStatusLine(status) : statusLine(t('till.notHereShort'), 'off')}</td>
      <td data-cell="action">${canWriteStock(client) && textButton(t('inventory.adjustShort'), 'stock-adjust', { id: item.id, small: true })}</td></tr>`
  }

  /** Returns a function that takes rows from the cache, or renders them. */
  function rowRenderer(): (item: Item) => Markup {
    const { state, page } = client
    // The language is included because rows contain translated text, and both rights because they
    // decide on cells and buttons. The filter and the search are left out on purpose of reuse:
    // they select rows but don't change them.
    const dependencies = [state, page.activeStore, getLanguage(), canSeeCosts(client), canWriteStock(client)]
    // A changed dependency yields a new, empty map, which drops all rendered rows together.
    const rows = rowsMemo(dependencies, () => new Map())
    return (item) => {
      // Rows are found by the item object, not by its id, so an item that was replaced by a new
      // object is rendered afresh.
      const row = rows.get(item) ?? renderRow(item)
      rows.set(item, row)
      return row
    }
  }

  // ---------- the page's parts ----------

  function filters(): Markup {
    // Whoever may not see costs isn't offered the filter for missing ones, since it would reveal
    // them.
    const filterIds = LEVEL_FILTERS.filter((id) => id !== 'none' || canSeeCosts(client))
    const chip = (id: LevelFilter) =>
      html`<label class="chip"><input type="radio" name="stock-status" value="${id}" ${id === filter && html`checked`} data-stock-status>${t(`stockcard.filter.${id}`)}</label>`
    return html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('common.status')}">${filterIds.map(chip)}</div>`
  }

  /** If no item keeps stock, leads to the catalogue, where that is switched on. */
  function emptyState(): Markup {
    // Ignores the search and the filter, to tell "nothing matches" from "no item keeps stock".
    // Only the second case offers the way to the catalogue.
    const hasStockItems = client.state.items.some((item) => !item.deleted && item.active !== false && keepsStock(item))
    if (hasStockItems) return empty(t('list.noResults'), '')
    const open =
      client.can('catalog.write') && primary(t('inventory.emptyAction'), 'navigate', 'catalog', { icon: 'catalog' })
    return empty(t('inventory.empty'), t('inventory.emptyHint'), { action: open })
  }

  function table(): LiveMarkup {
    const items = matchingItems()
    // showMore below gets both lengths: with 120 matches and a limit of 50, it is told 120 and 50.
    const visible = items.slice(0, client.page.listLimit)
    const costs =
      canSeeCosts(client) &&
      html`<th class="amount" data-optional>${t('stockcard.average')}</th><th class="amount">${t('inventory.value')}</th>`
    const head = html`<thead><tr><th>${t('common.item')}</th><th class="amount">${t('inventory.current')}</th><th class="amount">${t('inventory.threshold')}</th>${costs}<th>${t('common.status')}</th>${actionsHeader()}</tr></thead>`
    const list = longTable(head, visible, rowRenderer(), { none: emptyState })
    return live('section', { class: 'levels' }, list, showMore(items.length, visible.length))
  }

  function latestPanel(): Markup {
    const { state, page } = client
    // The condition limits the movements to the active store, so the panel matches the table.
    const movements = latestMovements(state.stockMovements, MAX_MOVEMENTS, (row) => row.storeId === page.activeStore)
    const rows = movements.map((row) => {
      const { type, quantity, at } = row
      // A movement without a reason text shows the name of its type, so the last cell isn't left
      // blank.
      return html`<tr><td data-cell="meta">${formatDate(at)}</td><td data-cell="title">${lineName(state, row)}</td><td class="${classes('amount', quantity < 0 && 'is-minus')}" data-cell="amount">${signedQuantity(quantity)}</td><td data-cell="meta">${reasonText(state, row) || movementTypeName(type)}</td></tr>`
    })
    const head = html`<tr><th>${t('common.date')}</th><th>${t('common.item')}</th><th class="amount">${t('inventory.movement')}</th><th>${t('inventory.reasonCol')}</th></tr>`
    return html`<section class="panel latest"><h2>${t('inventory.movements')}</h2>${
      rows.length
        ? html`<div class="table-wrap as-cards"><table><thead>${head}</thead><tbody>${rows}</tbody></table></div>`
        : html`<p class="muted">${t('list.emptyDefault')}</p>`
    }</section>`
  }

  function setFilter(value: string): void {
    // An unknown value falls back to 'all', so the filter can only hold one of the listed ids.
    filter = LEVEL_FILTERS.find((id) => id === value) ?? 'all'
  }

  /** Id of the item if only one is shown, else empty. */
  function onlyItemId(): string {
    // Counts all matches, not just the rows within the list limit. Otherwise a limit of one would
    // make the first of several matches look like the only one.
    const [item, ...remaining] = matchingItems()
    return item && !remaining.length ? item.id : ''
  }

  return { filters, table, latestPanel, setFilter, onlyItemId }
}
