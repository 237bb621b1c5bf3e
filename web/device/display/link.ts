import { createNotes } from '../notes.ts'
import { randomId } from '../random-id.ts'
import { type ServerRequest, withParams } from '../transport.ts'
import { SIGN_EVENT, type SignDetail } from './ask.ts'
import { displayPanel, type PairedDisplay, type Pairing } from './panel.ts'
import { createSignRequests } from './sign-requests.ts'
import { type DisplaySnapshot, LINK_KEY, type Thanks } from './snapshot.ts'

/** The till's side of customer displays: pairs them, and publishes what they show. */

/** Stores which window of this till the display shows. */
const WINDOW_KEY = 'tobrena-display-window'

const PUBLISH_MS = 120
/** Shows the display that the till is running. */
const HEARTBEAT_MS = 15_000
const PAID_MS = 45_000
const LIST_POLL_MS = 3_000

interface Audience {
  displays?: unknown
  pending?: unknown
}

export interface DisplayLinkDeps {
  request: ServerRequest
  store: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> | undefined
  page: Document
  snapshot(): DisplaySnapshot
  tillId(): string
  storeId(): string
  /** False in a demo or in training, of which nothing may leave the till. */
  enabled(): boolean
  /** False in the office, which only pairs displays. */
  sells: boolean
  render(): void
  showError(error: unknown): void
  /** The address that opens a display with this code. */
  displayUrl(code: string, server?: string): string
}

export function createDisplayLink(deps: DisplayLinkDeps) {
  const { request, page } = deps
  const notes = createNotes(deps.store)
  const windowId = randomId('window')
  let lastSnapshotText = ''
  let lastSent: { text: string; at: number } | null = null
  let isSending = false
  let isQueued = false
  let updateTimer: ReturnType<typeof setTimeout> | undefined
  let thanks: Thanks | null = null
  let thanksTimer: ReturnType<typeof setTimeout> | undefined
  let pairing: Pairing | null = null
  /** Null until the server has answered. */
  let displays: readonly PairedDisplay[] | null = null
  /** The till whose displays these are. Another shop on this device has another till. */
  let listedTillId = ''
  let isWatching = false

  /** True while this till has a display, or a code for one. Stored, since another window may have paired it. */
  const active = () => notes.read(LINK_KEY) === '1'
  const setActive = (on: boolean) => notes.write(LINK_KEY, on ? '1' : null)

  /** The display shows the window that changed last. Returns whether that is this one. */
  function claimDisplay(snapshotText: string): boolean {
    if (snapshotText !== lastSnapshotText) notes.write(WINDOW_KEY, windowId)
    lastSnapshotText = snapshotText
    return (notes.read(WINDOW_KEY) ?? windowId) === windowId
  }

  // ---------- publishing ----------

  /** Publishes soon, with all changes until then. */
  function update(): void {
    if (updateTimer || !active()) return
    updateTimer = setTimeout(() => {
      updateTimer = undefined
      void publish()
    }, PUBLISH_MS)
  }

  function currentSnapshot(): DisplaySnapshot {
    const snapshot = deps.snapshot()
    // The next sale has begun.
    if (snapshot.phase === 'basket' || snapshot.phase === 'payment') thanks = null
    const sign = signing.textToSign()
    return sign ? { ...snapshot, phase: 'sign', sign } : snapshot
  }

  async function send(snapshot: DisplaySnapshot, text: string): Promise<void> {
    const formerPairing = pairing
    try {
      const body = { tillId: deps.tillId(), storeId: deps.storeId(), snapshot }
      const { displays, pending } = (await request('POST', '/api/display/publish', body)) as Audience
      lastSent = { text, at: Date.now() }
      // Without displays or a valid code, publishing stops. A code that was requested meanwhile is newer than this
      // answer.
      if (displays || pending || pairing !== formerPairing) return
      setActive(false)
      pairing = null
    } catch {
      // The next change or heartbeat sends it again.
      lastSent = null
    }
  }

  async function publish(forced = false): Promise<void> {
    if (!deps.sells || !active() || !deps.enabled()) return
    if (isSending) {
      isQueued = true
      return
    }
    const snapshot = currentSnapshot()
    const text = JSON.stringify(snapshot)
    if (!claimDisplay(text)) return
    if (!forced && lastSent?.text === text && Date.now() - lastSent.at < HEARTBEAT_MS) return
    isSending = true
    await send(snapshot, text)
    isSending = false
    if (!isQueued) return
    isQueued = false
    void publish()
  }

  /** Shows the payment and its change for a while, or until the next sale. */
  function paid(sale: Thanks): void {
    // A practice sale would be shown once the training ends.
    if (!deps.enabled()) return
    thanks = { paid: sale.paid, change: Math.max(0, sale.change) }
    clearTimeout(thanksTimer)
    thanksTimer = setTimeout(() => {
      thanks = null
      update()
    }, PAID_MS)
    update()
  }

  const signing = createSignRequests({
    request,
    tillId: deps.tillId,
    isReady: () => deps.sells && active() && deps.enabled(),
    onChange() {
      lastSent = null
      void publish(true)
    },
  })

  // ---------- pairing ----------

  /**
   * If a display was added, it has used the shown code, which goes. With `isNewCode`, the code stays: that display has
   * used an earlier one.
   */
  async function loadList(isNewCode = false): Promise<void> {
    const path = withParams('/api/display/list', { tillId: deps.tillId() })
    const answer = (await request('GET', path)) as Audience & { items?: PairedDisplay[] }
    const { items = [] } = answer
    // A display has used the code.
    if (!isNewCode && displays && items.length > displays.length) pairing = null
    displays = items
    if (answer.displays || answer.pending) setActive(true)
  }

  const isPanelShown = () => page.querySelector('[data-display-panel]') !== null

  /** Checks until a display has used the code, while the panel is open. */
  function watchPairing(): void {
    if (isWatching) return
    isWatching = true
    setTimeout(async () => {
      isWatching = false
      if (!pairing || !isPanelShown()) return
      await loadList().catch(() => undefined)
      deps.render()
      watchPairing()
    }, LIST_POLL_MS)
  }

  /** Requests a code, which pairs another display. */
  async function pair(): Promise<void> {
    const body = { tillId: deps.tillId(), storeId: deps.storeId() }
    pairing = (await request('POST', '/api/display/pair', body)) as Pairing
    setActive(true)
    lastSent = null
    await loadList(true).catch(() => undefined)
    deps.render()
    void publish(true)
    watchPairing()
  }

  async function refresh(): Promise<void> {
    await loadList()
    deps.render()
  }

  async function revoke(id: string): Promise<void> {
    await request('DELETE', `/api/display/${encodeURIComponent(id)}`)
    await refresh()
  }

  const actions: Readonly<Record<string, (id: string) => Promise<void>>> = { pair, refresh, revoke }

  async function handleClick(event: Event): Promise<void> {
    const button = (event.target as Element | null)?.closest<HTMLButtonElement>('[data-display-action]')
    const { displayAction = '', id = '' } = button?.dataset ?? {}
    const action = actions[displayAction]
    if (!button || !action || button.disabled) return
    button.disabled = true
    try {
      await action(id)
    } catch (error) {
      deps.showError(error)
    } finally {
      button.disabled = false
    }
  }

  function panel() {
    if (!deps.enabled()) return displayPanel(null)
    if (listedTillId !== deps.tillId()) {
      listedTillId = deps.tillId()
      displays = null
      pairing = null
      refresh().catch(() => undefined)
    }
    const validPairing = pairing && Date.parse(pairing.expiresAt) > Date.now() ? pairing : null
    if (validPairing) watchPairing()
    return displayPanel({
      displays: displays ?? [],
      pairing: validPairing && { ...validPairing, url: deps.displayUrl(validPairing.code, validPairing.server) },
    })
  }

  page.addEventListener('click', (event) => void handleClick(event))
  page.defaultView?.addEventListener(SIGN_EVENT, (event) =>
    signing.handleRequest((event as CustomEvent<SignDetail>).detail),
  )
  page.defaultView?.addEventListener('pagehide', () => {
    if (notes.read(WINDOW_KEY) === windowId) notes.write(WINDOW_KEY, null)
  })
  setInterval(() => void publish(true), HEARTBEAT_MS)

  return { update, panel, paid, paidInfo: () => thanks, active }
}

export type DisplayLink = ReturnType<typeof createDisplayLink>
