import { installPinPad } from '../access/pin-pad.ts'
import { createBackButton, followBrowserBack } from '../shell/back-button.ts'
import { createBackup } from '../shell/backup.ts'
import { ignoreStrayTaps } from '../shell/double-tap.ts'
import { installEvents } from '../shell/events.ts'
import { createShellActions } from '../shell/shell-actions.ts'
import { configureKit, installKit } from '../ui/money-field.ts'
import { createAccess } from './access.ts'
import { createCore, type LateParts, type Platform } from './core.ts'
import { createLanguage } from './language.ts'
import { broughtOnce, latePart } from './late-part.ts'
import { createScreens } from './screens.ts'
import type { Shop } from './shop.ts'
import { createStart, type StartDeps } from './start.ts'

/**
 * Puts the client together, once for each load of the page: it wires, and decides nothing. The code that works with a shop's data
 * comes as a file of its own (`shop.ts`), so that a new device on a slow network can sign in meanwhile.
 */
export function createApp(platform: Platform, asked: Pick<StartDeps, 'asked' | 'registerWorker' | 'opened'>) {
  const { page } = platform
  let shop: Shop | undefined
  const bringShop: () => Promise<Shop> = broughtOnce(async () => {
    const { createShop } = await latePart(import('./shop.ts'))
    shop = createShop(core, { access, language, screens, act })
    return shop
  })

  const late: LateParts = {
    bringShop,
    apply(...given) {
      if (!shop) throw new Error('No workspace is open')
      return shop.apply(...given)
    },
    render: () => render(),
    navigate: (view, tab) => shell.navigate(view, tab),
    askApproval: (...asked) => access.askApproval(...asked),
    signOn: () => access.signOn(),
    shows: (key) => screens.shows(key),
    sessionEnded: (error) => access.sessionEnded(error),
    afterSync: () => shop?.afterSync(),
    queued: (command) => shop?.queued(command),
  }
  const core = createCore(platform, late)
  const { client, identity, motion, sheets, cart, resetBasket } = core
  const { toast, showError, errorText } = client
  const memory = client.page

  const access = createAccess(core, bringShop)
  const language = createLanguage(client, { page, locked: identity.locked })
  const shell = createShellActions(client, {
    page,
    motion,
    leaveModal: sheets.leaveModal,
    isTill: () => identity.profile() === 'till',
  })
  const backup = createBackup(client, { page, storage: platform.storage, resetBasket })
  const screens = createScreens(client, core.slots)
  screens.add({ parts: [language, shell, access, backup] })

  /** Taps a button that isn't on screen: some ways lead through another screen's action. */
  function act(action: string, data: DOMStringMap = {}): void {
    const button = page.createElement('button')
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

  ignoreStrayTaps(page, motion)
  installEvents({
    page,
    memory,
    sheets,
    screens,
    blocks: (action, element) => shop?.blocks(action, element) ?? false,
    toast: (text) => toast(text, { error: true }),
    errorText,
    showError,
    changed: cart.schedule,
  })
  installPinPad(page)
  installKit(page)
  configureKit({ currency: () => client.envelope?.state.settings.currency || 'IDR' })
  page.defaultView?.addEventListener('tobrena-barcode', access.enrollScanned, { capture: true })

  const handleBack = createBackButton({
    page,
    memory,
    sheets,
    closed: () => !client.envelope || identity.locked(),
    fallbackView: identity.fallbackView,
    uncover() {
      const before = core.adds.to('page').find(({ key, covers }) => key === memory.view && !covers())
      before?.cover()
      return before !== undefined
    },
    act: (action, id = '') => act(action, { id }),
  })
  if (page.defaultView && !platform.bridge.native()) followBrowserBack(page.defaultView, handleBack, sheets.holdsTyped)
  const start = createStart(core, { ...asked, bringShop, applyLanguage: language.applyLanguage })
  /** Whether the page can be loaded again without losing anything. */
  const isAtRest = () => !sheets.modalOpen() && cart.isStored()
  return { client, screens, adds: core.adds, start, bringShop, handleBack, isAtRest }
}
