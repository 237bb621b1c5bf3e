/*
 * Builds an office page that splits the items sold in one store into those with a limit and the
 * rest. A render reads the client's state and search text afresh and asks `availabilityStatus` and
 * `tileStock` about the items found. The only state kept here is the chosen store, which the chip
 * action sets before it requests another render.
 */
import { isSoldIn } from '../../shared/stock/thresholds.ts'
import type { Client } from '../client/client.ts'
import { managedStores } from '../client/managed-stores.ts'
import type { Screen } from '../client/screen.ts'
import { createNaming, fieldGroup } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { chips, listGroup, listRow } from '../ui/kit.ts'
import { pageSearch } from '../ui/states.ts'
import type { Availability } from './availability.ts'
import { tileStock } from './tiles.ts'

/** Lists paused and counted items of each store that the member manages, for use away from the till. */

type PageClient = Pick<Client, 'state' | 'actor' | 'page' | 't' | 'can' | 'render'>

export function createAvailabilityPage(
  client: PageClient,
  { availabilityStatus }: Pick<Availability, 'availabilityStatus'>,
) {
  const { t } = client
  let chosenStore = ''

  function renderPage(): Markup {
    const stores = managedStores(client)
    // The choice holds only while it is among the managed stores; the initial empty one falls back
    // to the active store.
    const storeId = stores.some((store) => store.id === chosenStore) ? chosenStore : client.page.activeStore
    const canSell = client.can('sale.complete')
    const query = client.page.search.trim().toLowerCase()
    // An empty query matches all names, and an item without an `active` field counts as active.
    const items = client.state.items.filter(
      (item) =>
        item.active !== false && !item.deleted && isSoldIn(item, storeId) && item.name.toLowerCase().includes(query),
    )
    const nameOf = createNaming(items)
    const entries = items.map((item) => {
      const { paused, portions, left } = availabilityStatus(storeId, item.id)
      // Either limit is enough: a count used up, or stock that is out even though no portions are
      // counted (`left` is null).
      const isOut = (left !== null && left <= 0) || tileStock(client.state, item, storeId).out
      const mark = paused ? t('avail.paused') : isOut && t('avail.ribbonOut')
      const row = listRow({
        title: nameOf(item),
        subtitle: [paused, portions].filter(Boolean).join(' · ') || t(isOut ? 'till.outOfStock' : 'avail.onSale'),
        trailing: mark && html`<span class="tag orange">${mark}</span>`,
        ...(canSell && { action: 'tile-more', id: item.id, attrs: { 'data-store': storeId } }),
      })
      // Items that are out come first.
      return { row, limited: Boolean(paused || portions || isOut), rank: isOut ? 0 : paused ? 1 : 2 }
    })
    // The sort is stable, so items of equal rank keep their order. An item both paused and out has
    // rank 0, though its tag says paused.
    entries.sort((a, b) => a.rank - b.rank)
    // A counted item with 5 portions left has rank 2 but is still limited, so it belongs to the
    // first list.
    const rows = (limited: boolean) => entries.filter((entry) => entry.limited === limited).map(({ row }) => row)
    const [limitedRows, otherRows] = [rows(true), rows(false)]
    const options = stores.map(({ id, name }) => ({ id, label: name || id }))
    return html`<main class="main office">
      ${pageSearch(t('common.search'))}
      ${stores.length > 1 && chips({ label: t('accounts.store'), action: 'avail-page-store', value: storeId, options })}
      ${fieldGroup(t('avail.pageToday'), limitedRows.length ? listGroup(limitedRows) : html`<p class="muted">${t(query ? 'list.noResults' : 'avail.pageEmpty')}</p>`, { help: t('avail.pageHelp') })}
      ${otherRows.length > 0 && fieldGroup(t('avail.pageOthers'), listGroup(otherRows), { className: 'short-rows' })}</main>`
  }

  return {
    pages: { availability: renderPage },
    actions: {
      'avail-page-store': ({ dataset }) => {
        chosenStore = dataset.id ?? ''
        client.render()
      },
    },
  } satisfies Screen
}
