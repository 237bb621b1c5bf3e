import { itemText } from '../../shared/catalogue/item-text.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { stockOf } from '../../shared/stock/ledger.ts'
import { type StockStatus, stockStatus } from '../../shared/stock/thresholds.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, getLanguage, t } from '../i18n.ts'
import type { LabelTicks } from '../stock/label-selection.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { type LiveMarkup, live } from '../ui/live.ts'
import { longTable } from '../ui/long-table.ts'
import { createMemo } from '../ui/memo.ts'
import { empty, showMore, tag } from '../ui/states.ts'
import { actionsHeader } from '../ui/tables.ts'
import { editButton } from './entity-table.ts'

/** Everything the shop sells, a line an item, found as fast as somebody types. */

export interface ItemListDeps {
  itemVisual(item: Item): Markup
  /** What a customer pays: where each size has a price, that of the item counts for none of them. */
  priceLabel(item: Item): string
  /** The ticks of items that get a label. */
  labels: Pick<LabelTicks, 'isSelected' | 'checkbox' | 'headerCheckbox'>
}

interface DrawnRow {
  row: Markup
  ticked: boolean
}

const COLOURS: Partial<Record<StockStatus, 'orange' | 'red'>> = { low: 'orange', out: 'red' }

export function createItemList(
  client: Pick<Client, 'state' | 'page' | 'can'>,
  { itemVisual, priceLabel, labels }: ItemListDeps,
) {
  /** Drawn lines, for as long as nothing else may show in them. */
  const drawn = createMemo<Map<Item, DrawnRow>>()
  const matching = createMemo<readonly Item[]>()

  function found(): readonly Item[] {
    const { items } = client.state
    const search = client.page.search.trim().toLowerCase()
    return matching([items, search], () => items.filter((item) => !item.deleted && itemText(item).includes(search)))
  }

  /** Its stock in words, marked when it asks for a look. */
  function stockNote(count: number, status: StockStatus | null): Markup {
    const text = t(count > 0 ? 'pos.inStock' : 'pos.stockOut', { count: formatNumber(count) })
    return html`<span class="${classes('item-note', status !== 'ok' && status)}">${text}</span>`
  }

  function draw(item: Item): Markup {
    const { state, page } = client
    const { id, name, sku, barcode, variants = [], units = [], trackStock, active } = item
    const hidden = active === false
    const category = item.categoryId ? (findById(state.categories, item.categoryId)?.name ?? item.categoryId) : ''
    const sizes = variants.length > 0 && t('catalog.variants', { count: variants.length })
    const count = trackStock === false ? null : stockOf(item, page.activeStore)
    const status = stockStatus(state, item, page.activeStore)

    const joined = (parts: readonly Content[]): Content[] =>
      parts.filter(Boolean).flatMap((part, at) => (at ? [' · ', part] : [part]))
    const isCoded = [...variants, ...units].some((one) => one.sku || one.barcode)
    const reference = joined([sku || barcode || (!isCoded && t('catalog.noReference')), sizes])
    const detail = joined([category, sizes, count !== null && stockNote(count, status), hidden && t('catalog.hidden')])
    const colour = status && COLOURS[status]
    const stock = count === null ? html`<span class="nil">—</span>` : formatNumber(count)

    return html`<tr class="${hidden && 'is-hidden'}">
      <td data-cell="select">${labels.checkbox(id)}</td>
      <td data-cell="title"><div class="item-line">${itemVisual(item)}<div><b>${name}</b><small class="item-reference">${reference}</small><small class="item-detail">${detail.length ? detail : reference}</small></div></div></td>
      <td data-cell="meta" data-optional>${category || '—'}</td>
      <td data-cell="amount">${priceLabel(item)}</td>
      <td class="amount" data-cell="meta">${colour ? tag(stock, colour) : stock}</td>
      <td data-cell="meta">${tag(t(hidden ? 'catalog.hidden' : 'catalog.onSale'), hidden ? 'orange' : undefined)}</td>
      <td data-cell="action">${editButton('items', id)}</td></tr>`
  }

  function rowOf(item: Item): Markup {
    const { state, page } = client
    const rows = drawn([state, page.activeStore, getLanguage()], () => new Map())
    const ticked = labels.isSelected(item.id)
    const known = rows.get(item)
    if (known?.ticked === ticked) return known.row
    const row = draw(item)
    rows.set(item, { row, ticked })
    return row
  }

  /** A shop that sells nothing yet starts here. */
  function nothing(): Markup {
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
    const all = found()
    const shown = all.slice(0, client.page.listLimit)
    const head = html`<thead><tr><th data-cell="select">${labels.headerCheckbox()}</th><th>${t('common.item')}</th><th data-optional>${t('common.category')}</th><th class="amount">${t('catalog.price')}</th><th class="amount">${t('catalog.stock')}</th><th>${t('common.status')}</th>${actionsHeader()}</tr></thead>`
    const list = longTable(head, shown, rowOf, { look: 'items', none: nothing })
    return live('section', { class: 'catalogue-list' }, list, showMore(all.length, shown.length))
  }
}
