import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { buildCatalogSnapshot } from '../../shared/state/snapshot.ts'
import { receiptPrefix } from '../../shared/wire/receipt-prefix.ts'
import type { AskApproval } from '../access/approval-sheet.ts'
import { isPickup, resetBasket } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { createErrorText } from '../client/error-text.ts'
import { createIdentity } from '../client/identity.ts'
import { isServerSilent, markServerReachable, markServerUnreachable, setSyncStatus } from '../client/network.ts'
import { setMenuOpen } from '../client/on-screen.ts'
import { createPageMemory, enterWorkspace, type PageMemory } from '../client/page-memory.ts'
import { createSlotRegistry } from '../client/slots.ts'
import type { Apply } from '../device/engine-rules.ts'
import type { Envelope } from '../device/envelope.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { createPhotoSrc } from '../device/media.ts'
import { randomId } from '../device/random-id.ts'
import { reportGrant } from '../device/report-access.ts'
import type { EnvelopeStorage } from '../device/store/storage.ts'
import { isSameWorkspace, type WindowChannel } from '../device/store/writes.ts'
import { createSync } from '../device/sync/sync.ts'
import type { ServerError, ServerRequest, Transport } from '../device/transport.ts'
import { formatMoney, t } from '../i18n.ts'
import { createMotion } from '../shell/motion.ts'
import { createNotices } from '../shell/notices.ts'
import type { Host } from '../shell/pages.ts'
import { createSheets } from '../shell/sheets.ts'
import { createDispatcher } from './dispatch.ts'
import { createExtensions } from './extensions.ts'
import { createCartSaver } from './saved-basket.ts'

const SELLING_PAGES: readonly string[] = ['pos', 'floor', 'tickets']

/** A till syncs twice a minute, and in the background once. */
const RECENT_ANSWER_MS = 90_000

/** The environment of the client: a browser window, the Android app, or a test. */
export interface Platform {
  page: Document
  host: Host
  bridge: Bridge
  storage: EnvelopeStorage
  transport: Transport
  /** Address of the shop server. Empty if it also serves this page. */
  apiUrl(): string
  online(): boolean
  preferences: Storage | undefined
  channel: WindowChannel | null
}

/** Provided by parts that are created after the core. */
export interface LateParts {
  /** Loads the code for working with a workspace. */
  loadShop(): Promise<unknown>
  apply: Apply
  render(): void
  navigate(view: string, tab?: string): void
  askApproval: AskApproval
  signOn(): Promise<void>
  /** True if the page has a screen. */
  shows(page: string): boolean
  /** If the error means that the session has ended, remembers that and returns true: the sign-in must be shown. */
  noteSessionEnd(error: unknown): boolean
  /** Called after each sync, even a failed one, and after writes by another window. */
  afterSync(): void
  /** Called after a command was stored and queued. */
  queued(command: ClientCommand): void
}

export function createCore(platform: Platform, late: LateParts) {
  const { transport, bridge } = platform
  const storage: EnvelopeStorage = {
    ...platform.storage,
    load: () => late.loadShop().then(platform.storage.load),
    update: (...args) => late.loadShop().then(() => platform.storage.update(...args)),
  }
  const now = () => new Date().toISOString()
  const uid = () => randomId('web')
  const page: PageMemory = createPageMemory()
  let workspace: Envelope | null = null

  const envelope = () => workspace
  const extensions = createExtensions((plugin) => pluginActive(workspace?.state ?? {}, plugin, page.activeStore))
  const hidden: Client['hidden'] = (kind, id) => extensions.at('hides').some((hides) => hides(kind, id))
  /** True if the till's page is open, and no replacement is shown in its place. */
  const tillShown = () =>
    page.view === 'pos' && !extensions.at('page').some(({ key, isShown }) => key === 'pos' && isShown())
  const motion = createMotion(platform.page)
  const sheets = createSheets(platform.page, motion)
  const identity = createIdentity({
    page,
    envelope,
    host: platform.host,
    preferences: platform.preferences,
    hasScreen: (key) => late.shows(key) && !hidden('page', key),
    showsAllSurfaces: () => extensions.at('everywhere').some((isSo) => isSo()),
  })
  const errorText = createErrorText({
    state: () => workspace?.state ?? null,
    maySetUp: () => workspace !== null && identity.canView('settings'),
    isSelling: () => SELLING_PAGES.includes(page.view),
    isPickup: () => isPickup(page),
    isTill: () => workspace?.principal?.kind === 'device',
  })
  const toast = createNotices(platform.page, motion, showError)
  const photoSrc = createPhotoSrc({ native: bridge.native, apiBase: platform.apiUrl })

  function showError(error: unknown): void {
    console.error(error)
    toast(errorText(error), { error: true })
  }

  /** Closes a phone's menu first, because it covers the whole screen. */
  const showModal: Client['showModal'] = (...sheet) => {
    if (page.navOpen) {
      setMenuOpen(page, false)
      late.render()
      motion.navOut()
    }
    sheets.showModal(...sheet)
  }

  transport.setReportGrant(() => reportGrant(client)?.grant)
  const request: ServerRequest = async (method, path, body, options) => {
    try {
      const answer = await transport.request(method, path, body, platform.apiUrl(), options)
      markServerReachable(page)
      return answer
    } catch (error) {
      const { status } = error as ServerError
      const isNewlySignedOut = !page.signedOut && status === 401
      if (status === undefined) markServerUnreachable(page)
      else markServerReachable(page, page.signedOut || isNewlySignedOut)
      if (late.noteSessionEnd(error) || (isNewlySignedOut && identity.locked())) setTimeout(late.render)
      throw error
    }
  }

  const syncer = createSync({
    storage,
    request,
    getEnvelope: envelope,
    setEnvelope: (next) => {
      const previous = workspace
      workspace = next
      // Another window may have opened another shop, where the basket and PIN must not be used.
      if (!next || !previous || !isSameWorkspace(next, previous)) leaveWorkspace(next?.state)
      else cart.followWorkspace(previous, next)
    },
    apply: late.apply,
    buildSnapshot: buildCatalogSnapshot,
    keepVersions: () => [page.basketCatalogVersion],
    onStatus: ({ running, lastError }) => {
      setSyncStatus(page, running, lastError)
      if (!running) loadMissedWrite()
      platform.page.documentElement.dataset.sync = running ? 'running' : 'idle'
      // A tablet that wakes up would still show the lock screen of last evening.
      if (running && identity.locked() && !client.isServerOnline()) late.render()
    },
    onRender: () => late.afterSync(),
    onError: showError,
    onExternalWrite: () => void loadOtherWindow(),
    toast,
    errorText,
    now,
    // Any sheet may be a payment, a refund or a count.
    isPaying: () => sheets.modalOpen() || extensions.at('session').some((watcher) => watcher.holdsMoney?.()),
    channel: platform.channel,
  })

  function startNewBasket(): void {
    resetBasket(page)
    cart.freeze(false)
  }

  /** Clears what belongs to the previous workspace. */
  function leaveWorkspace(next?: State): void {
    startNewBasket()
    enterWorkspace(page, next)
  }

  /** Another window wrote during a command or sync of this one. */
  let hasMissedWrite = false

  /** Loads what another window wrote. Deferred during a command or sync, which reads the stored copy anyway. */
  async function loadOtherWindow(): Promise<void> {
    hasMissedWrite = page.busy || page.syncRunning
    if (hasMissedWrite) return
    try {
      // Permissions may have changed, too.
      if (await syncer.refresh()) late.afterSync()
    } catch {
      // The next write or sync reads it anyway.
    }
  }

  function loadMissedWrite(): void {
    if (hasMissedWrite) void loadOtherWindow()
  }

  const { persist } = syncer
  const sync = (manual = true) => syncer.sync(manual)
  const cart = createCartSaver({ page, envelope, hasTill: identity.hasTill, persist, showError, toast })
  /** No other device learns now of what is stored here. */
  const alone = () => (client.networkDown() || isServerSilent(page)) && !syncer.inRoom()
  const dispatcher = createDispatcher({
    page,
    envelope,
    identity,
    enqueue: syncer.enqueue,
    keepRefused: syncer.keepRefused,
    apply: late.apply,
    askApproval: (...args) => late.askApproval(...args),
    signOn: () => late.signOn(),
    freezeCart: cart.freeze,
    receiptPrefix: () => receiptPrefix(workspace),
    sync,
    online: platform.online,
    alone,
    clockError: () => transport.clockError(),
    uid,
    now,
  })

  const command: Client['command'] = async (...args) => {
    try {
      const record = await dispatcher.command(...args)
      if (!args[2]?.rehearse) late.queued(record)
      return record
    } catch (error) {
      // The error may be due to a change by another window.
      hasMissedWrite = true
      throw error
    } finally {
      loadMissedWrite()
    }
  }

  const client: Client = {
    get envelope() {
      return workspace
    },
    get state(): State {
      if (!workspace) throw new Error('No workspace is open')
      return workspace.state
    },
    page,
    t,
    money: (amount) => formatMoney(amount, { currency: workspace?.state.settings.currency || 'IDR' }),
    command,
    errorText,
    render: () => late.render(),
    navigate(view, tab) {
      for (const { key, hide } of extensions.at('page')) if (key === view) hide?.()
      late.navigate(view, tab)
    },
    showModal,
    closeModal: sheets.closeModal,
    toast,
    showError,
    persist,
    sync,
    request,
    networkDown: () => workspace?.demo !== true && (!platform.online() || page.serverUnreachable),
    isServerOnline: () => workspace?.demo === true || Date.now() - page.answeredAt < RECENT_ANSWER_MS,
    actor: identity.actor,
    roleId: identity.roleId,
    role: identity.role,
    can: identity.can,
    canView: identity.canView,
    hidden,
    homeView: identity.homeView,
    currentShift: identity.currentShift,
    mediaSrc: (url) => photoSrc(url ?? ''),
    uid,
    now,
  }

  return {
    client,
    platform,
    identity,
    motion,
    extensions,
    tillShown,
    slots: createSlotRegistry(extensions, () => ({ state: client.state, storeId: page.activeStore })),
    sheets,
    syncer,
    alone,
    cart,
    /** Opens the workspace that was stored on this device. */
    open(next: Envelope | null): void {
      workspace = next
    },
    /** For the next customer. */
    resetBasket: startNewBasket,
  }
}

export type Core = ReturnType<typeof createCore>
