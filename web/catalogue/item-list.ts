/*
 * Renders the catalogue's table of items as live markup. Each render filters the items by the
 * search text, cuts the matches to the page's list limit and hands them to the table together with
 * a function that makes one row. Two memos carry work over from render to render: one holds the
 * matches, the other the finished rows. Rows are looked up by item object, so an item that is
 * changed in place within the same state would keep its old row.
 */
import { itemSearchText } from '../../shared/catalogue/item-text.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { stockOf } from '../../shared/stock/ledger.ts'
import { type StockStatus, stockStatus } from '../../shared/stock/thresholds.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, getLanguage, t } from '../i18n.ts'
import type { LabelSelection } from '../stock/label-selection.ts'
import { STATUS_COLORS } from '../stock/stock-words.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { type LiveMarkup, live } from '../ui/live.ts'
import { longTable } from '../ui/long-table.ts'
import { createMemo } from '../ui/memo.ts'
import { empty, showMore, tag } from '../ui/states.ts'
import { actionsHeader } from '../ui/tables.ts'
import { editButton } from './entity-table.ts'

/** The list of all items, with its search. */

export interface ItemListDeps {
  itemVisual(item: Item): Markup
  /** The price that customers pay. If there are variants, the item's own price doesn't count. */
  priceLabel(item: Item): string
  /** Checkboxes to select items for label printing. */
  labels: Pick<LabelSelection, 'isSelected' | 'checkbox' | 'headerCheckbox'>
}

interface CachedRow {
  row: Markup
  /**
   * The selection isn't among the keys of the row cache, so each entry remembers the tick it was
   * rendered with.
   */
  ticked: boolean
}

export function createItemList(
  client: Pick<Client, 'state' | 'page' | 'can'>,
  { itemVisual, priceLabel, labels }: ItemListDeps,
) {
  /** Rendered rows by item, until state, store or language change. */
  const rowCache = createMemo<Map<Item, CachedRow>>()
  const matchCache = createMemo<readonly Item[]>()

  function findItems(): readonly Item[] {
    const { items } = client.state
    // Only the search is put in lower case here, so itemSearchText has to supply text in lower
    // case. A blank search matches every item that isn't deleted.
    const search = client.page.search.trim().toLowerCase()
    // Keyed by the items instead of the whole state, so that other changes of state don't filter
    // the list again.
    return matchCache([items, search], () =>
      items.filter((item) => !item.deleted && itemSearchText(item).includes(search)),
    )
  }

  /** Highlighted if the item is low or out of stock. */
  function stockNote(count: number, status: StockStatus | null): Markup {
    // A negative count reads as out of stock, just like 0.
    const text = t(count > 0 ? 'pos.inStock' : 'pos.stockOut', { count: formatNumber(count) })
    return html`<span class="${classes('item-note', status !== 'ok' && status)}">${text}</span>`
  }

  // Whatever this reads must be covered by the keys or the tick check in cachedRow. Otherwise the
  // table would go on showing an outdated row.
  function renderRow(item: Item): Markup {
    const { state, page } = client
    const { id, name, sku, barcode, variants = [], units = [], trackStock, active } = item
    const isHidden = active === false
    // A category that can't be found shows its id. An item without one gets an empty text, which
    // drops out of the detail line and becomes a dash in the category column.
    const category = item.categoryId ? (findById(state.categories, item.categoryId)?.name ?? item.categoryId) : ''
    const sizes = variants.length > 0 && t('catalog.variants', { count: variants.length })
    // Null means that stock isn't counted: the row then has a dash and no stock note. An item that
    // leaves trackStock undefined is counted.
    const count = trackStock === false ? null : stockOf(item, page.activeStore)
    const status = stockStatus(state, item, page.activeStore)

    // Blank parts go first, so that the index counts only those that stay and no dot is left over:
    // 'Tea', '' and 'Hidden' become 'Tea', ' · ', 'Hidden'.
    const joinWithDots = (parts: readonly Content[]): Content[] =>
      parts.filter(Boolean).flatMap((part, index) => (index ? [' · ', part] : [part]))
    // Codes may sit on variants or units alone. The item then shows no code of its own, but isn't
    // reported as lacking one either.
    const isCoded = [...variants, ...units].some((row) => row.sku || row.barcode)
    const reference = joinWithDots([sku || barcode || (!isCoded && t('catalog.noReference')), sizes])
    const detail = joinWithDots([
      category,
      sizes,
      count !== null && stockNote(count, status),
      isHidden && t('catalog.hidden'),
    ])
    const colour = status && STATUS_COLORS[status]
    const stock = count === null ? html`<span class="nil">—</span>` : formatNumber(count)

    return html`<tr class="${isHidden && 'is-hidden'}">
      <td data-cell="select">${labels.checkbox(id)}</td>
      <td data-cell="title"><div class="item-line">${itemVisual(item)}<div><b>${name}</b><small class="item-reference">${reference}</small><small class="item-detail">${detail.length ? detail : reference}</small></div></div></td>
      <td data-cell="meta" data-optional>${category || '—'}</td>
      <td data-cell="amount">${priceLabel(item)}</td>
      <td class="amount" data-cell="meta">${colour ? tag(stock, colour) : stock}</td>
      <td data-cell="meta">${tag(t(isHidden ? 'catalog.hidden' : 'catalog.onSale'), isHidden ? 'orange' : undefined)}</td>
      <td data-cell="action">${editButton('items', id)}</td></tr>`
  }

  function cachedRow(item: Item): Markup {
    const { state, page } = client
    const rows = rowCache([state, page.activeStore, getLanguage()], () => new Map())
    const ticked = labels.isSelected(item.id)
    const cached = rows.get(item)
    // A missing entry gives undefined, which equals neither true nor false, so it is rendered too.
    // A changed tick replaces just this one row.
    if (cached?.ticked === ticked) return cached.row
    const row = renderRow(item)
    rows.set(item, { row, ticked })
    return row
  }

  /** Offers the first steps to a shop without items. */
  function emptyList(): Markup {
    // The table is also empty if the search finds nothing. One item that isn't deleted is enough
    // to tell that case from a new shop.
    if (client.state.items.some((item) => !item.deleted)) return empty(t('list.noResults'), '')
    const steps = client.can('catalog.write') && [
      primary(t('catalog.addFirst'), 'new-entity', 'items', { icon: 'plus' }),
      ghost(t('catalog.bringList'), 'import-items', { icon: 'upload' }),
    ]
    return empty(t('catalog.empty'), t('catalog.emptyHint'), {
      action: steps && html`<div class="empty-steps">${steps}</div>`,
    })
  }

  return function itemList(): LiveMarkup {
    const items = findItems()
    // The full list is kept beside the cut one, because showMore needs both lengths.
    const visibleItems = items.slice(0, client.page.listLimit)
    const head = html`<thead><tr><th data-cell="select">${labels.headerCheckbox()}</th><th>${t('common.item')}</th><th data-optional>${t('common.category')}</th><th class="amount">${t('catalog.price')}</th><th class="amount">${t('catalog.stock')}</th><th>${t('common.status')}</th>${actionsHeader()}</tr></thead>`
    const list = longTable(head, visibleItems, cachedRow, { look: 'items', none: emptyList })
    return live('section', {}, list, showMore(items.length, visibleItems.length))
  }
}
