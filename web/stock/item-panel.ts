/*
 * Opens a modal with an item's quantities in the active shop, its threshold, its stock in other
 * shops and its latest movements. showItem collects everything from the client's state when
 * called, and opens nothing if the item or its stock slots are missing.
 */
import { findById } from '../../shared/core/validate.ts'
import { stockSlots } from '../../shared/stock/thresholds.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { latestMovements, movementTable } from './movement-table.ts'
import { canSeeCosts } from './stock-access.ts'
import { quantityText, stockStatusLine } from './stock-words.ts'

/** Panel with the stock of one item in the active shop, and its latest movements. */

const MAX_MOVEMENTS = 20

type PanelClient = Pick<Client, 'state' | 'envelope' | 'page' | 'money' | 'can' | 'showModal'>

interface ItemPanelDeps {
  /** Stock of the item in other shops. */
  renderElsewhere(itemId: string): Markup
}

export function createItemPanel(client: PanelClient, { renderElsewhere }: ItemPanelDeps) {
  function showItem(itemId: string): void {
    if (!client.envelope) return
    const { state, page } = client
    const storeId = page.activeStore
    const item = findById(state.items, itemId)
    // Deleted or inactive items are treated as having no slots, which ends the method below. An
    // item without an active field counts as active.
    const slots = item?.deleted || item?.active === false ? [] : stockSlots(state, item, storeId)
    const [first] = slots
    if (!item || !first) return

    // A slot without a variant name takes the name of the item.
    const slot = ({ variantName, quantity, status }: (typeof slots)[number]) =>
      html`<div class="slot is-${status}"><span class="slot-name">${variantName || item.name}</span><b class="amount" aria-label="${t('inventory.current')}: ${formatNumber(quantity)}">${quantityText(quantity)}</b>${stockStatusLine(status)}</div>`
    // At most 20 rows, and just those of this item in the active shop.
    const movements = latestMovements(
      state.stockMovements,
      MAX_MOVEMENTS,
      (row) => row.itemId === itemId && row.storeId === storeId,
    )
    // The threshold and its source are read from the first slot and shown once for the whole item.
    const body = html`<div class="stock-card stack">
      <p class="slots-title">${t('inventory.current')}</p><div class="slots">${slots.map(slot)}</div>
      <p class="threshold">${t('inventory.threshold')}${t('common.colon')}<b>${formatNumber(first.threshold)}</b> · ${t(`stockcard.source.${first.source}`)}</p>
      ${renderElsewhere(itemId)}${movements.length > 0 && movementTable(client, movements, { costs: canSeeCosts(client) })}
      <p class="muted">${t('stockcard.recent')}</p></div>`
    client.showModal(item.name, body, null, { name: 'stock-panel', wide: true, footer: false })
  }

  return { showItem }
}

export type ItemPanel = ReturnType<typeof createItemPanel>
