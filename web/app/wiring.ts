/*
 * Builds the core first, then access, language, shell actions, backup and screens on top of it,
 * and finally installs the listeners of the document. The core has to call parts that are created
 * after it, so it gets `late`, whose functions look those parts up when they are called. `shop` is
 * the shared state: it stays undefined until `loadShop` has run, and whatever depends on it reads
 * it at the time of the call. Until then rendering falls back to the sign-in, and `apply` throws.
 */
import { installPinPad } from '../access/pin-pad.ts'
import { createBackButton, followBrowserBack } from '../shell/back-button.ts'
import { createBackup } from '../shell/backup.ts'
import { ignoreStrayTaps } from '../shell/double-tap.ts'
import { installEvents } from '../shell/events.ts'
import { createShellActions } from '../shell/shell-actions.ts'
import { hasUnsavedPage } from '../shell/unsaved-guard.ts'
import { configureKit, installKit } from '../ui/money-field.ts'
import { createAccess } from './access.ts'
import { createCore, type LateParts, type Platform } from './core.ts'
import { createLanguage } from './language.ts'
import { loadOnce } from './load-once.ts'
import { createScreens } from './screens.ts'
import type { Shop } from './shop.ts'
import { createStart, type StartDeps } from './start.ts'

/**
 * Wires the client, once per page load, without any logic of its own. The code for a shop's data is loaded separately
 * (`shop.ts`), so that a new device on a slow network can already sign in.
 */
export function createApp(platform: Platform, startDeps: Pick<StartDeps, 'query' | 'registerWorker' | 'opened'>) {
  const { page: document } = platform
  let shop: Shop | undefined
  // The body uses core, access, language and screens, which are declared further down. Awaiting
  // the import defers that use until `createApp` has run through, so they are assigned by then.
  const loadShop: () => Promise<Shop> = loadOnce(async () => {
    const { createShop } = await import('./shop.ts')
    shop = createShop(core, { access, language, screens, act })
    return shop
  })

  const late: LateParts = {
    loadShop,
    apply(...args) {
      if (!shop) throw new Error('No workspace is open')
      return shop.apply(...args)
    },
    render: () => render(),
    // `shell`, `access` and `screens` don't exist yet on this line. Passing `shell.navigate`
    // itself instead of an arrow function would throw a ReferenceError.
    navigate: (view, tab) => shell.navigate(view, tab),
    askApproval: (...args) => access.askApproval(...args),
    signOn: () => access.signOn(),
    shows: (key) => screens.shows(key),
    noteSessionEnd: (error) => access.noteSessionEnd(error),
    afterSync: () => shop?.afterSync(),
    queued: (command) => shop?.queued(command),
  }
  const core = createCore(platform, late)
  const { client, identity, motion, sheets, cart, resetBasket } = core
  const { page, toast, showError, errorText } = client

  const access = createAccess(core, loadShop)
  const language = createLanguage(client, { document, locked: identity.locked })
  const shell = createShellActions(client, {
    document,
    motion,
    leaveModal: sheets.leaveModal,
    isTill: () => identity.profile() === 'till',
  })
  const backup = createBackup(client, { document, storage: platform.storage, resetBasket })
  const screens = createScreens(client, core.slots)
  screens.add({ parts: [language, shell, access, backup] })

  /** Runs an action without its button, as when one screen leads to another's. */
  function act(action: string, data: DOMStringMap = {}): void {
    // This button never enters the page. It only carries `data` to the action: `{ id: '7' }`
    // arrives as `data-id="7"`.
    const button = document.createElement('button')
    Object.assign(button.dataset, data)
    void screens.act(action, button).catch(showError)
  }

  function render(): void {
    if (shop) {
      shop.render()
      return
    }
    language.applyLanguage()
    access.renderLogin()
  }

  ignoreStrayTaps(document, motion)
  installEvents({
    document,
    page,
    sheets,
    screens,
    // Without a loaded shop nothing is intercepted, and the action takes its normal course.
    interceptAction: (action, element) => shop?.interceptAction(action, element) ?? false,
    toast: (text) => toast(text, { error: true }),
    errorText,
    showError,
    afterAction: cart.scheduleSave,
  })
  installPinPad(document)
  installKit(document)
  // Read at each call, since the envelope may arrive or change later. IDR stands in while there is
  // no envelope or no currency in it.
  configureKit({ currency: () => client.envelope?.state.settings.currency || 'IDR' })
  // Capturing on the window lets this handler see a scan before listeners further down the tree.
  document.defaultView?.addEventListener('tobrena-barcode', access.enrollScanned, { capture: true })

  const handleBack = createBackButton({
    document,
    page,
    sheets,
    isLocked: () => !client.envelope || identity.locked(),
    fallbackView: identity.fallbackView,
    showReplacement() {
      // Looks for an extension that belongs to the current view but isn't shown, and shows it. The
      // result tells the caller whether there was one.
      const replacement = core.extensions.at('page').find(({ key, isShown }) => key === page.view && !isShown())
      replacement?.show()
      return replacement !== undefined
    },
    act: (action, id = '') => act(action, { id }),
  })
  if (document.defaultView && !platform.bridge.native())
    followBrowserBack(document.defaultView, handleBack, () => sheets.hasUnsaved() || hasUnsavedPage(document))
  const start = createStart(core, { ...startDeps, loadShop, applyLanguage: language.applyLanguage })
  /** True if reloading the page would lose nothing. */
  const isAtRest = () => !sheets.modalOpen() && cart.isStored()
  return { client, screens, extensions: core.extensions, start, loadShop, handleBack, isAtRest }
}
