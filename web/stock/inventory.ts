/*
 * Joins the stock levels and the stock history into one page and connects their buttons and
 * filters. renderInventory asks currentView what to draw: levels come from createStockLevels,
 * movements and valuation from createStockHistory. The chosen view is held in a closure, so it
 * outlasts a render, and the handlers that change it or the status filter call client.render
 * afterwards. Access to costs is checked at each use and not remembered.
 */
import { csv } from '../../shared/core/csv.ts'
import { stockExportRows } from '../../shared/stock/stock-export.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import type { FieldListener, Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, primary, segmented } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { searchBox } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { canSeeCosts, canWriteStock } from './stock-access.ts'
import { createStockHistory, type HistoryDeps, type HistoryView } from './stock-history.ts'
import { createStockLevels } from './stock-levels.ts'

/** Inventory page of the active shop: stock levels, movements and valuation. */

const VIEWS = ['levels', 'movements', 'valuation'] as const
type View = (typeof VIEWS)[number]

interface InventoryDeps extends HistoryDeps {
  showItem(itemId: string): void
}

export function createInventory(client: Client, deps: InventoryDeps) {
  const levels = createStockLevels(client)
  const history = createStockHistory(client, deps)
  // Keeps the last choice even while costs may not be seen. currentView overrides it then, so read
  // the view through that function.
  let selectedView: View = 'levels'
  /** Members who may not see costs have only the stock levels. */
  const currentView = (): View => (canSeeCosts(client) ? selectedView : 'levels')

  function tabs(): Markup | false {
    if (!canSeeCosts(client)) return false
    const options = VIEWS.map((id) => ({
      id,
      label: t(`stockcard.${id}`),
      attrs: { 'data-stock-card': 'tab', 'data-stock-tab': id },
    }))
    return segmented({ label: t('nav.inventory'), action: 'stock-tab', value: currentView(), options })
  }

  function heading(): Markup | '' {
    const receive = ghost(t('stockcard.receive'), 'stock-receive', {
      icon: 'delivery',
      attrs: { 'data-stock-card': 'receive' },
    })
    const count = ghost(t('inventory.count'), 'new-document', {
      icon: 'check',
      attrs: { 'data-type': 'inventory_count' },
    })
    return pageHeading('', '', [primary(t('inventory.adjust'), 'stock-adjust', levels.onlyItemId()), receive, count])
  }

  const tools = (): Markup =>
    html`<div class="toolbar" data-page-search>${searchBox('', t('inventory.search'))}${ghost('CSV', 'export-stock', { icon: 'download' })}</div>`

  function renderInventory(): Markup {
    const view = currentView()
    // The history views go without the heading and the tools of the levels.
    if (view !== 'levels') {
      return live('main', { class: 'main office stock-page', 'data-page': view }, tabs(), history.renderHistory(view))
    }
    // The heading with its stock buttons needs write access, and tabs gives false without access
    // to costs, so a member with neither sees just the tools, filters, table and latest panel.
    return live(
      'main',
      { class: 'main office stock-page', 'data-page': view },
      canWriteStock(client) && heading(),
      tabs(),
      tools(),
      levels.filters(),
      levels.table(),
      levels.latestPanel(),
    )
  }

  function exportStock(): void {
    const name = `tobrena-${t('export.file.stock')}-${dayOf(client.now())}.csv`
    // Takes the active shop but not the status filter, and passes on whether costs may be seen.
    deps.save(name, csv(stockExportRows(client.state, client.page.activeStore, canSeeCosts(client))))
    client.toast(t('export.done'))
  }

  // stock-csv casts the current view to a history view, so its button belongs in movements and
  // valuation and not in levels.
  const actions: ActionTable = {
    'stock-tab': ({ dataset }) => {
      // An id that isn't a view falls back to levels. The change shows only after the render that
      // follows.
      selectedView = VIEWS.find((id) => id === dataset.id) ?? 'levels'
      client.render()
    },
    'stock-panel': ({ dataset }) => deps.showItem(dataset.item ?? ''),
    'stock-previous': () => history.turnPages(-1),
    'stock-next': () => history.turnPages(1),
    'stock-refresh': history.refresh,
    'stock-csv': () => history.exportCsv(currentView() as HistoryView),
    'export-stock': exportStock,
  }
  const change: readonly FieldListener[] = [
    {
      in: 'page:inventory',
      on: '[data-stock-status]',
      // The filter is set first, because the render draws the table from levels.
      run: ({ value }) => {
        levels.setFilter(value)
        client.render()
      },
    },
    { in: 'page:inventory', on: '[data-stock-filter]', run: history.changeFilter },
  ]
  return { pages: { inventory: renderInventory }, actions, change } satisfies Screen
}
