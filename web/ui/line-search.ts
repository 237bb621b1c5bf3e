import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { type StockEntry, searchEntries } from '../../shared/stock/stock-entries.ts'
import { t } from '../i18n.ts'
import { attributes, type Content, fill, html, type Markup } from './html.ts'
import { uiIcon } from './icons.ts'

/** Searches items by name or code, to add them as lines of a sheet. */

export const LINE_SEARCH_FIELD = '[data-line-search]'

/** A field that searches items, and the place for its results. `tools` are drawn beside the field. */
export function lineSearch(id: string, tools?: Content): Markup {
  const label = t('staff.scanOrSearch')
  const attrs = attributes({ id, placeholder: `${label}…`, 'aria-label': label, 'aria-controls': `${id}-results` })
  return html`<div class="line-search">
      <div class="toolbar"><label class="search">${uiIcon('search')}<input type="search" ${attrs} data-line-search data-scan-capture role="combobox" aria-expanded="false" autocomplete="off" enterkeyhint="search"></label>${tools}</div>
      <div class="line-results" id="${id}-results" role="listbox" aria-label="${t('staff.searchResults')}" hidden></div>
    </div>`
}

/** The code on the shelf label, which tells similar items apart. */
export function entryCode(
  { items }: Pick<State, 'items'>,
  { itemId, variantId }: Pick<StockEntry, 'itemId' | 'variantId'>,
) {
  const item = findById(items, itemId)
  const variant = findById(item?.variants, variantId)
  return variant?.sku || variant?.barcode || item?.sku || item?.barcode || ''
}

/** Lists the items that match the field's text. */
export function showLineResults(
  input: HTMLInputElement,
  state: Pick<State, 'items'>,
  resultAttributes: (entry: StockEntry) => Markup,
): StockEntry[] {
  const list = input.closest('.line-search')?.querySelector<HTMLElement>('.line-results')
  if (!list) return []
  const query = input.value.trim()
  const entries = searchEntries(state, query)
  const result = (entry: StockEntry) =>
    html`<button type="button" role="option" class="line-result" ${resultAttributes(entry)}>${entry.label}<small>${entryCode(state, entry)}</small></button>`
  fill(
    list,
    entries.length ? html`${entries.map(result)}` : html`<p class="muted">${t('staff.searchNone', { query })}</p>`,
  )
  list.hidden = !query
  input.setAttribute('aria-expanded', String(Boolean(query)))
  return entries
}
