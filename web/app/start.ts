import { findById } from '../../shared/core/validate.ts'
import { completeState } from '../../shared/setup/new-shop.ts'
import { currentOrderId } from '../client/basket.ts'
import { markNetworkRestored, setPageKept } from '../client/network.ts'
import { openPage } from '../client/on-screen.ts'
import { enterWorkspace } from '../client/page-memory.ts'
import { setActiveStore } from '../client/signed-in.ts'
import type { Envelope } from '../device/envelope.ts'
import type { Failure } from '../device/failure.ts'
import { SYNC_MS } from '../device/sync/relay-hooks.ts'
import { firstTexts, getLanguage, LANGUAGES, loadMissingTexts, t } from '../i18n.ts'
import { navigationKeys } from '../shell/pages.ts'
import { fill, html } from '../ui/html.ts'
import { ghost, primary, statusLine } from '../ui/kit.ts'
import type { Core } from './core.ts'
import { restoreCart } from './saved-basket.ts'
import type { Shop } from './shop.ts'

/** Opens the stored workspace, shows the first page and starts syncing. */

/** For the kitchen, and for paying a table, which another till may be charging too. */
const QUICK_SYNC_MS = 5_000
const RETRY_MS = 5_000
const MINUTE_MS = 60_000

export interface StartDeps {
  /** The query of the page's address, with `mode` and `view`. */
  query: URLSearchParams
  applyLanguage(): unknown
  loadShop(): Promise<Pick<Shop, 'startPrinting' | 'drawAfterTyping'>>
  registerWorker(tell: (isKept: boolean) => void): void
  /** Called after the first page was drawn. */
  opened(): void
}

const isWorkspace = (stored: Envelope | null): stored is Envelope => Array.isArray(stored?.state?.items)

export function createStart({ client, identity, platform, open, sheets }: Core, deps: StartDeps) {
  const { page } = client
  const root = () => platform.page.getElementById('app') as HTMLElement

  function restoreWorkspace(stored: Envelope): void {
    // Earlier versions didn't mark the state, and an unchanged shop isn't sent again.
    const isThirdParty = !stored.shop && !stored.demo
    const state = { ...completeState(stored.state), ...(isThirdParty && { thirdParty: true as const }) }
    open({ ...stored, state, outbox: stored.outbox ?? [] })
    enterWorkspace(page, state, stored.currentStaff || undefined)
    const savedStore = findById(state.stores, identity.savedStore())
    if (savedStore) setActiveStore(page, savedStore.id)
    identity.applyBoundStore()
    if (identity.hasTill()) restoreCart(page, { ...stored, state })
  }

  /** The page's address may ask for the office, the kitchen or another page. */
  function chooseFirstPage(): void {
    const [mode, view] = [deps.query.get('mode'), deps.query.get('view')]
    if (mode === 'console') openPage(page, 'dashboard')
    else if (view && navigationKeys().includes(view)) openPage(page, view)
    else if (mode === 'kitchen') openPage(page, 'kitchen')
  }

  /** Without storage, sales would be lost, so the till doesn't open. */
  function showStorageError(error: unknown): void {
    deps.applyLanguage()
    const isDamaged = (error as Failure).key === 'storage.unreadable'
    const [retry, save] = isDamaged ? [ghost, primary] : [primary, ghost]
    fill(
      root(),
      html`<main class="launch"><section class="panel"><h1>${t('boot.storageTitle')}</h1>${statusLine(client.errorText(error), 'error')}${!isDamaged && html`<p>${t('boot.storageHelp')}</p>`}${retry(t('boot.retry'), 'reload')}${save(t('settings.sync.export'), 'export-backup')}</section></main>`,
    )
  }

  const isPayingOrder = () => currentOrderId(page) && sheets.modalName() === 'checkout'

  const hasServer = () => client.envelope !== null && !client.envelope.demo

  /** Syncs only while the open page needs this period. */
  function syncEvery(period: number): void {
    setInterval(() => {
      const currentPeriod = page.view === 'kitchen' || isPayingOrder() ? QUICK_SYNC_MS : SYNC_MS
      if (hasServer() && currentPeriod === period) void client.sync(false)
    }, period)
  }

  /**
   * Syncs soon after a request got no answer. While the server is unreachable, only repeats a small request. Tills ask at
   * different times, as they were opened, so that a shop's don't all sync at once.
   */
  function awaitServer(): void {
    setTimeout(async () => {
      if (hasServer() && page.syncDue && !platform.page.hidden) {
        if (page.serverUnreachable) await client.request('GET', '/api/notices').catch(() => undefined)
        if (!page.serverUnreachable) void client.sync(false)
      }
      awaitServer()
    }, RETRY_MS)
  }

  /** The clock, promotions and the hours of items change with the minute. */
  function drawEachMinute(draw: () => void): void {
    setTimeout(
      () => {
        drawEachMinute(draw)
        if (client.envelope) draw()
      },
      MINUTE_MS - (Date.now() % MINUTE_MS),
    )
  }

  /** Syncs as soon as the network is back, and updates the connection state. */
  function followNetwork(): void {
    const window = platform.page.defaultView
    const refresh = () => {
      if (client.envelope && !client.envelope.demo) void client.sync(false)
      else client.render()
    }
    window?.addEventListener('online', () => {
      markNetworkRestored(page)
      void loadTexts(...LANGUAGES)
      refresh()
    })
    // Sync at once to notice the outage: until then, the relay till would decide alone about tables that others serve.
    window?.addEventListener('offline', refresh)
  }

  /** If a damaged row breaks the page, sales are still sent, and the server's copy replaces the row. */
  async function renderFirstPage(): Promise<void> {
    try {
      client.render()
    } catch (error) {
      showStorageError(error)
      if (!client.envelope) return
      await client.persist((latest) => ({ ...latest, pullTag: null })).catch(console.error)
    }
  }

  /** Members and receipts may have languages of their own. */
  async function loadTexts(...languages: readonly unknown[]): Promise<void> {
    await Promise.all(languages.map(loadMissingTexts)).catch(console.error)
  }

  /** Loads the remaining parts, with retries. */
  async function loadRest(): Promise<void> {
    const shop = await deps.loadShop().catch(() => null)
    if (!shop) {
      setTimeout(loadRest, RETRY_MS)
      return
    }
    // Started even before the device is set up, so that scanner and printer work from the first sale.
    shop.startPrinting().catch(client.showError)
    drawEachMinute(shop.drawAfterTyping)
    void loadTexts(...LANGUAGES)
    // Redraw the sign-in page for observers that were added only now.
    if (!client.envelope) client.render()
    deps.registerWorker((isKept) => {
      if (page.notKept !== isKept) return
      setPageKept(page, isKept)
      client.render()
    })
  }

  return async function start(): Promise<void> {
    // Load the code while reading the storage.
    deps.loadShop().catch(console.error)
    await firstTexts.catch(console.error)
    void loadTexts(getLanguage())
    const placeholder = root().querySelector('.boot span')
    if (placeholder) placeholder.textContent = t('boot.loading')
    try {
      const stored = await platform.storage.load()
      if (isWorkspace(stored)) {
        await deps.loadShop()
        restoreWorkspace(stored)
        await loadTexts(deps.applyLanguage(), stored.state.settings.receiptLanguage)
      }
      chooseFirstPage()
    } catch (error) {
      showStorageError(error)
      // Draw it again with the loaded texts. Rendering would show the sign-in page, which couldn't store anything.
      await loadTexts(getLanguage())
      showStorageError(error)
      return
    }
    await renderFirstPage()
    deps.opened()
    if (client.envelope && !client.envelope.demo) void client.sync(false)
    syncEvery(SYNC_MS)
    syncEvery(QUICK_SYNC_MS)
    awaitServer()
    followNetwork()
    await loadRest()
  }
}
