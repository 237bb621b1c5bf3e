import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { buildCatalogSnapshot } from '../../shared/state/snapshot.ts'
import { receiptPrefix } from '../../shared/wire/receipt-prefix.ts'
import { isPickup, resetBasket } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { createErrorText } from '../client/error-text.ts'
import { createIdentity } from '../client/identity.ts'
import { markServerReachable, markServerUnreachable, setSyncStatus } from '../client/network.ts'
import { openMenu } from '../client/on-screen.ts'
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
import { createAdds } from './adds.ts'
import { createDispatcher } from './dispatch.ts'
import { createCartSaver } from './saved-basket.ts'

/** Where the goods of a sale are chosen. */
const SELLING: readonly string[] = ['pos', 'floor', 'tickets']

/** A till at work hears from its server twice a minute, and in the background once. */
const HEARD_LATELY = 90_000

/** What the client runs on: a browser window, the Android app, or a test. */
export interface Platform {
  page: Document
  host: Host
  bridge: Bridge
  storage: EnvelopeStorage
  transport: Transport
  /** Address of the shop server; empty when it serves this page. */
  apiUrl(): string
  online(): boolean
  preferences: Storage | undefined
  channel: WindowChannel | null
}

/** What the screens bring once they are made. */
export interface LateParts {
  /** Loads the code that works with a workspace, before one opens. */
  bringShop(): Promise<unknown>
  apply: Apply
  render(): void
  navigate(view: string, tab?: string): void
  askApproval(needs: unknown, author?: string, word?: string): Promise<Approval>
  signOn(): Promise<void>
  /** Whether a page has a screen. */
  shows(page: string): boolean
  /** A server that no longer knows this session: true when the sign-in must show. */
  sessionEnded(error: unknown): boolean
  /** A sync is over, however it ended, or another window wrote. */
  afterSync(): void
  /** A command of this till is stored, and on its way to the server. */
  queued(command: ClientCommand): void
}

export function createCore(platform: Platform, late: LateParts) {
  const { transport, bridge } = platform
  const storage: EnvelopeStorage = {
    ...platform.storage,
    load: () => late.bringShop().then(platform.storage.load),
    update: (...given) => late.bringShop().then(() => platform.storage.update(...given)),
  }
  const now = () => new Date().toISOString()
  const uid = () => randomId('web')
  const page: PageMemory = createPageMemory()
  let workspace: Envelope | null = null

  const envelope = () => workspace
  const adds = createAdds((plugin) => pluginActive(workspace?.state ?? {}, plugin, page.activeStore))
  const hidden: Client['hidden'] = (kind, id) => adds.to('hides').some((hides) => hides(kind, id))
  /** Whether the page shows the till itself, and nothing in its place. */
  const tillShown = () => page.view === 'pos' && !adds.to('page').some(({ key, covers }) => key === 'pos' && covers())
  const motion = createMotion(platform.page)
  const sheets = createSheets(platform.page, motion)
  const identity = createIdentity({
    page,
    envelope,
    host: platform.host,
    preferences: platform.preferences,
    hasScreen: (key) => late.shows(key) && !hidden('page', key),
    showsAllSurfaces: () => adds.to('everywhere').some((isSo) => isSo()),
  })
  const errorText = createErrorText({
    state: () => workspace?.state ?? null,
    maySetUp: () => workspace !== null && identity.canView('settings'),
    isSelling: () => SELLING.includes(page.view),
    isPickup: () => isPickup(page),
    isTill: () => workspace?.principal?.kind === 'device',
  })
  const toast = createNotices(platform.page, motion, showError)
  const photoSrc = createPhotoSrc({ native: bridge.native, apiBase: platform.apiUrl })

  function showError(error: unknown): void {
    console.error(error)
    toast(errorText(error), { error: true })
  }

  /** A phone's menu lies over the whole screen: a sheet that is opened from it takes its place. */
  const showModal: Client['showModal'] = (...sheet) => {
    if (page.navOpen) {
      openMenu(page, false)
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
      const isNews = !page.signedOut && status === 401
      if (status === undefined) markServerUnreachable(page)
      else markServerReachable(page, page.signedOut || isNews)
      if (late.sessionEnded(error) || (isNews && identity.locked())) setTimeout(late.render)
      throw error
    }
  }

  const syncer = createSync({
    storage,
    request,
    getEnvelope: envelope,
    setEnvelope: (next) => {
      const before = workspace
      workspace = next
      // Another window may have opened another shop: no basket and no PIN of the last one may count there.
      if (!next || !before || !isSameWorkspace(next, before)) leaveWorkspace(next?.state)
      else cart.follow(before, next)
    },
    apply: late.apply,
    buildSnapshot: buildCatalogSnapshot,
    keepVersions: () => [page.basketCatalogVersion],
    onStatus: ({ running, lastError }) => {
      setSyncStatus(page, running, lastError)
      if (!running) catchUp()
      platform.page.documentElement.dataset.sync = running ? 'running' : 'idle'
      // A tablet that wakes up in the morning still shows last evening, until it is drawn again.
      if (running && identity.locked() && !client.isServerOnline()) late.render()
    },
    onRender: () => late.afterSync(),
    onError: showError,
    onExternalWrite: () => void adoptOtherWindow(),
    toast,
    errorText,
    now,
    // Any sheet may be a payment, a refund, or the count of a drawer.
    isPaying: () => sheets.modalOpen() || adds.to('session').some((watcher) => watcher.holdsMoney?.()),
    channel: platform.channel,
  })

  function newBasket(): void {
    resetBasket(page)
    cart.freeze(false)
  }

  function leaveWorkspace(next?: State): void {
    newBasket()
    enterWorkspace(page, next)
  }

  /** Another window wrote while a command or a sync was under way here. */
  let missed = false

  /** Takes over what another window wrote. A command or a sync under way reads the stored copy anyway: this waits for it. */
  async function adoptOtherWindow(): Promise<void> {
    missed = page.busy || page.syncRunning
    if (missed) return
    try {
      // The other window may also have changed who may work here.
      if (await syncer.refresh()) late.afterSync()
    } catch {
      // The next write or sync reads the stored copy.
    }
  }

  function catchUp(): void {
    if (missed) void adoptOtherWindow()
  }

  const { persist } = syncer
  const sync = (manual = true) => syncer.sync(manual)
  const cart = createCartSaver({ page, envelope, persist, showError, toast })
  const dispatcher = createDispatcher({
    page,
    envelope,
    identity,
    enqueue: syncer.enqueue,
    keepRefused: syncer.keepRefused,
    apply: late.apply,
    askApproval: (...asked) => late.askApproval(...asked),
    signOn: () => late.signOn(),
    freezeCart: cart.freeze,
    receiptPrefix: () => receiptPrefix(workspace),
    sync,
    online: platform.online,
    alone: () => client.networkDown() && !syncer.inRoom(),
    clockError: () => transport.clockError(),
    uid,
    now,
  })

  const command: Client['command'] = async (...given) => {
    try {
      const sent = await dispatcher.command(...given)
      if (!given[2]?.rehearse) late.queued(sent)
      return sent
    } catch (error) {
      // The refusal may come from what another window did.
      missed = true
      throw error
    } finally {
      catchUp()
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
      for (const { key, open } of adds.to('page')) if (key === view) open?.()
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
    isServerOnline: () => workspace?.demo === true || Date.now() - page.answeredAt < HEARD_LATELY,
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
    adds,
    tillShown,
    slots: createSlotRegistry(adds, () => ({ state: client.state, storeId: page.activeStore })),
    sheets,
    syncer,
    cart,
    /** Takes over the workspace that this device stored. */
    open(next: Envelope | null): void {
      workspace = next
    },
    /** A new customer: the next saved copy is blank. */
    resetBasket: newBasket,
  }
}

export type Core = ReturnType<typeof createCore>
