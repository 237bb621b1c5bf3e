import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { type StockEntry, searchEntries } from '../../shared/stock/stock-entries.ts'
import { t } from '../i18n.ts'
import { attributes, type Content, fill, html, type Markup } from './html.ts'
import { uiIcon } from './icons.ts'

/** Finds goods for the lines of a sheet, by name or by code. */

export const LINE_SEARCH = '[data-line-search]'

/** `tools` stand beside the field. */
export function lineSearch(id: string, tools?: Content): Markup {
  const label = t('staff.scanOrSearch')
  const own = attributes({ id, placeholder: `${label}…`, 'aria-label': label, 'aria-controls': `${id}-results` })
  return html`<div class="line-search">
      <div class="toolbar"><label class="search">${uiIcon('search')}<input type="search" ${own} data-line-search data-scan-capture role="combobox" aria-expanded="false" autocomplete="off" enterkeyhint="search"></label>${tools}</div>
      <div class="line-results" id="${id}-results" role="listbox" aria-label="${t('staff.searchResults')}" hidden></div>
    </div>`
}

/** What people read on the shelf to tell two of a kind apart. */
export function entryCode(
  { items }: Pick<State, 'items'>,
  { itemId, variantId }: Pick<StockEntry, 'itemId' | 'variantId'>,
) {
  const item = findById(items, itemId)
  const variant = findById(item?.variants, variantId)
  return variant?.sku || variant?.barcode || item?.sku || item?.barcode || ''
}

/** Draws what was found for the text in the field; `pick` makes a result answer a tap. */
export function showFound(
  input: HTMLInputElement,
  state: Pick<State, 'items'>,
  pick: (entry: StockEntry) => Markup,
): StockEntry[] {
  const list = input.closest('.line-search')?.querySelector<HTMLElement>('.line-results')
  if (!list) return []
  const query = input.value.trim()
  const found = searchEntries(state, query)
  const result = (entry: StockEntry) =>
    html`<button type="button" role="option" class="line-result" ${pick(entry)}>${entry.label}<small>${entryCode(state, entry)}</small></button>`
  fill(list, found.length ? html`${found.map(result)}` : html`<p class="muted">${t('staff.searchNone', { query })}</p>`)
  list.hidden = !query
  input.setAttribute('aria-expanded', String(Boolean(query)))
  return found
}
