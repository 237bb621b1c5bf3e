import { installPinPad } from '../access/pin-pad.ts'
import { hashPin } from '../device/pin-crypto.ts'
import { createFirstRunGate } from '../setup/first-run-gate.ts'
import { createBackButton, followBrowserBack } from '../shell/back-button.ts'
import { createBackup } from '../shell/backup.ts'
import { createChrome } from '../shell/chrome.ts'
import { ignoreStrayTaps } from '../shell/double-tap.ts'
import { installEvents } from '../shell/events.ts'
import { createShellActions } from '../shell/shell-actions.ts'
import { createSyncSheet } from '../shell/sync-sheet.ts'
import { createScrollKeeper } from '../till/scroll.ts'
import { configureKit, installKit } from '../ui/money-field.ts'
import { createAccess } from './access.ts'
import { createCore, type LateParts, type Platform } from './core.ts'
import { createLanguage } from './language.ts'
import { itemPanel, officeScreens } from './office.ts'
import { createRender } from './render.ts'
import type { Room } from './room.ts'
import * as rooms from './rooms/index.ts'
import { createScreens } from './screens.ts'
import { createStart, type StartDeps } from './start.ts'
import { createTill } from './till.ts'

/** The whole client, put together once a page. It wires and decides nothing. */
export function createApp(platform: Platform, asked: Pick<StartDeps, 'asked' | 'registerWorker'>) {
  const { page } = platform
  const late: LateParts = {
    render: () => render(),
    navigate: (view, tab) => shell.navigate(view, tab),
    askApproval: (needs) => access.askApproval(needs),
    shows: (key) => screens.shows(key),
    sessionEnded: (error) => access.sessionEnded(error),
    syncEnded: () => till.fleet.synced(),
    synced() {
      till.news.check()
      for (const watcher of core.adds.to('session')) watcher.synced?.()
      void access.revokeStaleGrants().then(render)
    },
    queued: (command) => till.production.after(command),
  }
  const core = createCore(platform, late)
  const { client, identity, motion, sheets, cart, resetBasket } = core
  const { toast, showError, errorText } = client
  const memory = client.page

  const access = createAccess(core)
  const language = createLanguage(client, { page, locked: identity.locked })
  const shell = createShellActions(client, { page, motion, leaveModal: sheets.leaveModal })
  const backup = createBackup(client, { page, storage: platform.storage, resetBasket })
  /** A tap that nobody made: some ways lead through another screen's button. */
  function act(action: string, data: DOMStringMap = {}): void {
    const button = page.createElement('button')
    Object.assign(button.dataset, data)
    void screens.act(action, button).catch(showError)
  }
  const till = createTill(core, {
    act,
    ...{ askApproval: access.askApproval, verifyStaffPin: access.verifyStaffPin },
    showStock: (id) => void itemPanel(core).then(({ showItem }) => showItem(id), showError),
  })

  const { askReason } = till.reasons
  const syncSheet = createSyncSheet(client, { ...access, askReason, page, syncer: core.syncer })

  const screens = createScreens(client, core.slots)
  screens.add({ parts: [language, shell, access, syncSheet, backup, ...till.screens] })
  for (const screen of officeScreens(core, till)) screens.addLate(screen)
  for (const room of Object.values<Room>(rooms)) {
    for (const screen of room.atOnce?.(core, till) ?? []) screens.add(screen)
    for (const screen of room.whenAsked?.(core, till) ?? []) screens.addLate(screen)
  }
  screens.assertComplete()
  const firstRun = createFirstRunGate(client, {
    modalOpen: sheets.modalOpen,
    async load() {
      const { createOnboarding } = await import('../setup/first-run.ts')
      const steps = createOnboarding(client, { ...language, page, hashPin })
      screens.add(steps)
      return steps
    },
  })
  const draw = createRender(core, {
    screens,
    chrome: createChrome(client, identity, {
      ...till,
      banners: () => core.adds.to('banner').map((draw) => draw()),
      topBar: () => core.adds.to('topBar').map((draw) => draw()),
      navLabel: (id) =>
        core.adds
          .to('navLabel')
          .map((name) => name(id))
          .find(Boolean),
      tillShown: core.tillShown,
    }),
    applyLanguage: language.applyLanguage,
    markTraining: till.training.apply,
    signIn: access.renderLogin,
    signInBlocked: access.signInBlocked,
    deviceLock: access.renderDeviceLock,
    keepScroll: createScrollKeeper(page, memory).keepScroll,
    drawn() {
      motion.carry()
      firstRun()
    },
  })

  function render(): void {
    draw()
    const idle = !client.envelope || access.signInBlocked() || identity.locked()
    for (const watcher of core.adds.to('session')) watcher.shown?.({ idle })
  }

  ignoreStrayTaps(page)
  installEvents({
    page,
    memory,
    sheets,
    screens,
    blocks(action) {
      const blocked = till.training.blocks(action)
      if (blocked) till.training.refuse()
      return blocked
    },
    toast: (text) => toast(text, { error: true }),
    errorText,
    showError,
    changed: cart.schedule,
  })
  installPinPad(page)
  installKit(page)
  configureKit({ currency: () => client.envelope?.state.settings.currency || 'IDR' })
  page.defaultView?.addEventListener('tobrena-barcode', access.enrollScanned)
  if (page.defaultView) till.scan.installScans(page.defaultView)

  const handleBack = createBackButton({
    page,
    memory,
    sheets,
    closed: () => !client.envelope || identity.locked(),
    fallbackView: identity.fallbackView,
    act: (action, id = '') => act(action, { id }),
  })
  if (page.defaultView && !platform.bridge.native()) followBrowserBack(page.defaultView, handleBack, sheets.holdsTyped)
  const start = createStart(core, {
    ...asked,
    applyLanguage: language.applyLanguage,
    startPrinting: till.hardware.start,
  })
  return { client, screens, adds: core.adds, start, handleBack }
}
