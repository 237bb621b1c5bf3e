/*
 * Builds the screen that lists receipts and handles its two actions: opening a receipt and loading
 * older ones. A render takes the search text and the list limit from the page memory, finds the
 * matching receipts through a memo, and draws the first part of them. Actions change the stored
 * data or the limit and then ask for a new render. The open tickets come from a second factory and
 * are passed through, so that both pages belong to one screen.
 */
import { clockMinutes } from '../../shared/core/business-day.ts'
import { receiptQuery } from '../../shared/core/search-text.ts'
import { findById } from '../../shared/core/validate.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { findSales, type SaleQuery } from '../../shared/sale/find-sales.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { raiseListLimit } from '../client/on-screen.ts'
import type { Screen } from '../client/screen.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { createMemo } from '../ui/memo.ts'
import { pageSearch, showMore } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { DEFAULT_WINDOW_DAYS, type OlderReceipts } from './older-receipts.ts'
import { createSaleTable } from './sale-table.ts'
import { createTicketsPage, type TicketsClient, type TicketsDeps } from './tickets-page.ts'

/** The receipts of the shop, to search and to open; and its open tickets. */

export type SalesClient = TicketsClient & Pick<Client, 'render' | 'toast'>

interface SalesDeps extends TicketsDeps {
  showReceipt(saleId: string): unknown
  history: Pick<OlderReceipts, 'partial' | 'canFetch' | 'loadOlder' | 'ensureSale'>
}

export function createSalesUI(client: SalesClient, deps: SalesDeps) {
  const { saleTable, refundInfo } = createSaleTable(client)
  const { renderTickets, groupTickets, placesPanel } = createTicketsPage(client, deps)
  const salesMemo = createMemo<ReceiptRow[]>()

  /** Cached, so that "Show more" and a return to the page don't search again. */
  function foundSales(): ReceiptRow[] {
    const { state, page } = client
    const query: SaleQuery = {
      storeId: page.activeStore,
      role: client.roleId(),
      actorId: client.actor(),
      text: receiptQuery(page.search),
    }
    // The query is a new object on each call, so its JSON serves as the key. The number of sales
    // is a key as well, since receipts can be added while `state` stays the same object.
    return salesMemo([state, state.sales.length, JSON.stringify(query)], () => findSales(state, query))
  }

  function olderSalesPanel(): Markup | false {
    const { history } = deps
    if (!history.partial()) return false
    // A missing, zero or unreadable number of days falls back to the default window.
    const days = Number(client.state.history?.days) || DEFAULT_WINDOW_DAYS
    const load = ghost(t('history.loadOlder'), 'load-older-sales', { icon: 'download', disabled: !history.canFetch() })
    return html`<div class="older-sales">${load}<span class="muted">${t('history.windowNote', { count: days })}</span></div>`
  }

  function renderSales(): Markup {
    const { listLimit, activeStore } = client.page
    const hasNights = clockMinutes(findById(client.state.stores, activeStore)?.dayStartsAt) > 0
    // The table gets the full result beside the visible part, so that the total of a day stays
    // right when the limit cuts that day short.
    const allSales = foundSales()
    const visibleSales = allSales.slice(0, listLimit)
    const tools = client.can('sales.viewAll') && ghost(t('dashboard.export'), 'export-sales', { icon: 'download' })
    return live(
      'main',
      { class: 'main' },
      pageHeading(t('sales.title'), '', tools),
      pageSearch(t('sales.search')),
      // This list goes by calendar date, while reports of a bar count the night with its evening.
      hasNights && html`<p class="muted">${t('export.calendarDays')}</p>`,
      live(
        'section',
        { class: 'panel sales' },
        saleTable(visibleSales, allSales),
        showMore(allSales.length, visibleSales.length),
        olderSalesPanel(),
      ),
    )
  }

  async function loadOlder(button: HTMLElement): Promise<void> {
    const { page } = client
    // Remembered before the wait, to tell afterwards whether the answer still belongs to the list
    // on screen. If it doesn't, the limit, the message and the redraw are skipped. A failed
    // request also ends the busy mark, and its error goes on to the caller.
    const { view, search } = page
    button.setAttribute('aria-busy', 'true')
    const answer = await deps.history
      .loadOlder({ storeId: page.activeStore, q: receiptQuery(search) })
      .finally(() => button.removeAttribute('aria-busy'))
    // Another list may have been opened meanwhile.
    if (page.view !== view || page.search !== search) return
    // Loaded receipts are older and so land at the end of the list, where the former limit could
    // hide them.
    raiseListLimit(page, client.state.sales.length)
    if (!answer.count) client.toast(t('history.noOlder'))
    client.render()
  }

  const actions: ActionTable = {
    receipt: async ({ dataset }) => {
      // The watch must start before the wait: fetching the sale can take a while, and the receipt
      // shouldn't open over something the user has pressed since.
      const hasMovedOn = watchPresses(client.page)
      await deps.history.ensureSale(dataset.id ?? '')
      if (!hasMovedOn()) await deps.showReceipt(dataset.id ?? '')
    },
    'load-older-sales': loadOlder,
  }

  return {
    saleTable,
    refundInfo,
    groupTickets,
    placesPanel,
    pages: { tickets: renderTickets, sales: renderSales },
    actions,
  } satisfies Screen & Record<string, unknown>
}
