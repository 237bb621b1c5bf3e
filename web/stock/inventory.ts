import { csv } from '../../shared/core/csv.ts'
import { stockExportRows } from '../../shared/stock/stock-export.ts'
import type { Client } from '../app/client.ts'
import { dayOf } from '../app/page-memory.ts'
import type { Screen } from '../app/screen.ts'
import { t } from '../i18n.ts'
import { download } from '../shell/files.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, primary, segmented } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { searchBox } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { seesCosts } from './stock-access.ts'
import { createStockLevels } from './stock-levels.ts'

/** The stock of the shop at work: what is there, how it moved, and what it is worth. */

const VIEWS = ['levels', 'movements', 'valuation'] as const
type View = (typeof VIEWS)[number]

export interface InventoryDeps {
  document: Document
}

export function createInventory(client: Client, { document }: InventoryDeps) {
  const levels = createStockLevels(client)
  let view: View = 'levels'
  const viewNow = (): View => (seesCosts(client) ? view : 'levels')

  const tabs = (): Markup =>
    segmented({
      label: t('nav.inventory'),
      action: 'stock-tab',
      value: viewNow(),
      options: VIEWS.filter((id) => id === 'levels').map((id) => ({
        id,
        label: t(`stockcard.${id}`),
        attrs: { 'data-stock-card': 'tab', 'data-stock-tab': id },
      })),
    })

  const tools = (): Markup =>
    html`<div class="toolbar" data-page-search>${searchBox('', t('inventory.search'))}${ghost('CSV', 'export-stock', { icon: 'download' })}</div>`

  function renderInventory(): Markup {
    return live(
      'main',
      { class: 'main office stock-page' },
      pageHeading('', '', primary(t('inventory.adjust'), 'stock-adjust')),
      tabs(),
      tools(),
      levels.filters(),
      levels.table(),
      levels.latest(),
    )
  }

  function exportStock(): void {
    const name = `tobrena-${t('export.file.stock')}-${dayOf(client.now())}.csv`
    download(
      document,
      name,
      csv(stockExportRows(client.state, client.page.activeStore, seesCosts(client))),
      'text/csv;charset=utf-8',
    )
    client.toast(t('export.done'))
  }

  return {
    pages: { inventory: renderInventory },
    actions: {
      'stock-tab': ({ dataset }) => {
        view = VIEWS.find((id) => id === dataset.id) ?? 'levels'
        client.render()
      },
      'export-stock': exportStock,
    },
    change: [
      {
        in: 'page:inventory',
        on: '[data-stock-status]',
        run: ({ value }) => {
          levels.choose(value)
          client.render()
        },
      },
    ],
  } satisfies Screen
}
