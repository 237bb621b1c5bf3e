import { findById } from '../../shared/core/validate.ts'
import { wholeState } from '../../shared/setup/new-shop.ts'
import { currentOrderId } from '../client/basket.ts'
import { markNetworkRestored, setPageKept } from '../client/network.ts'
import { openPage } from '../client/on-screen.ts'
import { enterWorkspace } from '../client/page-memory.ts'
import { setActiveStore } from '../client/signed-in.ts'
import type { Envelope } from '../device/envelope.ts'
import type { Failure } from '../device/failure.ts'
import { firstTexts, getLanguage, LANGUAGES, t, textsComing } from '../i18n.ts'
import { navigationKeys } from '../shell/pages.ts'
import { fill, html } from '../ui/html.ts'
import { ghost, primary, statusLine } from '../ui/kit.ts'
import type { Core } from './core.ts'
import { restoreCart } from './saved-basket.ts'
import type { Shop } from './shop.ts'

/** Opens what the device stored, shows the first page and keeps it in step with the server. */

const SYNC_PERIOD = 30_000
/** Dishes reach the cook within seconds, also from another till, and nobody takes a table's money twice. */
const QUICK_PERIOD = 5_000
const TRY_AGAIN = 5_000

export interface StartDeps {
  /** Query of the page's address: `mode` and `view`. */
  asked: URLSearchParams
  applyLanguage(): unknown
  bringShop(): Promise<Pick<Shop, 'startPrinting'>>
  registerWorker(tell: (isKept: boolean) => void): void
  /** The first page is drawn. */
  opened(): void
}

const isWorkspace = (stored: Envelope | null): stored is Envelope => Array.isArray(stored?.state?.items)

export function createStart({ client, identity, platform, open, sheets }: Core, deps: StartDeps) {
  const { page } = client
  const root = () => platform.page.getElementById('app') as HTMLElement

  function restore(stored: Envelope): void {
    const state = wholeState(stored.state)
    open({ ...stored, state, outbox: stored.outbox ?? [] })
    enterWorkspace(page, state, stored.currentStaff || undefined)
    const saved = findById(state.stores, identity.savedStore())
    if (saved) setActiveStore(page, saved.id)
    identity.applyBoundStore()
    restoreCart(page, { ...stored, state })
  }

  function chooseFirstPage(): void {
    const [mode, view] = [deps.asked.get('mode'), deps.asked.get('view')]
    if (mode === 'console') openPage(page, 'dashboard')
    else if (view && navigationKeys().includes(view)) openPage(page, view)
    else if (mode === 'kitchen') openPage(page, 'kitchen')
  }

  /** Selling without a store for the sales would lose them. */
  function storageFailed(error: unknown): void {
    deps.applyLanguage()
    const reason = error instanceof Error ? error.message : String(error)
    const isDamaged = (error as Failure).key === 'storage.unreadable'
    const [retry, save] = isDamaged ? [ghost, primary] : [primary, ghost]
    fill(
      root(),
      html`<main class="launch"><section class="panel"><h1>${t('boot.storageTitle')}</h1>${statusLine(reason, 'error')}${!isDamaged && html`<p>${t('boot.storageHelp')}</p>`}${retry(t('boot.retry'), 'reload')}${save(t('settings.sync.export'), 'export-backup')}</section></main>`,
    )
  }

  const paysTable = () => currentOrderId(page) && sheets.modalName() === 'checkout'

  function syncIn(period: number): void {
    setInterval(() => {
      const real = client.envelope !== null && !client.envelope.demo
      const now = page.view === 'kitchen' || paysTable() ? QUICK_PERIOD : SYNC_PERIOD
      if (real && now === period) void client.sync(false)
    }, period)
  }

  /** Sends what waits as soon as the network is back, and shows at once whether it is there. */
  function followNetwork(): void {
    const window = platform.page.defaultView
    const look = () => {
      if (client.envelope && !client.envelope.demo) void client.sync(false)
      else client.render()
    }
    window?.addEventListener('online', () => {
      markNetworkRestored(page)
      void bringTexts(...LANGUAGES)
      look()
    })
    // Until a request has failed, the relay till would decide alone about tables that others serve.
    window?.addEventListener('offline', look)
  }

  /** A row that no page can draw must not hold back the sales: these are sent, and the server's copy replaces the row. */
  async function firstPage(): Promise<void> {
    try {
      client.render()
    } catch (error) {
      storageFailed(error)
      if (!client.envelope) return
      await client.persist((latest) => ({ ...latest, pullTag: null })).catch(console.error)
    }
  }

  /** The page may speak the language of who is at work, and receipts one of their own. */
  async function bringTexts(...languages: readonly unknown[]): Promise<void> {
    await Promise.all(languages.map(textsComing)).catch(console.error)
  }

  /** Loads what nobody waits for, and tries again where the network breaks off. */
  async function bringRest(): Promise<void> {
    const shop = await deps.bringShop().catch(() => null)
    if (!shop) {
      setTimeout(bringRest, TRY_AGAIN)
      return
    }
    // Also before this device is a till: it then hears its scanner and its printer from the first sale on.
    shop.startPrinting().catch(client.showError)
    void bringTexts(...LANGUAGES)
    // The sign-in page is drawn again, for those who follow pages and came only now.
    if (!client.envelope) client.render()
    deps.registerWorker((isKept) => {
      if (page.notKept !== isKept) return
      setPageKept(page, isKept)
      client.render()
    })
  }

  return async function start(): Promise<void> {
    // The code comes while the device looks for what it stored.
    deps.bringShop().catch(console.error)
    await firstTexts.catch(console.error)
    void bringTexts(getLanguage())
    const placeholder = root().querySelector('.boot span')
    if (placeholder) placeholder.textContent = t('boot.loading')
    try {
      const stored = await platform.storage.load()
      if (isWorkspace(stored)) {
        await deps.bringShop()
        restore(stored)
        await bringTexts(deps.applyLanguage(), stored.state.settings.receiptLanguage)
      }
      chooseFirstPage()
    } catch (error) {
      storageFailed(error)
      // Once its words have come, the page is drawn anew: as a sign-in, which would store nothing.
      await bringTexts(getLanguage())
      storageFailed(error)
      return
    }
    await firstPage()
    deps.opened()
    if (client.envelope && !client.envelope.demo) void client.sync(false)
    syncIn(SYNC_PERIOD)
    syncIn(QUICK_PERIOD)
    followNetwork()
    await bringRest()
  }
}
