/*
 * Puts the app together around one till, which is created first because the sync sheet, the
 * subjects and the chrome all take something from it. Screens are registered next, and drawing is
 * set up last. Subjects hang extra content on `core.extensions`; the chrome and the render step
 * look it up when they run, so neither needs to import a subject. The returned object lets the
 * caller draw, pass actions through the till's checks, and report a finished sync or a queued
 * command.
 */
import type { ClientCommand } from '../../shared/state/command.ts'
import { demoShop } from '../access/demo-shop.ts'
import { applyOnDevice } from '../client/apply-on-device.ts'
import { hashPin } from '../device/pin-crypto.ts'
import { createFirstRunGate } from '../setup/first-run-gate.ts'
import { createChrome } from '../shell/chrome.ts'
import { createSyncSheet } from '../shell/sync-sheet.ts'
import { createScrollKeeper } from '../till/scroll.ts'
import type { createAccess } from './access.ts'
import type { Core } from './core.ts'
import { createDrawQueue } from './draw-queue.ts'
import type { createLanguage } from './language.ts'
import { createRender } from './render.ts'
import type { Screens } from './screens.ts'
import * as subjects from './subjects/index.ts'
import { loadItemPanel } from './subjects/office.ts'
import type { Subject } from './subjects/subject.ts'
import { createTill, type TillServices } from './subjects/till.ts'

interface ShopDeps {
  access: ReturnType<typeof createAccess>
  language: ReturnType<typeof createLanguage>
  screens: Screens
  act: TillServices['act']
}

/** Creates everything that needs a shop's data: its rules, and the screens of till and office. */
export function createShop(core: Core, { access, language, screens, act }: ShopDeps) {
  const { client, identity, motion, sheets, platform } = core
  const { page } = platform
  const till = createTill(core, {
    act,
    askApproval: access.askApproval,
    verifyStaffPin: access.verifyStaffPin,
    // The item panel's code is imported only when stock is asked for, and a failed import is shown
    // as an error.
    showStock: (id) => void loadItemPanel(core).then(({ showItem }) => showItem(id), client.showError),
  })
  const { askReason } = till.reasons
  const syncSheet = createSyncSheet(client, { ...access, askReason, payOut: till.payOut, page, syncer: core.syncer })

  screens.add({ parts: [syncSheet, ...till.screens] })
  for (const subject of Object.values<Subject>(subjects)) {
    // Calling a subject also registers its extensions, so it has to run even if it returns no
    // screens.
    for (const screen of subject(core, till)) {
      if (screen.load) screens.addLate(screen)
      else screens.add(screen)
    }
  }
  // Belongs after the loop, when every subject has handed in its screens. The onboarding steps
  // join later, once their import is done.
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
      banners: () => core.extensions.at('banner').map((draw) => draw()),
      topBar: () => core.extensions.at('topBar').map((draw) => draw()),
      // The first extension that returns a non-empty name wins, so the order of registration
      // decides between two.
      navLabel: (id) =>
        core.extensions
          .at('navLabel')
          .map((name) => name(id))
          .find(Boolean),
      tillShown: core.tillShown,
    }),
    applyLanguage: language.applyLanguage,
    markTraining: till.training.apply,
    renderSignIn: access.renderLogin,
    isSessionEnded: access.isSessionEnded,
    renderDeviceLock: access.renderDeviceLock,
    closeAll: access.closeAll,
    keepScroll: createScrollKeeper(page, client.page).keepScroll,
    drawn() {
      motion.continueEntries()
      access.followEnrollLink()
      firstRun()
    },
  })

  // `render` is hoisted, so it can be passed before its declaration, and it reads `cancelDraw`
  // only when it runs.
  const { cancelDraw, drawAfterTyping } = createDrawQueue(page, render)

  function render(): void {
    // This draw does the work of one still waiting in the queue, so that one is dropped.
    cancelDraw()
    draw()
    const idle = !client.envelope || access.isSessionEnded() || identity.locked()
    for (const watcher of core.extensions.at('session')) watcher.afterRender?.({ idle })
  }

  if (page.defaultView) till.scan.installScans(page.defaultView)

  return {
    render,
    drawAfterTyping,
    apply: applyOnDevice,
    demoShop,
    startPrinting: till.hardware.start,
    // Returns true if the action must not go on now. Training is asked first: a blocked action is
    // refused and never reaches `openShiftFirst`, which otherwise gets a callback that runs the
    // same action with its data.
    interceptAction(action: string, { dataset }: HTMLElement): boolean {
      const blocked = till.training.blocks(action)
      if (blocked) till.training.refuse()
      return blocked || till.shifts.openShiftFirst(action, () => act(action, dataset))
    },
    afterSync() {
      // An open payment keeps its prices.
      if (!sheets.modalOpen()) till.basket.offerChanges()
      till.fleet.afterSync()
      till.news.showAnswers()
      sheets.updateAfterSync()
      for (const watcher of core.extensions.at('session')) watcher.afterSync?.()
      // Stale grants go first, so that the queued draw already shows the page without them.
      void access.revokeStaleGrants().then(() => drawAfterTyping())
      access.renewGrants().catch(console.error)
    },
    queued(command: ClientCommand) {
      till.basket.offerChanges()
      return till.production.handleCommand(command)
    },
  }
}

export type Shop = ReturnType<typeof createShop>
