import { installPinPad } from '../access/pin-pad.ts'
import { createActionRegistry } from '../shell/actions.ts'
import { createBackButton } from '../shell/back-button.ts'
import { createBackup } from '../shell/backup.ts'
import { createChrome } from '../shell/chrome.ts'
import { ignoreStrayTaps } from '../shell/double-tap.ts'
import { installEvents } from '../shell/events.ts'
import { createShellActions } from '../shell/shell-actions.ts'
import { createSyncSheet } from '../shell/sync-sheet.ts'
import { reasonChange, reasonInput } from '../till/reasons.ts'
import { createScrollKeeper } from '../till/scroll.ts'
import { configureKit, installKit } from '../ui/money-field.ts'
import { createAccess } from './access.ts'
import type { ActionTable } from './client.ts'
import { createCore, type LateParts, type Platform } from './core.ts'
import { createLanguage } from './language.ts'
import { createRender, type Renderers } from './render.ts'
import { createStart, type StartDeps } from './start.ts'
import { createTill } from './till.ts'

/** The whole client, put together once a page. It wires and decides nothing. */
export function createApp(platform: Platform, asked: Pick<StartDeps, 'asked' | 'registerWorker'>) {
  const { page } = platform
  const late: LateParts = {
    render: () => render(),
    navigate: (view, tab) => shell.navigate(view, tab),
    askApproval: (needs) => access.askApproval(needs),
    shows: (key) => key in renderers,
    sessionEnded: (error) => access.sessionEnded(error),
    synced: () => void access.revokeStaleGrants().then(render),
  }
  const core = createCore(platform, late)
  const { client, identity, sheets, cart, resetBasket } = core
  const { toast, showError, errorText } = client
  const memory = client.page

  const registry = createActionRegistry(() => ({
    state: client.envelope?.state ?? null,
    storeId: memory.activeStore,
  }))
  const access = createAccess(core)
  const language = createLanguage(client, { page, locked: identity.locked })
  const shell = createShellActions(client, { page })
  const backup = createBackup(client, { page, resetBasket })
  const syncSheet = createSyncSheet(client, { page, syncer: core.syncer, verifyStaffPin: access.verifyStaffPin })
  const till = createTill(core, registry.has)
  const { basket, reasons, discounts, shifts, pos, receipts, checkout, refunds, sales, cash } = till

  const renderers: Renderers = {
    pos: pos.renderPos,
    tickets: sales.renderTickets,
    sales: sales.renderSales,
    shifts: shifts.renderShifts,
  }
  const render = createRender(core, {
    renderers,
    chrome: createChrome(client, identity),
    applyLanguage: language.applyLanguage,
    signIn: access.renderLogin,
    signInBlocked: access.signInBlocked,
    deviceLock: access.renderDeviceLock,
    keepScroll: createScrollKeeper(page, memory).keepScroll,
  })

  const tables: readonly ActionTable[] = [
    shell.actions,
    access.actions,
    syncSheet.actions,
    backup.actions,
    pos.actions,
    basket.actions,
    reasons.actions,
    discounts.actions,
    checkout.actions,
    refunds.actions,
    receipts.actions,
    sales.actions,
    shifts.actions,
    cash.actions,
  ]
  for (const table of tables) registry.register('core', table)

  ignoreStrayTaps(page)
  installEvents({
    page,
    memory,
    registry,
    sheets,
    forms: { ...access.forms, ...shifts.events.forms },
    input: [
      { on: '#search', run: pos.onSearch },
      ...checkout.input,
      ...refunds.input,
      ...discounts.input,
      ...reasonInput,
      ...shifts.events.input,
    ],
    change: [
      { on: '[data-language-select]', run: (field) => language.chooseDeviceLanguage(field.value) },
      ...checkout.change,
      ...discounts.change,
      ...reasonChange,
      ...shifts.events.change,
      ...cash.events.change,
    ],
    focus: [...checkout.focus, ...shifts.events.focus],
    enter: [{ on: '#search', run: pos.onSearchEnter }, ...shifts.events.enter],
    toast: (text) => toast(text, { error: true }),
    errorText,
    showError,
    changed: cart.schedule,
  })
  installPinPad(page)
  installKit(page)
  configureKit({ currency: () => client.envelope?.state.settings.currency || 'IDR' })
  page.defaultView?.addEventListener('tobrena-barcode', access.enrollScanned)

  const handleBack = createBackButton({
    page,
    memory,
    sheets,
    closed: () => !client.envelope || identity.locked(),
    fallbackView: identity.fallbackView,
    act: (action, id = '') => {
      const button = page.createElement('button')
      button.dataset.id = id
      void Promise.resolve(registry.dispatch(action, button)).catch(showError)
    },
  })
  const start = createStart(core, { ...asked, applyLanguage: language.applyLanguage })
  return { client, start, handleBack }
}
