import { deviceLanguage, isLanguage, setLanguage } from '../../i18n.ts'
import { fill } from '../../ui/html.ts'
import { createNotes } from '../notes.ts'
import { preferences } from '../preferences.ts'
import { askShop } from '../shop-answer.ts'
import { createSignaturePad } from '../signature-pad.ts'
import { createDisplayScreens, type DisplayScreen, type PartialSnapshot } from './screens.ts'
import type { SignText } from './snapshot.ts'

/** The customer display. Its key only gives access to what one till shows, which it polls. */

const TOKEN_KEY = 'tobrena-display-token'
const BRAND_KEY = 'tobrena-display-brand'
const CODE = /[#&]code=([A-Za-z0-9-]{6,7})/

const RETRY_MS = 2_000
const MAX_RETRY_MS = 10_000
/**
 * More than the 20 seconds that our server holds a request without changes. After that, an old price may be on screen.
 */
const TIMEOUT_MS = 30_000
/** Enough for the current content, which servers send at once. */
const CURRENT_MS = 5_000
const TOO_MANY_REQUESTS = 429
const REFUSED_STATUSES: readonly number[] = [401, 403]
/** The second one is that of Chrome before version 124. */
const TIMEOUT_ERRORS: readonly string[] = ['TimeoutError', 'AbortError']
const PHASES_WITHOUT_ORDER: ReadonlyArray<string | undefined> = ['pair', 'waiting', 'idle']

interface FeedAnswer {
  seq: number
  online: boolean
  snapshot?: PartialSnapshot
}

/** The part to show without a till. */
const brandOf = ({ lang, currency, store }: PartialSnapshot): PartialSnapshot =>
  JSON.parse(JSON.stringify({ lang, currency, store }))

/**
 * `apiBase` is the shop server's address, or empty if it serves this page. Returns a function that tells if no customer
 * is being served.
 */
export function startCustomerDisplay(apiBase = ''): () => boolean {
  const notes = createNotes(preferences())
  const root = document.createElement('main')
  root.className = 'display'
  document.body.classList.add('customer-display')
  document.body.append(root)

  let token = notes.read(TOKEN_KEY) ?? ''
  let snapshot: PartialSnapshot = notes.readRecord(BRAND_KEY)
  let sequence = 0
  let isTillOnline = false
  let isServerReachable = true
  let notice = ''
  /** Somebody types the code of another till while this one is away. */
  let isChangingTill = false
  /** Stops older polling loops. */
  let generation = 0
  let signedId = ''
  let openPadId = ''
  let shownText = ''

  const ask = (path: string, init: RequestInit = {}): Promise<Response> =>
    askShop(`${apiBase}${path}`, {
      credentials: 'omit',
      cache: 'no-store',
      signal: AbortSignal.timeout(TIMEOUT_MS),
      ...init,
    })
  const authHeaders = () => ({ authorization: `Bearer ${token}` })
  const post = (path: string, body: object, headers = {}) =>
    ask(path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })

  // ---------- drawing ----------

  const language = () => (isLanguage(snapshot.lang) ? snapshot.lang : deviceLanguage())

  /** Returns false if the screen is unchanged. */
  function show({ phase, body }: DisplayScreen): boolean {
    const text = `${phase}${body.text}`
    if (text === shownText) return false
    shownText = text
    root.dataset.phase = phase
    fill(root, body)
    return true
  }

  function draw(): void {
    const screens = createDisplayScreens(setLanguage(language()), snapshot)
    const { sign } = snapshot
    const isSigning =
      Boolean(token) && isServerReachable && isTillOnline && snapshot.phase === 'sign' && sign !== undefined
    // A new answer must not clear a signature that is being drawn.
    if (isSigning && openPadId === sign.id) return
    openPadId = ''
    const isWaiting = !isServerReachable || !isTillOnline || !snapshot.phase
    isChangingTill &&= isWaiting
    if (!token || isChangingTill) {
      if (!show(screens.pair(notice))) return
      root.querySelector('form')?.addEventListener('submit', submitCode)
      root.querySelector('input')?.focus()
    } else if (isWaiting) {
      // The first answer tells that the till is away.
      if (show(screens.waiting(sequence > 0))) root.querySelector('button')?.addEventListener('click', changeTill)
    } else if (!isSigning) show(screens.current())
    else if (sign.id === signedId) show(screens.signed())
    else drawPad(sign, screens)
  }

  function changeTill(): void {
    isChangingTill = true
    notice = ''
    draw()
  }

  function drawPad(sign: SignText, { t, sign: signScreen }: ReturnType<typeof createDisplayScreens>): void {
    shownText = ''
    show(signScreen(sign))
    openPadId = sign.id
    const find = <Found extends HTMLElement>(selector: string) => root.querySelector(selector) as Found
    const canvas = find<HTMLCanvasElement>('canvas')
    // The total is at the end.
    const text = find('pre')
    text.scrollTop = text.scrollHeight
    const error = find('.modal-error')
    const confirm = find<HTMLButtonElement>('[data-sign="confirm"]')
    const pad = createSignaturePad(canvas)

    function showError(text: string): void {
      error.hidden = !text
      error.textContent = text
    }
    async function send(): Promise<void> {
      if (pad.empty()) return showError(t('display.signEmpty'))
      confirm.disabled = true
      const answer = await post('/api/display/sign', { id: sign.id, image: pad.png() }, authHeaders()).catch(() => null)
      confirm.disabled = false
      if (!answer?.ok) return showError(t('display.signFailed'))
      signedId = sign.id
      openPadId = ''
      draw()
    }
    canvas.addEventListener('pointerdown', () => showError(''))
    confirm.addEventListener('click', () => void send())
    find('[data-sign="clear"]').addEventListener('click', () => {
      pad.clear()
      showError('')
    })
  }

  // ---------- pairing ----------

  function saveToken(next: string): void {
    token = next
    notes.write(TOKEN_KEY, next || null)
    // The content belongs to another till or customer.
    snapshot = brandOf(snapshot)
    sequence = 0
    isTillOnline = false
  }

  async function pairByCode(code: string): Promise<void> {
    const name = /Mobile/.test(navigator.userAgent) ? 'Phone display' : 'Customer display'
    const { t } = createDisplayScreens(language(), snapshot)
    try {
      const answer = await post('/api/display/claim', { code, name })
      if (answer.ok) {
        const { token: newToken } = (await answer.json()) as { token: string }
        notice = ''
        isChangingTill = false
        saveToken(newToken)
        isServerReachable = true
      } else notice = t(answer.status === TOO_MANY_REQUESTS ? 'display.tooMany' : 'display.codeInvalid')
    } catch {
      notice = t('display.waitingHint')
    }
    draw()
    if (token) void followFeed()
  }

  function submitCode(event: SubmitEvent): void {
    event.preventDefault()
    const form = event.target as HTMLFormElement
    const [button, field] = [form.querySelector('button'), form.querySelector('input')]
    if (!button || !field?.value) return
    button.disabled = true
    // Otherwise, the same error wouldn't be drawn a second time.
    shownText = ''
    void pairByCode(field.value)
  }

  /** Takes the code of a link out of the address, since it can be used only once. */
  function takeLinkedCode(): string | undefined {
    const code = CODE.exec(location.hash)?.[1]
    if (code) history.replaceState(history.state, '', location.pathname + location.search)
    return code
  }

  // ---------- feed ----------

  function handleUnpaired(): void {
    const { t } = createDisplayScreens(language(), snapshot)
    saveToken('')
    notice = t('display.unpaired')
    generation += 1
    draw()
  }

  /** Returns null if this display isn't paired any more. */
  async function readFeed(timeoutMs: number): Promise<FeedAnswer | null> {
    const init = { headers: authHeaders(), signal: AbortSignal.timeout(timeoutMs) }
    const answer = await ask(`/api/display/feed?since=${sequence}`, init)
    if (REFUSED_STATUSES.includes(answer.status)) return null
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
    return (await answer.json()) as FeedAnswer
  }

  function applyAnswer({ seq, online: isOnline, snapshot: next }: FeedAnswer): void {
    sequence = seq
    isTillOnline = isOnline
    isServerReachable = true
    if (next) {
      snapshot = next
      notes.write(BRAND_KEY, JSON.stringify(brandOf(next)))
    }
    draw()
  }

  async function followFeed(): Promise<void> {
    generation += 1
    const ownGeneration = generation
    let failures = 0
    let mayBeHeld = false
    while (token && ownGeneration === generation) {
      try {
        const answer = await readFeed(mayBeHeld ? CURRENT_MS : TIMEOUT_MS)
        if (ownGeneration !== generation) return
        if (!answer) return handleUnpaired()
        failures = 0
        mayBeHeld = false
        applyAnswer(answer)
      } catch (error) {
        if (ownGeneration !== generation) return
        // Third-party servers may hold a request for longer than ours.
        mayBeHeld = sequence > 0 && TIMEOUT_ERRORS.includes((error as Error).name)
        // Requests the current content. The server would hold a request for changes.
        sequence = 0
        if (mayBeHeld) continue
        isServerReachable = false
        failures += 1
        draw()
        await new Promise((resolve) => setTimeout(resolve, Math.min(MAX_RETRY_MS, failures * RETRY_MS)))
      }
    }
  }

  // ---------- the device ----------

  /** Keeps the screen on. Safari refuses it until somebody has tapped the page. */
  function stayAwake(): void {
    if (document.visibilityState === 'visible') navigator.wakeLock?.request('screen').catch(() => undefined)
  }

  addEventListener('online', () => {
    if (!token || isServerReachable) return
    isServerReachable = true
    void followFeed()
  })
  addEventListener('hashchange', () => {
    const code = takeLinkedCode()
    if (code) void pairByCode(code)
  })
  for (const type of ['visibilitychange', 'click']) document.addEventListener(type, stayAwake)
  stayAwake()

  const code = takeLinkedCode()
  draw()
  if (code) void pairByCode(code)
  else if (token) void followFeed()
  return () => PHASES_WITHOUT_ORDER.includes(root.dataset.phase)
}
