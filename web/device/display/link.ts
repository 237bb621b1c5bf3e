import { notesOf } from '../notes.ts'
import { randomId } from '../random-id.ts'
import { type ServerRequest, withParams } from '../transport.ts'
import { SIGN_EVENT, type SignDetail } from './ask.ts'
import { displayPanel, type PairedDisplay, type Pairing } from './panel.ts'
import { createSignRequests } from './sign-requests.ts'
import { type DisplaySnapshot, LINK_KEY, type Thanks } from './snapshot.ts'

/** The till's half of the customer display: it pairs screens, and publishes what they show. */

/** The window of this till that the customer sees. */
const WINDOW_KEY = 'tobrena-display-window'

const PUBLISH_MS = 120
/** By it the display knows that the till is alive. */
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
  /** A real shop is open. What is tried out in a demo or in training leaves no till. */
  enabled(): boolean
  /** This page rings up sales; the office only pairs. */
  sells: boolean
  render(): void
  showError(error: unknown): void
  /** Where a display opens with this code. */
  displayUrl(code: string, server?: string): string
}

export function createDisplayLink(deps: DisplayLinkDeps) {
  const { request, page } = deps
  const notes = notesOf(deps.store)
  const windowId = randomId('window')
  let seen = ''
  let last: { text: string; at: number } | null = null
  let sending = false
  let queued = false
  let soon: ReturnType<typeof setTimeout> | undefined
  let thanks: Thanks | null = null
  let thanksEnd: ReturnType<typeof setTimeout> | undefined
  let pairing: Pairing | null = null
  /** Null until the server has told them. */
  let displays: readonly PairedDisplay[] | null = null
  /** The till that they were asked for: the next shop on this device is another. */
  let askedFor = ''
  let watching = false

  /** Another window of this device may have paired it. */
  const active = () => notes.read(LINK_KEY) === '1'
  const setActive = (on: boolean) => notes.write(LINK_KEY, on ? '1' : null)

  /** Of two windows of a till, the customer sees the one that changed last. */
  function isShown(text: string): boolean {
    if (text !== seen) notes.write(WINDOW_KEY, windowId)
    seen = text
    return (notes.read(WINDOW_KEY) ?? windowId) === windowId
  }

  // ---------- what the customer sees ----------

  /** However many changes come at once, one picture of them goes out. */
  function update(): void {
    if (soon || !active()) return
    soon = setTimeout(() => {
      soon = undefined
      void publish()
    }, PUBLISH_MS)
  }

  function current(): DisplaySnapshot {
    const snapshot = deps.snapshot()
    // The next customer is being served.
    if (snapshot.phase === 'basket' || snapshot.phase === 'payment') thanks = null
    const sign = signing.text()
    return sign ? { ...snapshot, phase: 'sign', sign } : snapshot
  }

  async function send(snapshot: DisplaySnapshot, text: string): Promise<void> {
    const before = pairing
    try {
      const body = { tillId: deps.tillId(), storeId: deps.storeId(), snapshot }
      const { displays, pending } = (await request('POST', '/api/display/publish', body)) as Audience
      last = { text, at: Date.now() }
      // A code that was asked for meanwhile is news to this answer.
      if (displays || pending || pairing !== before) return
      setActive(false)
      pairing = null
    } catch {
      // The display says that it waits; the next change, or the next beat, sends all of it.
      last = null
    }
  }

  async function publish(forced = false): Promise<void> {
    if (!deps.sells || !active() || !deps.enabled()) return
    if (sending) {
      queued = true
      return
    }
    const snapshot = current()
    const text = JSON.stringify(snapshot)
    if (!isShown(text)) return
    if (!forced && last?.text === text && Date.now() - last.at < HEARTBEAT_MS) return
    sending = true
    await send(snapshot, text)
    sending = false
    if (!queued) return
    queued = false
    void publish()
  }

  function paid(sale: Thanks): void {
    thanks = { paid: sale.paid, change: Math.max(0, sale.change) }
    clearTimeout(thanksEnd)
    thanksEnd = setTimeout(() => {
      thanks = null
      update()
    }, PAID_MS)
    update()
  }

  const signing = createSignRequests({
    request,
    tillId: deps.tillId,
    ready: () => deps.sells && active() && deps.enabled(),
    changed() {
      last = null
      void publish(true)
    },
  })

  // ---------- pairing ----------

  /** A new code is still free, whoever took the one before. */
  async function loadList(isNewCode = false): Promise<void> {
    const path = withParams('/api/display/list', { tillId: deps.tillId() })
    const answer = (await request('GET', path)) as Audience & { items?: PairedDisplay[] }
    const { items = [] } = answer
    // A display has taken the code.
    if (!isNewCode && displays && items.length > displays.length) pairing = null
    displays = items
    if (answer.displays || answer.pending) setActive(true)
  }

  const panelShown = () => page.querySelector('[data-display-panel]') !== null

  /** Until a display takes the code, as long as somebody looks. */
  function watch(): void {
    if (watching) return
    watching = true
    setTimeout(async () => {
      watching = false
      if (!pairing || !panelShown()) return
      await loadList().catch(() => undefined)
      deps.render()
      watch()
    }, LIST_POLL_MS)
  }

  async function pair(): Promise<void> {
    const body = { tillId: deps.tillId(), storeId: deps.storeId() }
    pairing = (await request('POST', '/api/display/pair', body)) as Pairing
    setActive(true)
    last = null
    await loadList(true).catch(() => undefined)
    deps.render()
    void publish(true)
    watch()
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

  async function pressed(event: Event): Promise<void> {
    const button = (event.target as Element | null)?.closest<HTMLButtonElement>('[data-display-action]')
    const { displayAction = '', id = '' } = button?.dataset ?? {}
    const act = actions[displayAction]
    if (!button || !act || button.disabled) return
    button.disabled = true
    try {
      await act(id)
    } catch (error) {
      deps.showError(error)
    } finally {
      button.disabled = false
    }
  }

  function panel() {
    if (!deps.enabled()) return displayPanel(null)
    if (askedFor !== deps.tillId()) {
      askedFor = deps.tillId()
      displays = null
      pairing = null
      refresh().catch(() => undefined)
    }
    const valid = pairing && Date.parse(pairing.expiresAt) > Date.now() ? pairing : null
    if (valid) watch()
    return displayPanel({
      displays: displays ?? [],
      pairing: valid && { ...valid, url: deps.displayUrl(valid.code, valid.server) },
    })
  }

  page.addEventListener('click', (event) => void pressed(event))
  page.defaultView?.addEventListener(SIGN_EVENT, (event) => signing.take((event as CustomEvent<SignDetail>).detail))
  page.defaultView?.addEventListener('pagehide', () => {
    if (notes.read(WINDOW_KEY) === windowId) notes.write(WINDOW_KEY, null)
  })
  setInterval(() => void publish(true), HEARTBEAT_MS)

  return { update, panel, paid, paidInfo: () => thanks, active }
}

export type DisplayLink = ReturnType<typeof createDisplayLink>
