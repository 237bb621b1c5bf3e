/*
 * Puts together the restocking page from tabs that share one `view` object and one set of reports.
 * Each draw first makes sure that a store is selected, then that the tab is available, and then
 * asks the tab for its content and heading. Typing goes into `view.typed` without a redraw.
 * Actions that change the shown lines clear what was typed, and `resetPage` also drops the cached
 * reports and draws again.
 */
import { searchFor } from '../client/on-screen.ts'
import '../ui/styles/restock.css'
import { findById, isActive } from '../../shared/core/validate.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { FieldListener, Screen } from '../client/screen.ts'
import { createStoreChoice } from '../client/store-choice.ts'
import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { type Buttons, chips, segmented } from '../ui/kit.ts'
import { live, type Piece } from '../ui/live.ts'
import { pageHeading } from '../ui/tables.ts'
import { createDormantTab } from './replenish-dormant.ts'
import { createPurchasesTab, type PurchasesDeps } from './replenish-purchases.ts'
import { createRefillTab } from './replenish-refill.ts'
import { createReplenishReports } from './replenish-reports.ts'
import { createRulesTab } from './replenish-rules.ts'
import { createSuggestionsTab } from './replenish-suggestions.ts'
import { createReplenishView, REPLENISH_TABS, type ReplenishTab } from './replenish-view.ts'

/** Page for restocking a store, from another store or from suppliers. */

interface ReplenishDeps {
  document: Document
  print: PurchasesDeps['print']
}

interface Tab {
  content(): Piece
  /** The button for the tab's next step. */
  heading?(): Buttons
}

export function createReplenish(client: Client, { document, print }: ReplenishDeps) {
  const view = createReplenishView()
  const reports = createReplenishReports(client)

  /** Key of the form: a new number redraws its fields. */
  let resetCount = 0

  /** Typed quantities belong to the lines that were shown. */
  function clearTyped(): void {
    view.typed.clear()
    view.initialTyped.clear()
    resetCount += 1
    // Boxes on the page go back to the value they were drawn with. Setting `value` from code fires
    // no input event, so the listener doesn't put them back into `typed`.
    for (const box of document.querySelectorAll<HTMLInputElement>('[data-restock]')) box.value = box.defaultValue
  }

  function resetPage(): void {
    // Clearing comes before drawing, since the tabs read the typed quantities and the reports
    // while they draw.
    clearTyped()
    reports.clearCache()
    client.render()
  }

  function showOrder(id: string): void {
    // A new order is saved as 'ordered', so the filter for open orders fits. `rp-open` uses 'all'
    // instead, as its order may be in any status.
    Object.assign(view, { tab: 'orders', orderFilter: 'open', orderId: id })
    resetPage()
  }

  const scrollToOrder = () => document.querySelector('.restock-order')?.scrollIntoView({ block: 'nearest' })

  // The tabs hold on to this `view`, so its fields are changed in place. A new object would leave
  // them with the old state.
  const refill = createRefillTab(client, view, { reports, clearTyped, resetPage })
  const suggestions = createSuggestionsTab(client, view, { reports, showOrder })
  const purchases = createPurchasesTab(client, view, { print, resetPage, scrollToOrder })
  const dormant = createDormantTab(client, view, { document, reports })
  const rules = createRulesTab(client, view, resetPage)
  const tabs: Readonly<Record<ReplenishTab, Tab>> = {
    restok: refill,
    toorder: suggestions,
    orders: purchases,
    dormant,
    rules,
  }

  const activeStores = () => client.state.stores.filter(isActive)

  /** A single shop has no other one to take goods from. */
  const availableTabs = () => REPLENISH_TABS.filter((id) => id !== 'restok' || activeStores().length > 1)

  const chosenStore = createStoreChoice(client.page, () => '')

  function selectStore(storeId: string): void {
    chosenStore.value = storeId
    // The source, method, supplier and order were chosen for the previous store, so they go back
    // to their defaults.
    Object.assign(view, { storeId, sourceId: '', method: '', supplierId: null, orderId: '' })
    clearTyped()
  }

  function ensureStoreSelected(): void {
    const stores = activeStores()
    const showsOrder = view.tab === 'orders' && view.orderId !== ''
    // An order of a closed store can still be opened from the list of documents.
    if (findById(showsOrder ? client.state.stores : stores, chosenStore.value)) return
    const { activeStore } = client.page
    // Takes the client's active store if it is open, or else the first open store. With no open
    // store at all, the id in `activeStore` is kept.
    selectStore((findById(stores, activeStore) ?? stores[0])?.id ?? activeStore)
  }

  function renderReplenishPage(): Markup {
    ensureStoreSelected()
    // Without the form in the document, the page is just being opened. The copy has to be a new
    // Map: with the same one, typing would change the values that fields are drawn from.
    if (!document.querySelector('#restock-form')) {
      view.initialTyped = new Map(view.typed)
      reports.expireOutdated()
    }
    const tabIds = availableTabs()
    // With one active store, 'restok' isn't available, so the page moves on to 'toorder'. This has
    // to happen before the tab is looked up.
    if (!tabIds.includes(view.tab)) view.tab = tabIds[0] as ReplenishTab
    const tab = tabs[view.tab]
    const stores = activeStores()
    return live(
      'main',
      { class: 'main office headed restock', 'data-page': `replenish/${view.tab}/${view.storeId}` },
      segmented({
        label: t('nav.replenish'),
        action: 'rp-tab',
        value: view.tab,
        options: tabIds.map((id) => ({ id, label: t(`rp.tab.${id}`) })),
      }),
      stores.length > 1 &&
        chips({
          label: t('common.store'),
          action: 'rp-store',
          value: view.storeId,
          options: stores.map(({ id, name }) => ({ id, label: name })),
        }),
      live('form', { id: 'restock-form', class: 'stack', novalidate: true, 'data-page': resetCount }, tab.content()),
      // The heading is last, since it comes and goes while somebody searches.
      pageHeading('', '', tab.heading?.()),
    )
  }

  const actions: ActionTable = {
    'rp-tab': ({ dataset }) => {
      // An unknown id keeps the current tab.
      view.tab = REPLENISH_TABS.find((id) => id === dataset.id) ?? view.tab
      clearTyped()
      searchFor(client.page, '')
      client.render()
    },
    'rp-store': ({ dataset }) => {
      selectStore(dataset.id ?? '')
      client.render()
    },
    /** From a list of documents. */
    'rp-open': ({ dataset }) => {
      const order = findById(client.state.documents, dataset.id)
      if (!order) return
      // Has to come before the next line, since `selectStore` empties `orderId`. In the other
      // order, the page would forget which order to show.
      selectStore(order.storeId)
      Object.assign(view, { tab: 'orders', orderFilter: 'all', orderId: order.id })
      client.navigate('replenish')
      scrollToOrder()
    },
    'rp-supplier': ({ dataset }) => {
      view.supplierId = dataset.id ?? ''
      clearTyped()
      client.render()
    },
  }
  // An emptied box is stored as '', which differs from having no entry: the rules tab takes it as
  // a removed bound.
  const input: FieldListener[] = [
    { in: 'page:replenish', on: '[data-restock]', run: ({ id, value }) => void view.typed.set(id, value) },
  ]
  return {
    pages: { replenish: renderReplenishPage },
    actions,
    input,
    parts: [refill, suggestions, purchases, dormant, rules],
    // Tabs have buttons of their own, so submitting the form does nothing.
    forms: { 'restock-form': () => undefined },
  } satisfies Screen
}
